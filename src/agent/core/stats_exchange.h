#pragma once

#include <memory>

#include "agent/common/events.h"
#include "runtime/timer.h"

namespace harlen {

class HarlenClientLogic;

// Tells the appliance what it wants to know of the endpoint.
//
// Some of it can only be seen in the session of the user at the console. So a request goes on to
// the processes there, and is answered with what the first of them submits or, when none does,
// after ten seconds without it.
class StatsExchange {
public:
    using StatsSelection = HarlenClientEvents::StatsSelection;

    explicit StatsExchange(HarlenClientLogic& logic);

    void request(const StatsSelection& wanted);
    void repeatRequest();
    // What nobody waits for any more is dropped.
    void submit(const wire::HarlenClient& consoleStats);

    // Sends the whole record at once, with what this process sees itself.
    void sendAll();
    // An appliance that has just been connected gets all it asks for, later only what has changed.
    void startAnew() { m_isFirst = true; }

    signals::signal<StatsSelection> eventConsoleStatsRequested;

private:
    // Returns what it has written, which may be more than is wanted.
    StatsSelection collect(wire::HarlenClient& record, const StatsSelection& wanted) const;

    HarlenClientLogic& m_logic;
    wire::HarlenClient m_record;  // as last sent
    StatsSelection m_requested;
    bool m_isPending = false;
    bool m_isFirst = true;
    std::unique_ptr<ev::Timer> m_timeout;
    signals::has_slots m_slots;  // last
};

}  // namespace harlen
