/*
 * Measures the latency of single echo calls and reports medians, rates and the ratio of two
 * medians. Each way is a class that starts its answering process while it is constructed, and
 * whose call() blocks until the answer is there. Latencies makes a fixed number of calls per turn
 * and keeps every sample until the counters are worked out at the end. The order of members
 * matters in these classes, as sockets must exist before the process that uses them.
 */
#include <benchmark/benchmark.h>
#include <sys/socket.h>
#include <systemd/sd-bus.h>

#include <algorithm>
#include <chrono>
#include <stdexcept>
#include <vector>

#include "dato/rp/call.h"
#include "dato/rp/server.h"
#include "host/test_process.h"
#include "host/testing.h"
#include "runtime/testing.h"

// Remote calls with a short text each way, against the same over D-Bus without its daemon and
// against bare sockets, which is what the system needs at least. The three take turns, each with a
// process of its own at the other end. The turns are short, so that all see the same machine when
// others use it too.

namespace {

constexpr int callsPerRound = 200;
// 250 turns of 200 calls make 50,000 samples for each way.
constexpr int rounds = 250;

class Ours {
public:
    void call() { m_echo("ping"); }

private:
    static void serve(const std::function<void()>& ready) {
        ev::RunnableContext context;
        dato::rp::Server server(context);
        const auto echo = server.createBind("echo", [](const std::string& text) { return text; });
        server.transport().listen("bench", FilePerms::ownerOnly());
        // Reported only after listen(), so that a client that waits for it finds something to
        // connect to.
        ready();
        context.exec();
    }

    host::TestProcess m_process{serve};
    TestContext m_context;
    TransportClientIPC m_transport{m_context};
    // The comma expression connects the transport before the client gets it.
    dato::rp::Client m_client{(m_transport.connect("bench"), m_transport)};
    dato::rp::Call<std::string(std::string)> m_echo{m_client, "echo"};
};

struct SocketPair {
    SocketPair() {
        if (socketpair(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0, ends) != 0)
            throw std::runtime_error("no sockets");
    }
    int ends[2];
};

class DBus {
public:
    DBus() {
        sd_bus_new(&m_bus);
        // One socket serves both directions. Without a daemon there are no bus names, so call()
        // passes no destination.
        sd_bus_set_fd(m_bus, m_sockets.ends[0], m_sockets.ends[0]);
        sd_bus_start(m_bus);
    }
    ~DBus() { sd_bus_close_unref(m_bus); }

    void call() {
        sd_bus_message* answer = nullptr;
        const char* text = nullptr;
        if (sd_bus_call_method(m_bus, nullptr, "/bench", "bench.Bench", "Echo", nullptr, &answer,
                               "s", "ping") < 0 ||
            sd_bus_message_read(answer, "s", &text) < 0)
            throw std::runtime_error("the D-Bus call has failed");
        // text points into the message, so it must not be used after this.
        sd_bus_message_unref(answer);
    }

private:
    static int echo(sd_bus_message* request, void*, sd_bus_error*) {
        const char* text = nullptr;
        sd_bus_message_read(request, "s", &text);
        return sd_bus_reply_method_return(request, "s", text);
    }

    void serve(const std::function<void()>& ready) {
        // sd-bus keeps a pointer to the table, so it must live as long as the bus. The
        // unprivileged flag skips the check of the caller's rights.
        static const sd_bus_vtable methods[] = {
            SD_BUS_VTABLE_START(0),
            SD_BUS_METHOD("Echo", "s", "s", echo, SD_BUS_VTABLE_UNPRIVILEGED),
            SD_BUS_VTABLE_END,
        };
        sd_bus* bus = nullptr;
        sd_id128_t id;
        sd_id128_randomize(&id);
        sd_bus_new(&bus);
        sd_bus_set_fd(bus, m_sockets.ends[1], m_sockets.ends[1]);
        sd_bus_set_server(bus, 1, id);
        sd_bus_add_object_vtable(bus, nullptr, "/bench", "bench.Bench", methods, nullptr);
        sd_bus_start(bus);
        ready();
        // Handles what has come until nothing is left, then sleeps without a time limit. It ends
        // when waiting fails, such as after the connection has closed.
        while (sd_bus_process(bus, nullptr) > 0 || sd_bus_wait(bus, UINT64_MAX) >= 0) {
        }
    }

    SocketPair m_sockets;
    host::TestProcess m_process{[this](const auto& ready) { serve(ready); }};
    sd_bus* m_bus = nullptr;
};

class BareSocket {
public:
    void call() {
        // Five bytes are sent, the four letters and the terminating zero.
        char text[] = "ping";
        if (send(m_sockets.ends[0], text, sizeof text, 0) < 0 ||
            recv(m_sockets.ends[0], text, sizeof text, 0) < 0)
            throw std::runtime_error("the socket has failed");
    }

private:
    void serve(const std::function<void()>& ready) {
        ready();
        char text[64];
        while (const ssize_t size = recv(m_sockets.ends[1], text, sizeof text, 0))
            send(m_sockets.ends[1], text, size, 0);
    }

    SocketPair m_sockets;
    host::TestProcess m_process{[this](const auto& ready) { serve(ready); }};
};

class Latencies {
public:
    void measure(auto& way) {
        for (int i = 0; i < callsPerRound; ++i) {
            const auto start = std::chrono::steady_clock::now();
            way.call();
            m_all.push_back(std::chrono::steady_clock::now() - start);
        }
    }

    double median() {
        // Of 50,000 samples this is the one at index 25,000 in sorted order. nth_element() sorts
        // only as far as that needs and reorders m_all, which doesn't matter to the sum in
        // callsPerSecond().
        const auto middle = m_all.begin() + m_all.size() / 2;
        std::nth_element(m_all.begin(), middle, m_all.end());
        return middle->count();
    }
    double callsPerSecond() const {
        std::chrono::duration<double> sum{};
        for (const auto& latency : m_all)
            sum += latency;
        // Only time inside the calls counts, not the turns of the other ways: a mean of 20 us
        // gives 50,000 calls/s.
        return m_all.size() / sum.count();
    }

private:
    std::vector<std::chrono::duration<double, std::micro>> m_all;
};

void call(benchmark::State& state) {
    const host::TestHost machine;
    BareSocket socket;
    DBus dbus;
    Ours ours;  // last: it has threads
    Latencies ofSocket, ofDBus, ofOurs;
    for (auto _ : state) {
        ofSocket.measure(socket);
        ofDBus.measure(dbus);
        ofOurs.measure(ours);
    }
    state.counters["calls/s"] = ofOurs.callsPerSecond();
    state.counters["median_us"] = ofOurs.median();
    state.counters["dbus_calls/s"] = ofDBus.callsPerSecond();
    state.counters["dbus_median_us"] = ofDBus.median();
    state.counters["socket_calls/s"] = ofSocket.callsPerSecond();
    state.counters["socket_median_us"] = ofSocket.median();
    state.counters["dbus/ours"] = ofDBus.median() / ofOurs.median();
}
BENCHMARK(call)->Unit(benchmark::kMillisecond)->Iterations(rounds);

}  // namespace
