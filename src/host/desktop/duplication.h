#pragma once

#include <chrono>
#include <cstdint>
#include <functional>
#include <memory>
#include <string>
#include <vector>

#include "host/desktop/screen.h"
#include "host/error.h"

// Frames of the displays as they change, so that nothing is copied while nothing happens.
namespace host {

// A picture in a graphics adapter's memory.
struct Texture {
    enum Format { Rgba = 28, OneByte = 61, Bgra = 87 };  // the others have other numbers

    Texture(int w, int h, int f)
        : width(w), height(h), format(f), bytes(size_t(w) * size_t(h) * size_t(pixelSize())) {}

    int pixelSize() const { return format == OneByte ? 1 : 4; }
    int stride() const { return width * pixelSize(); }

    int width;
    int height;
    int format;
    std::vector<uint8_t> bytes = {};
};

// One adapter. Only one thread may use it at a time.
class GraphicsDevice {
public:
    virtual ~GraphicsDevice() = default;

    // The processor does its work: it can't be quicker than that.
    virtual bool isProcessor() const { return true; }

    // Null: out of memory.
    virtual std::shared_ptr<Texture> createTexture(int width, int height, int format) {
        return std::make_shared<Texture>(width, height, format);
    }
    // Computes every row of a picture.
    virtual void run(int rows, const std::function<void(int y)>& kernel) {
        for (int y = 0; y < rows; ++y)
            kernel(y);
    }
};

enum class Rotation { Unspecified, None, By90, By180, By270 };

struct DisplayOutput {
    std::string name = {};  // of the display
    Rect area = {};
    int adapter = 0;
    int monitors = 1;
    bool attached = true;  // to the desktop
    Rotation rotation = Rotation::None;
};

struct DisplayFrame {
    std::shared_ptr<Texture> texture;  // before the rotation; null: only the pointer has changed
    int64_t lastPointerUpdate = 0;
    bool hasPointerShape = false;
    std::vector<Rect> changed = {};  // since the last one, from the display's corner; empty: all
};

// The frames of one output, from now on.
class DuplicatedOutput {
public:
    virtual ~DuplicatedOutput() = default;

    virtual int format() const = 0;
    virtual bool canConvert() const = 0;  // was asked to give frames as Bgra whatever the format
    // TimedOut when nothing has changed. A frame may be used until there is another.
    virtual Result<DisplayFrame> next(std::chrono::milliseconds limit) = 0;
    virtual Result<const uint8_t*> map(const Texture& texture) { return texture.bytes.data(); }
};

class Duplication {
public:
    static constexpr ErrorCode accessLost = 0x887A0026;

    virtual ~Duplication() = default;

    virtual Result<std::vector<DisplayOutput>> outputs() = 0;  // by adapter
    virtual Result<std::shared_ptr<GraphicsDevice>> device(int adapter) = 0;
    virtual Result<std::unique_ptr<DuplicatedOutput>> duplicate(const DisplayOutput& output,
                                                                GraphicsDevice& device) = 0;
};

// That of the X server which DISPLAY names, or of the desktop on Wayland. It asks for nothing
// before it is used.
std::shared_ptr<Duplication> makeDuplication();

}  // namespace host
