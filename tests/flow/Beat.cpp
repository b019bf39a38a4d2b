// What belongs on the beat of a song is heard there, however late the player's speakers and screen are, and
// however slowly the song is played. It is measured in the sound that the program makes.
#include "beatmatch/TimeConversion.h"
#include "core/Task.h"
#include "game/ContentMgr.h"
#include "game/Game.h"
#include "game/GameMode.h"
#include "game/Player.h"
#include "game/SongDB.h"
#include "meta/profile/ProfileMgr.h"
#include "meta/songselect/MetaPerformer.h"
#include "tests/beatmatch/MidiWriter.h"
#include "tests/flow/MenuVisit.h"

#include <algorithm>
#include <cmath>
#include <complex>
#include <cstdlib>
#include <fstream>
#include <numbers>

namespace {

constexpr float kFrameMs = 1000 / 59.94f;
constexpr int kSamplesAMs = 48, kBeatMs = 500, kTick = 480; // the beat's

// 160 beats. The speaker on the left has a click on each of them and nothing else from the song: what is
// heard on the right is the program's own. Half of it is sung, in the other half the singer beats the
// tambourine.
void DownloadClicks() {
    constexpr int kBeats = 160, kRate = 44100, kSung = 80;
    const std::filesystem::path pack =
        std::filesystem::path(std::getenv("FALWEN_STORAGE")) / "content/clicks";
    std::filesystem::create_directories(pack / "songs/clicks");
    std::ofstream(pack / "songs.dta")
        << R"((clicks (name "Clicks") (artist "Nobody") (song_id 5002) (rank (guitar 100) (vocals 100))
        (song (name "songs/clicks/clicks") (tracks ((guitar (1)) (vocals (2)))) (pans (-1 -1 -1)) (vols (0 0 0))
        (cores (-1 -1 -1)))))";
    std::vector<float> sound(size_t(3) * kRate * kBeats * kBeatMs / 1000);
    for (int beat = 0; beat < kBeats; ++beat)
        for (int i = 0; i < kRate / 100; ++i)
            sound[3 * (size_t(beat) * kRate * kBeatMs / 1000 + i)] = i / 20 % 2 ? 0.5f : -0.5f;
    SoundFileWriter(pack / "songs/clicks/clicks.wav", 3, kRate).Write(sound);

    MidiWriter chart;
    chart.Track(nullptr).Tempo(0, 1000 * kBeatMs).TimeSig(0, 4, 2);
    chart.Track("EVENTS")
        .Text(0, "[music_start]")
        .Text(0, "[section verse_1]")
        .Text(kTick, "[crowd_clap]")
        .Text(kTick * (kBeats - 1), "[end]");
    chart.Track("BEAT");
    for (int beat = 0; beat < kBeats; ++beat) chart.Note(kTick * beat, kTick * beat + 60, beat % 4 ? 13 : 12);
    chart.Track("PART GUITAR");
    for (int beat = 4; beat < kBeats - 4; ++beat)
        for (const int lane : {60, 72, 84, 96}) chart.Note(kTick * beat, kTick * beat + 120, lane);
    chart.Track("PART VOCALS");
    for (int beat = 4; beat < kSung; beat += 4) {
        chart.Note(kTick * beat, kTick * (beat + 4), 105);
        for (const int note : {beat, beat + 1, beat + 2})
            chart.Lyric(kTick * note, "la").Note(kTick * note, kTick * note + 120, note % 2 ? 62 : 57);
    }
    for (int beat = kSung; beat < kBeats - 4; beat += 3) chart.Note(kTick * beat, kTick * beat + 60, 96);
    chart.Note(kTick * kSung, kTick * (kBeats - 4), 105);
    std::ofstream(pack / "songs/clicks/clicks.mid", std::ios::binary) << chart.File();
}

class Beat : public testing::Test {
protected:
    enum Speaker { kLeft, kRight };

    // Plays on for so many beats. Answers where in a beat their sound begins: in milliseconds, late for
    // whoever listens, or early below 0.
    float Off(Speaker speaker, float beats) {
        const Loudness loudness = Listen(speaker, beats);
        auto start = std::ranges::max_element(loudness);
        const double least = *start / 50;
        while (start != loudness.begin() && *(start - 1) > least) --start;
        return ToMs(start - loudness.begin());
    }
    // The same for the middle of a sound that swells. What goes on all the time doesn't count.
    float MiddleOff(Speaker speaker, float beats) {
        std::complex<double> sum;
        const Loudness loudness = Listen(speaker, beats);
        for (int part = 0; part < kParts; ++part)
            sum += std::polar(loudness[part], 2 * std::numbers::pi * part / kParts);
        const double turns = std::arg(-sum) / (2 * std::numbers::pi);
        return ToMs(std::lround((turns + 0.5) * kParts));
    }

    void Delay(float sound, float picture) {
        TheProfileMgr.SetExcessAudioLag(sound);
        TheProfileMgr.SetExcessVideoLag(picture);
        ThePlayScreen->OnJump(); // its clock would only come nearer by and by
        mVisit.Frames(30);
    }
    template <class Measure> void WithEachDelay(Measure measure) {
        for (const float picture : {0, 80})
            for (const float sound : {0, 150, 300}) {
                SCOPED_TRACE(testing::Message()
                             << "sound " << sound << ", picture " << picture << " ms late");
                Delay(sound, picture);
                measure();
            }
    }

    void Play(const char* part, bool autoplay = true, const char* mode = "qp_coop",
              const char* screen = "play_screen") {
        DownloadClicks();
        mVisit.mExpectsNotices = true; // the song has no cover
        TheContentMgr->StartRefresh();
        mVisit.Until("the download", [] { return TheContentMgr->RefreshDone(); });
        mVisit.StartBand({{part, kDifficultyExpert, autoplay}});
        TheGameMode->SetMode(mode);
        static_cast<QuickplayPerformer*>(MetaPerformer::Current())->SetSongs({"clicks"});
        mVisit.GotoScreen(screen);
    }
    void Practise(const char* part, bool autoplay = true) {
        Play(part, autoplay, "practice", "practice_screen");
        mVisit.UntilScreen("section_screen");
        Script("{ui pop_screen}");
        Begin(1);
    }
    void Begin(float speed) {
        Script("{practice_panel begin 0 0 " + std::to_string(speed) + "}");
        mVisit.UntilScreen("practice_screen");
        mVisit.UntilSongMs(4 * kBeatMs);
    }

private:
    // By the part of a beat, from half a beat before it. Steps between samples count, and low tones little.
    static constexpr int kParts = 500;
    using Loudness = std::vector<double>;

    static float BeatMsNow() {
        const float now = TheGame->GetSongMs();
        return TickToMs(MsToTick(now) + kTick) - now;
    }
    static float ToMs(std::ptrdiff_t part) {
        return (static_cast<float>(part) / kParts - 0.5f) * BeatMsNow() / TheGame->GetMusicSpeed();
    }

    Loudness Listen(Speaker speaker, float beats) {
        Loudness loudness(kParts);
        std::fflush(nullptr);
        std::ifstream sound(mRecording.mPath, std::ios::binary | std::ios::ate);
        const float speed = TheGame->GetMusicSpeed();
        float before = 0;
        for (float ms = beats * BeatMsNow() / speed; ms > 0; ms -= kFrameMs) {
            mVisit.Frames();
            std::fflush(nullptr);
            sound.clear();
            int16_t frame[2];
            for (int i = 0; sound.read(reinterpret_cast<char*>(frame), sizeof frame); ++i) {
                const float at = TheGame->GetSongMs() + speed * static_cast<float>(i) / kSamplesAMs;
                const float beat = MsToTick(at) / kTick + 0.5f;
                const float step = frame[speaker] - std::exchange(before, frame[speaker]);
                loudness[std::min(int((beat - std::floor(beat)) * kParts), kParts - 1)] += step * step;
            }
        }
        return loudness;
    }

    struct Recording { // of all that the program lets hear, from its start on
        Recording() { setenv("FALWEN_SOUND", mPath.c_str(), 1); }
        TempFolder mFolder;
        std::filesystem::path mPath = mFolder.Path() / "sound.wav";
    } mRecording;

protected:
    MenuVisit mVisit;
};

// Sounds begin with a frame: up to 17 ms late.
constexpr float kHalfFrameMs = 8.5f, kNearMs = 11;

TEST_F(Beat, IsWhereTheCrowdClapsAndTheTambourineSounds) {
    Play("vocals");
    mVisit.UntilScreen("play_screen");
    mVisit.UntilSongMs(2 * kBeatMs);
    WithEachDelay([this] {
        Script("{$v6crowdaudio excitement 4}");
        EXPECT_NEAR(Off(kLeft, 2), 0, 2) << "the music";
        EXPECT_NEAR(MiddleOff(kRight, 6), 0, 20) << "the claps";
    });
    Script("{$v6crowdaudio crowd_noclap}");
    mVisit.UntilSongMs(82 * kBeatMs);
    WithEachDelay([this] { EXPECT_NEAR(Off(kRight, 6), kHalfFrameMs, kNearMs); });
}

TEST_F(Beat, IsWhereTheMetronomeClicks) {
    Practise("guitar");
    Script("{practice_panel set_play_all_tracks FALSE}");
    for (const float speed : {1.0f, 0.7f}) {
        SCOPED_TRACE(speed);
        Begin(speed);
        WithEachDelay([this] { EXPECT_NEAR(Off(kRight, 6), kHalfFrameMs, kNearMs); });
    }
}

TEST_F(Beat, IsWhereTheGuideSings) {
    constexpr float kSwellsMs = 40; // it is a soft voice
    Script("{profile_mgr set_crowd_volume 0}");
    Practise("vocals");
    Script("{practice_panel enable_guide_track 0}");
    WithEachDelay([this] { EXPECT_NEAR(Off(kRight, 6), kSwellsMs, 35); });
}

TEST_F(Beat, IsWhereTheDrumTrainerClicksAndDrums) {
    mVisit.StartBand({{"drum"}});
    TheGameMode->SetMode("drum_trainer");
    mVisit.GotoScreen("trainer_start_screen");
    mVisit.UntilScreen("beat_screen");
    Script("{beat_panel begin 2}");
    mVisit.UntilScreen("trainer_screen");
    WithEachDelay([this] {
        Script("{drum_trainer_panel choose 0 2}");
        Script("{drum_trainer_panel reset_vo}"); // which welcomed, or praised
        Script("{drum_trainer_panel set_metronome TRUE}");
        mVisit.Until("the second beat", [] { return Shown("drum_trainer_panel", {"count.lbl"}) == "2"; });
        EXPECT_NEAR(TheTaskMgr.Beat(), std::round(TheTaskMgr.Beat()), 0.15f)
            << "the number comes with the road";
        const float start = MsToTick(TheSongDB->GetGem(0, 0).mMs), now = MsToTick(TheGame->GetSongMs());
        EXPECT_NEAR(Off(kRight, (start - now) / kTick - 0.5f), kHalfFrameMs, kNearMs) << "counting in";
        EXPECT_NEAR(Off(kRight, 4), kHalfFrameMs, kNearMs) << "with the drums";
        Script("{drum_trainer_panel set_metronome FALSE}");
        EXPECT_NEAR(Off(kRight, 4), kHalfFrameMs, kNearMs) << "the drums alone";
    });
}

// Whoever plays by ear hits every note, however slowly the song goes.
TEST_F(Beat, IsWherePlayersWhoListenAreJudged) {
    Practise("guitar", false);
    PadsSetButton(0, kPadSouth, true); // the first string, whose notes these are
    const Player& player = *TheGame->GetActivePlayer(0);
    for (const float speed : {1.0f, 0.7f}) {
        SCOPED_TRACE(speed);
        Begin(speed);
        WithEachDelay([&] {
            const float lateMs =
                -speed * (TheProfileMgr.GetSongToTaskMgrMs(0) + TheProfileMgr.GetSyncOffset(0));
            const int before = player.GetTotalHits();
            constexpr int kNotes = 6;
            const float first = std::ceil(TheGame->GetSongMs() / kBeatMs) * kBeatMs;
            for (int note = 0; note < kNotes; ++note) {
                mVisit.UntilSongMs(first + note * kBeatMs + lateMs);
                mVisit.Tap(0, note % 2 ? kPadUp : kPadDown);
            }
            EXPECT_EQ(player.GetTotalHits() - before, kNotes);
        });
    }
}

} // namespace
