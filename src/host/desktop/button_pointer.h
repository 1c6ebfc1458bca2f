#pragma once

#include <mutex>

#include "host/desktop/input.h"

namespace host {

// A pointer that is told places in pixels, and buttons by the numbers that X gives them: also a
// wheel is a pair of buttons there, pressed once for each notch.
class ButtonPointer : public PointerSink {
public:
    ErrorCode send(const PointerInput& input) final;

protected:
    enum : uint8_t { wheelUp = 4, wheelDown, wheelLeft, wheelRight };

    virtual ErrorCode begin() = 0;
    virtual void move(int x, int y, bool isAbsolute) = 0;
    virtual void press(uint8_t button, bool isDown) = 0;
    virtual ErrorCode end() = 0;  // of all since begin()

private:
    struct Wheel {
        uint8_t forward, back;
        int rest = 0;
    };
    void turn(Wheel& wheel, int way);

    std::mutex m_mutex;
    Wheel m_wheel{wheelUp, wheelDown};
    Wheel m_horizontalWheel{wheelRight, wheelLeft};
};

}  // namespace host
