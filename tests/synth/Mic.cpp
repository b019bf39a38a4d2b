#include "synth/Mic.h"

#include "tests/synth/Microphone.h"

namespace {

class MicTest : public MicrophoneScene {
protected:
    void SetUp() override {
        MicrophoneScene::SetUp();
        Hear(Tone(600, 5 * 16000)); // 200 Hz at a microphone's rate
    }
};

struct Listener : Yrn::Object {
    int told = 0;
    DataNode Handle(DataArray*, bool) override { return told++, DataNode(0); }
};

} // namespace

TEST_F(MicTest, GivesWhatWasSungSinceTheLastLook) {
    Mic* mic = TheSynth->GetMic(0);
    EXPECT_EQ(mic->GetType(), Mic::kStandardMic);
    EXPECT_EQ(TheSynth->GetMic(1)->GetType(), Mic::kNoMic);
    EXPECT_EQ(TheSynth->GetMic(-1), nullptr);
    EXPECT_EQ(mic->GetSampleRate(), 16000);
    int count = -1;
    mic->GetBuf(count);
    EXPECT_EQ(count, 0);
    mic->Start();
    Play(31);
    const int16_t* samples = mic->GetBuf(count);
    EXPECT_EQ(count, 8000);
    Samples heard;
    for (int i = 0; i < count; i++) heard.push_back(float(samples[i]) / 32767);
    EXPECT_NEAR(Frequency(heard) / 3, 200, 1);
    mic->GetBuf(count);
    EXPECT_EQ(count, 8000) << "another reader's turn in the same frame";
    Play(1);
    mic->GetBuf(count);
    EXPECT_LT(count, 300);

    mic->SetMute(true);
    Play(2);
    samples = mic->GetBuf(count);
    EXPECT_GT(count, 0);
    EXPECT_TRUE(std::all_of(samples, samples + count, [](int16_t s) { return s == 0; }));
}

TEST_F(MicTest, TheSingerIsHeardWithoutGaps) {
    Mic* mic = TheSynth->GetMic(0);
    mic->Start();
    EXPECT_EQ(Level(Play(5).left), 0);
    mic->StartPlayback();
    mic->SetVolume(-6);
    Play(10);
    const Heard heard = Play(60);
    EXPECT_NEAR(Frequency(heard.left), 200, 0.5);
    EXPECT_NEAR(Decibels(Level(heard.left) / Level(Tone(200, kRate))), -9, 0.2);
    for (size_t i = 1; i < heard.left.size(); i++)
        ASSERT_LT(std::abs(heard.left[i] - heard.left[i - 1]), 0.01f) << i;
    mic->StopPlayback();
    EXPECT_EQ(Level(Play(5).left), 0);
}

TEST_F(MicTest, SingersGetTheMicrophonesThereAre) {
    Listener listener;
    MicClientMapper& mapper = *TheSynth->GetMicClientMapper();
    mapper.AddSink(&listener);
    EXPECT_EQ(mapper.GetMicIDForClientID({0}), -1);
    Play(2);
    EXPECT_EQ(listener.told, 1);
    EXPECT_EQ(mapper.GetMicIDForClientID({0}), 0);
    EXPECT_EQ(mapper.GetMicIDForClientID({1}), -1);
    EXPECT_EQ(mapper.GetMicIDForClientID(sNullMicClientID), -1);
    EXPECT_EQ(mapper.GetClientIDForMicID(0), MicClientID{0});
    EXPECT_EQ(mapper.GetClientIDForMicID(1), sNullMicClientID);
    EXPECT_EQ(mapper.GetMicIDForPlayerID(2), 0) << "the only singer, wherever in the band";

    mapper.SetNumberOfPlayers(2);
    EXPECT_EQ(listener.told, 2);
    EXPECT_EQ(mapper.GetMicIDForPlayerID(0), 0);
    EXPECT_EQ(mapper.GetMicIDForPlayerID(1), -1);
    mapper.RememberPreferredMicsForPlayers();
    EXPECT_EQ(mapper.GetMicIDForPlayerID(0), 0);
    EXPECT_EQ(mapper.GetMicIDForPlayerID(1), -1);
    MicTerminate(); // the second one is plugged in late
    const std::string sound = folder.Path() / "heard.wav";
    setenv("FALWEN_MIC", (sound + "," + sound).c_str(), 1);
    MicInit();
    Play(2);
    EXPECT_EQ(mapper.GetMicIDForPlayerID(0), 0);
    EXPECT_EQ(mapper.GetMicIDForPlayerID(1), 1);
}
