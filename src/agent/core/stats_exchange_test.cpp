#include "agent/core/stats_exchange.h"

#include <gtest/gtest.h>

#include "agent/common/testing.h"
#include "agent/core/logic.h"
#include "config/testing.h"
#include "host/clock.h"
#include "peers/appliance.h"

using namespace std::chrono_literals;
using wire::HarlenClient;

namespace {

class Statistics : public testing::Test {
protected:
    Statistics() {
        m_appliance.on("thinHarlenAuthenticate",
                       {"send thinHarlenAuthenticateSuccess key= updateToken=TOKEN"});
        onQueue([this] {
            m_logic.emplace(m_process, m_process.settings());
            m_logic->stats().eventConsoleStatsRequested.connect(&m_console, [] {});
            m_logic->housekeeping(m_process.settings());
        });
        while (m_process.next() != "onConnectionStateChanged connected") {
        }
    }
    ~Statistics() override {
        onQueue([this] { m_logic.reset(); });
    }

    void onQueue(Task run) {
        m_process.eventContext().getCallDelegator().defer(std::move(run));
        m_process.eventContext().settle();
    }
    // With nobody who answers at the console.
    template <class Attribute>
    void ask(std::chrono::seconds thenWait) {
        StatsExchange::StatsSelection wanted;
        wanted.set(Attribute::ordinal);
        onQueue([&] { m_logic->stats().request(wanted); });
        host::shiftClocks(thenWait, thenWait);
    }
    nlohmann::json answer() { return m_appliance.wait("thinHarlenStatsUpdate")["statistics"]; }

    using StatsExchange = harlen::StatsExchange;

    host::TestHost m_machine;
    TestSite m_site{{"PRODUCT", "tolvane"}};
    peers::Appliance m_appliance{m_machine, m_site};
    harlen::TestAgent m_process{m_machine};
    std::optional<harlen::HarlenClientLogic> m_logic;
    signals::has_slots m_console;
};

TEST_F(Statistics, tellWhatWasClearedWhileNobodyAsked) {
    m_machine.set({{"computerName", "PC7"}, {"drives", {{"/data", 40}}}});
    ask<HarlenClient::i_disk>(10s);
    EXPECT_EQ(answer(), nlohmann::json({{"disk", {{"/data", "40"}}}}));
    m_machine.set({{"drives", {{"/data", nullptr}}}});
    ask<HarlenClient::i_computerName>(10s);
    EXPECT_EQ(answer(), nlohmann::json({{"computerName", "PC7"}}));
    ask<HarlenClient::i_disk>(10s);
    EXPECT_EQ(answer(), nlohmann::json({{"disk", nlohmann::json::object()}}));
}

TEST_F(Statistics, comeAtOnceFromAProcessThatHasNoOtherAtTheConsole) {
    m_machine.set({{"computerName", "PC7"}});
    m_console.disconnect_all();
    StatsExchange::StatsSelection wanted;
    wanted.set(HarlenClient::i_computerName::ordinal);
    wanted.set(HarlenClient::i_consoleUser::ordinal);
    onQueue([&] { m_logic->stats().request(wanted); });
    const auto told = answer();
    EXPECT_EQ(told["computerName"], "PC7");
    EXPECT_NE(told["consoleUser"], "");
    EXPECT_FALSE(told.contains("operatingSystem"));
}

TEST_F(Statistics, comeHoweverOftenTheyAreAskedFor) {
    m_machine.set({{"computerName", "PC7"}});
    ask<HarlenClient::i_disk>(6s);
    ask<HarlenClient::i_computerName>(6s);
    EXPECT_EQ(answer(), nlohmann::json({{"computerName", "PC7"}}));
}

}  // namespace
