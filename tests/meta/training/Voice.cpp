#include "core/DataArray.h"
#include "core/DataFile.h"
#include "meta/training/VoiceMgr.h"
#include "system/WaveFile.h"
#include "tests/TempFolder.h"
#include "tests/synth/Bank.h"

namespace {

constexpr char kLines[] = R"((tutorial (streaming_vo (volume -6.0) (dir "vo") (events
    (welcome "low" "middle" "high")
    (once "low")
    (lost "missing")
    (empty)))))";

// Spoken lines are tones of a third of a second, each take with a pitch of its own.
class Voice : public SynthTest {
protected:
    void SetUp() override {
        SynthTest::SetUp();
        for (const auto& [name, pitch] : {std::pair{"low", 200}, {"middle", 400}, {"high", 800}}) {
            std::vector<int16_t> samples;
            for (float sample : Tone(pitch, kRate / 3)) samples.push_back(int16_t(sample * 32767));
            WriteWav((std::string("vo/") + name + ".wav").c_str(), kRate, samples.data(),
                     int(samples.size() * 2));
        }
    }

    Heard Speak(int frames) {
        return Listen(frames, [this] {
            TheSynth->Poll();
            voice.Poll();
        });
    }
    // The pitch of the line to the nearest 100 Hz, heard to its end.
    int Take(const char* name) {
        voice.Play(name);
        const Heard heard = Speak(40);
        EXPECT_FALSE(voice.HasStream()) << name << " has ended";
        return int(std::lround(Frequency(heard.left) / 100)) * 100;
    }

    TempFolder folder;
    DataArrayPtr config{DataReadString(kLines, ScriptTrust::kDisc)};
    VoiceMgr voice{config->Array(0)};
};

} // namespace

TEST_F(Voice, TakesComeInTurnFromTheSecondOn) {
    EXPECT_EQ(Take("welcome"), 400);
    EXPECT_EQ(Take("welcome"), 800);
    EXPECT_EQ(Take("welcome"), 200);
    EXPECT_EQ(voice.GetDuration("welcome"), 0) << "unknown, but the take counts as played";
    EXPECT_EQ(Take("welcome"), 800);
    EXPECT_EQ(Take("once"), 200);
    EXPECT_EQ(Take("once"), 200);
}

TEST_F(Voice, ALineThatCannotBeHeardKeepsNobodyWaiting) {
    for (const char* name : {"lost", "empty", "unknown"}) {
        voice.Play(name);
        Speak(2);
        EXPECT_FALSE(voice.HasStream()) << name;
    }
    EXPECT_FALSE(voice.HasEvent("empty"));
    EXPECT_TRUE(voice.HasEvent("lost"));
}

TEST_F(Voice, ALineIsNotInterruptedAndGoesOnAfterAPause) {
    voice.Play("once");
    Speak(10);
    voice.Play("welcome"); // dropped
    voice.SetPaused(true);
    Speak(2);
    EXPECT_EQ(Level(Speak(60).left), 0);
    EXPECT_TRUE(voice.HasStream());
    voice.SetPaused(false);
    EXPECT_NEAR(Frequency(Speak(8).left), 200, 5);
    EXPECT_TRUE(voice.HasStream());
    Speak(20);
    EXPECT_FALSE(voice.HasStream());
}

TEST_F(Voice, APlayerMultipliesItsVolumesAndLoopsUntilItIsStopped) {
    StreamPlayer player;
    const auto level = [&](int frames) {
        return Decibels(Level(Listen(frames, [&] {
                                  TheSynth->Poll();
                                  player.Poll();
                              }).left));
    };
    player.PlayFile("vo/low", -6, true);
    level(4);
    const double full = level(60); // past its end twice
    EXPECT_TRUE(player.IsPlaying());
    const DataArrayPtr message(DataNode(0), DataNode(Symbol("set_volume")), DataNode(2.0f));
    player.Send(message); // -12 dB
    level(4);
    EXPECT_NEAR(level(60), full - 6, 0.5);
    player.StopPlaying();
    EXPECT_FALSE(player.HasStream());
}
