// Charts that are sound MIDI files but make no sense, in the whole program: judged, scored and shown. The
// first byte of an input chooses the band; every four after it are an event: track, what, when, how long.
#include "core/Dir.h"
#include "game/Game.h"
#include "game/GameHost.h"
#include "game/RovuUserMgr.h"
#include "tests/MemoryFile.h"
#include "tests/beatmatch/MidiWriter.h"
#include "tests/flow/Session.h"
#include "tests/fuzz/driver/Driver.h"
#include "ui/UI.h"
#include "ui/UIScreen.h"

namespace {

enum Track { kTempo, kBeat, kEvents, kDrums, kBass, kGuitar, kVocals, kHarmony1, kHarmony2, kNumTracks };
constexpr const char* kTrackNames[] = {"tempo",       "BEAT",        "EVENTS", "PART DRUMS", "PART BASS",
                                       "PART GUITAR", "PART VOCALS", "HARM1",  "HARM2"};

// "What" is a note up to 127, and one of these above.
constexpr int kFirstText = 128;
constexpr const char* kTexts[] = {"[coda]",          "[end]",         "[music_start]",   "[music_end]",
                                  "[section a]",     "[idle]",        "[play]",          "[mix 3 drums1]",
                                  "[mix 0 drums9]",  "[range_shift]", "[range_shift 0]", "[tambourine_start]",
                                  "[tambourine_end]"};
constexpr const char* kSyllables[] = {"la", "la-", "+", "la#", "la^", "la$", "la=", "la%", "", "\xC3"};

constexpr int kTicksPerStep = 20;
constexpr float kLengthMs = 6000; // all 256 steps, at the usual tempo

Session* sSession;

void AddEvent(MidiWriter& chart, Track track, int what, int tick, int length) {
    if (track == kTempo) {
        what < kFirstText ? chart.Tempo(tick, 8000 * what + length)
                          : chart.TimeSig(tick, what % 16, length % 8);
    } else if (what >= kFirstText) {
        chart.Text(tick, kTexts[(what - kFirstText) % std::size(kTexts)]);
    } else {
        chart.Note(tick, tick + length * kTicksPerStep, what);
        if (track >= kVocals && what <= 84) chart.Lyric(tick, kSyllables[length % std::size(kSyllables)]);
    }
}

std::string MakeChart(const std::string& events) {
    MidiWriter chart;
    for (int track = 0; track < kNumTracks; ++track) {
        chart.Track(kTrackNames[track]);
        for (size_t i = 0; i + 4 <= events.size(); i += 4) {
            const auto* const event = reinterpret_cast<const uint8_t*>(&events[i]);
            if (event[0] % kNumTracks == track)
                AddEvent(chart, Track(track), event[1], event[2] * kTicksPerStep, event[3]);
        }
    }
    return chart.File();
}

std::string Seed(int band) {
    std::string input(1, char(band));
    const auto add = [&](Track track, int what, int step, int length) {
        input += {char(track), char(what), char(step), char(length)};
    };
    for (int beat = 0; beat < 10; ++beat) add(kBeat, beat % 4 ? 13 : 12, 24 * beat, 6);
    add(kTempo, 60, 96, 0);
    add(kEvents, kFirstText, 192, 0);
    add(kEvents, kFirstText + 1, 250, 0);
    for (const Track part : {kDrums, kBass, kGuitar}) {
        for (int i = 0; i < 8; ++i) add(part, 96 + i % 5, 12 + 30 * i, i % 3 ? 3 : 20);
        for (const int easier : {60, 72, 84}) add(part, easier, 24, 3);
        add(part, 116, 0, 50);  // energy
        add(part, 103, 96, 50); // a solo
        for (int lane = 120; lane < 125; ++lane) add(part, lane, 192, 24);
    }
    for (const Track voice : {kVocals, kHarmony1, kHarmony2}) {
        for (int i = 0; i < 4; ++i) add(voice, 60 + i, 12 + 24 * i, 10 + i);
        add(voice, 105, 6, 110); // a phrase
        add(voice, 116, 6, 110);
        add(voice, 105, 130, 50);
        add(voice, 96, 144, 3); // the tambourine
    }
    return input;
}

} // namespace

std::vector<std::string> FuzzSeeds() {
    sSession = new Session; // for as long as the process lives
    return {Seed(0x03), Seed(0x0F)};
}

void FuzzRead(const std::string& input) {
    if (input.empty()) return;
    const auto difficulty = Difficulty(input[0] & 3);
    const bool autoplay = !(input[0] & 4), harmony = input[0] & 8;
    const auto sing = [=](RovuUser& user) {
        user.SetPreferredScoreType(harmony ? kScoreHarmony : kScoreVocals);
    };
    const MemoryFile chart(MakeChart(input.substr(1)), ".mid"); // stands before the disc

    sSession->StartLoading("gaslight", {{"guitar", difficulty, autoplay},
                                        {"drum", difficulty, autoplay},
                                        {"bass", difficulty},
                                        {"vocals", difficulty, true, sing}});
    sSession->Until("the song or its refusal", [] { return !sSession->Screen().empty(); });
    while (TheGame && !TheGame->IsWaiting() && !TheGame->IsPaused() && !ThePlayScreen->IsGameOver() &&
           TheGame->GetSongMs() < kLengthMs) {
        sSession->Frames(150);
        sSession->DrawnFrames();
    }
    UIScreen* const menu = ObjectDir::sMainDir->Find<UIScreen>("song_select_screen");
    sSession->Until("a screen", [] { return !sSession->Screen().empty(); });
    sSession->Screen() == "results_screen" ? TheUI->PopScreen(menu) : TheUI->GotoScreen(menu, false, false);
    sSession->UntilScreen("song_select_screen");
}
