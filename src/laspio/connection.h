#pragma once

#include <cstddef>
#include <cstdint>
#include <deque>
#include <memory>
#include <string>

#include "laspio/bandwidth_tracker.h"
#include "laspio/properties.h"
#include "laspio/protocol_handler.h"
#include "laspio/sel_timer.h"
#include "laspio/stream.h"
#include "runtime/signals.h"
#include "runtime/timer.h"

namespace laspio {

class SocketEventLoop;

// A connection on an event loop, with the handlers that speak its protocols one after another:
//
//     auto connection = std::make_unique<laspio::Connection>(
//         std::make_unique<laspio::TCPStream>(std::move(socket)));
//     connection->setName("HarlenClient");
//     connection->addProtocolHandler(std::make_unique<LoginHandler>());
//     connection->addProtocolHandler(std::make_unique<SessionHandler>());
//     loop.addConnection(std::move(connection));
//
// Once it is on the loop, only the loop's thread may touch it.
class Connection {
public:
    // While that much output waits, nothing is read.
    static constexpr size_t maximumWriteBuffer = 102400;

    explicit Connection(std::unique_ptr<Stream> stream);
    Connection(const Connection&) = delete;
    Connection& operator=(const Connection&) = delete;

    void setName(const std::string& name);
    const std::string& name() const { return m_name; }  // as the log has it
    void addProtocolHandler(std::unique_ptr<ProtocolHandler> handler);

    Stream& stream() const { return *m_stream; }
    Properties& properties() { return m_properties; }
    BandwidthTracker& bandwidth() { return m_bandwidth; }
    SocketEventLoop* eventLoop() const { return m_eventLoop; }  // none before it is added to one

    // Asks for a step.
    void trigger();
    // Only on a loop.
    std::unique_ptr<SELTimer> createTimer() { return std::make_unique<SELTimer>(*this); }

private:
    friend class SocketEventLoop;

    StepStatus step();
    void onWritable();
    // No more steps: it ends when its output has been sent, or after 10 seconds.
    void finish();
    bool isWriteQuotaExhausted() const {
        return m_bandwidth.isEnabled() && m_bandwidth.remaining() == 0;
    }
    bool isFinishing() const { return m_finishTimer != nullptr; }
    void onDrainTimeout();

    SocketEventLoop* m_eventLoop = nullptr;
    std::unique_ptr<Stream> m_stream;
    std::string m_name;
    Properties m_properties;
    BandwidthTracker m_bandwidth;
    std::unique_ptr<SELTimer> m_quotaTimer;
    std::unique_ptr<ev::Timer> m_finishTimer;

    // The loop's own notes.
    bool m_isTriggered = false;
    int m_interest = 0;  // what its waiter looks for

    // The first one has its turn. When they end, they may still use all of the above.
    std::deque<std::unique_ptr<ProtocolHandler>> m_handlers;
    signals::has_slots m_slots;  // last
};

}  // namespace laspio
