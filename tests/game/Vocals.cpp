#include "../synth/Microphone.h"
#include "Band.h"
#include "synth/Mic.h"
#include "system/WaveFile.h"

#include <array>
#include <cmath>

namespace {

// Four-beat phrases from beat 4 on, each a note of three beats.
void Sing(Band& band, const char* track, int phrases, int pitch, const char* lyric = "la") {
    band.Chart().Track(track);
    for (int i = 0; i < phrases; ++i) {
        const int start = Band::Tick(static_cast<float>(4 + 4 * i));
        band.Chart().Note(start, start + 4 * 480, 105).Note(start + 240, start + 4 * 480 - 240, pitch);
        band.Chart().Lyric(start + 240, lyric);
    }
}

TEST(VocalPlayer, PerfectSingingEarnsWhatThePartIsWorth) {
    Band band({"vocals"});
    Sing(band, "PART VOCALS", 8, 60);
    band.Phrase(12, 4);
    band.Load();
    VocalPlayer& player = band.Vocals();
    EXPECT_EQ(player.GetBaseMaxPoints(), 8 * 1000);
    EXPECT_EQ(player.GetBaseMaxStreakPoints(), (1 + 2 + 3 + 5 * 4) * 1000);
    band.Autoplay({true});
    band.PlayTo(16.2f);
    EXPECT_FLOAT_EQ(player.GetEnergy(), 0.25f) << "for the energy phrase";
    band.PlayTo(40);
    EXPECT_EQ(player.GetCurrentStreak(), 8);
    EXPECT_EQ(player.GetScore(), player.GetBaseMaxStreakPoints());
    EXPECT_FLOAT_EQ(player.GetNotesHitFraction(), 1);
    EXPECT_EQ(player.GetStats().GetSingerRankedPart(0, 0), 0);
}

// How far off the note, in semitones, and how the phrases are rated for it.
TEST(VocalPlayer, RatesPhrasesByTheirPitch) {
    const struct {
        float offset;
        int rating;
    } kCases[] = {{0, 4},    {12, 4},   {-24, 4},  {0.3f, 4}, {0.5f, 3},
                  {0.6f, 2}, {0.9f, 1}, {1.3f, 0}, {3, 0},    {14, 0}};
    for (const auto& each : kCases) {
        Band band({"vocals"});
        Sing(band, "PART VOCALS", 3, 60);
        band.Load();
        band.Autoplay({true});
        VocalPlayer& player = band.Vocals();
        player.GetSinger(0)->SetAutoplayOffset(each.offset);
        player.GetSinger(1)->SetAutoplayToPart(-1);
        player.GetSinger(2)->SetAutoplayToPart(-1);
        band.PlayTo(20);
        EXPECT_EQ(player.CalculatePhraseRating(player.GetNotesHitFraction()), each.rating) << each.offset;
        EXPECT_EQ(player.GetCurrentStreak() > 0, each.rating == 4);
    }
}

TEST(VocalPlayer, HarmoniesCountTogether) {
    Band band({"vocals"});
    band.mUsers[0]->SetPreferredScoreType(kScoreHarmony);
    Sing(band, "HARM1", 6, 60);
    Sing(band, "HARM2", 6, 64);
    Sing(band, "HARM3", 6, 67);
    band.Load();
    VocalPlayer& player = band.Vocals();
    ASSERT_EQ(player.NumVocalParts(), 3);
    band.Autoplay({true});
    band.PlayTo(6);
    for (int i = 0; i < 3; ++i) EXPECT_EQ(player.GetSinger(i)->GetAssignedPart(), i);
    band.PlayTo(16.2f);
    player.GetSinger(2)->SetAutoplayToPart(-1); // the third falls silent
    band.PlayTo(30);
    const Stats& stats = player.GetStats();
    EXPECT_EQ(stats.mTripleHarmonyTotal, 6);
    EXPECT_EQ(stats.mTripleHarmonyHit, 3);
    EXPECT_EQ(stats.mDoubleHarmonyHit, 6);
    EXPECT_FLOAT_EQ(stats.GetVocalPartPercentage(2), 0.5f);
    EXPECT_TRUE(player.GetHitAllDoubleHarmonies());
    EXPECT_FLOAT_EQ(stats.GetMaxVocalPhrasePercentage(2), 1) << "its best phrase";
}

// They are none that anybody could have missed.
TEST(VocalPlayer, HarmoniesSurviveTheTambourine) {
    Band band({"vocals"});
    band.mUsers[0]->SetPreferredScoreType(kScoreHarmony);
    for (const auto& [track, pitch] : {std::pair("HARM1", 60), std::pair("HARM2", 64)}) {
        Sing(band, track, 2, pitch);
        band.Chart().Note(Band::Tick(12), Band::Tick(20), 105);
        for (int beat = 12; beat < 20; ++beat) band.Chart().Note(Band::Tick(beat), Band::Tick(beat) + 60, 96);
    }
    band.Load();
    band.Autoplay({true});
    band.PlayTo(22);
    EXPECT_TRUE(band.Vocals().GetStats().mTambourineSucceeded);
    EXPECT_EQ(band.Vocals().GetStats().mDoubleHarmonyTotal, 2);
    EXPECT_TRUE(band.Vocals().GetHitAllDoubleHarmonies());
}

// For trials: each press makes a singer take the next part, or sing less exactly, and at last begin anew.
TEST(VocalPlayer, SingersGoRoundThePartsAndTheirFaults) {
    Band band({"vocals"});
    band.mUsers[0]->SetPreferredScoreType(kScoreHarmony);
    Sing(band, "HARM1", 2, 60);
    Sing(band, "HARM2", 2, 64);
    band.Load();
    Singer& singer = *band.Vocals().GetSinger(0);
    singer.SetAutoplayToPart(0);
    for (const int part : {1, -1, 0}) {
        band.Vocals().Send(Message("rotate_singer_autoplay_part", 0));
        EXPECT_EQ(singer.GetAutoplayToPart(), part);
    }
    const auto spread = [&] {
        band.Vocals().Send(Message("rotate_singer_autoplay_variation_magnitude", 0));
        return singer.GetAutoplayVariationMagnitude();
    };
    for (int step = 1; step <= 10; ++step) EXPECT_NEAR(spread(), 0.2 * step, 0.001);
    EXPECT_EQ(spread(), 0);
}

// Practice counts the phrases of a section.
TEST(VocalPlayer, CountsWhatAPartSings) {
    Band band({"vocals"});
    band.mUsers[0]->SetPreferredScoreType(kScoreHarmony);
    Sing(band, "HARM1", 6, 60);
    Sing(band, "HARM2", 2, 64);
    band.Load();
    const struct {
        int first, last, part, count;
    } kCases[] = {{0, 28, 0, 6}, {0, 28, 1, 2}, {0, 28, -1, 6}, {0, 28, 2, 0}, {8, 16, 0, 2}, {12, 28, 1, 0}};
    for (const auto& [first, last, part, count] : kCases) {
        const Message question("get_num_phrases", Band::Tick(first), Band::Tick(last), part);
        EXPECT_EQ(band.GetPlayer(0).Send(question).Float(), count) << first << " " << part;
    }
}

// The lead and a harmony begin on one note. A singer who then follows the harmony has sung it all along.
TEST(VocalPlayer, FindsOutWhichPartWasMeant) {
    Band band({"vocals"});
    band.mUsers[0]->SetPreferredScoreType(kScoreHarmony);
    for (const auto& [track, pitch] : {std::pair("HARM1", 64), std::pair("HARM2", 57)}) {
        band.Chart().Track(track).Note(480, 480 * 9, 105);
        band.Chart()
            .Note(960, 480 * 4, 60)
            .Lyric(960, "oh")
            .Note(480 * 5, 480 * 8, pitch)
            .Lyric(480 * 5, "no");
    }
    band.Load();
    band.Autoplay({true});
    VocalPlayer& player = band.Vocals();
    player.GetSinger(0)->SetAutoplayToPart(1);
    player.GetSinger(1)->SetAutoplayToPart(-1);
    player.GetSinger(2)->SetAutoplayToPart(-1);
    band.PlayTo(8.9f);
    EXPECT_GT(player.FramePhraseMeterFrac(1), 0.95f);
    EXPECT_LT(player.FramePhraseMeterFrac(0), 0.05f);
}

TEST(VocalPlayer, KnowsItsRangeAndAJumpByAnOctave) {
    Band band({"vocals"});
    band.Chart().Track("PART VOCALS").Note(Band::Tick(4), Band::Tick(8), 105);
    band.Chart().Note(Band::Tick(4.5f), Band::Tick(6), 57).Lyric(Band::Tick(4.5f), "so");
    band.Chart().Note(Band::Tick(6), Band::Tick(7.5f), 69).Lyric(Band::Tick(6), "high");
    band.Load();
    band.Autoplay({true});
    const VocalPart& part = *band.Vocals().GetVocalPart(0);
    const Singer& singer = *band.Vocals().GetSinger(0);
    band.PlayTo(5.9f);
    EXPECT_EQ(part.GetDisplayRange().mLow, 57);
    EXPECT_EQ(part.GetDisplayRange().mHigh, 69);
    EXPECT_EQ(singer.GetGhostOctave(), 0);
    band.PlayTo(6.5f);
    EXPECT_EQ(singer.GetGhostOctave(), -1);
    EXPECT_NEAR(singer.GetGhostMs(), 6 * kBeatMs, 40);
    EXPECT_EQ(part.GetSongRange().mHigh, 69);
}

// A machine tells the others how far off the note its singers are, ten times a second.
TEST(VocalPlayer, ASingerLooksTheSameAtAnotherMachine) {
    struct Line : SessionHost {
        Line() { TheSession.Provide(this); }
        ~Line() override { TheSession.Provide(nullptr); }
        bool IsLocal() const override { return false; }
        void SendGameplay(User*, const RovuUser&, bool, int opcode, int a, int b, int c) override {
            constexpr int kVocalState = 23;
            if (opcode == kVocalState) mState = {a, b, c};
        }
        std::array<int, 3> mState{};
    } line;
    const auto sung = [&line](const char* who) {
        Band band({who});
        Sing(band, "PART VOCALS", 3, 60);
        band.Load();
        VocalPlayer& player = band.Vocals();
        player.SetAutoplay(!player.IsNet());
        if (!player.IsNet()) player.GetSinger(0)->SetAutoplayOffset(0.4f);
        for (int i : {1, 2}) player.GetSinger(i)->SetAutoplayToPart(-1);
        band.PlayTo(6);
        const auto [detune, singing, meter] = line.mState;
        if (player.IsNet()) player.Send(Message("remote_vocal_state", detune, singing, meter));
        band.PlayTo(6.1f);
        return std::array{player.GetSinger(0)->GetFrameMicPitch(), player.GetSinger(1)->GetFrameMicPitch(),
                          player.FramePhraseMeterFrac(0)};
    };
    const auto here = sung("vocals"), there = sung("-vocals");
    EXPECT_NEAR(here[0], 60.4, 0.01);
    EXPECT_GT(here[2], 0.3);
    for (int i = 0; i < 3; ++i) EXPECT_NEAR(there[i], here[i], 0.06) << i;
}

TEST(VocalPlayer, BeatsTheTambourine) {
    Band band({"vocals"});
    Sing(band, "PART VOCALS", 2, 60);
    band.Chart().Note(Band::Tick(12), Band::Tick(20), 105);
    for (int beat = 12; beat < 20; ++beat) band.Chart().Note(Band::Tick(beat), Band::Tick(beat) + 60, 96);
    // The next verse begins with its phrase: the voice comes as suddenly as a stroke.
    band.Chart().Note(Band::Tick(20), Band::Tick(24), 105).Note(Band::Tick(20), Band::Tick(23), 60);
    band.Chart().Lyric(Band::Tick(20), "la");
    band.Chart().Note(Band::Tick(24), Band::Tick(28), 105).Note(Band::Tick(26), Band::Tick(26) + 60, 96);
    band.Load();
    VocalPlayer& player = band.Vocals();
    EXPECT_EQ(player.GetBaseBonusPoints(), (8 + 1) * 100);
    band.Autoplay({true});
    band.PlayTo(12.5f);
    EXPECT_TRUE(player.InTambourinePhrase());
    const int before = player.GetScore();
    band.PlayTo(22);
    EXPECT_FALSE(player.InTambourinePhrase());
    // The gem at the section's very start was struck before the score was taken.
    EXPECT_EQ(player.GetScore(), before + 7 * 50 + 8 * 100);
    EXPECT_TRUE(player.GetStats().mTambourineSucceeded);
    EXPECT_FALSE(player.GetStats().mTambourineFailed);
}

// Friends would hear of it only once they have begun anew as well.
TEST(VocalPlayer, IsNotPaidForATambourineThatAStartOverCutsShort) {
    struct Panel : BandDisplay {
        Panel() { TheTrackPanel.Provide(this); }
        ~Panel() override { TheTrackPanel.Provide(nullptr); }
        void SoloEnd(TrackHud&, int, Symbol) override { ++mResults; }
        int mResults = 0;
    } panel;
    Band band({"vocals"});
    Sing(band, "PART VOCALS", 2, 60);
    band.Chart().Note(Band::Tick(12), Band::Tick(20), 105);
    for (int beat = 12; beat < 20; ++beat) band.Chart().Note(Band::Tick(beat), Band::Tick(beat) + 60, 96);
    band.Load();
    band.Autoplay({true});
    band.PlayTo(16.5f);
    EXPECT_TRUE(band.Vocals().InTambourinePhrase());
    band.Vocals().Restart();
    EXPECT_FALSE(band.Vocals().InTambourinePhrase());
    EXPECT_EQ(panel.mResults, 0);
}

TEST(VocalPlayer, BeatsNoTambourineOnceSentOff) {
    Band band({"guitar", "vocals"});
    band.Chart().Track("PART GUITAR");
    for (int beat = 1; beat < 24; ++beat) band.Gem(static_cast<float>(beat));
    Sing(band, "PART VOCALS", 2, 60);
    band.Chart().Note(Band::Tick(12), Band::Tick(20), 105);
    for (int beat = 12; beat < 20; ++beat) band.Chart().Note(Band::Tick(beat), Band::Tick(beat) + 60, 96);
    band.Load();
    VocalPlayer& player = band.Vocals(1);
    band.Autoplay({true, true});
    band.PlayTo(14.5f);
    const int before = player.GetScore();
    player.Send(Message("fail"));
    band.PlayTo(19.5f);
    EXPECT_TRUE(player.InTambourinePhrase());
    EXPECT_EQ(player.GetScore(), before);
}

// Or the crowd would take the next song's energy for more of the same.
TEST(VocalPlayer, TheLastShoutOfASongIsNoEnergyThatRuns) {
    struct Crowd : VenueHost {
        Crowd() { TheVenue.Provide(this); }
        ~Crowd() override { TheVenue.Provide(nullptr); }
        void OnDeploy(bool deploying) override {
            mCheers += deploying;
            mRunning += deploying ? 1 : -1;
        }
        int mCheers = 0, mRunning = 0;
    } crowd;
    Band band({"-vocals"});
    Sing(band, "PART VOCALS", 2, 60);
    band.Load();
    band.Vocals().Send(Message("remote_hit_last_coda_gem"));
    EXPECT_EQ(crowd.mCheers, 1);
    EXPECT_EQ(crowd.mRunning, 0);
}

class MicrophoneTest : public MicrophoneScene {
protected:
    // A voice
    void Hear(double hertz, float seconds) {
        Samples voice;
        for (int i = 0; i < static_cast<int>(seconds * kMicSampleRate); ++i) {
            const double phase = 2 * M_PI * hertz * i / kMicSampleRate;
            voice.push_back(static_cast<float>(0.5 * std::sin(phase) + 0.2 * std::sin(2 * phase)));
        }
        MicrophoneScene::Hear(voice);
    }
    // Two microphones that are there or not. One that stays has listened on in the meantime.
    void Plug(bool first, bool second) {
        if (mVoice.empty()) {
            Hear(220, 30);
            mVoice = std::getenv("FALWEN_MIC");
        }
        MicTerminate();
        setenv("FALWEN_MIC", ((first ? mVoice : "") + "," + (second ? mVoice : "")).c_str(), 1);
        MicInit();
        for (int socket : {0, 1})
            if (TheSynth->GetMic(socket)->IsRunning()) MicStart(socket);
        Play(1);
    }
    void PlayTo(Band& band, float beat) {
        for (; band.mMs < beat * kBeatMs; band.mMs += 1000.0f / 60) {
            Play(1);
            band.Frame(band.mMs);
        }
    }

private:
    std::string mVoice; // its file
};

// The first of two microphones goes, so the lead is sung into the other.
TEST_F(MicrophoneTest, SingersTakeOverTheMicrophonesThatAreLeft) {
    Plug(1, 1);
    Band band({"vocals"});
    Sing(band, "PART VOCALS", 3, 57);
    band.Load();
    PlayTo(band, 5);
    const Singer& lead = *band.Vocals().GetSinger(0);
    EXPECT_NE(lead.GetMic(), band.Vocals().GetSinger(1)->GetMic());
    Plug(0, 1);
    PlayTo(band, 6);
    EXPECT_NEAR(lead.GetFrameMicPitch(), 57, 0.1);
    EXPECT_EQ(band.Vocals().GetSinger(1)->GetMic(), nullptr);
}

TEST_F(MicrophoneTest, DuellistsKeepTheirOwn) {
    Plug(1, 1);
    Band band({"vocals", "vocals"}, "h2h_score_duel_local");
    Sing(band, "PART VOCALS", 3, 57);
    band.Load();
    PlayTo(band, 1);
    const auto owned = [&] {
        return std::pair(band.Vocals(0).GetSinger(0)->GetMic(), band.Vocals(1).GetSinger(0)->GetMic());
    };
    const auto before = owned();
    EXPECT_NE(before.first, before.second);
    Plug(0, 1);
    PlayTo(band, 2);
    EXPECT_EQ(owned().first, nullptr);
    EXPECT_EQ(owned().second, before.second);
    Plug(1, 1);
    PlayTo(band, 3);
    EXPECT_EQ(owned(), before);
}

TEST_F(MicrophoneTest, AVoiceIsScored) {
    Hear(220, 30); // the A below middle C, note 57
    Band band({"vocals"});
    Sing(band, "PART VOCALS", 3, 57);
    band.Marker(60, "end").Load();
    PlayTo(band, 6);
    const Singer& singer = *band.Vocals().GetSinger(0);
    EXPECT_NEAR(singer.GetFrameMicPitch(), 57, 0.1);
    EXPECT_EQ(singer.GetAssignedPart(), 0);
    PlayTo(band, 18);
    EXPECT_EQ(band.Vocals().GetCurrentStreak(), 3);

    // After the phrases, being loud for a while deploys band energy.
    PlayTo(band, 20);
    EXPECT_FALSE(band.Vocals().GetStats().mFailedDeploy) << "there was none";
    band.Vocals().SetEnergy(0.6f);
    PlayTo(band, 20.4f);
    EXPECT_FALSE(band.Vocals().IsDeployingRovuEnergy());
    PlayTo(band, 21.5f);
    EXPECT_TRUE(band.Vocals().IsDeployingRovuEnergy());
}

TEST_F(MicrophoneTest, SpeechIsDescribedWhereItsPitchSaysNothing) {
    Hear(3.5 * 125, 5); // in the middle of the fourth band
    MondicMic capture(0);
    capture.SetMode(MondicMic::kSpeech);
    capture.GetMyMic()->Start();
    for (int i = 0; i < 60; ++i) {
        Play(1);
        capture.Update();
    }
    EXPECT_EQ(capture.GetPitch(), 0);
    EXPECT_GT(capture.GetEnergy(), 0.1);
    EXPECT_EQ(capture.GetSpeech().mSpectrum[3], 255);
}

// A recording sings along with the song's clock, and again from its beginning with the next song.
TEST_F(MicrophoneTest, ARecordingSingsInItsPlace) {
    constexpr int kRate = 22050;
    std::vector<int16_t> recording; // a second of the A, then one of the E above
    for (int i = 0; i < 2 * kRate; ++i)
        recording.push_back(
            static_cast<int16_t>(16000 * std::sin(2 * M_PI * (i < kRate ? 220 : 330) * i / kRate)));
    ASSERT_TRUE(WriteWav("sung.wav", kRate, recording.data(), static_cast<int>(recording.size() * 2)));
    MondicMic capture(-1);
    capture.SetInputFile("sung.wav");
    const auto pitchAfter = [&](float from, float until) {
        for (float seconds = from; seconds < until; seconds += 1 / 60.0f) {
            TheTaskMgr.SetSeconds(seconds, true);
            capture.Update();
        }
        return capture.GetPitch();
    };
    for (int song = 0; song < 2; ++song) {
        capture.StartDetection();
        EXPECT_NEAR(pitchAfter(0, 0.9f), 57, 0.1) << song;
        EXPECT_NEAR(pitchAfter(0.9f, 1.9f), 64, 0.1) << song;
    }
    capture.SetInputFile("");
    capture.Update();
    EXPECT_EQ(capture.GetPitch(), 0) << "nobody sings";
}

TEST_F(MicrophoneTest, IsHeardInTheSongsTuning) {
    Hear(220, 5);
    Band band({"vocals"});
    band.mMoreOfTheEntry = "(tuning_offset_cents -40)";
    Sing(band, "PART VOCALS", 3, 57);
    band.Load();
    PlayTo(band, 6);
    EXPECT_NEAR(band.Vocals().GetSinger(0)->GetFrameMicPitch(), 57.4, 0.1);
}

// Singers have no gems to hit at the end of the big ending: they scream.
TEST_F(MicrophoneTest, AScreamEndsTheCoda) {
    Hear(440, 30);
    Band band({"guitar", "vocals"});
    band.Chart().Track("PART GUITAR");
    for (int beat = 4; beat < 30; ++beat) band.Gem(static_cast<float>(beat));
    Sing(band, "PART VOCALS", 3, 60);
    band.Marker(17.5f, "coda").Load();
    PlayTo(band, 17);
    Player& singer = band.GetPlayer(1);
    EXPECT_FALSE(singer.IsCodaFinished()) << "the coda has not begun";
    PlayTo(band, 19);
    EXPECT_TRUE(singer.IsCodaFinished());
    EXPECT_TRUE(band.Vocals(1).GetSinger(0)->HasScreamed());
    EXPECT_FALSE(singer.GetStats().mFailedDeploy) << "nobody tried to deploy energy";
}

} // namespace
