// What a session costs its stations while nothing happens, and how long somebody takes to get in. The
// stations are on a network in memory, in stepped time.
#include "tests/middleware/Member.h"

#include <benchmark/benchmark.h>

#include <ctime>
#include <memory>

using namespace Nimbrel;

namespace {

constexpr uint32_t kSecond = 1000;

double ProcessorSeconds() { return double(std::clock()) / CLOCKS_PER_SEC; }

// Of a core, for each of four stations.
void IdleSession(benchmark::State& state) {
    Stations stations;
    std::vector<std::unique_ptr<Member>> members;
    for (int i = 0; i < 4; ++i) {
        members.push_back(std::make_unique<Member>(stations));
        if (i == 0 ? !members[0]->Create() : !members.back()->Join(*members[0]))
            state.SkipWithError("no session");
    }
    stations.Run(5 * kSecond);
    double seconds = 0;
    const double begin = ProcessorSeconds();
    for (auto _ : state) {
        stations.Run(kSecond);
        ++seconds;
    }
    state.counters["% of a core"] = 100 * (ProcessorSeconds() - begin) / seconds / double(members.size());
    while (!members.empty()) members.pop_back();
}
BENCHMARK(IdleSession)->Unit(benchmark::kMillisecond);

// In the session's time, with a way of so many milliseconds.
void Join(benchmark::State& state) {
    double milliseconds = 0;
    uint32_t seed = 1;
    for (auto _ : state) {
        Stations stations(seed++);
        stations.mNetwork.mDelay = uint32_t(state.range(0));
        Member host(stations), guest(stations);
        if (!host.Create() || !guest.BeginToJoin(host)) state.SkipWithError("no session");
        for (; !guest.mCall->CallIsComplete() && milliseconds < 1e6; ++milliseconds) stations.Run(1);
    }
    state.counters["ms to join"] = benchmark::Counter(milliseconds, benchmark::Counter::kAvgIterations);
}
BENCHMARK(Join)->Arg(0)->Arg(100)->Unit(benchmark::kMillisecond)->Iterations(5);

} // namespace
