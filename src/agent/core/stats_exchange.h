#pragma once

#include <cstdint>
#include <memory>

#include "agent/common/events.h"
#include "platform/environment.h"
#include "runtime/timer.h"

namespace harlen {

class HarlenClientLogic;

// Tells the appliance what it wants to know of the endpoint.
//
// Some of it can only be seen in the session of the user at the console. So a request goes on to
// the processes there, and is answered with what the first of them submits or, when none does,
// after ten seconds without it. But not within the first second, for which the CPU load is
// measured; so nobody keeps the service busy by asking again and again. When nobody has connected
// to hear of requests, this process sees to all of it itself, at once.
class StatsExchange {
public:
    using StatsSelection = HarlenClientEvents::StatsSelection;

    explicit StatsExchange(HarlenClientLogic& logic);

    // While an answer is due, this only changes what will be in it.
    void request(const StatsSelection& wanted);
    // For a user who has just come to the console. Whoever calls it again and again neither puts
    // off an answer that is due, nor has the console asked each time.
    void repeatRequest();
    // What nobody waits for any more is dropped, and so is what the appliance wouldn't take.
    void submit(const wire::HarlenClient& consoleStats);

    // Sends the whole record at once, with what this process sees itself.
    void sendAll();
    // An appliance that has just been connected gets all it asks for, later only what has changed.
    void startAnew() { m_sent = {}; }

    signals::signal<StatsSelection> eventConsoleStatsRequested;

private:
    void send(const StatsSelection& wanted);
    void askConsole();
    void answer();
    // Returns what it has written, which may be more than is wanted.
    StatsSelection collect(wire::HarlenClient& record, const StatsSelection& wanted);

    HarlenClientLogic& m_logic;
    wire::HarlenClient m_sent;  // each fact as this connection has had it last
    StatsSelection m_requested;

    int64_t m_requestTime = 0;  // monotonic milliseconds
    int64_t m_lastAsked = 0;    // likewise
    PerformanceSampler m_sampler;
    bool m_isRepeatWanted = false;  // after the answer
    bool m_isConsoleAwaited = false;
    wire::HarlenClient m_console;  // what it has submitted
    std::unique_ptr<ev::Timer> m_answerTimer;
    signals::has_slots m_slots;  // last
};

}  // namespace harlen
