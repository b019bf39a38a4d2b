// A frame of a full band at expert: guitar, bass, drums and three singers, sound aside. It may take a
// hundredth of a frame of the display, 167 microseconds. Each member is also measured alone, and the dearest
// part, finding the pitch of three voices, stands beside its bare multiplications.
#include "../tests/game/Band.h"

#include <benchmark/benchmark.h>

#include <cmath>

namespace {

constexpr int kBeats = 400;

using Members = std::initializer_list<const char*>;

struct BusyBand : Band {
    explicit BusyBand(Members members) : Band(members) {
        mUsers.back()->SetPreferredScoreType(kScoreHarmony);
        for (const char* track : {"PART DRUMS", "PART BASS", "PART GUITAR"}) {
            Chart().Track(track);
            for (int eighth = 8; eighth < 2 * kBeats; ++eighth)
                Gem(static_cast<float>(eighth) / 2, eighth % 5)
                    .Gem(static_cast<float>(eighth) / 2, (eighth + 2) % 5);
            for (int beat = 16; beat < kBeats; beat += 32) Phrase(static_cast<float>(beat), 8);
        }
        for (const char* track : {"HARM1", "HARM2", "HARM3"}) {
            Chart().Track(track);
            for (int beat = 4; beat < kBeats; beat += 8) Phrase(static_cast<float>(beat), 8, 105);
            for (int beat = 4; beat < kBeats; ++beat) {
                Phrase(static_cast<float>(beat), 0.75f, 55 + track[4] - '0' + beat % 7);
                Chart().Lyric(Tick(static_cast<float>(beat)), "la");
            }
        }
        Load();
        for (Player* player : mGame->GetActivePlayers()) player->SetAutoplay(true);
    }
};

void Frame(benchmark::State& state, Members members) {
    BusyBand band(members);
    for (auto _ : state) {
        band.Frame(band.mMs += 1000.0f / 60);
        if (band.mMs < kBeats * kBeatMs) continue;
        state.PauseTiming();
        for (const Player* player : band.mGame->GetActivePlayers())
            if (player->GetNotesHitFraction() < 0.9f) state.SkipWithError("somebody doesn't play");
        band.mGame->Restart(0);
        band.mMs = 0;
        state.ResumeTiming();
    }
}
BENCHMARK_CAPTURE(Frame, band, Members{"guitar", "bass", "drum", "vocals"})->Unit(benchmark::kMicrosecond);
BENCHMARK_CAPTURE(Frame, guitar, Members{"guitar"})->Unit(benchmark::kMicrosecond);
BENCHMARK_CAPTURE(Frame, bass, Members{"bass"})->Unit(benchmark::kMicrosecond);
BENCHMARK_CAPTURE(Frame, drums, Members{"drum"})->Unit(benchmark::kMicrosecond);
BENCHMARK_CAPTURE(Frame, singers, Members{"vocals"})->Unit(benchmark::kMicrosecond);

void PitchOfThreeVoices(benchmark::State& state) {
    PitchDetector detectors[] = {PitchDetector(16000), PitchDetector(16000), PitchDetector(16000)};
    int16_t samples[16000];
    for (int i = 0; i < 16000; ++i)
        samples[i] = static_cast<int16_t>(8000 * std::sin(2 * M_PI * 220 * i / 16000));
    int at = 0;
    float pitch, level;
    for (auto _ : state) {
        for (PitchDetector& detector : detectors) detector.AnalyzeBlock(samples + at, 267, pitch, level);
        at = (at + 267) % 15000;
        benchmark::DoNotOptimize(pitch);
    }
}
BENCHMARK(PitchOfThreeVoices)->Unit(benchmark::kMicrosecond);

void TheirMultiplications(benchmark::State& state) {
    float x[256], out[128];
    for (int i = 0; i < 256; ++i) x[i] = std::sin(static_cast<float>(i));
    for (auto _ : state)
        for (int voice = 0; voice < 3; ++voice) {
            ShiftedDotProduct3a(x, 256, out);
            benchmark::DoNotOptimize(out);
        }
}
BENCHMARK(TheirMultiplications)->Unit(benchmark::kMicrosecond);

} // namespace
