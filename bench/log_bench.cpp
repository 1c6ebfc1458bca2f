/*
 * Times how long threads spend handing over log lines and how long it takes until those lines are
 * in the file, and separately what a line costs that its level suppresses. One set of loggers is
 * built at first use and shared by the runs, so both files keep growing and a running total grows
 * with them. Each round releases its threads together, joins them and has the logger finish before
 * the other one gets its turn.
 */
#include <benchmark/benchmark.h>
#include <spdlog/async.h>
#include <spdlog/sinks/basic_file_sink.h>
#include <unistd.h>

#include <algorithm>
#include <chrono>
#include <filesystem>
#include <fstream>
#include <iterator>
#include <latch>
#include <memory>
#include <semaphore>
#include <string>
#include <thread>
#include <vector>

#include "log/config.h"
#include "log/log.h"

// The log against spdlog's asynchronous logger: the same text behind a comparable prefix, in a
// real file. Both have a queue of 65,536 lines and no round logs more, so neither loses a line;
// the end of the run checks that.

namespace fs = std::filesystem;
using Seconds = std::chrono::duration<double>;

namespace {

// Divides evenly by 1, 4 and 8 threads, for instance 64000 / 8 = 8000 lines each. A thread count
// that left a remainder would log fewer lines than enabledLine() counts.
constexpr int linesPerRound = 64000;

const fs::path folder = fs::temp_directory_path() / ("log_bench." + std::to_string(getpid()));

class Ours {
public:
    Ours() {
        const std::string configuration = folder / "log.ini";
        // The temporary stream closes at the end of this statement, so the settings are written
        // before they are read.
        std::ofstream(configuration) << "[tavlo/bench]\noutput=" << file().string()
                                     << "\ncategory.SOCK=Info\nsubseconds=3\nannouncements=0\n";
        tavloReadConfig(configuration);
    }

    static fs::path file() { return folder / "ours.log"; }
    void log(int i) {
        LOG(SOCK, INFO) << "connected to "
                        << "appliance.example" << ':' << i;
    }
    void logDisabled(int i) {
        LOG(SOCK, DBG1) << "connected to "
                        << "appliance.example" << ':' << i;
    }
    void finish() { tavlo::flush(); }
};

class Spdlog {
public:
    Spdlog() {
        spdlog::init_thread_pool(65536, 1);
        m_logger = spdlog::create_async<spdlog::sinks::basic_file_sink_mt>("SOCK", file().string());
        // Its own %P would ask the system for the process id in every line.
        m_logger->set_pattern("%Y%m%d %H:%M:%S.%e %6o log_bench " + std::to_string(getpid()) +
                              " (%t) %n:%l> %v");
        // The level keeps lines from this sink, but a flush still reaches it. Being last in the
        // list, it is flushed after the file.
        m_flushed->set_level(spdlog::level::off);
        m_logger->sinks().push_back(m_flushed);
    }

    static fs::path file() { return folder / "spdlog.log"; }
    void log(int i) { m_logger->info("connected to {}:{}", "appliance.example", i); }
    void logDisabled(int i) { m_logger->debug("connected to {}:{}", "appliance.example", i); }
    // The flush request queues behind the lines already logged, and the single worker gets to it
    // last. Each call takes the one release that its own flush brings.
    void finish() {
        m_logger->flush();
        m_flushed->done.acquire();
    }

private:
    // Stands behind the file and tells when that has been flushed.
    struct Flushed : spdlog::sinks::base_sink<spdlog::details::null_mutex> {
        void sink_it_(const spdlog::details::log_msg&) override {}
        void flush_() override { done.release(); }
        std::binary_semaphore done{0};
    };

    std::shared_ptr<Flushed> m_flushed = std::make_shared<Flushed>();
    std::shared_ptr<spdlog::logger> m_logger;
};

// Members are built in order, so the folder exists before either logger opens a file in it.
struct Loggers {
    ~Loggers() { fs::remove_all(folder); }

    struct Folder {
        Folder() { fs::create_directories(folder); }
    } made;
    Ours ours;
    Spdlog spdlog;
    size_t lines = 0;
};

Loggers& loggers() {
    static Loggers all;
    return all;
}

struct Times {
    double calls = 0;  // until the threads go on with their work
    double file = 0;   // until all lines are in the file
};

template <class Logger>
void round(Logger& logger, int threadCount, Times& times) {
    // The extra place is for the calling thread, which keeps starting the threads out of the
    // measured time.
    std::latch ready(threadCount + 1);
    std::vector<std::jthread> threads;
    for (int t = 0; t < threadCount; ++t)
        threads.emplace_back([&] {
            ready.arrive_and_wait();
            for (int i = 0; i < linesPerRound / threadCount; ++i)
                logger.log(i);
        });
    ready.arrive_and_wait();
    const auto start = std::chrono::steady_clock::now();
    threads.clear();
    times.calls += Seconds(std::chrono::steady_clock::now() - start).count();
    logger.finish();
    times.file += Seconds(std::chrono::steady_clock::now() - start).count();
}

size_t linesOf(const fs::path& path) {
    std::ifstream file(path);
    return size_t(std::count(std::istreambuf_iterator<char>(file), {}, '\n'));
}

void enabledLine(benchmark::State& state) {
    Loggers& all = loggers();
    const int threadCount = int(state.range(0));
    // Times of the first round are dropped, but its lines are in the files and count. After the
    // run with one thread the total is 31 * 64000 = 1,984,000.
    Times first, ours, spdlog;
    round(all.ours, threadCount, first);
    round(all.spdlog, threadCount, first);
    all.lines += linesPerRound;
    for (auto _ : state) {
        round(all.ours, threadCount, ours);
        round(all.spdlog, threadCount, spdlog);
        all.lines += linesPerRound;
    }
    if (linesOf(Ours::file()) != all.lines || linesOf(Spdlog::file()) != all.lines)
        state.SkipWithError("lines were lost");
    const double lines = double(state.iterations()) * linesPerRound;
    // Wall time over the lines of all threads together: 1.92 s for 30 * 64000 = 1,920,000 lines
    // give 1000 ns.
    state.counters["call_ns"] = ours.calls / lines * 1e9;
    state.counters["file_ns"] = ours.file / lines * 1e9;
    state.counters["spdlog/ours_call"] = spdlog.calls / ours.calls;
    state.counters["spdlog/ours_file"] = spdlog.file / ours.file;
}
BENCHMARK(enabledLine)->Arg(1)->Arg(4)->Arg(8)->Iterations(30)->Unit(benchmark::kMillisecond);

template <class Logger>
double disabledLines(Logger& logger, int count) {
    const auto start = std::chrono::steady_clock::now();
    for (int i = 0; i < count; ++i) {
        logger.logDisabled(i);
        // Makes the compiler assume that memory has changed, so it can't check the level once for
        // the whole loop.
        benchmark::ClobberMemory();
    }
    return Seconds(std::chrono::steady_clock::now() - start).count();
}

void disabledLine(benchmark::State& state) {
    constexpr int count = 1'000'000;
    double ours = 0, spdlog = 0;
    for (auto _ : state) {
        ours += disabledLines(loggers().ours, count);
        spdlog += disabledLines(loggers().spdlog, count);
    }
    state.counters["call_ns"] = ours / double(state.iterations()) / count * 1e9;
    state.counters["spdlog/ours_call"] = spdlog / ours;
}
BENCHMARK(disabledLine)->Unit(benchmark::kMillisecond);

}  // namespace
