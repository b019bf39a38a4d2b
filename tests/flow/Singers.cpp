// What singers see: notes, words and arrows.
#include "tests/flow/Hud.h"
#include "tests/flow/MenuVisit.h"
#include "tests/flow/Session.h"
#include "tests/flow/Voice.h"

#include "game/Game.h"
#include "game/RovuUser.h"
#include "game/SongDB.h"
#include "game/SongMgr.h"
#include "game/VocalPlayer.h"
#include "hud/VocalTrackDir.h"
#include "platform/Clock.h"
#include "render/MultiMesh.h"
#include "synth/Synth.h"
#include "synth/SynthSample.h"
#include "tests/TempFolder.h"
#include "track/SongTime.h"

#include <SDL2/SDL_video.h>
#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>

namespace {

const std::vector<VocalNote>& LeadNotes() { return TheSongDB->GetVocalNoteList(0)->Notes(); }
VocalTrackDir& Vocals() { return OnHud<VocalTrackDir>({"vocals"}); }

struct Syllable {
    float mLeft, mRight;
    bool mSung; // right now
};

// Those that can be seen in one line of words, from the left.
std::vector<Syllable> Syllables(const char* line, const char* colorWhileSung) {
    const Yrn::Color now(Vocals().Property(colorWhileSung)->Int());
    std::vector<Syllable> seen;
    for (Yrn::Object* plate : OnHud<RndGroup>({"vocals", line}).Objects()) {
        auto& text = dynamic_cast<RndText&>(*plate);
        for (const RndText::Line& each : text.Lines()) {
            const Yrn::Color& color = each.style.color;
            if (!text.Showing() || color.a == 0 || each.endByte == each.firstByte) continue;
            const float left = text.WorldXfm().v.x + each.x;
            const float apart =
                std::abs(color.r - now.r) + std::abs(color.g - now.g) + std::abs(color.b - now.b);
            seen.push_back({left, left + each.width, apart < 0.02f});
        }
    }
    std::sort(seen.begin(), seen.end(),
              [](const Syllable& a, const Syllable& b) { return a.mLeft < b.mLeft; });
    return seen;
}

} // namespace

TEST(Singer, SeesANoteReachTheNowLineWhenItsSoundComes) {
    Session session;
    session.Play("gaslight", {{"vocals", kDifficultyExpert, false}});
    session.Frames(20);
    EXPECT_TRUE(OnHud<RndGroup>({"vocals", "player_intro", "card.grp"}).Showing());
    const VocalNote& note = LeadNotes().front();
    const float dotsAMs = 16.8f * kDotsAUnit / TheSongMgr->SongScrollSpeed("gaslight");
    for (const float beforeMs : {1500.f, 200.f}) {
        session.UntilSongMs(note.mMs - beforeMs);
        const VIPicture picture = session.TakePicture("singer_note_ahead");
        const float z =
            Vocals().WorldXfm().v.z + Vocals().PitchToZ(static_cast<float>(note.mStartPitch), true);
        const int row = picture.mHeight / 2 - static_cast<int>(std::lround(kDotsAUnit * z));
        const float nowLine = picture.mWidth / 2 + kDotsAUnit * Vocals().mNowBar;
        int tube = static_cast<int>(nowLine) + 10; // past the line's own glow
        while (tube < picture.mWidth && picture.At(tube, row)[2] < 220) ++tube;
        EXPECT_NEAR((tube - nowLine) / dotsAMs, note.mMs - 1000 * SongSeconds(), 1000.0f / 60);
    }
}

TEST(Singer, HasAnArrowAtTheVoiceThatLightsUpOnTheNote) {
    constexpr int kFirstPitch = 59; // of the song; it is hummed an octave lower
    const std::filesystem::path folder = TempFolder::MakeFolder();
    WriteHum(folder / "hum.wav", kFirstPitch - 12, 30);
    Session session({.mMicrophones = "1:" + (folder / "hum.wav").string()});
    session.Play("gaslight", {{"vocals", kDifficultyExpert, false}});
    const VocalNote& onPitch = LeadNotes().front();
    ASSERT_EQ(onPitch.mStartPitch % 12, kFirstPitch % 12);
    const VocalNote& offPitch =
        *std::find_if(LeadNotes().begin(), LeadNotes().end(),
                      [&](const VocalNote& note) { return note.mStartPitch == onPitch.mStartPitch - 7; });

    PitchArrow& arrow = OnHud<PitchArrow>({"vocals", "pitch_arrow_1"});
    const float pitch = static_cast<float>(onPitch.mStartPitch);
    const float semitone = Vocals().mPitchWindowHeight / (Vocals().mLastMax - Vocals().mLastMin);
    for (const VocalNote* note : {&onPitch, &offPitch}) {
        session.UntilSongMs(note->mMs + 0.7f * note->mDurationMs);
        session.TakePicture(note == &onPitch ? "singer_in_tune" : "singer_out_of_tune");
        EXPECT_NEAR(arrow.LocalXfm().v.z, Vocals().PitchToZ(pitch, true), semitone / 3);
        EXPECT_EQ(arrow.LocalXfm().v.x, Vocals().mNowBar);
        EXPECT_NEAR(arrow.Property("score")->Float(), note == &onPitch ? 1 : 0, 0.2f);
    }
    EXPECT_EQ(OnHud<PitchArrow>({"vocals", "pitch_arrow_2"}).Property("volume")->Float(), 0);
    std::filesystem::remove_all(folder);
}

TEST(Singer, ShakesTheTambourineForABonus) {
    Session session({.mWidescreen = false});
    session.Play("oddsocks", {{"vocals"}});
    const Player& singer = *TheGame->GetActivePlayer(0);
    session.Until("a new multiplier", [&] { return singer.GetIndividualMultiplier() == 2; });
    session.Frames();
    EXPECT_TRUE(TheSynth->Find<Sequence>("new_multiplier")->IsPlaying());

    const RndDir& target = OnHud<RndDir>({"vocals", "tambourine_smasher"});
    const auto& gems = OnHud<RndMultiMesh>({"vocals", "tambourine_gems.mm"}).Instances();
    session.Until("the tambourine's notes", [&] { return !gems.empty(); });
    EXPECT_FALSE(target.Showing());
    session.Until("the tambourine's phrase", [&] { return target.Showing(); });
    session.Frames(120);
    session.TakePicture("singer_tambourine");
    EXPECT_FLOAT_EQ(OnHud<RndDir>({"vocals", "tambourine_smasher"}).WorldXfm().v.x, Vocals().mNowBar);
    session.Until("its end", [&] { return !target.Showing(); });
    session.Frames(10);
    session.TakePicture("singer_tambourine_result");
    EXPECT_TRUE(OnHud<RndGroup>({"vocals", "feedback", "result.grp"}).Showing());
    EXPECT_EQ(OnHud<UILabel>({"vocals", "feedback", "solo_rating.lbl"}).TextToken(), "solo_perfect");
    session.Until("the next verse", [&] { return singer.GetIndividualMultiplier() == 4; });
    EXPECT_FALSE(singer.GetStats().mTambourineFailed) << "a voice that sets in is no stroke";
}

// ---- Words, through whole songs, on the narrow screen and at the largest size

struct Reading {
    const char* mSong;
    VocalStyle mStyle;
};
class Words : public testing::TestWithParam<Reading> {};

TEST_P(Words, NeverCollideAndAreInSightWhileTheyAreSung) {
    const auto [song, style] = GetParam();
    Session session({.mWidescreen = false});
    session.Play(song, {{"vocals", kDifficultyExpert, true, [style = style](RovuUser& user) {
                             user.SetPreferredScoreType(kScoreHarmony);
                             user.GetGameplayOptions()->SetVocalStyle(style);
                         }}});
    const float farthest = style == kVocalStatic ? Vocals().mTrackRight - 1 : Vocals().mNowBar + 5;
    int sung = 0;
    for (const VocalNote& note : LeadNotes()) {
        if (note.mContinuation) continue;
        session.UntilSongMs(note.mMs + 50);
        if (&note == &LeadNotes()[LeadNotes().size() / 2]) {
            session.TakePicture(std::string(style == kVocalStatic ? "words_static_" : "words_") + song);
            // Whoever tunes them sees the change at once.
            TheGame->GetActivePlayers().front()->GetUser()->GetTrack()->Send(Message("reset_timing_data"));
            session.Frames(2);
        }
        for (const auto& [line, color] :
             {std::pair("lyrics.grp", "lead_now"), {"lyrics_harmony.grp", "harmony_now"}}) {
            float end = std::numeric_limits<float>::lowest();
            for (const Syllable& syllable : Syllables(line, color)) {
                ASSERT_GE(syllable.mLeft, end - 0.01f) << line << " at " << note.mMs;
                end = syllable.mRight;
                if (!syllable.mSung) continue;
                ASSERT_LT(syllable.mRight, farthest + (style == kVocalStatic ? 0 : end - syllable.mLeft))
                    << line << " at " << note.mMs;
                sung += line == std::string("lyrics.grp");
            }
        }
    }
    EXPECT_EQ(sung, std::count_if(LeadNotes().begin(), LeadNotes().end(),
                                  [](const VocalNote& note) { return !note.mContinuation; }));

    session.UntilScreen("results_screen");
    session.Frames(90);
    session.TakePicture(std::string("results_singers_") + song);
    for (int singer = 0; singer < TheSongDB->GetVocalNoteListCount(); ++singer) {
        const std::string label = "singer" + std::to_string(singer) + ".lbl";
        EXPECT_EQ(Shown("results_panel", {"player0.pxy", label}), "100%") << label;
    }
}

INSTANTIATE_TEST_SUITE_P(
    Singer, Words,
    testing::Values(Reading{"gaslight", kVocalScrolling}, Reading{"gaslight", kVocalStatic},
                    Reading{"oddsocks", kVocalScrolling}, Reading{"oddsocks", kVocalStatic},
                    Reading{"lanterns", kVocalScrolling}, Reading{"lanterns", kVocalStatic}),
    [](const auto& info) {
        return std::string(info.param.mSong) + (info.param.mStyle == kVocalStatic ? "_static" : "");
    });

TEST(Singer, KeepsTheScreenFromDimming) {
    Session session;
    for (int frame = 0; frame < 5 * 60 * 60; ++frame) ClockNextFrame(); // nobody touches anything
    session.Frames(2);
    EXPECT_TRUE(SDL_IsScreenSaverEnabled());
    session.Play("lanterns", {{"vocals"}});
    session.UntilSongMs(LeadNotes()[1].EndMs());
    EXPECT_FALSE(SDL_IsScreenSaverEnabled());
}

TEST(Singer, ShakesTheTambourineSoftlyBetweenTheStrokesThatCount) {
    Session session;
    session.Play("oddsocks", {{"vocals", kDifficultyExpert, true,
                               [](RovuUser& user) { user.SetPreferredScoreType(kScoreHarmony); }}});
    // Each stroke plays a copy of its sound.
    const auto copies = [](const char* sample) { return TheSynth->Find<SynthSample>(sample)->Refs().size(); };
    for (const char* sample : {"percussion.cue.smp", "percussion1.cue.smp", "percussion.cue.smp"}) {
        const size_t silent = copies(sample);
        session.Until(sample, [&] { return copies(sample) > silent; });
    }
}

TEST(Singer, ReadsWhichKeyShakesTheTambourine) {
    Session session;
    ASSERT_EQ(PadsConnect(PadKind::Guitar, PadSource::Controller), 0);
    session.Play("oddsocks", {{"vocals", kDifficultyEasy}});
    const DataNode popup = Script("{do ($track) ($popup 0)"
                                  " {{object {gamemode get track_panel}} foreach_track $track"
                                  " {set $popup {{$track get_dir} get popup_object}}} $popup}");
    popup.GetObj()->Send(Message("help", "tambourine", 1, "vocals"));
    session.Frames(20);
    session.TakePicture("singer_tambourine_help");
    EXPECT_STREQ(dynamic_cast<ObjectDir&>(*popup.GetObj()).Find<UILabel>("help.lbl")->DisplayText(),
                 "Tap the mic or A in time");
}

TEST(Singer, HasWordsToPractiseWithoutChoosingASection) {
    Session session;
    session.Play("oddsocks", {{"vocals"}}, "practice");
    session.UntilSongMs(LeadNotes()[1].mMs);
    session.TakePicture("vocal_practice");
    EXPECT_FALSE(Syllables("lyrics.grp", "lead_now").empty());
}
