/*
 * Feeds small pictures to the resampler as a caller would, taking all finished rows after each one
 * that goes in, and compares the first channel. The cases cover each filter by name, weights that
 * can be worked out by hand, parts against the whole picture, and the errors.
 */
#include "capture/pixels/resampler.h"

#include <gtest/gtest.h>

namespace nspw {
namespace {

using Sample = Resampler::Sample;
using Rows = std::vector<std::vector<float>>;

// The first channel of all that comes out.
Rows resampled(const Rows& source, const Resampler::Axis& horizontal,
               const Resampler::Axis& vertical, const Resampler::Options& options = {}) {
    Resampler resampler(horizontal, vertical, options);
    Rows result;
    for (const auto& row : source) {
        std::vector<Sample> samples;
        for (const float value : row)
            samples.push_back(Sample{value});
        EXPECT_TRUE(resampler.putRow(samples.data()));
        // One source row can finish several target rows or none.
        while (const Sample* scaled = resampler.getRow()) {
            auto& values = result.emplace_back();
            const int count = horizontal.count < 0 ? horizontal.target : horizontal.count;
            for (int x = 0; x < count; ++x)
                values.push_back(scaled[x][0]);
        }
    }
    return result;
}

Rows gradient(int width, int height) {
    Rows rows(size_t(height), std::vector<float>(size_t(width), 0));
    // The remainders add up to at most 10 + 6, so the values lie between 0 and 0.8 and the default
    // limits don't change them.
    for (int y = 0; y < height; ++y) {
        for (int x = 0; x < width; ++x)
            rows[size_t(y)][size_t(x)] = float(x * 7 % 11 + y * 5 % 7) / 20;
    }
    return rows;
}

TEST(Resampler, keepsOneColourWithEveryFilter) {
    for (const char* filter :
         {"box", "tent", "bell", "b-spline", "mitchell", "lanczos3", "blackman", "lanczos4",
          "lanczos6", "lanczos12", "kaiser", "gaussian", "catmullrom", "quadratic_interp",
          "quadratic_approx", "quadratic_mix"}) {
        // The sizes both shrink and enlarge the 33 pixels. At size 1 the wider filters reach far
        // past both edges, so each boundary has to fold pixels back many times.
        for (const int size : {1, 5, 33, 64, 100}) {
            for (const auto boundary : {Resampler::Boundary::Wrap, Resampler::Boundary::Reflect,
                                        Resampler::Boundary::Clamp}) {
                const auto result = resampled(Rows(33, std::vector<float>(33, 0.5F)), {33, size},
                                              {33, 67}, {filter, boundary});
                ASSERT_EQ(result.size(), 67U) << filter << " to " << size;
                for (const auto& row : result) {
                    for (const float value : row)
                        ASSERT_NEAR(value, 0.5F, 1e-5) << filter << " to " << size;
                }
            }
        }
    }
}

TEST(Resampler, changesNothingWhenTheSizeStays) {
    const auto source = gradient(20, 9);
    // Exactly equal, without a tolerance: each pixel has a single contributor, whose weight is 1.
    EXPECT_EQ(resampled(source, {20, 20}, {9, 9}), source);
}

TEST(Resampler, weighsNeighbours) {
    const Rows source = {{0, 1}};
    // The four centres lie at -0.25, 0.25, 0.75 and 1.25 in the source. The outer two have a
    // neighbour beyond the edge, which clamping turns into the edge pixel again. The box takes
    // just the nearest pixel.
    EXPECT_EQ(resampled(source, {2, 4}, {1, 1}, {"tent"}), Rows({{0, 0.25F, 0.75F, 1}}));
    EXPECT_EQ(resampled(source, {2, 4}, {1, 1}, {"box"}), Rows({{0, 0, 1, 1}}));
    EXPECT_EQ(resampled(source, {2, 1}, {1, 2}, {"box"}), Rows({{0.5F}, {0.5F}}));
    // A sharp filter swings beyond black and white.
    const auto edge = resampled({{0, 0, 0, 1, 1, 1}}, {6, 24}, {1, 1});
    for (const float value : edge[0]) {
        EXPECT_GE(value, 0);
        EXPECT_LE(value, 1);
    }
}

TEST(Resampler, makesAPartLikeTheWhole) {
    const auto source = gradient(40, 30);
    // One case widens and flattens, the other does the reverse, so the whole pictures are made in
    // different orders. A part may also be made in another order than its whole, and then the
    // rounding differs.
    for (const auto& [width, height] : {std::pair(100, 17), std::pair(9, 80)}) {
        const auto whole = resampled(source, {40, width}, {30, height});
        const auto part = resampled(source, {40, width, 3, 5}, {30, height, 7, 10});
        ASSERT_EQ(part.size(), 10U);
        for (size_t y = 0; y < part.size(); ++y) {
            for (size_t x = 0; x < part[y].size(); ++x)
                EXPECT_NEAR(part[y][x], whole[y + 7][x + 3], 1e-5);
        }
    }
}

TEST(Resampler, refusesWhatItCannotDo) {
    using Status = Resampler::Status;
    EXPECT_EQ(Resampler({2, 2}, {2, 2}, {"Box"}).status(), Status::UnknownFilter);
    // The box reaches 0.5 * 0.1 = 0.05 source pixels to each side. The first target pixel has its
    // centre at 0.5 / 2.5 - 0.5 = -0.3, and no source pixel is that near.
    Resampler narrow({.source = 2, .target = 5, .filterScale = 0.1F}, {2, 2}, {"box"});
    EXPECT_EQ(narrow.status(), Status::FilterTooNarrow);
    EXPECT_FALSE(narrow.putRow(nullptr));
    EXPECT_FALSE(narrow.getRow());

    const std::vector<Sample> row(1);
    // The only target row is made of all the source rows, so none can be let go before the last is
    // there, and the limit of kept rows is reached first.
    Resampler tall({1, 1}, {65535, 1});
    while (tall.putRow(row.data())) {
    }
    EXPECT_EQ(tall.status(), Status::TooManyRows);
}

}  // namespace
}  // namespace nspw
