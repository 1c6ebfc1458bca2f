#include "app/run.h"

#include "app/testing.h"
#include "host/clock.h"
#include "platform/environment.h"
#include "platform/folders.h"
#include "runtime/event_queue.h"
#include "runtime/thread.h"

using namespace std::chrono_literals;

namespace {

// --- This program as the agent, which ends in the way that END names. The second time it stays
// with 0.

int endAgent() {
    const std::string root = getenv("HARLEN_HOST_ROOT"), end = getenv("END");
    const bool isFirst = !std::filesystem::exists(root + "starts");
    std::ofstream(root + "starts", std::ios::app) << CCmdLineArgs::current()[1] << "\n";
    if (!isFirst || end == "well")
        return 0;
    if (end == "exit")
        throw ev::ExitException(5, {});
    if (end == "uninstall")
        throw dharl::Uninstall{"test", false};
    if (end == "respawn")
        throw dharl::Respawn{};
    if (end == "failure")
        throw std::runtime_error(end);
    throw 1;
}

int beAgent() {
    setupAppDataDir(getenv("HARLEN_HOST_ROOT") + std::string("data"));
    setRunningAsService(getenv("SERVICE"));
    CThread haste;  // it waits before it starts again
    haste.start([] {
        while (interruptibleSleep(10ms))
            host::shiftClocks(0s, 1s);
    });
    const auto agent = [](auto&, auto&) {
        AThread::current().requestStop();  // as --full ends its user interface
        return endAgent();
    };
    const auto start = host::monotonicTime();
    const int code = run({.service = agent, .full = agent});
    const bool startsAgain = code >= 27 && code <= 29 && !isRunningAsService();
    return startsAgain && host::monotonicTime() - start < 10s ? 98 : code;
}

// --- And as its test

class Run : public Installation {
protected:
    Run() : Installation(*host::programOf(getpid())) {}
    ~Run() override {
        unsetenv("END");
        unsetenv("SERVICE");
    }

    int codeAfter(const char* end, const std::string& option = "--full") {
        setenv("END", end, 1);
        return run({option}).exitCode;
    }
    // How often it was started.
    std::string starts(const std::string& expected) const {
        for (int i = 0; i < 3000 && read("starts").size() < expected.size(); ++i)
            std::this_thread::sleep_for(10ms);
        const std::string starts = read("starts");
        std::filesystem::remove(path("starts"));
        return starts;
    }
};

TEST_F(Run, startsAgainWhatFails) {
    const std::string once = "--full\n", twice = once + once;
    const struct {
        const char* end;
        int code;
        std::string starts;
    } cases[] = {
        {"well", 0, once},      {"exit", 5, once},      {"respawn", 29, twice},
        {"failure", 27, twice}, {"unknown", 28, twice},
    };
    for (const auto& [end, code, expected] : cases) {
        EXPECT_EQ(codeAfter(end), code) << end;
        EXPECT_EQ(starts(expected), expected) << end;
    }
}

TEST_F(Run, leavesThatToTheSupervisorOfAService) {
    setenv("SERVICE", "1", 1);
    EXPECT_EQ(codeAfter("failure", "--service"), 27);
    EXPECT_EQ(starts("--service\n"), "--service\n");
    EXPECT_EQ(codeAfter("respawn", "--service"), 29);
}

TEST_F(Run, leavesDataAloneThatAnotherAgentWorksWith) {
    std::filesystem::create_directories(path("data/secure"));
    {
        const auto other = host::FileLock::take(path("data/secure/agent.lock"), {0ms});
        EXPECT_EQ(codeAfter("failure"), 31);
    }
    EXPECT_EQ(codeAfter("exit"), 5);
    EXPECT_EQ(starts("--full\n"), "--full\n");
}

TEST_F(Run, removesTheAgentAndStaysAwayForAnHour) {
    EXPECT_EQ(codeAfter("uninstall"), 26);
    EXPECT_EQ(read("removed"), "SEND_FAREWELL= ALLUSERS=\n");
    EXPECT_EQ(starts("--full\n"), "--full\n");

    CINIFileConfigDB settings(path("data/secure/settings.ini"));
    const int64_t removed = std::stoll(settings.getValue("uninstalled_timestamp"));
    EXPECT_EQ(codeAfter("exit"), 0);
    // Long ago, or by a clock that has been set right since.
    for (const int64_t other : {removed - 3600, removed + 100000}) {
        settings.setValue("uninstalled_timestamp", std::to_string(other));
        EXPECT_EQ(codeAfter("exit"), 5);
        EXPECT_EQ(starts("--full\n"), "--full\n");
    }

    std::filesystem::remove(path("removed"));
    setenv("SERVICE", "1", 1);
    EXPECT_EQ(codeAfter("exit", "--uninstall"), 26);
    EXPECT_EQ(read("removed"), "\n");
}

}  // namespace

int main(int count, char** arguments) {
    if (getenv("END"))
        return beAgent();
    testing::InitGoogleTest(&count, arguments);
    return RUN_ALL_TESTS();
}
