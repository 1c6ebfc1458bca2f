#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <string_view>

#include "laspio/sel_timer.h"
#include "laspio/stream.h"
#include "runtime/signals.h"

namespace laspio {

class Connection;
class SocketEventLoop;

enum class StepStatus {
    Running = 1,
    Finished = 2,  // the connection's next handler takes over
    Close = 3,     // the connection
};

// Speaks one protocol on a connection, or one phase of it. It lives on the event loop's thread
// and never blocks there.
//
//     class Echo : public laspio::ProtocolHandler {
//         using ProtocolHandler::ProtocolHandler;
//         StepStatus process(Stream& stream) override {
//             queueOutput(stream.readData());
//             stream.consume(stream.readData().size());
//             return StepStatus::Running;
//         }
//     };
//
// It is stepped when input has come, when output that was queued has all been sent, and when
// somebody triggers it. Input that it leaves in the stream brings it back at once, so keep the
// beginning of a message that isn't complete yet elsewhere.
class ProtocolHandler {
public:
    // The connection is closed when nothing has come in for that time.
    explicit ProtocolHandler(int64_t timeoutMs) : m_timeoutMs(timeoutMs) {}
    virtual ~ProtocolHandler() = default;
    ProtocolHandler(const ProtocolHandler&) = delete;
    ProtocolHandler& operator=(const ProtocolHandler&) = delete;

    // Before the first process(), which follows even when this calls finish().
    virtual void onStart(Stream&) {}
    // Takes input from the stream. What it throws closes the connection.
    virtual StepStatus process(Stream& stream) = 0;
    // Nothing has come in for too long: the connection is about to be closed.
    virtual void onTimeout() {}

    // Sends bytes as soon as it is this handler's turn. A large text that is shared anyway isn't
    // copied: queueOutput(SharedString(message, &message->payload)).
    void queueOutput(const SharedString& bytes);
    void queueOutput(std::string_view bytes);

    // With the next step, and with all output that was queued before. Then the next handler has
    // its turn, or the connection ends.
    void finish();
    void closeConnection();

    void trigger();
    void setStreamReadTimeout(int64_t milliseconds);
    std::unique_ptr<SELTimer> createTimer();  // from onStart() on

    // None before the handler has been added to one, and no loop before that has one.
    Connection* connection() const { return m_connection; }
    SocketEventLoop* eventLoop() const;

private:
    friend class Connection;

    StepStatus step(Stream& stream);
    bool isTimedOut(const Stream& stream);
    void restartReadTimer(int64_t milliseconds);

    Connection* m_connection = nullptr;
    int64_t m_timeoutMs;
    std::unique_ptr<SELTimer> m_readTimer;  // from the first step on
    bool m_isTimeoutDue = false;
    bool m_needsStart = true;
    StepStatus m_status = StepStatus::Running;
    std::string m_earlyOutput;   // from before its turn
    signals::has_slots m_slots;  // last
};

}  // namespace laspio
