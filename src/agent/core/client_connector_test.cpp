#include "agent/core/client_connector.h"

#include <gtest/gtest.h>

#include <filesystem>
#include <set>

#include "config/ini_file_config_db.h"
#include "host/clock.h"
#include "host/testing.h"
#include "runtime/clocks.h"

using namespace std::chrono_literals;

namespace {

class Connector : public testing::Test {
protected:
    Connector() { set("reconnect_epoch", 100); }

    static void setNow(int64_t seconds) {
        host::shiftClocks(
            std::chrono::microseconds(seconds * 1'000'000 - clocks::wallMicroseconds()), {});
    }
    void set(const char* key, int64_t value) {
        m_store.setValue(key, std::to_string(value), "Active");
    }
    int64_t get(const char* key) { return std::stoll(m_store.getValue(key, "0", "Active")); }
    // By the grid, when the clock says that.
    int64_t untilNext(int64_t wall) {
        const CClientConnector::Moment now{.wall = wall, .monotonic = 5000};
        CClientConnector connector(m_store, "Active", now);
        EXPECT_EQ(connector.Decide(now), CClientConnector::Connect);
        return connector.nextDecision(now) - now.monotonic;
    }

    const host::TestHost m_machine;
    CINIFileConfigDB m_store{m_machine.path() + "settings.ini"};
};

TEST_F(Connector, spreadsConnectionsOverAGrid) {
    EXPECT_EQ(untilNext(1'000'000'000), 24);  // of 10000 / 300 = 33 seconds

    const struct {
        int count, rate, wait;
    } cases[] = {
        {1000, 300, 3},
        {500, 300, 3},  // on the grid: a full period
        {1'000'000, 100, 3600 - (1'000'000'000 - 100) % 3600},
    };
    for (const auto& [count, rate, wait] : cases) {
        set("client_count", count);
        set("average_connections_per_second", rate);
        EXPECT_EQ(untilNext(1'000'000'000), wait) << count;
    }
}

TEST_F(Connector, connectsHalfAsOftenEachTimeItIsSlowedDown) {
    const CClientConnector::Moment now{.wall = 1'000'000'000, .monotonic = 5000};
    CClientConnector connector(m_store, "Active", now);
    set("reconnect_epoch", now.wall);
    for (const int64_t period : {66, 133, 270, 555, 1111}) {
        connector.SlowDown(5000, now);
        EXPECT_EQ(untilNext(now.wall), period);
        EXPECT_EQ(get("slow_reconnect_end"), now.wall + 3600);
    }
    for (int i = 0; i < 10; ++i)
        connector.SlowDown(3600, now);
    EXPECT_EQ(get("slow_reconnect_factor"), 512);

    connector.SlowDown(60, {.wall = now.wall + 4000, .monotonic = 9000});  // that one is over
    EXPECT_EQ(get("slow_reconnect_factor"), 2);
}

TEST_F(Connector, beginsAnewWhenConfigured) {
    setNow(1'000'000'000);
    CClientConnector connector(m_store, "Active", {});
    const auto configure = [&] {
        connector.Configure({.clientCount = 0,
                             .minReconnectDelay = 1,
                             .connectionsPerSecond = 10,
                             .respawnInterval = 5,
                             .proxyDetectInterval = 10,
                             .nodesCount = ~uint64_t(0)});
        return get("reconnect_epoch");
    };
    std::set<int64_t> phases;
    for (int i = 0; i < 10; ++i) {
        phases.insert(configure());
        EXPECT_EQ(connector.Decide({}), CClientConnector::Connect);
        EXPECT_EQ(connector.Decide({}), CClientConnector::Wait);
    }
    EXPECT_GT(phases.size(), 5u) << "they also differ in copies of one machine";
    EXPECT_EQ(get("client_count"), 1);
    EXPECT_EQ(get("nodes_count"), 2147483647);

    host::shiftClocks(900s, 900s);
    EXPECT_EQ(connector.Decide({}), CClientConnector::DetectProxy);
    EXPECT_EQ(connector.Decide({}), CClientConnector::Respawn);
    EXPECT_EQ(connector.Decide({}), CClientConnector::Connect) << "should nobody follow it";
}

TEST_F(Connector, keepsItsTurnForTheNextProcess) {
    set("client_count", 1'000'000);
    CClientConnector connector(m_store, "Active", {});
    connector.Decide({});
    const int64_t turn = connector.nextDecision({});
    connector.keepTurn({});
    for (const bool isKept : {true, false}) {  // for one only
        CClientConnector next(m_store, "Active", {});
        EXPECT_EQ(next.hasKeptTurn(), isKept);
        EXPECT_EQ(next.Decide({}), isKept ? CClientConnector::Wait : CClientConnector::Connect);
        if (isKept) {
            EXPECT_NEAR(next.nextDecision({}), turn, 1);
        }
    }
}

TEST_F(Connector, doesntWaitForTimesOfAClockThatWasWrong) {
    constexpr int64_t aYear = 365 * 86400;
    const int64_t now = clocks::wallSeconds();
    set("reconnect_timestamp", now + aYear);
    set("slow_reconnect_end", now + aYear);
    EXPECT_EQ(CClientConnector(m_store, "Active", {}).Decide({}), CClientConnector::Connect);
    CClientConnector(m_store, "Active", {}).SlowDown(60, {});
    EXPECT_EQ(get("slow_reconnect_factor"), 2);

    set("proxy_detect_timestamp", now + aYear);
    CClientConnector connector(m_store, "Active", {});
    EXPECT_EQ(connector.Decide({}), CClientConnector::DetectProxy);
    host::shiftClocks(std::chrono::seconds(-aYear), 0s);
    EXPECT_EQ(connector.Decide({}), CClientConnector::DetectProxy);
    EXPECT_EQ(connector.Decide({}), CClientConnector::Connect);
}

TEST_F(Connector, waitsAlsoIn1970) {
    setNow(40);
    CClientConnector connector(m_store, "Active", {});
    EXPECT_EQ(connector.Decide({}), CClientConnector::Connect);
    EXPECT_EQ(connector.Decide({}), CClientConnector::Wait);
}

TEST_F(Connector, keepsToItsPlanWhileTheSettingsCantBeRead) {
    set("client_count", 1'000'000);
    CClientConnector connector(m_store, "Active", {});
    connector.Decide({});
    const std::string file = m_machine.path() + "settings.ini";
    std::filesystem::remove(file);
    std::filesystem::create_symlink(file, file);  // fails as without free descriptors
    EXPECT_EQ(connector.Decide({}), CClientConnector::Wait);
    connector.SlowDown(60, {});
    connector.SlowDown(60, {});
    connector.CalcReconnectTimestamp({});
    EXPECT_EQ(connector.Decide({}), CClientConnector::Wait);
}

TEST_F(Connector, waitsAlsoWhenNothingCanBeStored) {
    CINIFileConfigDB lost(m_machine.path() + "missing/settings.ini");
    CClientConnector connector(lost, "Active", {});
    EXPECT_EQ(connector.Decide({}), CClientConnector::Connect);
    EXPECT_EQ(connector.Decide({}), CClientConnector::Wait);
}

}  // namespace
