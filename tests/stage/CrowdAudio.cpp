// The sound of the crowd: which cues and loops the game's events bring.
#include "stage/V6CrowdAudio.h"

#include "core/DataFile.h"
#include "core/DataFunc.h"
#include "core/Msg.h"
#include "core/Task.h"
#include "synth/StreamClip.h"
#include "tests/TempFolder.h"
#include "tests/synth/Bank.h"

namespace {

class CrowdAudio : public SynthTest {
protected:
    static constexpr const char* kType = "(crowd (clap_early_amount_ms 30.0) (streams (intro x (pan -1 1)) "
                                         "(venue_intro x (pan -1 1)) (venue_outro x (pan -1 1))"
                                         " (levels (a loop0) (b loop1) (c loop2) (d loop3) (e loop4))))";

    void SetUp() override {
        SynthTest::SetUp();
        DataInitFuncs();
        TheTaskMgr.Init();
        bank->SetName("square", bank);
        for (const char* name : {"crowd_upto_poor", "crowd_upto_good", "crowd_dnto_good", "crowd_upto_peak",
                                 "loop3", "loop4", "claps", "crowd_boost"})
            AddTone(name, 200, kRate / 10);
        crowd = std::make_unique<V6CrowdAudio>();
        const DataArrayPtr type(DataReadString(kType, ScriptTrust::kDisc));
        crowd->SetTypeDef(type->Array(0));
        crowd->SetBank("square");
        crowd->Enter();
        At(0);
    }
    void TearDown() override {
        crowd.reset();
        TheTaskMgr.Terminate();
        SynthTest::TearDown();
    }
    void At(float seconds) {
        TheTaskMgr.SetSecondsAndBeat(seconds, 2 * seconds, false);
        crowd->Poll();
    }
    void Tell(const char* event) { crowd->Send(Message(event)); }
    void Tell(const char* event, int value) { crowd->Send(Message(event, value)); }
    // Whether it has begun to play since the last time.
    bool Heard(const char* name) {
        auto* const sequence = TheSynth->TryFind<Sequence>(name);
        const bool playing = sequence->IsPlaying();
        sequence->Stop(true);
        Play(20);
        return playing;
    }

    std::unique_ptr<V6CrowdAudio> crowd;
};

} // namespace

TEST_F(CrowdAudio, CheersWhenTheMoodRisesAndThenLoops) {
    Tell("excitement", 3);
    EXPECT_FALSE(Heard("crowd_upto_good")) << "before the song nobody judges";
    Tell("music_start");
    EXPECT_TRUE(Heard("crowd_upto_good"));
    At(0.9f);
    EXPECT_FALSE(Heard("loop3"));
    At(1.1f);
    EXPECT_TRUE(Heard("loop3"));
    Tell("excitement", 4);
    EXPECT_TRUE(Heard("crowd_upto_peak"));
    Tell("excitement", 3);
    EXPECT_TRUE(Heard("crowd_dnto_good"));
    Tell("excitement", 99); // a script's slip
    EXPECT_EQ(crowd->Excitement(), V6CrowdAudio::kPeak);
}

TEST_F(CrowdAudio, TheFilmOfAVenueIsHeardUntilTheSongBegins) {
    TempFolder folder;
    const std::vector<uint8_t> sound = MakeMogg({Tone(1000, kRate)}, kRate, {});
    folder.Write("x.mogg", {sound.begin(), sound.end()});
    auto* const film = new BinkClip;
    film->SetName("x", bank);
    film->SetFile("x.mogg");
    for (const bool wanted : {true, false}) { // it is played once
        if (wanted) crowd->SetProperty("should_play_venue_intro", 1);
        Tell("play_intro");
        EXPECT_EQ(film->IsPlaying(), wanted);
        Tell("music_start");
        EXPECT_FALSE(film->IsPlaying());
    }
    crowd->SetProperty("should_play_venue_outro", 1);
    Tell("on_win");
    EXPECT_TRUE(film->IsPlaying()) << "the farewell";
    delete film;
}

TEST_F(CrowdAudio, IsLouderFromCloseBy) {
    AddTone("crowd_closeup.cue", 200, kRate);
    auto* const cue = TheSynth->TryFind<Sequence>("crowd_closeup.cue");
    Tell("play_crowd_closeup");
    Play(20);
    EXPECT_TRUE(cue->IsPlaying());
    EXPECT_EQ(cue->Faders().GetVal(), 0);
    Tell("stop_crowd_closeup");
    for (int i = 0; i < 70; ++i) At(i / 60.0f), Play(1);
    EXPECT_LT(cue->Faders().GetVal(), -50) << "it fades within a second";
    Tell("play_crowd_closeup");
    EXPECT_EQ(cue->Faders().GetVal(), 0);
}

TEST_F(CrowdAudio, ClapsOnTheBeatOnlyAtItsPeak) {
    Tell("music_start");
    Tell("crowd_clap");
    Tell("excitement", 3);
    At(1);
    EXPECT_FALSE(Heard("claps"));
    Tell("excitement", 4);
    At(2);
    EXPECT_TRUE(Heard("claps"));
    At(2.1f);
    EXPECT_FALSE(Heard("claps")) << "once a beat";
    Tell("crowd_noclap");
    At(3);
    EXPECT_FALSE(Heard("claps"));
}

TEST_F(CrowdAudio, IsDoneWhenTheSongIs) {
    const auto done = [&] { return crowd->Send(Message("done")).Int(); };
    Tell("music_start");
    EXPECT_EQ(done(), 0);
    Tell("on_lose");
    EXPECT_EQ(done(), 1);
    Tell("music_start");
    EXPECT_EQ(crowd->GetState(), V6CrowdAudio::kEnded);
}
