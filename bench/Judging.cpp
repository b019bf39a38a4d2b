// What a frame of play costs: a full band at expert, every note played by hand, with conductor, event parsers
// and mixer. A frame lasts 16.7 milliseconds; "fits" is how often this fits in.
#include <benchmark/benchmark.h>

#include "beatmatch/BeatMatcher.h"
#include "beatmatch/MasterAudio.h"
#include "tests/beatmatch/Song.h"

namespace {

constexpr float kFrameMs = 1000.0f / 60;
constexpr float kSongMs = 240000;

// Hears everything and makes nothing of it.
class Player : public BeatMatchSink {
    void SeeGem(int, float, int) override {}
    void Swing(int, int, float, bool, bool) override {}
    void Hit(int, float, int, bool, bool) override { ++mHits; }
    void Miss(int, int, float, int) override {}
    void Pass(int, float, int, bool) override {}
    void Ignore(int, float, int, const UserGuid&) override {}
    void ImplicitGem(int, float, int, const UserGuid&) override {}
    void PlayGem(int, float, int) override {}
    void Capture(int, const PhraseInfo&, bool) override {}
    void Capturing(int, bool) override {}
    void ChangeTrack(const UserGuid&, int, int) override {}
    void FretButtonDown(int, float) override {}
    void FretButtonUp(int, float) override {}
    void MercurySwitch(bool, float) override {}
    void FilteredWhammyBar(float) override {}
    void SwingAtHopo(int, float, int) override {}
    void Hopo(int, float, int) override {}
    void ReleaseGem(int, float, int, float) override {}
    void SetCurrentPhrase(int, const PhraseInfo&) override {}
    void NoCurrentPhrase(int) override {}
    void FillSwing(int, int, int, int, bool, bool) override {}
    void FillReset() override {}
    void FillComplete(int, int) override {}

public:
    int mHits = 0;
};

// Sixteenth notes at 120 beats a minute, all song long.
void WriteChart(MidiWriter& chart) {
    const char* const kTracks[] = {"PART DRUMS", "PART BASS", "PART GUITAR"};
    for (const char* track : kTracks) {
        chart.Track(track);
        for (int i = 0; i * 125 < kSongMs; ++i) chart.Note(i * 120, i * 120 + 60, 96 + i % 5);
    }
}

void FullBandFrame(benchmark::State& state) {
    Song song;
    WriteChart(song.mChart);
    const char* const kInstruments[] = {"drum", "bass", "guitar"};
    for (int i = 0; i < 3; ++i) song.AddPlayer(i + 1, kInstruments[i]);
    Player player;
    std::vector<std::unique_ptr<BeatMatcher>> band;
    for (int i = 0; i < 3; ++i) {
        band.push_back(std::make_unique<BeatMatcher>(Song::User(i + 1), i, 3, i == 0 ? "drum" : "guitar",
                                                     song.mData.get(), nullptr, SystemConfig("beatmatcher"),
                                                     song.mMaster.get()));
        band.back()->RegisterSink(player);
    }
    song.Load();
    for (int i = 0; i < 3; ++i) band[i]->SetTrack(song.mPlayers.PlayerTrack(Song::User(i + 1)));

    float now = 0;
    int gem = 0;
    for (auto _ : state) {
        song.mMaster->Poll(now);
        for (auto& matcher : band) matcher->Poll(now);
        if (now >= gem * 125.0f) {
            const int slot = gem++ % 5;
            band[0]->Swing(slot, false, true, false);
            for (int i = 1; i < 3; ++i) {
                band[i]->FretButtonDown(slot);
                band[i]->Swing(slot, true, gem % 2, false);
                band[i]->ReleaseSwing();
                band[i]->FretButtonUp(slot);
            }
        }
        now += kFrameMs;
        if (now < kSongMs) continue;
        state.PauseTiming();
        now = 0;
        gem = 0;
        song.mMaster->Jump(0);
        for (auto& matcher : band) matcher->Jump(0);
        state.ResumeTiming();
    }
    state.counters["hits"] = benchmark::Counter(player.mHits, benchmark::Counter::kAvgIterations);
    state.counters["fits"] =
        benchmark::Counter(double(state.iterations()) * kFrameMs / 1000, benchmark::Counter::kIsRate);
}
BENCHMARK(FullBandFrame);

} // namespace
