// A whole song, played by a full band with its sound but without pictures, in stepped time: how many times
// faster than a listener would hear it. It should be a hundred.
#include "../tests/play/Stage.h"

#include <benchmark/benchmark.h>

static void WholeSong(benchmark::State& state) {
    StartGame();
    double seconds = 0;
    for (auto _ : state) {
        Stage stage("gaslight", kDifficultyExpert, {{"guitar"}, {"bass"}, {"drum"}, {"vocals"}});
        stage.Play();
        seconds += stage.GetGame().GetSongMs() / 1000;
    }
    state.counters["times_real_time"] = benchmark::Counter(seconds, benchmark::Counter::kIsRate);
}
BENCHMARK(WholeSong)->Unit(benchmark::kMillisecond);
