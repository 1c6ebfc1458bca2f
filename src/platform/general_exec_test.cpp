#include "platform/general_exec.h"

#include <gtest/gtest.h>
#include <unistd.h>

#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <thread>

#include "host/testing.h"
#include "host/user.h"
#include "log/config.h"

using namespace std::chrono_literals;
namespace fs = std::filesystem;

namespace {

class GeneralExec : public testing::Test {
protected:
    GeneralExec() {
        setenv("PATH", (path("bin") + ":/usr/bin:/bin").c_str(), 1);
        m_machine.set({{"consoleSession", 2},
                       {"sessions",
                        {{{"id", 2},
                          {"user", host::userOf(geteuid()).name},
                          {"environment", {{"DISPLAY", ":7"}, {"PATH", getenv("PATH")}}}}}}});
        for (const char* name : {"program", "bin/xdg-open", "system/usr/bin/x-www-browser"}) {
            fs::create_directories(fs::path(path(name)).parent_path());
            std::ofstream(path(name))
                << "#!/bin/sh\n(printf '%s ' \"${0##*/}$DISPLAY\"; printf '%s.' "
                   "\"$@\") >"
                << path("new") << "\nmv " << path("new") << " " << path("told") << "\n";
            fs::permissions(path(name), fs::perms(0755));
        }
    }

    std::string path(const std::string& name) const { return m_machine.path() + name; }
    std::string told() const {
        for (int i = 0; i < 3000 && !fs::exists(path("told")); ++i)
            std::this_thread::sleep_for(10ms);
        const std::string text = host::contentOf(path("told"));
        fs::remove(path("told"));
        return text;
    }

    host::TestHost m_machine;
};

TEST_F(GeneralExec, startsForTheUserAtTheMachine) {
    EXPECT_TRUE(general_exec(path("program"), "\"a b\" c", true));
    EXPECT_EQ(told(), "program:7 a b.c.");
    EXPECT_TRUE(general_exec("HTTPS://u:secret@site/ --new \"x\"", "ignored", true));
    EXPECT_EQ(told(), "x-www-browser:7 HTTPS://u:secret@site/ --new \"x\".");
    std::ofstream(path("a document"));
    EXPECT_TRUE(general_exec(path("a document"), "", true));
    EXPECT_EQ(told(), "xdg-open:7 " + path("a document."));
}

TEST_F(GeneralExec, neverStartsForNobody) {
    m_machine.set({{"consoleSession", 0}});
    EXPECT_FALSE(general_exec(path("program"), "x", true));
    std::this_thread::sleep_for(50ms);
    EXPECT_FALSE(fs::exists(path("told")));
}

TEST_F(GeneralExec, triesATaskUnlessAPolicyForbidsTheProgram) {
    m_machine.set({{"fail", {{"process.start", {1314}}}}});
    EXPECT_TRUE(general_exec(path("program"), "x", true));
    EXPECT_EQ(told(), "program:7 x.");

    const tavlo::Capture log(tavlo::Category::NONE, tavlo::Level::ERROR);
    m_machine.set({{"fail", {{"process.start", {1314}}, {"task.put_Priority", "0x80070057"}}}});
    EXPECT_EQ(general_exec(path("program"), "x", true), geteuid() != 0);
    EXPECT_TRUE(log.contains("pSettings->put_Priority failed: 0x80070057"));
    m_machine.set({{"fail", {{"process.start", {1260}}, {"task.put_Priority", nullptr}}}});
    EXPECT_FALSE(general_exec(path("program"), "x", true));
}

TEST_F(GeneralExec, opensAsThisProcess) {
    EXPECT_TRUE(general_exec(path("program"), "x", false));
    EXPECT_TRUE(told().ends_with(" x."));
    const tavlo::Capture log(tavlo::Category::NONE, tavlo::Level::ERROR);
    m_machine.set({{"fail", {{"shell.open", 1223}}}});
    EXPECT_FALSE(general_exec("http://u:secret@site/a?key=secret", "", false));
    EXPECT_TRUE(log.contains("FAIL general_exec, user cancelled [http://site/a]"));
}

}  // namespace

int main(int count, char** arguments) {
    generalExecMain();
    testing::InitGoogleTest(&count, arguments);
    return RUN_ALL_TESTS();
}
