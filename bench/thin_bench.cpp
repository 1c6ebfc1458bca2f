#include <benchmark/benchmark.h>
#include <unistd.h>

#include <algorithm>
#include <boost/asio.hpp>
#include <boost/endian/conversion.hpp>
#include <chrono>
#include <deque>
#include <fstream>
#include <limits>
#include <thread>

#include "laspio/connection.h"
#include "laspio/socket_event_loop.h"
#include "peers/server.h"
#include "thin/testing.h"

namespace {

constexpr int messagesPerRound = 4096;
constexpr size_t payloadSize = 8;

// Thin sessions on one event loop. They answer pings.
class ThinEcho {
public:
    explicit ThinEcho(const std::vector<SOCKET>& handles) {
        for (const SOCKET handle : handles) {
            auto socket = std::make_unique<CTCPSocket>();
            socket->donateConnectedSocketHandle(handle, "localhost", 0, "", 0);
            socket->setSocketOption(CTCPSocket::NoDelay, true);
            auto connection = std::make_unique<laspio::Connection>(
                std::make_unique<laspio::TCPStream>(std::move(socket)));
            connection->addProtocolHandler(
                std::make_unique<TestHandler>(m_sessions.emplace_back()));
            m_sessions.back().start();
            m_loop.addConnection(std::move(connection));
        }
        m_thread = std::thread([this] { m_loop.run(); });
    }
    ~ThinEcho() {
        m_loop.stop();
        m_thread.join();
    }

private:
    std::deque<ThinProtocolClient> m_sessions;
    laspio::SocketEventLoop m_loop;
    std::thread m_thread;
};

// Messages with their length in front, read as the examples of Boost.Asio do it.
class AsioEcho {
public:
    explicit AsioEcho(const std::vector<SOCKET>& handles) : m_socket(m_context) {
        m_socket.assign(boost::asio::ip::tcp::v4(), int(handles[0]));
        m_socket.set_option(boost::asio::ip::tcp::no_delay(true));
        readLength();
        m_thread = std::thread([this] { m_context.run(); });
    }
    ~AsioEcho() {
        m_context.stop();
        m_thread.join();
    }

private:
    auto then(void (AsioEcho::*next)()) {
        return [this, next](boost::system::error_code error, size_t) {
            if (!error)
                (this->*next)();
        };
    }
    void readLength() {
        async_read(m_socket, boost::asio::buffer(m_length), then(&AsioEcho::readPayload));
    }
    void readPayload() {
        m_payload.resize(boost::endian::load_big_u32(m_length.data()));
        async_read(m_socket, boost::asio::buffer(m_payload), then(&AsioEcho::write));
    }
    void write() {
        const std::array<boost::asio::const_buffer, 2> frame = {boost::asio::buffer(m_length),
                                                                boost::asio::buffer(m_payload)};
        async_write(m_socket, frame, then(&AsioEcho::readLength));
    }

    boost::asio::io_context m_context;
    boost::asio::ip::tcp::socket m_socket;
    std::array<unsigned char, 4> m_length;
    std::string m_payload;
    std::thread m_thread;
};

// Sends an echo `inFlight` messages at a time and waits for all of them.
template <class Echo>
class Client {
public:
    Client(const std::string& header, int inFlight) : m_inFlight(inFlight) {
        m_socket.connect("127.0.0.1", m_listener.port());
        m_socket.setSocketOption(CTCPSocket::NoDelay, true);
        m_echo = std::make_unique<Echo>(std::vector{m_listener.accept()});
        for (int i = 0; i < inFlight; ++i)
            m_messages += header + std::string(payloadSize, 'x');
    }

    void read(size_t count) {
        m_answers.resize(count);
        int error = 0;
        m_socket.read(CTCPSocket::WaitAll, m_answers.data(), int(count), error);
    }
    void measure(double& fastest) {
        const auto start = std::chrono::steady_clock::now();
        for (int i = 0; i < messagesPerRound; i += m_inFlight) {
            int error = 0;
            m_socket.writeString(m_messages, error);
            read(m_messages.size());
        }
        const std::chrono::duration<double, std::micro> taken =
            std::chrono::steady_clock::now() - start;
        fastest = std::min(fastest, taken.count() / messagesPerRound);
    }

private:
    peers::Listener m_listener;
    CTCPSocket m_socket;
    std::unique_ptr<Echo> m_echo;
    int m_inFlight;
    std::string m_messages, m_answers;
};

constexpr size_t introductionSize = 35;  // what a session says first

// Small messages to the peer and back, through the event loop and the thin protocol, against
// Boost.Asio. Both are asked by turns, and their fastest rounds are compared. An echo that reads
// whatever has come into one buffer and answers all of it with one write is as fast as ours with
// one message in flight, and twice as fast with 64.
void echo(benchmark::State& state) {
    const int inFlight = int(state.range(0));
    Client<ThinEcho> ours("\x02\x0B\x08", inFlight);
    ours.read(introductionSize);
    Client<AsioEcho> asios({"\0\0\0\x08", 4}, inFlight);

    double ourFastest = std::numeric_limits<double>::max();
    double asioFastest = ourFastest;
    for (auto _ : state) {
        ours.measure(ourFastest);
        asios.measure(asioFastest);
    }
    state.counters["message_us"] = ourFastest;
    state.counters["asio/ours"] = asioFastest / ourFastest;
}
BENCHMARK(echo)->ArgName("inFlight")->Arg(1)->Arg(64)->Unit(benchmark::kMillisecond);

double residentKiB() {
    size_t total = 0, resident = 0;
    std::ifstream("/proc/self/statm") >> total >> resident;
    return double(resident * size_t(sysconf(_SC_PAGESIZE))) / 1024;
}

// What a session takes that has said who it is and waits.
void idleMemory(benchmark::State& state) {
    constexpr size_t count = 200;
    for (auto _ : state) {
        peers::Listener listener;
        std::vector<std::unique_ptr<CTCPSocket>> clients;
        std::vector<SOCKET> handles;
        for (size_t i = 0; i < count; ++i) {
            clients.push_back(std::make_unique<CTCPSocket>());
            clients.back()->connect("127.0.0.1", listener.port());
            handles.push_back(listener.accept());
        }
        const double before = residentKiB();
        const ThinEcho sessions(handles);
        for (const auto& client : clients) {
            char introduction[introductionSize];
            int error = 0;
            client->read(CTCPSocket::WaitAll, introduction, sizeof introduction, error);
        }
        state.counters["KiB_each"] = (residentKiB() - before) / count;
    }
}
BENCHMARK(idleMemory)->Iterations(1);

}  // namespace
