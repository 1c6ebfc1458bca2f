#pragma once

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <algorithm>
#include <deque>
#include <string>
#include <string_view>

#include "agent/common/testing.h"
#include "agent/session/protocol_thread.h"
#include "config/testing.h"
#include "log/config.h"
#include "peers/appliance.h"

namespace harlen {

// Everything that is logged.
class WholeLog {
public:
    WholeLog() {
        for (size_t i = 0; i < tavlo::categoryCount; ++i)
            m_categories.emplace_back(tavlo::Category(i));
    }
    bool contains(std::string_view part) const {
        return std::ranges::any_of(m_categories,
                                   [&](const auto& category) { return category.contains(part); });
    }

private:
    std::deque<tavlo::Capture> m_categories;
};

// A session with an appliance. What the session tells the agent's logic arrives at the test:
//
//     logIn();
//     m_appliance.tell({"send thinHarlenUnharl reason=retired"});
//     EXPECT_EQ(m_agent.next(), "unharl");
class SessionTest : public testing::Test {
protected:
    SessionTest() {
        HarlenClientEvents& events = m_session.events();
        hear(events.eventConnectionState,
             [this](HarlenClientState state) { m_agent.note(toString(state)); });
        hear(events.eventConnectionEnded, [this](const ConnectionEnd& end) {
            m_end = end;
            m_agent.note("disconnected");
        });
        hear(events.eventUnharl, [this] { m_agent.note("unharl"); });
        hear(events.eventConfigChanged,
             [this](const wire::HarlenClientConfig& config) { m_config = config; });
        hear(events.eventStatsRequested, [this](const HarlenClientEvents::StatsSelection& wanted) {
            wire::HarlenClient record;
            record.computerName.set("LAB7");
            record.fqdn.set("lab7.example");
            m_session.uploadStats(record, wanted);
        });
        hear(events.eventSpawnSession,
             [this](const wire::SpawnHarlenClientSupportSessionDetails& details) {
                 m_agent.note("session " + *details.supportSessionStartInfo);
             });
        m_session.start();
    }

    void logIn() {
        m_session.requestConnect(m_appliance.host());
        EXPECT_EQ(m_agent.next(), "connecting");
        EXPECT_EQ(m_agent.next(), "connected");
    }

    const WholeLog m_log;
    host::TestHost m_machine;
    TestSite m_site;
    peers::Appliance m_appliance{m_machine, m_site};
    TestAgent m_agent{m_machine};
    wire::HarlenClientConfig m_config;  // of the service queue's thread
    ConnectionEnd m_end;                // likewise
    HarlenClientProtocolThread m_session{m_agent};

private:
    template <class Signal, class Slot>
    void hear(Signal& signal, Slot slot) {
        signal.connect(&m_slots, slot, m_agent.eventContext().getCallDelegator(),
                       signals::Delivery::AlwaysQueued);
    }

    signals::has_slots m_slots;
};

}  // namespace harlen
