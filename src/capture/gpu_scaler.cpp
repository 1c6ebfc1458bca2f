#include "capture/gpu_scaler.h"

#include <libyuv/convert_from_argb.h>
#include <libyuv/scale_argb.h>

#include <algorithm>
#include <array>
#include <cmath>
#include <numbers>
#include <optional>
#include <vector>

#include "log/log.h"
#include "runtime/clocks.h"

namespace nspw {

namespace {

using host::Texture;

// Red, green, blue, alpha from 0 to 1.
using Texel = std::array<float, 4>;

// Where the channels lie in memory.
std::array<int, 4> orderOf(const Texture& texture) {
    return texture.format == Texture::Rgba ? std::array{0, 1, 2, 3} : std::array{2, 1, 0, 3};
}

bool contains(const Texture& texture, int x, int y) {
    return x >= 0 && y >= 0 && x < texture.width && y < texture.height;
}

uint8_t toByte(float value) {
    return uint8_t(std::clamp(value, 0.0F, 1.0F) * 255 + 0.5F);
}

// As on an adapter: outside there is nothing to read, and nothing happens to what is written there.
Texel read(const Texture& texture, int x, int y) {
    if (!contains(texture, x, y))
        return {};
    const uint8_t* const pixel = &texture.bytes[size_t(y * texture.stride() + x * 4)];
    const auto order = orderOf(texture);
    Texel texel;
    for (size_t i = 0; i < 4; ++i)
        texel[i] = float(pixel[order[i]]) / 255;
    return texel;
}

void write(Texture& texture, int x, int y, const Texel& texel) {
    if (!contains(texture, x, y))
        return;
    uint8_t* const pixel = &texture.bytes[size_t(y * texture.stride() + x * 4)];
    const auto order = orderOf(texture);
    for (size_t i = 0; i < 4; ++i)
        pixel[order[i]] = toByte(texel[i]);
}

void write(Texture& plane, int x, int y, float value) {
    if (contains(plane, x, y))
        plane.bytes[size_t(y * plane.stride() + x)] = toByte(value);
}

struct Tap {
    int index;
    float weight;
};

float lanczos4(float distance) {
    const auto sinc = [](float t) {
        const float angle = std::numbers::pi_v<float> * t;
        return std::abs(t) < 0.000001F ? 1 : std::sin(angle) / angle;
    };
    return std::abs(distance) >= 4 ? 0 : sinc(distance) * sinc(distance / 4);
}

// What each pixel of a scaled row is made of. The row is mirrored at its ends, once.
std::vector<std::vector<Tap>> tapsFor(int sourceSize, int targetSize) {
    const float reduction = std::max(1.0F, float(sourceSize) / float(targetSize));
    const int reach = std::min(int(std::ceil(4 * reduction)), 32);
    std::vector<std::vector<Tap>> all(static_cast<size_t>(targetSize));
    for (int target = 0; target < targetSize; ++target) {
        auto& taps = all[size_t(target)];
        const float centre = (float(target) + 0.5F) * float(sourceSize) / float(targetSize) - 0.5F;
        const int nearest = int(std::floor(centre));
        float sum = 0;
        for (int i = nearest - reach + 1; i <= nearest + reach; ++i) {
            const float weight = lanczos4((float(i) - centre) / reduction);
            const int mirrored = i < 0 ? -i - 1 : i >= sourceSize ? 2 * sourceSize - i - 1 : i;
            taps.push_back({mirrored, weight});
            sum += weight;
        }
        for (Tap& tap : taps)
            tap.weight /= sum == 0 ? 1 : sum;
    }
    return all;
}

// Scales one axis; the other has the same size in both.
void resample(host::GraphicsDevice& device, const Texture& from, Texture& to, bool isHorizontal) {
    const auto taps =
        isHorizontal ? tapsFor(from.width, to.width) : tapsFor(from.height, to.height);
    device.run(to.height, [&](int y) {
        for (int x = 0; x < to.width; ++x) {
            Texel sum{};
            for (const Tap& tap : taps[size_t(isHorizontal ? x : y)]) {
                const Texel texel =
                    isHorizontal ? read(from, tap.index, y) : read(from, x, tap.index);
                for (size_t i = 0; i < 4; ++i)
                    sum[i] += texel[i] * tap.weight;
            }
            write(to, x, y, sum);
        }
    });
}

float weigh(const Texel& texel, float red, float green, float blue, float offset) {
    return texel[0] * red + texel[1] * green + texel[2] * blue + offset;
}

}  // namespace

ImageScalerD3D::ImageScalerD3D(std::shared_ptr<host::GraphicsDevice> device)
    : m_device(std::move(device)) {
    if (!m_device->isProcessor())
        calibrate();
}

bool ImageScalerD3D::scale(const Texture& from, Texture& to) {
    const auto between = m_device->createTexture(to.width, from.height, to.format);
    if (!between) {
        LOG(NSPW, ERROR) << "ImageScalerD3D::scale CreateTexture2D(intermediate) failed";
        return false;
    }
    resample(*m_device, from, *between, true);
    resample(*m_device, *between, to, false);
    return true;
}

bool ImageScalerD3D::convertBGRAtoI420(const Texture& from, Texture& y, Texture& u, Texture& v) {
    if (from.width % 2 || from.height % 2) {
        LOGF(NSPW, ERROR,
             "ImageScalerD3D::convertBGRAtoI420 requires even dimensions (got %dx%d)\n", from.width,
             from.height);
        return false;
    }
    m_device->run(from.height / 2, [&](int row) {
        for (int column = 0; column < from.width / 2; ++column) {
            Texel average{};
            for (const int part : {0, 1, 2, 3}) {
                const int px = 2 * column + part % 2, py = 2 * row + part / 2;
                const Texel texel = read(from, px, py);
                write(y, px, py, weigh(texel, 0.18258588F, 0.61423059F, 0.06200706F, 16.0F / 255));
                for (size_t i = 0; i < 4; ++i)
                    average[i] += texel[i] / 4;
            }
            constexpr float middle = 128.0F / 255;
            write(u, column, row, weigh(average, -0.10064373F, -0.33857195F, 0.43921569F, middle));
            write(v, column, row, weigh(average, 0.43921569F, -0.39894216F, -0.04027353F, middle));
        }
    });
    return true;
}

bool ImageScalerD3D::scaleAndConvert(const Texture& from, Texture& y, Texture& u, Texture& v) {
    const auto scaled = m_device->createTexture(y.width, y.height, Texture::Rgba);
    return scaled && scale(from, *scaled) && convertBGRAtoI420(*scaled, y, u, v);
}

bool ImageScalerD3D::rotate(const Texture& from, Texture& to, host::Rotation rotation) {
    using host::Rotation;
    const bool isTurned = rotation == Rotation::By90 || rotation == Rotation::By270;
    const int width = isTurned ? from.height : from.width;
    const int height = isTurned ? from.width : from.height;
    if (to.width != width || to.height != height) {
        LOGF(
            NSPW, ERROR,
            "ImageScalerD3D::rotate size mismatch src=%dx%d mode=%d expected dst=%dx%d got %dx%d\n",
            from.width, from.height, std::max(int(rotation) - 1, 0), width, height, to.width,
            to.height);
        return false;
    }
    m_device->run(height, [&](int y) {
        for (int x = 0; x < width; ++x) {
            const int right = from.width - 1, bottom = from.height - 1;
            write(to, x, y,
                  rotation == Rotation::By90    ? read(from, y, bottom - x)
                  : rotation == Rotation::By180 ? read(from, right - x, bottom - y)
                  : rotation == Rotation::By270 ? read(from, right - y, x)
                                                : read(from, x, y));
        }
    });
    return true;
}

namespace {

constexpr int warmUps = 2, rounds = 5;

// Microseconds of one round; nothing when one has failed.
template <class Round>
std::optional<int64_t> timeOf(Round round) {
    int64_t start = 0;
    for (int i = 0; i < warmUps + rounds; ++i) {
        if (i == warmUps)
            start = clocks::monotonicMicroseconds();
        if (!round())
            return std::nullopt;
    }
    return (clocks::monotonicMicroseconds() - start) / rounds;
}

std::optional<int64_t> timeOfProcessor(const Texture& from) {
    constexpr int width = 1280, height = 720;
    std::vector<uint8_t> scaled(width * height * 4), y(width * height), u(y.size() / 4),
        v(u.size());
    return timeOf([&] {
        return libyuv::ARGBScale(from.bytes.data(), from.stride(), from.width, from.height,
                                 scaled.data(), width * 4, width, height,
                                 libyuv::kFilterBilinear) == 0 &&
               libyuv::ARGBToI420(scaled.data(), width * 4, y.data(), width, u.data(), width / 2,
                                  v.data(), width / 2, width, height) == 0;
    });
}

}  // namespace

void ImageScalerD3D::calibrate() {
    const auto from = m_device->createTexture(1920, 1080, Texture::Bgra);
    const auto y = m_device->createTexture(1280, 720, Texture::OneByte);
    const auto u = m_device->createTexture(640, 360, Texture::OneByte);
    const auto v = m_device->createTexture(640, 360, Texture::OneByte);
    if (!from || !y || !u || !v) {
        LOG(NSPW, WARNING) << "ImageScalerD3D: calibration texture alloc failed; assuming GPU path "
                              "not viable on this device";
        return;
    }
    for (int row = 0; row < from->height; ++row) {
        for (int column = 0; column < from->width; ++column) {
            uint8_t* const pixel = &from->bytes[size_t(row * from->stride() + column * 4)];
            pixel[0] = uint8_t(column);
            pixel[1] = uint8_t(row);
            pixel[2] = uint8_t(column + row);
            pixel[3] = 255;
        }
    }
    const auto gpu = timeOf([&] { return scaleAndConvert(*from, *y, *u, *v); });
    if (!gpu) {
        LOG(NSPW, WARNING) << "ImageScalerD3D: calibration warmup iteration failed; assuming GPU "
                              "path not viable on this device";
        return;
    }
    const auto processor = timeOfProcessor(*from);
    m_gpuPreferred = *processor >= *gpu;
    LOG(NSPW, INFO) << "ImageScalerD3D calibration (1080p->720p scale+convert+readback): GPU="
                    << *gpu << " us, CPU(libyuv)=" << *processor << " us -> GPU path "
                    << (m_gpuPreferred ? "enabled" : "disabled");
}

}  // namespace nspw
