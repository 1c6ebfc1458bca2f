#include "agent/button/callback_button_deployer.h"

#include <gmock/gmock.h>

#include <filesystem>
#include <thread>

#include "agent/button/testing.h"
#include "host/clock.h"
#include "host/files.h"
#include "log/config.h"

namespace fs = std::filesystem;
using namespace std::chrono_literals;
using harlen::TestButton;
using nlohmann::json;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;

namespace {

class CallbackButtonDeployer : public testing::Test, protected TestButton {
protected:
    CallbackButtonDeployer() { agent.settings().setIsService(true); }
    ~CallbackButtonDeployer() override { host::shiftClocks(0s, 0s); }

    void configure(const std::string& id, int clock) {
        wire::HarlenClientConfig config;
        config.callbackButtonHarlenClientId.set(id);
        config.callbackButtonProfileClock.set(clock);
        m_deployer.follow(config);
    }
    // Offers the usual profile with another value, or without one.
    void changeProfile(const std::string& name, const json& value) {
        json profile = {{"title", "Help"},
                        {"menu_shortcut", true},
                        {"desktop_shortcut", true},
                        {"shortcut_icon_format", "png"},
                        {"shortcut_icon_data", "QUJD"},
                        {"profile_icon_format", "ico"},
                        {"profile_icon_data", "REVG"}};
        profile[name] = value;
        if (value.is_null())
            profile.erase(name);
        appliance.on(page("callback_button_profile"),
                     {answer(200, json({{"profile_data", profile}}).dump())});
    }

    // Every file below a folder of the machine, relative to it.
    std::vector<std::string> filesIn(const std::string& folder) const {
        std::vector<std::string> files;
        const fs::path root = machine.path() + folder;
        if (fs::exists(root))
            for (const auto& entry : fs::recursive_directory_iterator(root))
                if (entry.is_regular_file())
                    files.push_back(fs::relative(entry, root));
        std::ranges::sort(files);
        return files;
    }
    std::string setting(const std::string& name) {
        return agent.settings().db().getValue(name, {}, "callback_button");
    }
    bool isRemembered() {
        const auto sections = agent.settings().db().listSections();
        return std::ranges::find(sections, "callback_button") != sections.end();
    }

    harlen::CallbackButtonDeployer m_deployer{agent, nls};
    const std::string m_menu = "system/usr/share/applications", m_desktop = "desktop";
};

TEST_F(CallbackButtonDeployer, followsTheConfiguration) {
    configure("4711", 5);
    const json query = appliance.wait(page("callback_button_profile"))["query"];
    EXPECT_EQ(query["platform"], "winNT-64");
    const std::vector<std::string> icons = filesIn("data");
    EXPECT_THAT(icons, ElementsAre(setting("profile_icon_file"), setting("shortcut_icon_file")));
    EXPECT_THAT(icons, ElementsAre(testing::MatchesRegex("cb-profile-[0-9a-f]{8}\\.png"),
                                   testing::MatchesRegex("cb-shortcut-[0-9a-f]{8}\\.png")));
    EXPECT_THAT(filesIn(m_desktop), ElementsAre("harlen-Help.desktop"));
    const auto shortcut = host::readFile(machine.path() + m_menu + "/harlen-Help.desktop");
    ASSERT_TRUE(shortcut);
    EXPECT_THAT(*shortcut, HasSubstr(" --callback-button 4711\n"));
    EXPECT_THAT(*shortcut, HasSubstr("Icon=" + machine.path() + "data/" + icons[1] + "\n"));

    // The same again: nobody asks.
    appliance.on(page("callback_button_profile"), {"answer 500"});
    const tavlo::Capture log(tavlo::Category::HARLEN_CLIENT, tavlo::Level::ERROR);
    configure("4711", 5);
    EXPECT_THAT(log.texts(), IsEmpty());

    // What can't be replaced stays.
    configure("4711", 6);
    EXPECT_FALSE(log.texts().empty());
    EXPECT_EQ(filesIn("data"), icons);
    EXPECT_THAT(filesIn(m_menu), ElementsAre("harlen-Help.desktop"));

    host::shiftClocks(1s, 1s);
    changeProfile("title", "Support");
    configure("4711", 6);
    EXPECT_EQ(filesIn("data").size(), 2u);
    EXPECT_NE(filesIn("data"), icons);
    EXPECT_THAT(filesIn(m_menu), ElementsAre("harlen-Support.desktop"));
    EXPECT_THAT(filesIn(m_desktop), ElementsAre("harlen-Support.desktop"));

    configure("4711", 0);
    EXPECT_THAT(filesIn("data"), IsEmpty());
    EXPECT_THAT(filesIn(m_menu), IsEmpty());
    EXPECT_THAT(filesIn(m_desktop), IsEmpty());
    EXPECT_FALSE(isRemembered());
}

TEST_F(CallbackButtonDeployer, goesToAnotherButtonOfTheSameAge) {
    configure("4711", 5);
    appliance.on("/harlen_client/4712/callback_button_profile",
                 {answer(200, R"({"profile_data":{"title":"Other","menu_shortcut":true,
                     "desktop_shortcut":false,"shortcut_icon_format":"png","shortcut_icon_data":"",
                     "profile_icon_format":"png","profile_icon_data":""}})")});
    configure("4712", 5);
    EXPECT_THAT(filesIn(m_menu), ElementsAre("harlen-Other.desktop"));
    EXPECT_THAT(filesIn(m_desktop), IsEmpty());
    EXPECT_EQ(filesIn("data").size(), 2u);
    EXPECT_EQ(setting("deployment_id"), "4712");
}

TEST_F(CallbackButtonDeployer, deploysNothingFromABadProfile) {
    const struct {
        const char* name;
        json value;
        const char* error;
    } cases[] = {
        {"shortcut_icon_format", "bmp", "shortcut_icon_format is not an acceptable value -- [bmp]"},
        {"profile_icon_format", "../x", "profile_icon_format is not an acceptable value -- [../x]"},
        {"profile_icon_data", nullptr, "type must be string, but is null"},
        {"menu_shortcut", 1, "type must be boolean, but is number"},
    };
    const tavlo::Capture log(tavlo::Category::HARLEN_CLIENT, tavlo::Level::ERROR);
    for (const auto& [name, value, error] : cases) {
        changeProfile(name, value);
        configure("4711", 5);
        EXPECT_THAT(log.texts().back(), HasSubstr(error));
    }
    configure("", 5);
    EXPECT_EQ(log.texts().back(),
              "exception while handling config change -- no harlen client id in config, not "
              "deploying callback button");
    EXPECT_THAT(filesIn("data"), IsEmpty());
    EXPECT_THAT(filesIn(m_menu), IsEmpty());
    EXPECT_FALSE(isRemembered());
}

TEST_F(CallbackButtonDeployer, makesNoShortcutElsewhere) {
    changeProfile("title", "../x");
    const std::vector<std::string> before = filesIn("");
    configure("4711", 5);
    EXPECT_EQ(filesIn("").size(), before.size() + 2) << "the icons";
    EXPECT_EQ(setting("title"), "../x");
    configure("4711", 0);
    EXPECT_EQ(filesIn(""), before);
}

// The settings can't have a section of that name, so nobody could remove the shortcuts.
TEST_F(CallbackButtonDeployer, deploysNothingThatItWouldForget) {
    const std::string id = "a\nb";
    appliance.on("/harlen_client/a%0Ab/callback_button_profile",
                 {answer(200, R"({"profile_data":{"menu_shortcut":true,"desktop_shortcut":true,
                     "shortcut_icon_format":"png","shortcut_icon_data":"",
                     "profile_icon_format":"png","profile_icon_data":""}})")});
    configure(id, 5);
    EXPECT_THAT(filesIn(m_menu), IsEmpty());
    EXPECT_THAT(filesIn("data"), IsEmpty());
    configure(id, 0);
    EXPECT_FALSE(isRemembered());
}

TEST_F(CallbackButtonDeployer, leavesNothingWhenTheAgentIsRemoved) {
    configure("4711", 5);
    fs::remove(machine.path() + m_menu + "/harlen-Help.desktop");  // by a user
    fs::create_directory(machine.path() + "data/secure");
    fs::rename(machine.path() + "settings.ini", machine.path() + "data/secure/settings.ini");
    for (int i = 0; i < 2; ++i) {
        harlen::cleanup_callback_buttons();
        EXPECT_THAT(filesIn("data"), ElementsAre("secure/settings.ini"));
        EXPECT_THAT(filesIn(m_desktop), IsEmpty());
    }
}

TEST_F(CallbackButtonDeployer, asksAgainWhenTheApplianceHasFailed) {
    appliance.once(page("callback_button_profile"), {"answer 503"});
    const tavlo::Capture log(tavlo::Category::HARLEN_CLIENT);
    wire::HarlenClientConfig config;
    config.callbackButtonHarlenClientId.set("4711");
    config.callbackButtonProfileClock.set(5);
    events.eventConfigChanged.emit(config);
    for (auto time = 0min; !log.contains("deploying new callback button: 4711"); ++time) {
        host::shiftClocks(time, time);
        std::this_thread::sleep_for(10ms);
    }
    EXPECT_TRUE(log.contains("exception while handling config change"));
}

// Neither the session nor the end of the service waits.
TEST_F(CallbackButtonDeployer, waitsAloneForASilentAppliance) {
    appliance.on(page("callback_button_profile"), {"stall"});
    const auto start = std::chrono::steady_clock::now();
    for (const int clock : {5, 6}) {
        wire::HarlenClientConfig config;
        config.callbackButtonHarlenClientId.set("4711");
        config.callbackButtonProfileClock.set(clock);
        events.eventConfigChanged.emit(config);
    }
    appliance.wait(page("callback_button_profile"));
    service.reset();
    EXPECT_LT(std::chrono::steady_clock::now() - start, 10s);
}

}  // namespace
