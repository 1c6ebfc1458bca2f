/*
 * Plays the days of single agents against ConnectionPlan without a network or real waiting. A
 * FleetAgent carries the clock, the settings and the plan; the tests tell the plan what happens
 * and look at the next step. The first part takes a table of happenings through a small and a
 * large fleet, for active and passive agents, and checks how long the next attempt is away. The
 * tests of Nodes ask which host the agent ends up at while some hosts fail or are full. Where a
 * wait is partly random, the tests check bounds or repeat it.
 */
#include "agent/core/connection_plan.h"

#include <gtest/gtest.h>

#include <functional>
#include <set>

#include "agent/core/testing.h"

namespace {

using harlen::Appliance;
using harlen::ConnectionPlan;
using harlen::FleetAgent;
using Step = ConnectionPlan::Step;

constexpr int64_t interval = 86400;  // between two check-ins

// The last three are the expected waits in seconds: the longest one for Soon, the distance between
// two turns, and that distance when the appliance is busy. In the large fleet 50'000 agents at 20
// a second need 2500 seconds for one round.
struct Fleet {
    const char* size;
    uint64_t count, connectionsPerSecond;
    int64_t soon, period, slowPeriod;
};
constexpr Fleet fleets[] = {{"small", 100, 300, 4, 3, 27}, {"large", 50'000, 20, 51, 2500, 3600}};

enum When {
    AtOnce,
    Soon,         // with all who have lost the appliance, or right after them
    InTurn,       // at the next moment of the grid
    Slowly,       // of a grid that is less dense
    AfterMinute,  // of the usual one
    CheckIn,      // a passive agent's regular one
    Never,
};

// The connection lasts for the given seconds; less than 60 count as short. The heartbeat is stored
// because a plan that is created later reads its last contact from the settings.
void breakOff(FleetAgent& agent, int64_t after, const harlen::ConnectionEnd& end = {}) {
    agent.connect();
    agent.pass(after);
    agent.settings.setOnlineHeartbeat(agent.now.wall);
    agent.plan().ended(end, agent.now);
}

// No log-in is reported between the attempt and its end, so the plan takes this for a failed
// attempt.
void fail(FleetAgent& agent, const harlen::ConnectionEnd& end = {}) {
    agent.pass(interval);  // so that it wants to connect
    agent.untilNextAttempt();
    agent.plan().ended(end, agent.now);
}

using Happening = std::function<void(FleetAgent&)>;

Happening times(int count, const Happening& happen) {
    return [=](FleetAgent& agent) {
        for (int i = 0; i < count; ++i)
            happen(agent);
    };
}

// Before its turn has come, as a user wants it.
void failAtOnce(FleetAgent& agent, const harlen::ConnectionEnd& end) {
    // Asking skips the wait, so that several failures fall within the ten minutes in which the
    // plan counts them.
    agent.plan().ask();
    agent.untilNextAttempt();
    agent.plan().ended(end, agent.now);
}

void beThrownOut(FleetAgent& agent) {
    breakOff(agent, 5);
}
void findBusy(FleetAgent& agent) {
    failAtOnce(agent, {.isBusy = true});
}
void beRefused(FleetAgent& agent) {
    failAtOnce(agent, {.isRefused = true});
}
void findNetworkInVain(FleetAgent& agent) {
    agent.plan().changed(agent.now);
    agent.untilNextAttempt();
    agent.plan().ended({}, agent.now);
}

// Each row starts from a connection of a minute that has done its work, and names the wait that is
// expected after the happening, first for an active agent, then for a passive one.
const struct {
    const char* what;
    Happening happen;
    When active, passive;
} cases[] = {
    {"it starts", [](auto& agent) { agent.start(); }, AtOnce, CheckIn},
    {"a good connection breaks", [](auto& agent) { breakOff(agent, 60); }, Soon, Soon},
    {"a third one breaks that has just begun", times(3, beThrownOut), Soon, Soon},
    {"a fourth one", times(4, beThrownOut), AfterMinute, AfterMinute},
    {"another one, and there is another way",
     [](auto& agent) {
         // Two short connections are still among the three that are allowed, so the other way may
         // be tried at once.
         breakOff(agent, 5);
         breakOff(agent, 5, {.wasUseless = true, .isAnotherWayNext = true});
     },
     AtOnce, AtOnce},
    {"the check-in is done", [](auto& agent) { breakOff(agent, 0, {.isDone = true}); }, Soon,
     CheckIn},
    {"an attempt fails", [](auto& agent) { fail(agent); }, Soon, Soon},
    {"another one", times(2, [](auto& agent) { fail(agent); }), InTurn, InTurn},
    {"one fails after a check-in of seconds",
     [](auto& agent) {
         // Five seconds are short, but work that is done earns a quick try all the same, so the
         // failure after it costs only a short wait.
         breakOff(agent, 5, {.isDone = true});
         fail(agent);
     },
     Soon, Soon},
    {"the appliance is busy for long",
     [](auto& agent) {
         // Once the interval has passed, the check-in is due for a passive agent too, and what is
         // left of the wait comes from its policy.
         agent.pass(interval);
         times(5, findBusy)(agent);
     },
     Slowly, Slowly},
    {"it was, but has let the agent in since then",
     [](auto& agent) {
         // The interval needn't pass here, as a connection that breaks before its work is done
         // leaves a check-in owed. The log-in ends the slowness; of the two failures after it the
         // first uses up the quick try, so the second waits for a regular turn.
         times(5, findBusy)(agent);
         breakOff(agent, 60);
         times(2, [](auto& each) { failAtOnce(each, {}); })(agent);
     },
     InTurn, InTurn},
    {"the appliance refuses its key",
     [](auto& agent) {
         // A refusal doesn't use the quick try, so even the first one waits for the turn.
         agent.pass(interval);
         beRefused(agent);
     },
     InTurn, InTurn},
    {"for the fourth time",
     [](auto& agent) {
         agent.pass(interval);
         // Three refusals within ten minutes get the usual turn. The fourth has its turn reckoned
         // from a minute later.
         times(4, beRefused)(agent);
     },
     AfterMinute, AfterMinute},
    {"the network is back for the third time",
     [](auto& agent) {
         fail(agent);
         times(2, findNetworkInVain)(agent);
         agent.plan().changed(agent.now);
     },
     AtOnce, AtOnce},
    {"for the fourth time",
     [](auto& agent) {
         // For an active agent the fourth change within ten minutes is ignored, and the turn from
         // the last failure stands. A passive one is owed a check-in after each change.
         fail(agent);
         times(3, findNetworkInVain)(agent);
         agent.plan().changed(agent.now);
     },
     InTurn, AtOnce},
    {"a user wants it",
     [](auto& agent) {
         fail(agent, {.isBusy = true});
         agent.plan().ask();
     },
     AtOnce, AtOnce},
    {"a user doesn't want it",
     [](auto& agent) {
         // The change of network comes last because it would otherwise bring the agent back at
         // once.
         breakOff(agent, 60);
         agent.plan().disable();
         agent.plan().changed(agent.now);
     },
     Never, Never},
    {"a user wants it again",
     [](auto& agent) {
         agent.plan().disable();
         agent.plan().enable();
     },
     AtOnce, AtOnce},
    {"it starts afresh, as the appliance has been away for an hour",
     [](auto& agent) {
         fail(agent);
         // Each attempt that next() begins is ended as a failure, second by second, until the plan
         // wants a new process. The one that starts then has to keep its place on the grid and not
         // connect at once, as it does in the first row.
         while (agent.plan().next(agent.now).kind != Step::Respawn) {
             if (!agent.plan().isIdle())
                 agent.plan().ended({}, agent.now);
             agent.pass(1);
         }
         agent.start();
     },
     InTurn, InTurn},
};

// Turns a kind of wait into bounds, and checks for those in turn that the attempt fell on a moment
// of the grid.
void expect(When when, FleetAgent& agent, const Fleet& fleet) {
    int64_t least = 0, most = 0, grid = 0;
    switch (when) {
        case AtOnce:
            break;
        case Soon:
            most = fleet.soon;
            break;
        case InTurn:
            most = grid = fleet.period;
            break;
        case Slowly:
            most = grid = fleet.slowPeriod;
            break;
        case AfterMinute:
            least = 60;
            grid = fleet.period;
            most = least + grid;
            break;
        case CheckIn:
            least = most = interval;
            break;
        case Never:
            least = most = ConnectionPlan::never;
    }
    // This moves the agent's clock to the attempt, which the check of the grid below relies on.
    const int64_t wait = agent.untilNextAttempt();
    EXPECT_GE(wait, least);
    EXPECT_LE(wait, most);
    if (grid != 0) {
        // Right at one moment of the grid the next is a whole period away. An attempt between two
        // moments would leave less.
        EXPECT_EQ(agent.untilItsTurn(), grid) << "it was its turn";
    }
}

TEST(ConnectionPlan, knowsTheNextAttempt) {
    for (const Fleet& fleet : fleets) {
        for (const auto& [what, happen, active, passive] : cases) {
            for (const bool isPassive : {false, true}) {
                SCOPED_TRACE(std::string(isPassive ? "passive" : "active") + ", " + fleet.size +
                             " fleet: " + what);
                // A new agent for each combination, so that no counter of the plan carries over to
                // the next.
                FleetAgent agent(fleet.count, fleet.connectionsPerSecond);
                agent.settings.setConnectionType(isPassive ? HarlenClientConnectionType::Passive
                                                           : HarlenClientConnectionType::Active);
                breakOff(agent, 60, {.isDone = true});
                happen(agent);
                expect(isPassive ? passive : active, agent, fleet);
            }
        }
    }
}

// Its next attempt may be the last for long, so it mustn't come while the appliance still restarts.
TEST(ConnectionPlan, triesAgainOnlyWhenAllOthersAreBack) {
    // The first wait is random within 51 seconds. The second has to be exactly 51, the longest
    // that any other agent may take, and the repeats make sure that it doesn't vary.
    for (int i = 0; i < 500; ++i) {
        FleetAgent agent(50'000, 20);
        breakOff(agent, 60);
        agent.untilNextAttempt();
        agent.plan().ended({}, agent.now);
        ASSERT_EQ(agent.untilNextAttempt(), 51);
    }
}

// As while one of them has a late copy of the list.
TEST(ConnectionPlan, doesNotGoToAndFroBetweenNodesThatContradictEachOther) {
    FleetAgent agent(12, 300);
    agent.appliances = {{"a", Appliance::Node}, {"b", Appliance::Node}};
    int logIns = 0;
    // Each log-in brings a list that says to go to the other node. The first three moves are quick
    // ones; the fourth log-in finds them used up and waits ten minutes more, so the fifth comes
    // after the end and is the last to be counted.
    for (const int64_t end = agent.now.monotonic + 600; agent.now.monotonic < end; ++logIns) {
        agent.connect();
        const std::string here = agent.plan().host(), other = here == "a" ? "b" : "a";
        agent.appliances = {{other, Appliance::Node}, {here, Appliance::Off}};
        agent.plan().setAppliances(agent.appliances, agent.now);
    }
    EXPECT_EQ(logIns, 5);
}

TEST(ConnectionPlan, checksInAsOftenAsItIsTold) {
    // A check-in counts from its beginning and takes no time here, so 60 seconds are met exactly.
    // With 0 the turn decides, and 1000 agents at 10 a second have one every 100 seconds.
    const struct {
        int64_t interval, least, most;
    } intervals[] = {{60, 60, 60}, {0, 1, 100}};  // 0: whenever it is its turn
    for (const auto& [told, least, most] : intervals) {
        FleetAgent agent(1000, 10);
        agent.settings.setConnectionType(HarlenClientConnectionType::Passive);
        agent.settings.setPassiveUpdateInterval(told);
        breakOff(agent, 0, {.isDone = true});
        const int64_t wait = agent.untilNextAttempt();
        EXPECT_GE(wait, least);
        EXPECT_LE(wait, most);
    }
}

// A search would find the nearest again, as the first to answer.
TEST(ConnectionPlan, leavesTheNearestApplianceWhenItIsOfNoUse) {
    // The letters are the hosts in the order of the attempts. The fourth short connection sends
    // the agent from a to b. If b throws it out too, a was useless within the hour and site hosts
    // don't count beside nodes, so it pauses for a minute and the row ends. A silent host is left
    // after the first time, unless there is another way: then a search is allowed, and it names a
    // again.
    const struct {
        const char* what;
        std::set<std::string> sick;
        int64_t seconds;  // that a connection to these lasts
        harlen::ConnectionEnd end;
        std::set<std::string> dead;
        std::string attempts;
    } rows[] = {
        {"it throws the agent out", {"a"}, 5, {}, {}, "aaaab"},
        {"and the next is dead", {"a"}, 5, {}, {"b"}, "aaaabs"},
        {"another machine has the same key", {"a", "b", "s", "t"}, 5, {}, {}, "aaaab"},
        {"it takes the log-in, then is silent", {"a"}, 30, {.wasUseless = true}, {}, "ab"},
        {"by one way only", {"a"}, 30, {.wasUseless = true, .isAnotherWayNext = true}, {}, "aaa"},
        {"and the next two are dead", {"a"}, 30, {.wasUseless = true}, {"b", "s"}, "abst"},
    };
    for (const auto& [what, sick, seconds, end, dead, attempts] : rows) {
        SCOPED_TRACE(what);
        FleetAgent agent(12, 1);  // whose turn comes every 1000 seconds
        agent.appliances = {{"a", Appliance::Node},
                            {"b", Appliance::Node},
                            {"s", Appliance::SiteHost},
                            {"t", Appliance::SiteHost}};
        // The first host of the list stands for the nearest one, which would answer first.
        agent.search = [](const auto& hosts) { return hosts.front(); };
        std::string tried;
        // Long enough for the quick attempts, but too short for the pause of a minute that follows
        // the fifth short connection.
        const int64_t limit = agent.now.monotonic + 80;
        // The call before the comma moves the clock to the next attempt, and only then is the time
        // compared.
        while (agent.untilNextAttempt(), agent.now.monotonic < limit) {
            const std::string host = agent.plan().host();
            tried += host;
            const bool isDead = dead.contains(host);
            if (!isDead) {
                agent.logIn();
                if (!sick.contains(host))
                    break;
                agent.pass(seconds);
            }
            agent.plan().ended(isDead ? harlen::ConnectionEnd() : end, agent.now);
        }
        EXPECT_EQ(tried, attempts);
    }
}

// Which appliance it goes to, and when.
class Nodes : public testing::Test {
protected:
    // With a threshold of 0 the draw is certain: a count of 1 makes each agent one too many, a
    // count of 0 none.
    Nodes() {
        m_agent.config.isClusteringSupported.set(true);
        m_agent.config.serverConnectionThreshold.set(0);
    }

    void list(std::vector<Appliance> appliances) {
        m_agent.appliances = std::move(appliances);
        m_agent.plan().setAppliances(m_agent.appliances, m_agent.now);
    }
    // The appliance that it is connected to says whether it has too many agents.
    void configure() {
        m_agent.config.serverConnectionCount.set(m_full.contains(m_agent.plan().host()) ? 1 : 0);
        m_agent.plan().configure(m_agent.config, m_agent.now);
    }
    // Where it tries to get when nobody lets it in.
    std::string attempts(int count) {
        std::string hosts;
        for (int i = 0; i < count; ++i) {
            m_agent.untilNextAttempt();
            hosts += m_agent.plan().host();
            // Without a log-in before it, this is a failure, so the next round goes on to the host
            // that is then first.
            m_agent.plan().ended({}, m_agent.now);
        }
        return hosts;
    }
    // Where it is after that time.
    std::string hostAfter(int64_t seconds) {
        const int64_t end = m_agent.now.monotonic + seconds;
        for (;;) {
            const Step step = m_agent.next();
            if (step.kind == Step::Connect && m_failing.contains(step.host)) {
                m_tried += step.host;
                m_agent.plan().ended(m_failing[step.host], m_agent.now);
            } else if (step.kind == Step::Connect) {
                m_agent.plan().connected(m_agent.now);
                configure();
            } else if (step.until <= end) {
                // until is a moment, not a span, so the present time has to be taken off.
                m_agent.pass(step.until - m_agent.now.monotonic);
            } else {
                m_agent.pass(end - m_agent.now.monotonic);
                return m_agent.plan().isConnected() ? m_agent.plan().host() : "";
            }
        }
    }

    // One that has the agent is away for five minutes, and others with it.
    void restart(const std::set<std::string>& hosts) {
        // A minute makes the connection a long one, so that its end isn't counted among the short
        // ones and leaves a quick try.
        EXPECT_TRUE(hosts.contains(hostAfter(60)));
        for (const std::string& host : hosts)
            m_failing[host] = {};
        m_agent.plan().ended({}, m_agent.now);
        hostAfter(300);
        m_failing = {};
    }

    FleetAgent m_agent{50'000, 20};  // whose turn comes every 2500 seconds
    std::set<std::string> m_full;
    std::map<std::string, harlen::ConnectionEnd> m_failing;
    std::string m_tried;  // of these
};

constexpr auto Node = Appliance::Node, SiteHost = Appliance::SiteHost, Off = Appliance::Off;

TEST_F(Nodes, areTriedInTheirOrderAndThoseThatAreOffLast) {
    // Turns come so fast in this way that the agent gets through all hosts before it would start
    // afresh.
    m_agent.config.serverConnectionsPerSecond.set(1'000'000);
    list({{"a", Node}, {"b", Node}, {"s", SiteHost}, {"x", Off}});
    m_agent.connect();
    m_agent.plan().ended({}, m_agent.now);
    // After one round the host that failed first is next again, so x, which is off, has its try
    // before a gets a second one.
    EXPECT_EQ(attempts(7), "absxabs");
    m_agent.untilNextAttempt();  // x
    m_agent.plan().ended({}, m_agent.now);
    m_agent.connect();  // a
    EXPECT_EQ(m_agent.plan().host(), "a");
    m_agent.pass(60);
    m_agent.plan().ended({}, m_agent.now);
    m_agent.plan().searched("s");
    // The search puts s first. When it fails, a is still an open home and goes next, then b and at
    // last x.
    EXPECT_EQ(attempts(4), "sabx");
}

TEST_F(Nodes, areAskedAllAtOnceWhenOneIsDead) {
    list({{"a", Node}, {"b", Node}, {"s", SiteHost}});
    m_agent.connect();
    m_agent.plan().ended({}, m_agent.now);
    EXPECT_EQ(attempts(1), "a");
    // a has failed and more than two hosts can be asked, so the next step is a search.
    while (m_agent.plan().next(m_agent.now).kind == Step::Wait)
        m_agent.pass(1);
    m_agent.plan().searched("s");
    // The turn that led to the search isn't lost, so the attempt follows at once, and it goes to s
    // although b is earlier in the list.
    EXPECT_EQ(m_agent.untilNextAttempt(), 0);
    EXPECT_EQ(m_agent.plan().host(), "s");
}

TEST_F(Nodes, areAllTriedThoughTheAgentStartsAfresh) {
    list({{"a", Node}, {"b", Node}, {"s", SiteHost}, {"x", Off}});
    m_agent.connect();
    m_agent.plan().ended({}, m_agent.now);
    // The new process knows from the stored hosts which ones have failed. Without them it would
    // begin with a again.
    EXPECT_EQ(attempts(4), "absx") << "within three hours";
}

TEST_F(Nodes, sendTheAgentOnWhenTheyAreFull) {
    m_full = {"a"};
    list({{"a", Node}, {"b", Node}, {"s", SiteHost}, {"x", Off}});
    EXPECT_EQ(hostAfter(2500), "b") << "when its turn has come";
    // b now has too many as well, but a was marked useless when the agent left it, and s doesn't
    // count beside listed nodes.
    m_full = {"b"};
    configure();
    EXPECT_EQ(hostAfter(3600), "b") << "a had just sent it here";
    configure();
    m_full = {};
    // The call before has set a date for leaving, as the hour is over. This one has to cancel it.
    configure();
    EXPECT_EQ(hostAfter(3600), "b") << "b has changed its mind";
    m_full = {"b"};
    configure();
    EXPECT_EQ(hostAfter(2500), "a");
}

TEST(ConnectionPlan, goesElsewhereOnlyWhenItIsOneTooMany) {
    int leaving = 0;
    for (int i = 0; i < 1000; ++i) {
        FleetAgent agent(50'000, 20);
        agent.appliances = {{"a", Appliance::Node}, {"b", Appliance::Node}};
        agent.config.isClusteringSupported.set(true);
        agent.config.serverConnectionThreshold.set(30'000);
        agent.config.serverConnectionCount.set(40'000);
        agent.connect();
        const Step step = agent.plan().next(agent.now);
        // Those count that leave now or have a date for it.
        leaving += step.kind == Step::Leave || step.until != ConnectionPlan::never;
    }
    // The surplus is 10'000 of 40'000, a quarter, so about 250 of 1000 agents go. The margin is
    // wide, as each one draws for itself.
    EXPECT_NEAR(leaving, 250, 100);
}

TEST_F(Nodes, keepTheAgentWhenThereIsNoOther) {
    m_full = {"a", "s"};
    list({{"a", Node}, {"s", SiteHost}, {"x", Off}});
    EXPECT_EQ(hostAfter(10'000), "a");
    list({{"s", SiteHost}, {"t", SiteHost}});
    configure();
    // a isn't listed any more, but the agent stays until it is sent on. The first site host that
    // counts is s, which is full too and passes it on to t; each step takes at most 2500 seconds.
    EXPECT_EQ(hostAfter(5000), "t") << "the site's hosts count where no nodes are listed";
}

TEST_F(Nodes, takeTheAgentBackWhenNoOtherLetsItIn) {
    // The comma notes the search as a question mark and then returns an empty host, as if nobody
    // had answered.
    m_agent.search = [this](const auto&) { return m_tried += "?", ""; };
    m_agent.config.serverConnectionsPerSecond.set(1000);  // its turn comes every 50 seconds
    for (const harlen::ConnectionEnd& end : {harlen::ConnectionEnd{}, {.isBusy = true}}) {
        list({{"s", SiteHost}});
        // The hour also makes a and b fit to be tried again in the second round of the loop.
        EXPECT_EQ(hostAfter(3600), "s");
        m_failing = {{"a", end}, {"b", end}};
        m_tried = "";
        list({{"a", Node}, {"b", Node}, {"s", SiteHost}});
        EXPECT_EQ(hostAfter(50), "s");
        // No question mark: while the home is open, the agent goes back there without a search.
        EXPECT_EQ(m_tried, "a");

        m_full = {"s"};
        configure();
        EXPECT_EQ(hostAfter(1000), "s");
        configure();
        EXPECT_EQ(hostAfter(1000), "s");
        // The first call sends it to b, as a failed within the hour, and it comes back. The second
        // finds both marked and leaves it where it is.
        EXPECT_EQ(m_tried, "ab") << "each but once an hour";
        m_full = {};
    }
}

TEST_F(Nodes, arentAskedInASearchWhileTheyAreBusy) {
    list({{"a", Node}, {"b", Node}, {"s", SiteHost}});
    m_agent.untilNextAttempt();
    m_agent.plan().ended({.isBusy = true}, m_agent.now);
    EXPECT_EQ(m_agent.plan().hostsToAsk(), (std::vector<std::string>{"b", "s"}));
    // Nobody has let the agent in since its start, so its one quick try follows at once.
    EXPECT_EQ(m_agent.untilNextAttempt(), 0) << "it has just started";
    EXPECT_EQ(m_agent.plan().host(), "b");
    m_agent.plan().ended({.isBusy = true}, m_agent.now);
    m_agent.untilNextAttempt();
    m_agent.plan().ended({.isBusy = true}, m_agent.now);
    // When all are busy, all of them are asked again, as a search needs somebody to ask.
    EXPECT_EQ(m_agent.plan().hostsToAsk().size(), 3);
}

TEST_F(Nodes, areChangedInTurn) {
    list({{"a", Node}, {"b", Node}});
    EXPECT_EQ(hostAfter(0), "a");
    list({{"a", Node}, {"b", Node}, {"c", Node}});
    // The first node is still the one it is on, so a new one at the end of the list moves nobody.
    EXPECT_EQ(hostAfter(3600), "a");

    list({{"b", Node}, {"c", Node}, {"a", Off}});
    // The first list has set a date for the move to b. That a is first again has to cancel it.
    list({{"a", Node}, {"b", Node}, {"c", Node}});  // it was a mistake
    EXPECT_EQ(hostAfter(3600), "a");

    list({{"b", Node}, {"c", Node}, {"a", Off}});
    EXPECT_EQ(hostAfter(2500), "b");
}

TEST_F(Nodes, getTheAgentWhenTheListSaysSo) {
    const std::vector<Appliance> all{{"a", Node}, {"b", Node}};
    list(all);
    EXPECT_EQ(hostAfter(0), "a");
    restart({"a"});
    list({{"a", Node}, {"b", Off}});
    EXPECT_EQ(hostAfter(2500), "a") << "b is to be maintained next";

    restart({"a"});
    list({{"b", Node}, {"a", Off}});
    EXPECT_EQ(hostAfter(2500), "b");
    list(all);
    EXPECT_EQ(hostAfter(2500), "a") << "a is the nearest";

    restart({"a"});
    // The plan doesn't compare the list with the one before, so the same list is enough to bring
    // the agent back from b.
    list(all);
    EXPECT_EQ(hostAfter(2500), "a") << "that it comes first isn't new, but somebody has said so";
}

TEST_F(Nodes, getTheAgentThoughAFullOneIsSendingItOn) {
    list({{"a", Node}, {"b", Node}, {"c", Node}});
    EXPECT_EQ(hostAfter(0), "a");
    m_full = {"a"};
    configure();
    list({{"c", Node}, {"b", Node}, {"a", Node}});
    // With the move to c planned, a full appliance sets no date of its own, and what the call
    // before had set is dropped.
    configure();
    EXPECT_EQ(hostAfter(2500), "c");
}

TEST_F(Nodes, areTriedAgainThoughTheyFailedInTheSecondOfTheLogIn) {
    m_failing = {{"a", {}}};
    list({{"a", Node}, {"b", Node}});
    // The failure of a and the log-in at b fall in the same second. The log-in wipes all failures
    // without comparing times, so a can be next when the list calls for it.
    EXPECT_EQ(hostAfter(0), "b");
    m_failing = {};
    list({{"a", Node}, {"b", Node}, {"c", Off}});
    EXPECT_EQ(hostAfter(2500), "a");
}

TEST_F(Nodes, giveTheAgentRefugeWhileTheyAreOff) {
    list({{"a", Node}, {"b", Node}, {"x", Off}});
    EXPECT_EQ(hostAfter(0), "a");
    restart({"a", "b"});
    EXPECT_EQ(hostAfter(2500), "x");
    m_failing = {{"a", {}}};
    // An hour and a random part of a turn after the log-in at x the agent looks for a node that is
    // on. a fails, and b goes before x although x is its open home.
    EXPECT_EQ(hostAfter(3600 + 2500), "b");

    restart({"a", "b"});
    EXPECT_EQ(hostAfter(2500), "x") << "when its turn has come";
    // Without a node that is on, the agent belongs where it is, so the move that was planned from
    // x is dropped, and the site host doesn't draw it away.
    list({{"s", SiteHost}, {"x", Off}, {"y", Off}});
    EXPECT_EQ(hostAfter(10'000), "x") << "no node is on";
}

TEST_F(Nodes, areAllNewInAnotherNetwork) {
    list({{"a", Node}, {"x", Off}});
    m_failing = {{"a", {}}, {"x", {}}};
    EXPECT_EQ(hostAfter(15), "");
    m_failing.erase("a");
    m_agent.plan().changed(m_agent.now);
    // The change wipes the failures of both, so a is first again and needn't wait for its turn.
    EXPECT_EQ(hostAfter(0), "a");

    list({{"a", Node}, {"b", Node}});
    restart({"a", "b"});
    m_failing = {{"a", {}}};
    m_agent.plan().changed(m_agent.now);
    // The change allows a quick try after the first failure. a fails at once, and b follows when
    // the 51 seconds for the others have passed.
    EXPECT_EQ(hostAfter(51), "b") << "after all who come back to a";
}

TEST_F(Nodes, areLeftWhenTheyThrowTheAgentOut) {
    list({{"a", Node}, {"b", Node}});
    for (int i = 0; i < 4; ++i) {
        breakOff(m_agent, 5);
        EXPECT_EQ(m_agent.plan().host(), "a");
    }
    // The fourth short connection has marked a, so this one goes to b. When it is short too, no
    // node is left that wasn't useless within the hour.
    breakOff(m_agent, 5);
    EXPECT_EQ(m_agent.plan().host(), "b");
    EXPECT_GE(m_agent.untilNextAttempt(), 60) << "it isn't their fault";
}

TEST_F(Nodes, getTheAgentBackSoonWhenItReachesNoOther) {
    m_agent.search = [](const auto& hosts) { return hosts.front(); };
    list({{"a", Node}, {"b", Node}, {"s", SiteHost}});
    for (int i = 0; i < 4; ++i)
        breakOff(m_agent, 5);  // by its router
    m_failing = {{"b", {}}, {"s", {}}};
    // Up to 50 seconds until b is tried, then 51 each until s and until a. With a, b and s to ask,
    // there are two quick tries besides a.
    EXPECT_EQ(hostAfter(50 + 51 + 51), "a");
    EXPECT_EQ(m_tried, "bs");
}

TEST_F(Nodes, keepALaptopThatIsCarriedAbout) {
    list({{"a", Node}, {"b", Node}});
    // Six are twice as many as would be allowed if these ends were counted.
    for (int i = 0; i < 6; ++i) {
        breakOff(m_agent, 5, {.hasMoved = true});
        EXPECT_EQ(m_agent.plan().host(), "a");
        EXPECT_LT(m_agent.untilNextAttempt(), 60);
    }
}

TEST_F(Nodes, getALaptopBackThatHasSlept) {
    list({{"a", Node}, {"b", Node}, {"s", SiteHost}});
    // The end marks a as failed and sends the agent to the others first. The change of network has
    // to undo both, so that it gets back to a without a wait.
    breakOff(m_agent, 100, {.wasUseless = true});  // so it seems when it wakes up
    EXPECT_EQ(attempts(1), "b") << "there is no network yet";
    m_agent.plan().changed(m_agent.now);
    EXPECT_EQ(hostAfter(0), "a");
}

}  // namespace
