/*
 * Lets two rivals do the same work in each iteration and keeps the shortest time of either, so
 * that both meet the same load on the machine. Copies and stretches share one comparison, which
 * prepares the buffers, while small adapters bring libyuv's differing parameter lists into one
 * function type. The last benchmarks move a window on a test X server and capture the screen with
 * two devices. The result is the ratio in the counters, as the benchmark's own time covers both
 * rivals together.
 */
#include <benchmark/benchmark.h>
#include <libyuv.h>

#include <algorithm>
#include <chrono>

#include "capture/capture_device_win.h"
#include "capture/testing.h"
#include "host/desktop/test_x_server.h"
#include "host/testing.h"

// A screen copied to another format or size, beside libyuv doing the same, and as it changes.

namespace nspw {
namespace {

constexpr Size screenSize = {1920, 1080}, smallerSize = {1280, 720};

// The libyuv function is a template argument, not a parameter, so that each instance is a plain
// function that fits the pointer type `Libyuv`. The size is taken from the target alone: these
// conversions don't scale, so both blocks must have the same size.
template <auto convert>
void fromPackedToPacked(const PixelBlock& from, const PixelBlock& to) {
    convert(from.row(0), int(from.stride()), to.row(0), int(to.stride()), to.width(), to.height());
}

template <auto convert>
void fromPackedToPlanes(const PixelBlock& from, const PixelBlock& to) {
    // libyuv wants Y, U and V in this order, each with its own stride, as the chroma rows of I420
    // are shorter than those of luma.
    const auto yuv = to.planes();
    convert(from.row(0), int(from.stride()), yuv[0].data, int(yuv[0].stride), yuv[1].data,
            int(yuv[1].stride), yuv[2].data, int(yuv[2].stride), to.width(), to.height());
}

template <auto convert>
void fromPlanesToPacked(const PixelBlock& from, const PixelBlock& to) {
    const auto yuv = from.planes();
    convert(yuv[0].data, int(yuv[0].stride), yuv[1].data, int(yuv[1].stride), yuv[2].data,
            int(yuv[2].stride), to.row(0), int(to.stride()), to.width(), to.height());
}

// The filter is a template argument for the same reason as the functions above. Unlike the
// conversions, scaling needs the sizes of both blocks.
template <libyuv::FilterMode filter>
void scalePacked(const PixelBlock& from, const PixelBlock& to) {
    libyuv::ARGBScale(from.row(0), int(from.stride()), from.width(), from.height(), to.row(0),
                      int(to.stride()), to.width(), to.height(), filter);
}

void scalePlanes(const PixelBlock& from, const PixelBlock& to) {
    const auto a = from.planes(), b = to.planes();
    // The sizes are those of the luma plane, and libyuv derives the chroma planes from them: for
    // 1920x1080 to 1280x720 it scales U and V from 960x540 to 640x360.
    libyuv::I420Scale(a[0].data, int(a[0].stride), a[1].data, int(a[1].stride), a[2].data,
                      int(a[2].stride), from.width(), from.height(), b[0].data, int(b[0].stride),
                      b[1].data, int(b[1].stride), b[2].data, int(b[2].stride), to.width(),
                      to.height(), libyuv::kFilterBilinear);
}

template <class Work>
double secondsOf(Work work) {
    const auto start = std::chrono::steady_clock::now();
    work();
    return std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count();
}

using Libyuv = void (*)(const PixelBlock& from, const PixelBlock& to);

// Takes the buffers by reference, so that the caller decides their kind and sets them up before,
// as `stretch` does with the smoothing.
void compare(benchmark::State& state, BitmapBuffer& source, BitmapBuffer& target,
             const PixelFormat& from, const PixelFormat& to, Size size, Libyuv libyuv) {
    source.Resize(screenSize, from);
    target.Resize(size, to);
    // Both buffers are filled before a clock runs, so preparing them is in neither time.
    source.fill(100);
    target.fill(0);
    // The best of many, as other programs disturb both.
    double ours = 1, theirs = 1;
    for (auto _ : state) {
        ours = std::min(
            ours, secondsOf([&] { source.blit(target, source.rectangle(), target.rectangle()); }));
        theirs = std::min(theirs, secondsOf([&] { libyuv(source.pixels(), target.pixels()); }));
    }
    // Above one, ours is faster: 4 ms for libyuv and 2 ms for ours give 2.
    state.counters["libyuv/ours"] = theirs / ours;
}

void copy(benchmark::State& state, const PixelFormat& from, const PixelFormat& to, Size size,
          Libyuv libyuv) {
    BitmapBuffer source, target;
    compare(state, source, target, from, to, size, libyuv);
}

void stretch(benchmark::State& state, bool smooth, Libyuv libyuv) {
    FrameBufferWin32 source, target;
    // Set at the source, since it is the source that draws itself onto the target in `compare`.
    // Both have the same format, so scaling is the only difference between them.
    source.setSmoothing(smooth);
    compare(state, source, target, formats::xrgb32, formats::xrgb32, smallerSize, libyuv);
}

using namespace formats;
BENCHMARK_CAPTURE(copy, xrgb_to_565, xrgb32, rgb565, screenSize,
                  fromPackedToPacked<libyuv::ARGBToRGB565>);
BENCHMARK_CAPTURE(copy, from_565_to_xrgb, rgb565, xrgb32, screenSize,
                  fromPackedToPacked<libyuv::RGB565ToARGB>);
BENCHMARK_CAPTURE(copy, xrgb_to_i420, xrgb32, yuv420, screenSize,
                  fromPackedToPlanes<libyuv::ARGBToI420>);
BENCHMARK_CAPTURE(copy, xrgb_to_i444, xrgb32, yuv444, screenSize,
                  fromPackedToPlanes<libyuv::ARGBToI444>);
BENCHMARK_CAPTURE(copy, i420_to_xrgb, yuv420, xrgb32, screenSize,
                  fromPlanesToPacked<libyuv::I420ToARGB>);
BENCHMARK_CAPTURE(copy, i444_to_xrgb, yuv444, xrgb32, screenSize,
                  fromPlanesToPacked<libyuv::I444ToARGB>);
BENCHMARK_CAPTURE(copy, i420_scaled, yuv420, yuv420, smallerSize, scalePlanes);
BENCHMARK_CAPTURE(stretch, smoothly, true, scalePacked<libyuv::kFilterBilinear>);
BENCHMARK_CAPTURE(stretch, without_mixing, false, scalePacked<libyuv::kFilterNone>);
// Lanczos, which libyuv doesn't have.
BENCHMARK_CAPTURE(copy, xrgb_scaled_sharply_beside_bilinear, xrgb32, xrgb32, smallerSize,
                  scalePacked<libyuv::kFilterBilinear>);

// What a window costs that moves on a screen, beside a copy of the whole screen.
void frame(benchmark::State& state, uint16_t width, uint16_t height) {
    const host::TestHost machine;
    host::TestXServer server(screenSize.width, screenSize.height);
    const xcb_window_t window = server.paint({0, 0, width, height}, 0x3366CC);
    // The desktop and the options are declared before the devices that get references to them, and
    // so are destroyed after them.
    Desktop desktop;
    const auto run = [&](Options& options, const std::vector<CaptureMethodMaker>& methods) {
        auto device =
            std::make_unique<CaptureDeviceWin>(desktop, options, nullptr, nullptr, methods);
        device->Start();
        device->SelectDisplay(desktop.primaryDisplayName());
        settle(*device);
        return device;
    };
    Options options, otherOptions;
    const auto frames = run(options, captureMethods());
    // With a list of one method this device has no choice, while the other gets the whole list.
    // The label set below tells which method that one took.
    const auto copies = run(otherOptions, {captureMethods().back()});
    const auto capture = [&](const CaptureDevice& device) {
        device.currentCaptureMethod()->capture({0, 0, screenSize.width, screenSize.height}, {},
                                               nullptr, nullptr);
    };
    double ours = 1, whole = 1;
    for (uint32_t place = 0; auto _ : state) {
        // The steps of 7 go 7, 14, up to 98, then 5, 12 and so on. As 7 and 100 have no common
        // divisor, all 100 places come before one repeats, and the window is at a new place in
        // each iteration.
        place = (place + 7) % 100;
        xcb_configure_window(server.connection(), window, XCB_CONFIG_WINDOW_X, &place);
        // The move is sent and settled before either clock starts, and both devices then capture
        // the same change.
        server.settle();
        ours = std::min(ours, secondsOf([&] { capture(*frames); }));
        whole = std::min(whole, secondsOf([&] { capture(*copies); }));
    }
    state.SetLabel(frames->currentCaptureMethod()->name());
    state.counters["whole/frame"] = whole / ours;
}
BENCHMARK_CAPTURE(frame, of_a_small_window, 300, 200);
// This window is as wide as the screen, so a move to the right pushes a part of it out: at 98,
// 1822 of its 1920 columns are still visible.
BENCHMARK_CAPTURE(frame, of_the_whole_screen, screenSize.width, screenSize.height);

}  // namespace
}  // namespace nspw
