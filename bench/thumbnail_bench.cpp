#include <benchmark/benchmark.h>
#include <libyuv/convert_from_argb.h>
#include <libyuv/planar_functions.h>
#include <libyuv/scale.h>

#include <algorithm>
#include <array>
#include <chrono>
#include <vector>

#include "capture/screen_snapshot.h"
#include "host/desktop/test_x_server.h"
#include "host/testing.h"

// The thumbnail of a full HD screen, beside the obvious way to it: fetch the whole picture, then
// let libyuv scale and convert it. It averages all that falls into a pixel only plane by plane: of
// packed pixels it looks at 4 in 768 here.

namespace {

using Seconds = std::chrono::duration<double>;

constexpr int width = 1920, height = 1080, smallWidth = 60, smallHeight = 45;

void shrink(const uint8_t* screen, uint8_t* packed) {
    static std::array<std::vector<uint8_t>, 3> planes, small;
    for (size_t i = 0; i < planes.size(); ++i) {
        planes[i].resize(width * height);
        small[i].resize(smallWidth * smallHeight);
    }
    libyuv::SplitARGBPlane(screen, width * 4, planes[0].data(), width, planes[1].data(), width,
                           planes[2].data(), width, nullptr, 0, width, height);
    for (size_t i = 0; i < planes.size(); ++i)
        libyuv::ScalePlane(planes[i].data(), width, width, height, small[i].data(), smallWidth,
                           smallWidth, smallHeight, libyuv::kFilterBox);
    std::vector<uint8_t> argb(smallWidth * smallHeight * 4);
    libyuv::MergeARGBPlane(small[0].data(), smallWidth, small[1].data(), smallWidth,
                           small[2].data(), smallWidth, nullptr, 0, argb.data(), smallWidth * 4,
                           smallWidth, smallHeight);
    libyuv::ARGBToRGB565(argb.data(), smallWidth * 4, packed, smallWidth * 2, smallWidth,
                         smallHeight);
}

void thumbnail(benchmark::State& state) {
    const host::TestHost machine;
    host::TestXServer server(width, height);
    server.paint({0, 0, 1000, 700}, 0x3366CC);
    nspw::Desktop desktop;
    nspw::ScreenSnapshot snapshot(desktop, smallWidth, smallHeight);

    std::vector<uint8_t> packed(smallWidth * smallHeight * 2);
    // The best of many, as other programs disturb both.
    auto ours = Seconds::max(), whole = Seconds::max();
    for (auto _ : state) {
        const auto start = std::chrono::steady_clock::now();
        benchmark::DoNotOptimize(snapshot.grabBitmapFile());
        const auto middle = std::chrono::steady_clock::now();
        const host::x11::Owned<xcb_get_image_reply_t> image(
            xcb_get_image_reply(server.connection(),
                                xcb_get_image(server.connection(), XCB_IMAGE_FORMAT_Z_PIXMAP,
                                              server.server().root(), 0, 0, width, height, ~0U),
                                nullptr));
        shrink(xcb_get_image_data(image.get()), packed.data());
        ours = std::min<Seconds>(ours, middle - start);
        whole = std::min<Seconds>(whole, std::chrono::steady_clock::now() - middle);
    }
    state.counters["libyuv/ours"] = whole / ours;
}
BENCHMARK(thumbnail)->Unit(benchmark::kMillisecond)->MinTime(3);

}  // namespace
