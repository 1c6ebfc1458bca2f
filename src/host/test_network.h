#pragma once

#include <fcntl.h>
#include <sched.h>

#include <algorithm>
#include <chrono>
#include <sstream>
#include <stdexcept>
#include <string>
#include <thread>
#include <vector>

#include "host/descriptor.h"
#include "host/network.h"
#include "host/process.h"

namespace host {

// A network for one test, apart from the real one: this machine and a neighbour, joined by the
// interface "eth0" of each. Addresses are the test's business. It holds for the thread that makes
// it, what that thread starts, and sockets opened there.
//
//     host::TestNetwork network;
//     if (!network)
//         GTEST_SKIP() << network.reason;
//     network.ip("address add 10.0.0.5/20 dev eth0");
//     network.atNeighbour([&] { network.ip("address add 10.0.0.1/20 dev eth0"); });
class TestNetwork {
public:
    static constexpr const char* reason = "needs the right to make a network";

    TestNetwork() {
        if (unshare(CLONE_NEWNET) != 0)
            return;
        m_neighbour = current();
        unshare(CLONE_NEWNET);
        // A container may allow networks and no devices in them.
        if (!succeeds("link add eth0 type veth peer name eth0 netns /proc/" +
                      std::to_string(getpid()) + "/fd/" + std::to_string(m_neighbour.get()))) {
            setns(m_outside.get(), CLONE_NEWNET);
            return;
        }
        m_own = current();
        startInterfaces();
        atNeighbour([] {
            startInterfaces();
            waitForConnection();
        });
        waitForConnection();
    }
    ~TestNetwork() { setns(m_outside.get(), CLONE_NEWNET); }
    TestNetwork(const TestNetwork&) = delete;
    TestNetwork& operator=(const TestNetwork&) = delete;

    explicit operator bool() const { return bool(m_own); }

    template <class Call>
    void atNeighbour(Call call) const {
        setns(m_neighbour.get(), CLONE_NEWNET);
        call();
        setns(m_own.get(), CLONE_NEWNET);
    }

    static void ip(const std::string& arguments) {
        if (!succeeds(arguments))
            throw std::runtime_error("failed: ip " + arguments);
    }

private:
    static bool succeeds(const std::string& arguments) {
        std::vector<std::string> command = {"ip"};
        std::istringstream words(arguments);
        for (std::string word; words >> word;)
            command.push_back(word);
        const auto done = run(command);
        return done && done->exitCode == 0;
    }
    static Descriptor current() {
        return Descriptor(open("/proc/thread-self/ns/net", O_RDONLY | O_CLOEXEC));
    }
    static void startInterfaces() {
        ip("link set lo up");
        ip("link set eth0 up");
    }
    static void waitForConnection() {
        const auto isReady = [](const Interface& each) { return each.name == "eth0" && each.up; };
        while (std::ranges::none_of(*interfaces(), isReady))
            std::this_thread::sleep_for(std::chrono::milliseconds(10));
    }

    Descriptor m_outside = current();
    Descriptor m_neighbour, m_own;
};

}  // namespace host
