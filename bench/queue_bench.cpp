#include <benchmark/benchmark.h>

#include <algorithm>
#include <boost/asio/executor_work_guard.hpp>
#include <boost/asio/io_context.hpp>
#include <boost/asio/post.hpp>
#include <chrono>
#include <future>
#include <limits>
#include <utility>

#include "runtime/event_queue.h"
#include "runtime/thread.h"

// Posting a call and running it, against Boost.Asio's io_context. Both work through the same
// rounds by turns, and their fastest ones are compared: what else runs on the machine only ever
// adds time.

namespace {

constexpr int callsPerRound = 10'000;

class Ours {
public:
    template <class Call>
    void post(Call call) {
        m_queue.enqueue(std::move(call));
    }
    void run() { m_queue.exec(); }
    void end() {
        post([] { throw ev::ExitException(0, {}); });
    }

private:
    ev::RunnableQueue m_queue;
};

class Asio {
public:
    template <class Call>
    void post(Call call) {
        boost::asio::post(m_context, std::move(call));
    }
    void run() { m_context.run(); }
    void end() { m_work.reset(); }

private:
    boost::asio::io_context m_context{1};  // one thread will run it, which makes it faster
    boost::asio::executor_work_guard<boost::asio::io_context::executor_type> m_work{
        m_context.get_executor()};
};

// A queue that runs on a thread of its own.
template <class Queue>
class Runner {
public:
    Runner() {
        m_thread.start([this] { m_queue.run(); });
    }
    ~Runner() {
        m_queue.end();
        m_thread.wait();
    }

    void fromOtherThread() {
        std::promise<void> done;
        for (int left = callsPerRound; left > 0; --left)
            m_queue.post([&done, left] {
                if (left == 1)
                    done.set_value();
            });
        done.get_future().wait();
    }

    // As many calls as `chains` stand in the queue at a time; each posts its successor.
    void fromSameThread(int chains) {
        std::promise<void> done;
        m_queue.post([this, &done, chains] {
            m_left = callsPerRound;
            for (int i = 0; i < chains; ++i)
                m_queue.post(Link{*this, done});
        });
        done.get_future().wait();
    }

private:
    struct Link {
        Runner& runner;
        std::promise<void>& done;

        void operator()() const {
            if (--runner.m_left > 0)
                runner.m_queue.post(*this);
            else if (runner.m_left == 0)
                done.set_value();
        }
    };

    Queue m_queue;
    int m_left = 0;
    CThread m_thread;
};

template <class Round>
void compare(benchmark::State& state, Round round) {
    Runner<Ours> ours;
    Runner<Asio> asio;
    const auto time = [&](auto& runner, double& fastest) {
        const auto start = std::chrono::steady_clock::now();
        round(runner);
        const std::chrono::duration<double, std::nano> taken =
            std::chrono::steady_clock::now() - start;
        fastest = std::min(fastest, taken.count() / callsPerRound);
    };
    double ourFastest = std::numeric_limits<double>::max();
    double asioFastest = ourFastest;
    for (auto _ : state) {
        time(ours, ourFastest);
        time(asio, asioFastest);
    }
    state.counters["call_ns"] = ourFastest;
    state.counters["asio/ours"] = asioFastest / ourFastest;
}

void postFromSameThread(benchmark::State& state) {
    const int chains = static_cast<int>(state.range(0));
    compare(state, [chains](auto& runner) { runner.fromSameThread(chains); });
}
BENCHMARK(postFromSameThread)->Arg(1)->Arg(100)->Unit(benchmark::kMillisecond);

void postFromOtherThread(benchmark::State& state) {
    compare(state, [](auto& runner) { runner.fromOtherThread(); });
}
BENCHMARK(postFromOtherThread)->Unit(benchmark::kMillisecond);

}  // namespace
