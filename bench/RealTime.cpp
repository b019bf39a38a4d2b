// The whole program in real time, with the host's silent sound device. A player strums at the keyboard after
// each missed note; from the key to the judged hit, and on to the guitar's sound, there should be no more
// than two frames (33 ms). Also: how evenly the song's clock runs.
//
// Nothing is drawn, so that a machine without a graphics card keeps its sixty frames.
#include "app/Falwen.h"
#include "beatmatch/MasterAudio.h"
#include "core/Debug.h"
#include "game/Game.h"
#include "game/Player.h"
#include "game/SongDB.h"
#include "game/SongMgr.h"
#include "platform/VI.h"
#include "synth/FxSend.h"
#include "synth/Stream.h"

#include <SDL2/SDL.h>
#include <benchmark/benchmark.h>

#include <algorithm>
#include <atomic>
#include <cmath>
#include <numeric>
#include <thread>

namespace {

constexpr int kPresses = 16;
constexpr char kSong[] = "gaslight";

double NowMs() { return double(OSGetTime()) / kOSTicksPerMillisecond; }

// Hears what is sent to it as the mixer does, and notes when the silence ends.
class Ear : public FxSend {
public:
    struct Heard {
        std::atomic<double> mSinceMs = 0; // 0: it is silent

        void Process(float* left, float* right, int count) {
            const auto sounds = [](float sample) { return std::abs(sample) > 1e-4f; };
            if (std::none_of(left, left + count, sounds) && std::none_of(right, right + count, sounds))
                mSinceMs = 0;
            else if (mSinceMs == 0)
                mSinceMs = NowMs();
        }
    };

    Ear() { SetEffect(mHeard); }
    double SinceMs() const { return mHeard->mSinceMs; }

    void ListenToTheGuitar() {
        const DataArray& tracks = *TheSongMgr->SongAudioData(kSong)->FindArray("tracks")->Array(1);
        const DataArray& channels = *tracks.FindArray("guitar")->Array(1);
        for (int i = 0; i < channels.Size(); ++i)
            TheGame->GetAudio()->GetStream()->SetFXSend(channels.Int(i), this);
    }

private:
    void PushParameters() override {}
    std::shared_ptr<Heard> mHeard = std::make_shared<Heard>();
};

void SetKeys(unsigned frets, bool down) {
    SDL_Event event = {};
    event.type = down ? SDL_KEYDOWN : SDL_KEYUP;
    for (int lane = 0; lane <= 5; ++lane) {
        event.key.keysym.scancode = lane < 5 ? SDL_Scancode(SDL_SCANCODE_1 + lane) : SDL_SCANCODE_DOWN;
        if (lane == 5 || frets >> lane & 1) SDL_PushEvent(&event);
    }
}

class Trial {
public:
    Trial() : mApp(Start()) {
        while (!TheGame || TheGame->GetSongMs() <= 0) Frame();
    }

    // The key goes down at the gem's time, wherever in a frame that is.
    void Strum(const GameGem& gem) {
        while (TheGame->GetSongMs() < gem.mMs - 40) Frame();
        if (mEar.SinceMs() != 0) return; // the last note still sounds
        const double wait = gem.mMs + 10 - TheGame->GetSongMs() - (NowMs() - mPolledMs);
        double pressed = 0;
        std::thread finger([&] {
            OSSleepTicks(int64_t(wait * kOSTicksPerMillisecond));
            pressed = NowMs();
            SetKeys(gem.mSlots, true);
        });
        const int hits = GetPlayer().GetTotalHits();
        while (GetPlayer().GetTotalHits() == hits && TheGame->GetSongMs() < gem.mMs + 200) Frame();
        const double judged = mPolledMs;
        Frame();
        finger.join();
        SetKeys(gem.mSlots, false);
        // The block that the mixer makes waits behind the one that the device is playing.
        constexpr double kBlockMs = 1000.0 * kAXBlock / kAXSampleRate;
        const double heard = mEar.SinceMs() != 0 ? mEar.SinceMs() : NowMs();
        mToHit.push_back(judged - pressed);
        mToSound.push_back(heard + kBlockMs - pressed);
    }

    static const Player& GetPlayer() { return *TheGame->GetActivePlayer(0); }

    std::vector<double> mToHit, mToSound, mClockErrors; // milliseconds

private:
    static App Start() {
        const char* arguments[] = {"falwen", "-song", kSong, "-difficulty", "easy"};
        return StartFalwen(std::size(arguments), const_cast<char**>(arguments));
    }

    void Frame() {
        VIWaitForRetrace();
        mApp.Poll();
        const double now = NowMs(), songMs = TheGame ? TheGame->GetSongMs() : 0;
        if (mSongMs > 1000) mClockErrors.push_back(std::abs((songMs - mSongMs) - (now - mPolledMs)));
        if (songMs > 0) mEar.ListenToTheGuitar();
        mPolledMs = now;
        mSongMs = songMs;
    }

    App mApp;
    Ear mEar;
    double mPolledMs = 0, mSongMs = 0;
};

void Report(benchmark::State& state, const std::string& name, const std::vector<double>& ms) {
    state.counters[name + "_mean_ms"] = std::accumulate(ms.begin(), ms.end(), 0.0) / double(ms.size());
    state.counters[name + "_worst_ms"] = *std::ranges::max_element(ms);
}

void KeyToHitAndSound(benchmark::State& state) {
    setenv("FALWEN_DISC", FALWEN_BINARY_DIR "/disc", 1);
    setenv("FALWEN_STORAGE", FALWEN_BINARY_DIR "/bench_storage", 1);
    setenv("FALWEN_VIDEO", "offscreen", 1);
    setenv("SDL_AUDIODRIVER", "dummy", 0);
    for (auto _ : state) {
        Trial trial;
        const int track = trial.GetPlayer().GetTrackNum();
        for (int i = 1; i < TheSongDB->GetTotalGems(track) && trial.mToHit.size() < kPresses; i += 2)
            trial.Strum(TheSongDB->GetGem(track, i));
        if (trial.mToHit.empty()) return state.SkipWithError("the guitar never fell silent");
        state.counters["presses"] = double(trial.mToHit.size());
        Report(state, "hit", trial.mToHit);
        Report(state, "sound", trial.mToSound);
        Report(state, "clock_step_error", trial.mClockErrors);
    }
    TheDebug.Exit(EXIT_SUCCESS, false);
}
BENCHMARK(KeyToHitAndSound)->Iterations(1)->Unit(benchmark::kSecond);

} // namespace
