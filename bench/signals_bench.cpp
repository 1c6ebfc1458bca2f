#include <benchmark/benchmark.h>

#include <algorithm>
#include <boost/signals2.hpp>
#include <chrono>
#include <limits>
#include <thread>

#include "runtime/signals.h"

// Emitting to direct connections, against Boost.Signals2. Both emit by turns, and their fastest
// rounds are compared: what else runs on the machine only ever adds time.

namespace {

constexpr int emissionsPerRound = 10'000;

void emit(benchmark::State& state) {
    // Locks and reference counts are cheaper in a process that never had a second thread.
    std::thread([] {}).join();

    int sum = 0;
    const auto slot = [&sum](int number) { benchmark::DoNotOptimize(sum += number); };
    signals::has_slots slots;
    signals::signal<int> ours;
    boost::signals2::signal<void(int)> boosts;
    for (int64_t i = 0; i < state.range(0); ++i) {
        ours.connect(&slots, slot);
        boosts.connect(slot);
    }

    const auto time = [](auto emitOne, double& fastest) {
        const auto start = std::chrono::steady_clock::now();
        for (int i = 0; i < emissionsPerRound; ++i)
            emitOne(i);
        const std::chrono::duration<double, std::nano> taken =
            std::chrono::steady_clock::now() - start;
        fastest = std::min(fastest, taken.count() / emissionsPerRound);
    };
    double ourFastest = std::numeric_limits<double>::max();
    double boostFastest = ourFastest;
    for (auto _ : state) {
        time([&](int i) { ours.emit(i); }, ourFastest);
        time([&](int i) { boosts(i); }, boostFastest);
    }
    state.counters["emission_ns"] = ourFastest;
    state.counters["boost/ours"] = boostFastest / ourFastest;
}
BENCHMARK(emit)->ArgName("slots")->Arg(1)->Arg(10)->Unit(benchmark::kMillisecond);

}  // namespace
