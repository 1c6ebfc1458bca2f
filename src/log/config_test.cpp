#include "log/config.h"

#include <gmock/gmock.h>
#include <sys/stat.h>
#include <unistd.h>

#include <filesystem>

#include "host/clock.h"
#include "host/user.h"
#include "log/testing.h"

using namespace std::chrono_literals;
using tavlo::TestLog;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;

namespace {

void logOneLineEach() {
    LOG(SOCK, ERROR) << "socket error";
    LOG(SOCK, DBG1) << "socket detail";
    LOG(UTIL, ERROR) << "other error";
    LOG(UTIL, INFO) << "other";
}

}  // namespace

TEST(LogConfig, choosesLinesByCategoryAndLevel) {
    const struct {
        const char* keys;
        std::vector<std::string> lines;
    } cases[] = {
        {"", {}},
        {"category.ALL=Info", {"socket error", "other error", "other"}},
        {"category.SOCK=Dbg1", {"socket error", "socket detail"}},
        {"category.sock = DBG1 \r\ncategory.ALL=Error\r\n",
         {"socket error", "socket detail", "other error"}},
        {"category.SOCK=None\ncategory.ALL=Dbg4\n;category.UTIL=None\ncategory.NOBODY=Info",
         {"other error", "other"}},
    };
    for (const auto& [keys, lines] : cases) {
        const TestLog log;
        log.configure("[tavlo/a]\noutput=agent.log\nannouncements=0\ninclude_prefix=0\n" +
                      std::string(keys));
        logOneLineEach();
        EXPECT_EQ(log.lines(), lines) << keys;
    }
}

TEST(LogConfig, readsTheBuiltinTextFirst) {
    const TestLog log;
    tavloSetBuiltinConfig("[tavlo/default]\noutput=" + log.path("agent.log") +
                          "\nannouncements=0\ninclude_prefix=0\ncategory.SOCK=Info\n");
    tavloReadConfig(log.path("missing.ini"));
    LOG(SOCK, INFO) << "by the built-in text";
    log.configure("[TAVLO/default]\ncategory.SOCK=Error\n[tavlo/b]\noutput=agent-b.log\n");
    LOG(SOCK, INFO) << "switched off";
    tavloSetBuiltinConfig("");

    EXPECT_THAT(log.lines(), ElementsAre("by the built-in text"));
    EXPECT_THAT(tavloGetLogFilePaths(),
                ElementsAre(log.path("agent.log"), log.path("agent-b.log")));
}

TEST(LogConfig, takesEffectWhenItChangesOnDisk) {
    const TestLog log;
    tavloReadConfig(log.path("tavlo.ini"));
    const auto change = [&](const char* level) {
        log.write("tavlo.ini", "[tavlo/a]\noutput=" + log.path("agent.log") +
                                   "\nannouncements=0\ninclude_prefix=0\ncategory.SOCK=" + level);
        host::shiftClocks(0s, 11s);
    };
    const auto becomes = [](bool enabled, tavlo::Level level) {
        for (int i = 0; i < 1000 && tavlo::isEnabled(tavlo::Category::SOCK, level) != enabled; ++i)
            std::this_thread::sleep_for(10ms);
        return tavlo::isEnabled(tavlo::Category::SOCK, level) == enabled;
    };

    change("Info");
    tavloCheckConfigReload();
    ASSERT_TRUE(becomes(true, tavlo::Level::INFO));
    LOG(SOCK, DBG1) << "one";
    change("Dbg1");
    LOG(SOCK, INFO) << "two";  // whoever writes lines looks for changes, too
    ASSERT_TRUE(becomes(true, tavlo::Level::DBG1));
    LOG(SOCK, DBG1) << "three";
    change("None");
    LOG(SOCK, DBG1) << "four";
    ASSERT_TRUE(becomes(false, tavlo::Level::INFO));
    EXPECT_THAT(log.lines(), ElementsAre("two", "three", "four"));
}

TEST(LogConfig, saysWhatIsWrongWithIt) {
    const TestLog log;
    log.configure(
        "[tavlo/a]\noutput=agent.log\ncategory.SOCK=Loud\nrotate_size=10 MB\noutptu=x\n"
        "[tavlo/b]\noutput=agent/missing/folder.log\n"
        "[tavlo/c]\ncategory.ALL=Info\n");
    EXPECT_THAT(
        log.lines(),
        ElementsAre(HasSubstr("NONE:INFO> log configuration: " + log.path("tavlo.ini")),
                    HasSubstr("NONE:WARNING> [tavlo/a] category.SOCK is no level: Loud"),
                    HasSubstr("[tavlo/a] rotate_size is no number: 10 MB"),
                    HasSubstr("[tavlo/a] unknown key outptu"),
                    HasSubstr("[tavlo/b] can't write to "), HasSubstr("[tavlo/c] no output")));
}

TEST(LogConfig, hasAnOutletForThoseWhoMayNotWriteTheFile) {
    if (geteuid() != 0)
        GTEST_SKIP() << "only root can act for others";
    const TestLog log;
    chmod(log.path("").c_str(), 0755);
    log.write("agent-users.log", "");
    chmod(log.path("agent-users.log").c_str(), 0666);
    const std::string text =
        "\xEF\xBB\xBF[tavlo/users]\noutput=agent-users.log\ncategory.ALL=Info\n"
        "[tavlo/agent]\noutput=agent.log\ncategory.ALL=Info\n";
    log.configure(text);
    EXPECT_THAT(tavloGetLogFilePaths(), ElementsAre(log.path("agent.log")));

    const host::ActingAs acting(host::userOf(65534));
    tavloReadConfig(log.path("tavlo.ini"));
    EXPECT_THAT(tavloGetLogFilePaths(), ElementsAre(log.path("agent-users.log")));
    EXPECT_THAT(log.lines("agent-users.log"), ElementsAre(HasSubstr("log configuration: ")));
}

TEST(LogConfig, keepsSoManyOldFiles) {
    const TestLog log;
    log.configure(
        "[tavlo/a]\noutput=agent.log\ncategory.TEST=Info\nannouncements=0\ninclude_prefix=0\n"
        "rotate_size=20\nrotate_count=2\n");
    for (const char* text : {"first line", "second line", "third line", "4th", "fifth line"}) {
        LOG(TEST, INFO) << text;
        tavlo::flush();
    }
    EXPECT_THAT(log.lines("agent.log.2"), ElementsAre("second line"));
    EXPECT_THAT(log.lines("agent.log.1"), ElementsAre("third line", "4th"));
    EXPECT_THAT(log.lines("agent.log"), ElementsAre("fifth line"));
    EXPECT_THAT(log.lines("agent.log.3"), IsEmpty());

    std::filesystem::remove(log.path("agent.log"));
    LOG(TEST, INFO) << "after a clean-up";
    EXPECT_THAT(log.lines("agent.log"), ElementsAre("after a clean-up"));
}

TEST(LogConfig, letsNobodyElseReadTheNextFile) {
    for (const char* count : {"0", "1"}) {
        const TestLog log;
        log.configure(
            "[tavlo/a]\noutput=agent.log\ncategory.TEST=Info\nannouncements=0\ninclude_prefix=0\n"
            "rotate_size=20\nrotate_count=" +
            std::string(count));
        LOG(TEST, INFO) << "first line";
        tavlo::flush();
        const std::string file = log.path("agent.log");
        chmod(file.c_str(), 0640);
        [[maybe_unused]] const int onlyByRoot = chown(file.c_str(), 65534, 4);
        struct stat last, next;
        ASSERT_EQ(stat(file.c_str(), &last), 0);
        // Its folder may be another's.
        std::filesystem::create_symlink(log.path("other"), file + ".new");

        LOG(TEST, INFO) << "second line";
        EXPECT_THAT(log.lines(), ElementsAre("second line"));
        ASSERT_EQ(stat(file.c_str(), &next), 0);
        EXPECT_EQ(std::tuple(next.st_uid, next.st_gid, next.st_mode),
                  std::tuple(last.st_uid, last.st_gid, last.st_mode));
        EXPECT_FALSE(std::filesystem::exists(log.path("other")));
    }
}

TEST(LogConfig, expandsTheStartTimeInPaths) {
    const std::string both = tavloExpandPathVariables("$START_DATE-$START_TIME");
    EXPECT_THAT(both, testing::MatchesRegex("[0-9]{8}-[0-9]{6}"));
    host::shiftClocks(100h, 0s);
    EXPECT_EQ(tavloExpandPathVariables("/var/$START_DATETIME.log"), "/var/" + both + ".log");
}
