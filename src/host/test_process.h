#pragma once

#include <sys/wait.h>
#include <unistd.h>

#include <chrono>
#include <csignal>
#include <functional>
#include <stdexcept>
#include <string>

#include "host/testing.h"
#include "host/wait.h"

namespace host {

// Another process of a test: a copy of this one that runs `body`, if wanted as another user (only
// for root). The constructor returns when the body calls what it is given. Make it before any
// thread starts.
//
//     TestProcess server([](const auto& ready) {
//         const auto listener = PipeListener::open("agent", {});
//         ready();
//         pause();
//     });
class TestProcess {
public:
    explicit TestProcess(const std::function<void(const std::function<void()>&)>& body,
                         uid_t user = geteuid()) {
        int news[2];
        if (pipe(news) != 0 || (m_id = fork()) < 0)
            throw std::runtime_error("no process for the test");
        if (m_id == 0) {
            if (user == geteuid() || setuid(user) == 0)
                body([&] { [[maybe_unused]] const ssize_t told = write(news[1], "", 1); });
            _exit(0);
        }
        close(news[1]);
        char byte;
        const bool isReady = read(news[0], &byte, 1) == 1;
        close(news[0]);
        if (!isReady) {
            kill();
            throw std::runtime_error("the test's process has ended early");
        }
    }
    ~TestProcess() { kill(); }
    TestProcess(const TestProcess&) = delete;
    TestProcess& operator=(const TestProcess&) = delete;

    pid_t id() const { return m_id; }

    // It has no chance to tidy up.
    void kill() {
        if (m_id > 0) {
            ::kill(m_id, SIGKILL);
            waitpid(m_id, nullptr, 0);
        }
        m_id = 0;
    }

private:
    pid_t m_id = 0;
};

// Returns when a process runs the program of that name, as one that `env` has started. In most
// containers root sees no more of others' programs.
inline void waitForProgram(pid_t process, const std::string& name) {
    const auto isRunning = [&](auto) {
        usleep(1000);
        return contentOf("/proc/" + std::to_string(process) + "/comm") == name + "\n";
    };
    if (waitUntil(Wait{std::chrono::minutes(1)}, isRunning))
        throw std::runtime_error(name + " doesn't run");
}

}  // namespace host
