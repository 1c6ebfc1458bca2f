#include "agent/session/client_handler.h"

#include <deque>

#include "agent/session/testing.h"
#include "host/clock.h"
#include "log/config.h"
#include "wire/session_start_info.h"

using namespace std::chrono_literals;
using nlohmann::json;

namespace {

using ClientHandler = harlen::SessionTest;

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

TEST_F(ClientHandler, tellsItsDeploymentUntilTheApplianceHasAcceptedIt) {
    const WholeLog log;
    wire::HarlenClientDeployTimeInfo info;
    info.name.set("Lab 7");
    info.maxOfflineSecs.set(300);
    m_agent.settings().setDeployTimeInfo(info);
    m_agent.settings().setAuthKey("KEY-ONE");
    m_appliance.once("thinHarlenAuthenticate", {"send thinHarlenAuthenticateFailure reason=no"});
    m_appliance.once("thinHarlenAuthenticate",
                     {"send thinHarlenAuthenticateSuccess key=KEY-TWO updateToken=TOKEN-ONE",
                      R"(send thinHarlenConfigUpdate 'configuration=ahc=5;ct=2;sattr=cn\;hn\;')",
                      "send thinHarlenRequestStatsUpdate"});

    const json deployment = {{"name", "Lab 7"}, {"maxOfflineSecs", 300}};
    m_session.requestConnect();
    EXPECT_EQ(m_appliance.wait("thinHarlenAuthenticate")["deployment"], deployment);
    EXPECT_EQ(m_agent.next(), "connecting");
    EXPECT_EQ(m_agent.next(), "disconnected");

    logIn();
    const json login = m_appliance.wait("thinHarlenAuthenticate");
    EXPECT_EQ(login["deployment"], deployment);
    EXPECT_EQ(login["key"], "KEY-ONE");
    EXPECT_EQ(login["systemId"], nullptr);
    const json expected = {{"computerName", "LAB7"}, {"fqdn", "lab7.example"}};
    EXPECT_EQ(m_appliance.wait("thinHarlenStatsUpdate")["statistics"], expected);
    EXPECT_EQ(m_agent.next(), "disconnected") << "a passive agent has done its work";
    EXPECT_EQ(*m_config.connectionType, HarlenClientConnectionType::Passive);
    EXPECT_EQ(*m_config.activeHarlenClientCount, 5u);

    logIn();
    const json next = m_appliance.wait("thinHarlenAuthenticate");
    EXPECT_EQ(next["deployment"], json::object());
    EXPECT_EQ(next["key"], "KEY-TWO");
    EXPECT_EQ(next["updateToken"], "TOKEN-ONE");

    EXPECT_TRUE(log.contains("Server gave us a new key [****]"));
    for (const char* secret : {"KEY-ONE", "KEY-TWO", "TOKEN-ONE"})
        EXPECT_FALSE(log.contains(secret)) << secret;
}

}  // namespace
