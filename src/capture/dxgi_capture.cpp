#include "capture/dxgi_capture.h"

#include <libyuv/rotate_argb.h>

#include <algorithm>
#include <atomic>
#include <stdexcept>

#include "config/registry_config_db.h"
#include "log/log.h"
#include "platform/environment.h"

namespace nspw {

namespace {

using namespace std::chrono_literals;
using host::DisplayFrame;
using host::DisplayOutput;
using host::Rotation;
using host::Texture;

// Frames came in another format than was asked for. Then only displays that have the right one by
// themselves are used, in the whole process.
std::atomic<bool> nonBgraDisabled = false;

constexpr host::ErrorCode wrongFormat = 0x80004005;
constexpr auto frameWait = 100ms;

}  // namespace

struct ScreenCaptureWinDXGI::Output {
    DisplayOutput facts;
    std::shared_ptr<host::GraphicsDevice> device;
    std::unique_ptr<host::DuplicatedOutput> frames;
    int64_t lastPointerUpdate = 0;
    std::shared_ptr<Texture> picture = nullptr;  // the latest frame
    Region uncopied = {};                        // what the frame buffer lacks of it
};

ScreenCaptureWinDXGI::ScreenCaptureWinDXGI(CaptureDevice& device,
                                           std::shared_ptr<host::Duplication> duplication)
    : ScreenCaptureMethod(device),
      m_duplication(std::move(duplication)),
      m_mutex(std::make_shared<std::recursive_mutex>()) {
    if (!m_duplication ||
        !CEnvironment::IsOSAtLeast(CEnvironment::Windows8, CEnvironment::GetOSType()) ||
        CEnvironmentUser::IsRemoteSession() || CEnvironment::IsHyperVGuest())
        throw std::runtime_error("DXGI not supported");
    if (CRegistryConfigDB(host::Hive::LocalMachine, "Software\\Olvane").getInt("DisableDXGI") == 1)
        throw std::runtime_error("DXGI disabled");
}

ScreenCaptureWinDXGI::~ScreenCaptureWinDXGI() = default;

bool ScreenCaptureWinDXGI::open(const std::string& display) {
    const std::lock_guard lock(*m_mutex);
    close();
    // Only a good copy of the screen ends the notice of a secure desktop.
    if (isPrivate() || isSecure())
        return false;
    Region coverage;
    for (const DisplayOutput& output : wantedOutputs(display)) {
        coverage.unite(toRectangle(output.area));
        if (auto duplicated = duplicate(output))
            m_outputs.push_back(std::move(duplicated));
    }
    if (m_outputs.empty()) {
        LOG(NSPW, WARNING) << "DXGI no displays to hook";
        return false;
    }
    const size_t displayCount = m_device.desktop().displayNames().size();
    if (display == kWholeDesktopName && m_outputs.size() != displayCount) {
        LOG(NSPW, WARNING) << "DXGI mismatch displays[" << m_outputs.size() << "] physical["
                           << displayCount << "]";
        return false;
    }
    const Rectangle whole = coverage.boundingBox();
    frameBuffer()->Resize(whole.size(), formats::xrgb32);
    m_origin = whole.origin();
    return true;
}

void ScreenCaptureWinDXGI::close() {
    const std::lock_guard lock(*m_mutex);
    m_outputs.clear();
    frameBuffer()->clear();
}

std::vector<DisplayOutput> ScreenCaptureWinDXGI::wantedOutputs(const std::string& display) {
    const std::string wanted = display.empty() ? m_device.desktop().primaryDisplayName() : display;
    auto outputs = m_duplication->outputs();
    if (!outputs) {
        LOGF(NSPW, DBG1, "DGXI failed to create factory %08x\n", outputs.code());
        return {};
    }
    std::erase_if(*outputs, [&](const DisplayOutput& output) {
        const char* const name = output.name.c_str();
        if (output.monitors == 0) {
            LOGF(NSPW, DBG1, "DXGI skipping headless display %s\n", name);
            return true;
        }
        if (!output.attached || output.area.width <= 0 || output.area.height <= 0 ||
            (wanted != kWholeDesktopName && wanted != output.name))
            return true;
        const auto failures = m_failures.find(output.name);
        constexpr int mostFailed = 2, mostLost = 9;
        if (failures != m_failures.end() &&
            (failures->second.failed > mostFailed || failures->second.lost > mostLost)) {
            LOGF(NSPW, WARNING, "DXGI skipping display %s after repeated capture failures\n", name);
            return true;
        }
        LOGF(NSPW, DBG1, "DXGI using display %s\n", name);
        return false;
    });
    return *std::move(outputs);
}

// Null when the display can't be duplicated.
std::unique_ptr<ScreenCaptureWinDXGI::Output> ScreenCaptureWinDXGI::duplicate(
    const DisplayOutput& output) {
    const auto device = m_duplication->device(output.adapter);
    if (!device) {
        LOGF(NSPW, DBG1, "DXGI failed to create device %08x\n", device.code());
        return nullptr;
    }
    auto frames = m_duplication->duplicate(output, **device);
    if (!frames) {
        LOGF(NSPW, DBG1, "DXGI failed to duplicate1 %08x\n", frames.code());
        return nullptr;
    }
    auto duplicated = std::make_unique<Output>(output, *device, *std::move(frames));
    return canConvert(*duplicated) ? std::move(duplicated) : nullptr;
}

// Some adapters promise frames in our format and then don't keep it. Only a frame can tell.
bool ScreenCaptureWinDXGI::canConvert(Output& output) {
    const int format = output.frames->format();
    if (format == Texture::Bgra)
        return true;
    if (!output.frames->canConvert() || nonBgraDisabled) {
        LOGF(NSPW, DBG1, "DXGI unsupported format %d\n", format);
        return false;
    }
    constexpr int attempts = 5;
    for (int i = 0; i < attempts && !output.picture; ++i) {
        const auto frame = nextFrame(output, "DXGI frame", frameWait);
        if (!frame && frame.code() != host::Error::TimedOut)
            break;
    }
    if (output.picture) {
        LOGF(NSPW, INFO, "DXGI display scanout format %d, frames negotiated to BGRA8\n", format);
        return true;
    }
    LOGF(NSPW, WARNING, "DXGI display scanout format %d failed conversion probe\n", format);
    return false;
}

host::Result<DisplayFrame> ScreenCaptureWinDXGI::nextFrame(Output& output, const char* road,
                                                           std::chrono::milliseconds limit) {
    auto frame = output.frames->next(limit);
    if (!frame)
        return frame;
    if (frame->texture && frame->texture->format != Texture::Bgra) {
        const int format = frame->texture->format;
        if (!nonBgraDisabled.exchange(true))
            LOGF(NSPW, WARNING,
                 "%s in unexpected format %d, disabling DXGI for non-BGRA8 displays\n", road,
                 format);
        return host::Failure{wrongFormat};
    }
    if (frame->texture) {
        output.picture = frame->texture;
        const Rectangle area = toRectangle(output.facts.area);
        if (frame->changed.empty())
            output.uncopied = area;
        for (const host::Rect& part : frame->changed)
            output.uncopied.unite(
                toRectangle({area.x + part.x, area.y + part.y, part.width, part.height}));
    }
    // Later, as nobody else may be called while the locks are held.
    CallDelegator& thread = m_device.context().getCallDelegator();
    if (frame->lastPointerUpdate > output.lastPointerUpdate) {
        output.lastPointerUpdate = frame->lastPointerUpdate;
        thread.defer([&device = m_device] { device.eventPointerMoved.emit(); });
        if (frame->hasPointerShape)
            thread.defer([&device = m_device] { device.eventPointerShapeChanged.emit(); });
    }
    return frame;
}

void ScreenCaptureWinDXGI::capture(const Rectangle& part, Size, std::vector<MoveRect>*, Region*) {
    if (!m_device.isThreadRunning() || isSecure())
        return;
    bool isGood = true;
    if (isPrivate()) {
        LOG(NSPW, WARNING) << "DXGI with Privacy, resetting";
        isGood = false;
    } else {
        const std::lock_guard lock(*m_mutex);
        const auto buffer = frameBuffer();
        const std::lock_guard drawing(buffer->mutex());
        for (size_t i = 0; i < m_outputs.size() && isGood; ++i) {
            const Rectangle visible = part.intersect(toRectangle(m_outputs[i]->facts.area));
            isGood = visible.isEmpty() || captureOutput(*m_outputs[i], visible);
        }
    }
    if (!isGood)
        eventReset.emit();
}

bool ScreenCaptureWinDXGI::captureOutput(Output& output, const Rectangle& part) {
    const std::string& name = output.facts.name;
    const auto findWanted = [&] {
        Region wanted = output.uncopied;
        wanted.intersect(part);
        return wanted;
    };
    // What is left of an earlier frame doesn't wait for the next one.
    const auto frame = nextFrame(output, "DXGI frame", findWanted().isEmpty() ? frameWait : 0ms);
    if (!frame && frame.code() != host::Error::TimedOut) {
        Failures& failures = m_failures[name];
        ++(frame.code() == host::Duplication::accessLost ? failures.lost : failures.failed);
        LOGF(NSPW, WARNING,
             "DXGI failed to capture frame on %s, resetting [%X] (lost %d, failed %d)\n",
             name.c_str(), frame.code(), failures.lost, failures.failed);
        return false;
    }
    const Region wanted = findWanted();
    if (wanted.isEmpty())
        return true;
    const auto bytes = output.frames->map(*output.picture);
    if (!bytes) {
        const int failed = ++m_failures[name].failed;
        LOGF(NSPW, WARNING, "DXGI mapping failure on %s, resetting [%X] (failed %d)\n",
             name.c_str(), bytes.code(), failed);
        return false;
    }
    m_failures.erase(name);
    copyPixels(output, *bytes, wanted);
    output.uncopied.subtract(wanted);
    return true;
}

namespace {

// False when the display has been turned since.
bool rotate(const Texture& frame, const uint8_t* rows, Rotation rotation, const PixelBlock& to) {
    const bool isTurned = rotation != Rotation::By180;
    if (to.width() != (isTurned ? frame.height : frame.width) ||
        to.height() != (isTurned ? frame.width : frame.height))
        return false;
    const auto mode = rotation == Rotation::By90    ? libyuv::kRotate90
                      : rotation == Rotation::By180 ? libyuv::kRotate180
                                                    : libyuv::kRotate270;
    return libyuv::ARGBRotate(rows, frame.stride(), to.row(0), int(to.stride()), frame.width,
                              frame.height, mode) == 0;
}

}  // namespace

void ScreenCaptureWinDXGI::copyPixels(const Output& output, const uint8_t* bytes,
                                      const Region& wanted) {
    const Texture& frame = *output.picture;
    const Rectangle area = toRectangle(output.facts.area);
    // Bitmaps only read what they borrow from a copy's source.
    auto* const rows = const_cast<uint8_t*>(bytes);
    BitmapBuffer picture;
    const Rotation rotation = output.facts.rotation;
    if (rotation == Rotation::None || rotation == Rotation::Unspecified) {
        Buffer borrowed;
        borrowed.borrow(rows, uint32_t(frame.bytes.size()));
        picture.assignBuffer(borrowed, formats::xrgb32,
                             {uint16_t(frame.width), uint16_t(frame.height)});
    } else {
        picture.Resize(area.size(), formats::xrgb32);
        if (!rotate(frame, rows, rotation, picture.pixels()))
            return;
    }
    for (const Rectangle& part : wanted.rectangles()) {
        const auto partFrom = [&](Point origin) {
            return toRectangle({part.x - origin.x, part.y - origin.y, part.width, part.height});
        };
        picture.blitUnscaled(*frameBuffer(), partFrom(area.origin()), partFrom(m_origin).origin());
    }
}

std::optional<ScreenCaptureMethod::GpuFrame> ScreenCaptureWinDXGI::AcquireGPUResidentFrame() {
    std::unique_lock lock(*m_mutex);
    if (!m_device.isThreadRunning() || isSecure() || isPrivate() || m_outputs.size() != 1)
        return std::nullopt;
    Output& output = *m_outputs.front();
    const auto frame = nextFrame(output, "GPU path: frame", frameWait);
    if (!frame && frame.code() != host::Error::TimedOut) {
        lock.unlock();
        LOGF(NSPW, WARNING, "GPU path: AcquireGPUResidentFrame failed [%X]\n", frame.code());
        eventReset.emit();
        return std::nullopt;
    }
    return GpuFrame{frame ? frame->texture : nullptr, output.device, output.facts.rotation, m_mutex,
                    std::move(lock)};
}

}  // namespace nspw
