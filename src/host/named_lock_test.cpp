#include "host/named_lock.h"

#include <gtest/gtest.h>
#include <sys/wait.h>
#include <unistd.h>

#include <csignal>
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <functional>
#include <thread>
#include <vector>

#include "host/test_process.h"
#include "host/testing.h"

using namespace std::chrono_literals;
using host::Error;
using host::InstanceLock;
using host::NamedMutex;
using Reach = InstanceLock::Reach;

namespace {

// A process that takes something and keeps it until it is killed.
class Holder {
public:
    // `body` calls its argument with whether it has got it.
    explicit Holder(const std::function<void(std::function<void(bool)>)>& body) {
        int answer[2];
        EXPECT_EQ(pipe(answer), 0);
        m_process = fork();
        if (m_process == 0) {
            body([&](bool got) {
                if (write(answer[1], &got, sizeof got) == sizeof got)
                    pause();
            });
            _exit(1);
        }
        close(answer[1]);
        bool got = false;
        EXPECT_EQ(read(answer[0], &got, sizeof got), 1);
        EXPECT_TRUE(got);
        close(answer[0]);
    }

    void kill() {
        ::kill(m_process, SIGKILL);
        waitpid(m_process, nullptr, 0);
    }

private:
    pid_t m_process;
};

TEST(InstanceLock, isFreeAgainWhenItsHolderIsKilled) {
    host::TestHost machine;
    for (const Reach reach : {Reach::Session, Reach::System}) {
        Holder holder([=](const auto& got) {
            const auto lock = InstanceLock::take("ui", reach);
            got(bool(lock));
        });
        EXPECT_EQ(InstanceLock::take("ui", reach).code(), Error::Exists);
        EXPECT_TRUE(InstanceLock::take("other", reach));
        holder.kill();
        EXPECT_TRUE(InstanceLock::take("ui", reach));
    }
}

TEST(InstanceLock, eachDesktopHasItsOwn) {
    host::TestHost machine;
    const struct {
        const char *session, *display, *waylandDisplay;
        bool isAnother;
    } cases[] = {
        {"1", ":1", "", true},  {"1", ":2", "", true},          {"1", ":2.0", "", false},
        {"2", ":2", "", false}, {"3", ":3", "wayland-0", true}, {"3", "", "wayland-0", false},
        {"4", "", "", true}};
    std::vector<host::Result<InstanceLock>> taken;
    const auto service = InstanceLock::take("service", Reach::System);
    for (const auto& [session, display, waylandDisplay, isAnother] : cases) {
        setenv("XDG_SESSION_ID", session, 1);
        setenv("DISPLAY", display, 1);
        setenv("WAYLAND_DISPLAY", waylandDisplay, 1);
        taken.push_back(InstanceLock::take("ui", Reach::Session));
        EXPECT_EQ(bool(taken.back()), isAnother) << session << display;
        EXPECT_EQ(InstanceLock::take("service", Reach::System).code(), Error::Exists);
    }
}

TEST(InstanceLock, needsNoHomeThatCanBeWritten) {
    char folder[] = "/tmp/runtime-XXXXXX";
    ASSERT_TRUE(mkdtemp(folder));
    const uid_t user = geteuid() == 0 ? 65534 : geteuid();
    ASSERT_EQ(chown(folder, user, -1), 0);
    {
        const host::TestProcess tray(
            [&](const auto& ready) {
                unsetenv("HARLEN_HOST_ROOT");
                setenv("XDG_RUNTIME_DIR", folder, 1);
                if (InstanceLock::take("ui", Reach::Session))
                    ready();
            },
            user);
    }
    std::filesystem::remove_all(folder);
}

TEST(InstanceLock, holderHearsThatItShouldEnd) {
    host::TestHost machine;
    InstanceLock::askToEnd("ui", Reach::Session);  // nobody there
    auto lock = InstanceLock::take("ui", Reach::Session);
    ASSERT_TRUE(lock);
    EXPECT_FALSE(lock->waitForRequest({0ms}));

    host::AbortFlag abort = false;
    std::thread aborter([&] { abort = true; });
    EXPECT_FALSE(lock->waitForRequest({.abort = &abort}));
    aborter.join();

    std::thread other([] { InstanceLock::askToEnd("ui", Reach::Session); });
    EXPECT_TRUE(lock->waitForRequest({}));
    other.join();
    EXPECT_TRUE(lock->waitForRequest({}));
}

TEST(NamedMutex, belongsToAThreadWhicheverObjectItUses) {
    host::TestHost machine;
    NamedMutex mutex("settings");
    NamedMutex same("settings");
    auto outer = mutex.hold();
    auto inner = same.hold({0ms});
    ASSERT_TRUE(outer);
    ASSERT_TRUE(inner);
    const auto isFree = [] {
        bool got = false;
        std::thread([&] { got = bool(NamedMutex("settings").hold({0ms})); }).join();
        return got;
    };
    EXPECT_FALSE(isFree());
    inner.unlock();
    EXPECT_FALSE(isFree());
    outer.unlock();
    EXPECT_TRUE(isFree());
}

TEST(NamedMutex, waitsForOtherProcessesWhileTheyLive) {
    host::TestHost machine;
    Holder holder([](const auto& got) {
        NamedMutex settings("settings");
        const auto held = settings.hold();
        got(bool(held));
    });
    NamedMutex mutex("settings");
    EXPECT_FALSE(mutex.hold({0ms}));
    host::AbortFlag abort = false;
    std::thread aborter([&] { abort = true; });
    EXPECT_FALSE(mutex.hold({.abort = &abort}));
    aborter.join();
    holder.kill();
    EXPECT_TRUE(mutex.hold());
}

TEST(NamedMutex, keepsThreadsAndProcessesApart) {
    host::TestHost machine;
    const std::string path = machine.path() + "counter";
    std::ofstream(path) << 0;
    const auto count = [&] {
        NamedMutex mutex("counter");
        for (int i = 0; i < 20; ++i) {
            const auto held = mutex.hold();
            ASSERT_TRUE(held);
            int value = 0;
            std::ifstream(path) >> value;
            std::ofstream(path) << value + 1;
        }
    };
    const pid_t child = fork();
    if (child == 0) {
        count();
        _exit(0);
    }
    std::vector<std::thread> threads;
    for (int i = 0; i < 3; ++i)
        threads.emplace_back(count);
    for (std::thread& thread : threads)
        thread.join();
    waitpid(child, nullptr, 0);
    int value = 0;
    std::ifstream(path) >> value;
    EXPECT_EQ(value, 80);
}

}  // namespace
