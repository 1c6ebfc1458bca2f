/*
 * Scales in two passes, along the rows and across them, with weights worked out beforehand for
 * each target pixel. putRow keeps a source row, already scaled horizontally if that order is
 * cheaper, and getRow mixes the kept rows into the next target row once the last of them is there.
 * A count of uses for each source row tells when its memory can go to a later one. Callers should
 * empty getRow after each putRow, or rows pile up until the limit is reached and the status turns
 * into an error.
 */
#include "capture/pixels/resampler.h"

#include <algorithm>
#include <cmath>
#include <numbers>
#include <span>

namespace nspw {
namespace {

constexpr float pi = std::numbers::pi_v<float>;
constexpr int maxRowsKept = 16384;

float sinc(float x) {
    const float y = pi * x;
    // At 0 the quotient would be 0 / 0, so near it the series 1 - y²/6 + y⁴/120 takes its place.
    if (std::abs(y) < 0.01F)
        return 1 + y * y * (y * y / 120 - 0.16666667F);
    return std::sin(y) / y;
}

// Makes a 0 of what would be one but for rounding.
float clean(float weight) {
    return std::abs(weight) < 0.0000125F ? 0 : weight;
}

float blackmanWindow(float x) {
    return 0.42659071F + 0.49656062F * std::cos(pi * x) + 0.07684867F * std::cos(2 * pi * x);
}

// The modified Bessel function of order 0, by its power series: term is (x/2)^k / k! and its
// square is what gets added. It ends when a square no longer matters beside the sum.
double bessel(double x) {
    double sum = 1, term = 1;
    for (int k = 1; term * term > sum * 1e-16; ++k) {
        term *= x / 2 / k;
        sum += term * term;
    }
    return sum;
}

float kaiserWindow(float x) {
    constexpr double attenuation = 40;
    static const double alpha =
        std::exp(std::log(0.58417 * (attenuation - 20.96)) * 0.4) + 0.07886 * (attenuation - 20.96);
    static const double whole = bessel(alpha);
    // Divided by the value at the centre, the window is 1 for x = 0.
    return float(bessel(alpha * std::sqrt(std::max(0.0, 1 - double(x) * x))) / whole);
}

// Two pieces that meet at t = 1. With b = 0 and c = 0.5 the first gives 1 at t = 0 and both give 0
// at t = 1, so that source pixels hit exactly stay as they are.
float cubic(float t, float b, float c) {
    const float squared = t * t, cubed = squared * t;
    if (t < 1) {
        return ((12 - 9 * b - 6 * c) * cubed + (-18 + 12 * b + 6 * c) * squared + (6 - 2 * b)) / 6;
    }
    return ((-b - 6 * c) * cubed + (6 * b + 30 * c) * squared + (-12 * b - 48 * c) * t +
            (8 * b + 24 * c)) /
           6;
}

template <int lobes>
float lanczos(float t) {
    return clean(sinc(t) * sinc(t / lobes));
}

int foldedInto(int count, int pixel, Resampler::Boundary boundary) {
    switch (boundary) {
        case Resampler::Boundary::Wrap:
            // In C++ the remainder of a negative number isn't positive, so count is added and the
            // remainder taken again: of 5 pixels, -1 gives -1, then 4.
            return (pixel % count + count) % count;
        case Resampler::Boundary::Reflect:
            // Of 5 pixels, -2 is read from 2 and 6 from 3. A wide filter can reach past the
            // opposite edge too, so the result is held inside.
            if (pixel < 0)
                return std::min(-pixel, count - 1);
            return pixel < count ? pixel : std::max(2 * count - 1 - pixel, 0);
        case Resampler::Boundary::Clamp:
            break;
    }
    return std::clamp(pixel, 0, count - 1);
}

}  // namespace

struct Resampler::Filter {
    std::string_view name;
    float support;             // half its width in source pixels
    float (*weight)(float t);  // for 0 <= t < support
};

const Resampler::Filter* Resampler::findFilter(std::string_view name) {
    static constexpr Filter filters[] = {
        {"box", 0.5F, [](float) { return 1.0F; }},
        {"tent", 1, [](float t) { return 1 - t; }},
        {"bell", 1.5F,
         [](float t) { return t < 0.5F ? 0.75F - t * t : 0.5F * (t - 1.5F) * (t - 1.5F); }},
        {"b-spline", 2,
         [](float t) {
             return t < 1 ? 0.5F * t * t * t - t * t + 0.6666667F
                          : (2 - t) * (2 - t) * (2 - t) * 0.16666667F;
         }},
        {"mitchell", 2, [](float t) { return cubic(t, 0.33333334F, 0.33333334F); }},
        {"lanczos3", 3, lanczos<3>},
        {"blackman", 3, [](float t) { return clean(sinc(t) * blackmanWindow(t / 3)); }},
        {"lanczos4", 4, lanczos<4>},
        {"lanczos6", 6, lanczos<6>},
        {"lanczos12", 12, lanczos<12>},
        {"kaiser", 3, [](float t) { return clean(sinc(t) * kaiserWindow(t / 3)); }},
        {"gaussian", 1.25F,
         [](float t) {
             return clean(std::exp(-2 * t * t) * 0.7978845608028654F * blackmanWindow(t / 1.25F));
         }},
        {"catmullrom", 2, [](float t) { return cubic(t, 0, 0.5F); }},
        {"quadratic_interp", 1.5F,
         [](float t) { return t <= 0.5F ? 1 - 2 * t * t : t * t - 2.5F * t + 1.5F; }},
        {"quadratic_approx", 1.5F,
         [](float t) { return t <= 0.5F ? 0.75F - t * t : 0.5F * t * t - 1.5F * t + 1.125F; }},
        {"quadratic_mix", 1.5F,
         [](float t) { return t <= 0.5F ? 0.9F - 1.6F * t * t : 0.8F * t * t - 2.1F * t + 1.35F; }},
    };
    const auto* found = std::ranges::find(filters, name, &Filter::name);
    return found == std::end(filters) ? nullptr : found;
}

Resampler::Contributors Resampler::contributorsOf(const Axis& axis, const Filter& filter) {
    const float ratio = float(axis.target) / float(axis.source);
    // Shrinking, the filter is as wide as all that falls together.
    const float stretch = axis.filterScale / std::min(ratio, 1.0F);
    const float halfWidth = filter.support * stretch;

    Contributors contributors;
    const int count = axis.count < 0 ? axis.target - axis.first : axis.count;
    contributors.ends.reserve(size_t(count));
    contributors.all.reserve(size_t(count) * size_t(2 * halfWidth + 2));
    for (int target = axis.first; target < axis.first + count; ++target) {
        // Pixels are measured from their centres. From 2 pixels to 4, target 1 lies at 1.5 / 2 -
        // 0.5 = 0.25 in the source, so a tent gives it 0.75 of pixel 0 and 0.25 of pixel 1.
        const float center = (float(target) + 0.5F) / ratio - 0.5F + axis.offset;
        const size_t first = contributors.all.size();
        float sum = 0;
        for (int pixel = int(std::floor(center - halfWidth));
             pixel <= int(std::ceil(center + halfWidth)); ++pixel) {
            const float t = (center - float(pixel)) / stretch;
            // Only one end belongs to the filter. Otherwise a box whose ends both fall on pixels
            // would count one too many.
            if (t < -filter.support || t >= filter.support)
                continue;
            const float weight = filter.weight(std::abs(t));
            // When the size stays, the lanczos filters are 0 at all whole distances but 0, so each
            // pixel is made of itself alone and the rest costs nothing.
            if (weight == 0)
                continue;
            sum += weight;
            contributors.all.push_back(
                {foldedInto(axis.source, pixel, m_options.boundary), weight});
        }

        const auto weights = std::span(contributors.all).subspan(first);
        if (weights.empty()) {
            // The status stays set: putRow then takes no rows, and so getRow has none to give.
            m_status = Status::FilterTooNarrow;
            return {};
        }
        float normalized = 0;
        for (auto& contributor : weights) {
            contributor.weight /= sum;
            normalized += contributor.weight;
        }
        // What rounding has lost, so that an area of one colour keeps it.
        std::ranges::max_element(weights, {}, &Contributor::weight)->weight += 1 - normalized;
        contributors.ends.push_back(contributors.all.size());
    }
    return contributors;
}

Resampler::Resampler(const Axis& horizontal, const Axis& vertical, const Options& options)
    : m_options(options), m_sourceWidth(horizontal.source) {
    const Filter* filter = findFilter(options.filter);
    if (!filter) {
        m_status = Status::UnknownFilter;
        return;
    }
    m_horizontal = contributorsOf(horizontal, *filter);
    m_vertical = contributorsOf(vertical, *filter);

    m_rows.resize(size_t(vertical.source));
    m_uses.resize(size_t(vertical.source));
    // This counts entries, not target rows. At an edge one source row can be listed several times
    // for the same target row; getRow counts down once for each, so the row isn't given away
    // before its last use.
    for (const auto& contributor : m_vertical.all)
        ++m_uses[size_t(contributor.pixel)];

    // Mixing rows costs a third more than mixing the pixels of one.
    const auto inRows = int64_t(m_horizontal.all.size());
    const auto ofRows = int64_t(m_vertical.all.size());
    // Horizontally first, each source row goes through the horizontal weights and the mixing runs
    // over rows of the target's width. Vertically first, the mixing runs over rows of the source's
    // width, and only target rows go through the horizontal weights. The products of large
    // pictures need 64 bits.
    const int64_t horizontalFirst =
        inRows * vertical.source + 4 * ofRows * m_horizontal.count() / 3;
    const int64_t verticalFirst = 4 * ofRows * m_sourceWidth / 3 + inRows * m_vertical.count();
    m_verticalFirst = verticalFirst < horizontalFirst ||
                      (verticalFirst == horizontalFirst && m_sourceWidth < horizontal.target);

    m_result.resize(size_t(m_horizontal.count()));
    // Kept rows have this width too: the source's if they are mixed first, otherwise that of the
    // wanted part of the target.
    m_mixed.resize(m_verticalFirst ? size_t(m_sourceWidth) : m_result.size());
}

bool Resampler::putRow(const Sample* row) {
    if (m_status != Status::Ok || m_nextSource == int(m_rows.size()))
        return false;
    const auto source = size_t(m_nextSource++);
    // No target row wants it, as happens when only a part is made. It counts as taken, but isn't
    // read.
    if (m_uses[source] == 0)
        return true;
    if (m_rowsKept == maxRowsKept) {
        m_status = Status::TooManyRows;
        return false;
    }
    ++m_rowsKept;
    auto& kept = m_rows[source];
    if (!m_freeRows.empty()) {
        kept = std::move(m_freeRows.back());
        m_freeRows.pop_back();
    }
    kept.resize(m_mixed.size());
    if (m_verticalFirst)
        std::copy_n(row, kept.size(), kept.data());
    else
        resampleHorizontally(row, kept.data());
    return true;
}

const Resampler::Sample* Resampler::getRow() {
    if (m_nextTarget == m_vertical.count())
        return nullptr;
    const auto* begin = m_vertical.begin(m_nextTarget);
    const auto* end = m_vertical.end(m_nextTarget);
    // Rows arrive in order, so those below m_nextSource have been there. With Wrap the first
    // target row may need the last source row, and until then nothing comes out.
    if (std::any_of(begin, end, [&](const auto& part) { return part.pixel >= m_nextSource; }))
        return nullptr;
    ++m_nextTarget;

    // After the swap below this still holds an older result.
    std::ranges::fill(m_mixed, Sample{});
    for (const auto* part = begin; part != end; ++part) {
        auto& row = m_rows[size_t(part->pixel)];
        for (size_t x = 0; x < row.size(); ++x)
            m_mixed[x] += row[x] * part->weight;
        if (--m_uses[size_t(part->pixel)] == 0) {
            m_freeRows.push_back(std::move(row));
            --m_rowsKept;
        }
    }
    // Without the second pass the mixed row is the result. Both vectors then have the same size,
    // so they can trade places without a copy.
    if (m_verticalFirst)
        resampleHorizontally(m_mixed.data(), m_result.data());
    else
        m_result.swap(m_mixed);

    if (m_options.low < m_options.high) {
        // Adding a number to a vector of zeros puts it into each channel. The comparisons below
        // also choose channel by channel.
        const Sample low = Sample{} + m_options.low, high = Sample{} + m_options.high;
        for (Sample& sample : m_result) {
            sample = sample < low ? low : sample;
            sample = sample > high ? high : sample;
        }
    }
    return m_result.data();
}

// Source pixels are read again after to[x] is written, so the two must not share memory.
void Resampler::resampleHorizontally(const Sample* from, Sample* to) const {
    for (int x = 0; x < m_horizontal.count(); ++x) {
        Sample sum = {};
        for (const auto* part = m_horizontal.begin(x); part != m_horizontal.end(x); ++part)
            sum += from[part->pixel] * part->weight;
        to[x] = sum;
    }
}

}  // namespace nspw
