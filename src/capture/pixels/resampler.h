#pragma once

#include <string_view>
#include <vector>

namespace nspw {

// Scales a picture row by row, so that neither the old nor the new one has to be there as a whole:
//
//     Resampler resampler({.source = 1920, .target = 1280}, {.source = 1080, .target = 720});
//     for (each row of the source) {
//         resampler.putRow(row);
//         while (const Resampler::Sample* scaled = resampler.getRow())
//             ...
//     }
//
// It mixes pixels with one of several filters. The sharp ones are slow: to scale what is shown for
// a moment use libyuv.
class Resampler {
public:
    // The channels of a pixel, scaled alike and at once.
    using Sample [[gnu::vector_size(16)]] = float;

    // What lies beyond the edge of the source.
    enum class Boundary { Wrap, Reflect, Clamp };

    struct Axis {
        int source;  // pixels
        int target;
        // The part of the target that is wanted. A negative number: all from `first` on.
        int first = 0;
        int count = -1;
        float filterScale = 1;  // above 1 it blurs
        float offset = 0;       // of the source, in its pixels
    };

    struct Options {
        std::string_view filter = "lanczos4";
        Boundary boundary = Boundary::Clamp;
        // Limits of the samples that come out. Without low < high there are none.
        float low = 0;
        float high = 1;
    };

    enum class Status {
        Ok,
        UnknownFilter,
        FilterTooNarrow,  // for some pixel of the target to get anything
        TooManyRows,
    };

    Resampler(const Axis& horizontal, const Axis& vertical, const Options& options);
    Resampler(const Axis& horizontal, const Axis& vertical)
        : Resampler(horizontal, vertical, Options()) {}

    // False after the last row, and when the status isn't Ok.
    bool putRow(const Sample* row);
    // The next row of the target once all that it needs is there. It stays until the next call.
    const Sample* getRow();

    Status status() const { return m_status; }

private:
    // A pixel of the source that a pixel of the target is made of.
    struct Contributor {
        int pixel;
        float weight;
    };

    // The contributors of each pixel of an axis.
    struct Contributors {
        std::vector<Contributor> all;
        std::vector<size_t> ends;

        int count() const { return int(ends.size()); }
        const Contributor* begin(int target) const {
            return all.data() + (target > 0 ? ends[size_t(target) - 1] : 0);
        }
        const Contributor* end(int target) const { return all.data() + ends[size_t(target)]; }
    };

    struct Filter;
    static const Filter* findFilter(std::string_view name);
    Contributors contributorsOf(const Axis& axis, const Filter& filter);

    void resampleHorizontally(const Sample* from, Sample* to) const;

    Options m_options;
    Status m_status = Status::Ok;
    int m_sourceWidth;
    Contributors m_horizontal, m_vertical;
    bool m_verticalFirst = false;  // whichever order takes fewer multiplications

    // By row of the source: how many target rows still want it, and what was made of it.
    std::vector<int> m_uses;
    std::vector<std::vector<Sample>> m_rows;
    std::vector<std::vector<Sample>> m_freeRows;
    int m_rowsKept = 0;

    std::vector<Sample> m_mixed;
    std::vector<Sample> m_result;
    int m_nextSource = 0;
    int m_nextTarget = 0;
};

}  // namespace nspw
