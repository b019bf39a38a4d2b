#include "synth/FxSends.h"

#include "tests/synth/Bank.h"

namespace {

class FxSendTest : public SynthTest {
protected:
    // What a tone at half a second's age sounds like through a send.
    Heard Through(FxSend* send, double frequency, float pan = 0) {
        Sfx* sfx = AddTone("tone", frequency, kRate, pan);
        sfx->SetProperty("send", DataNode(send));
        sfx->Play(0, 0, 0);
        Play(30);
        const Heard heard = Play(20);
        delete sfx;
        delete TheSynth->TryFind<SynthSample>("tone.smp");
        return heard;
    }
    double Gain(FxSend* send, double frequency) {
        return Decibels(Level(Through(send, frequency, -1).left) / Level(Tone(frequency, kRate)));
    }
};

} // namespace

TEST_F(FxSendTest, KeepsDryAndWetApart) {
    FxSendDelay* delay = Add<FxSendDelay>("delay");
    delay->SetProperty("delay_time", DataNode(0.001f)); // a whole wave of the tone
    delay->SetProperty("feedback", DataNode(0.0f));
    delay->SetProperty("wet_gain", DataNode(-96.0f));
    delay->SetProperty("dry_gain", DataNode(-6.0f));
    EXPECT_NEAR(Gain(delay, 1000), -6, 0.1);
    delay->SetInputGain(-96);
    EXPECT_NEAR(Gain(delay, 1000), -6, 0.1) << "the dry sound passes";
    delay->SetProperty("dry_gain", DataNode(-96.0f));
    delay->SetProperty("wet_gain", DataNode(-4.0f));
    delay->SetInputGain(-6);
    EXPECT_NEAR(Gain(delay, 1000), -10, 0.1);

    delay->EnableUpdates(false);
    delay->SetInputGain(0);
    EXPECT_NEAR(Gain(delay, 1000), -10, 0.1) << "held";
    delay->EnableUpdates(true);
    EXPECT_NEAR(Gain(delay, 1000), -4, 0.1);
}

TEST_F(FxSendTest, DelayKeepsToTheBeat) {
    FxSendDelay* delay = Add<FxSendDelay>("delay");
    delay->SetProperty("dry_gain", DataNode(-96.0f));
    delay->SetProperty("tempo_sync", DataNode(1));
    delay->SetProperty("tempo", DataNode(150.0f)); // 400 ms a beat
    Sfx* click = AddTone("click", 1000, 800);
    click->SetProperty("send", DataNode(delay));
    click->Play(0, 0, 0);
    const Samples heard = Play(26).left;
    EXPECT_LT(Level(Part(heard, 0, 19000)), 1e-5);
    EXPECT_GT(Level(Part(heard, 19200, 800)), 0.2);
}

TEST_F(FxSendTest, ChainsButNeverInACircle) {
    FxSendDistortion* first = Add<FxSendDistortion>("first");
    FxSendEQ* second = Add<FxSendEQ>("second");
    first->SetProperty("drive", DataNode(-20.0f)); // as good as straight
    second->SetProperty("wet_gain", DataNode(-10.0f));
    first->SetNextSend(second);
    EXPECT_NEAR(Gain(first, 1000), -10, 0.3);
    second->SetNextSend(first);
    EXPECT_EQ(second->NextSend(), nullptr);
    delete second;
    EXPECT_EQ(first->NextSend(), nullptr);
    EXPECT_NEAR(Gain(first, 1000), 0, 0.3) << "to the speakers again";
}

TEST_F(FxSendTest, EqualiserAndWahPickTheirFrequencies) {
    FxSendEQ* eq = Add<FxSendEQ>("bass_boost.send");
    eq->SetProperty("low_frequency", DataNode(200.0f));
    eq->SetProperty("low_gain", DataNode(5.0f));
    EXPECT_NEAR(Gain(eq, 40), 5, 0.3);
    EXPECT_NEAR(Gain(eq, 4000), 0, 0.3);

    FxSendWah* wah = Add<FxSendWah>("wah");
    EXPECT_GT(Gain(wah, 400), Gain(wah, 2200) + 10) << "at rest";
    wah->SetProperty("frequency", DataNode(-1.0f));
    EXPECT_GT(Gain(wah, 2200), Gain(wah, 400) + 10) << "fully swept";
}

TEST_F(FxSendTest, PitchShiftKeepsTheTime) {
    FxSendPitchShift* shift = TheSynth->CreatePitchShift(1, kSendAll);
    EXPECT_EQ(shift->Stage(), 1);
    for (float ratio : {1.0f, 0.8f, 1.5f}) {
        shift->SetPitchShift(ratio);
        const Heard heard = Through(shift, 500);
        EXPECT_NEAR(Frequency(heard.left), 500 * ratio, 5) << ratio;
        EXPECT_GT(Level(heard.right), 0.1) << ratio;
    }
    TheSynth->DestroyPitchShift(shift);
}

TEST_F(FxSendTest, TheConsolesEffectsFollowTheirCore) {
    TheWiiFX.SetFX(1, WiiFX::kReverb);
    EXPECT_EQ(TheWiiFX.GetFX(1), WiiFX::kReverb);
    EXPECT_EQ(TheWiiFX.GetFX(0), WiiFX::kNone);
    TheWiiFX.SetFX(7, WiiFX::kEcho);
    EXPECT_EQ(TheWiiFX.CoreBus(7), nullptr);
}
