#include "synth/Sequence.h"

#include "core/DirLoader.h"
#include "tests/TempFolder.h"
#include "tests/synth/Bank.h"

using SequenceTest = SynthTest;

TEST_F(SequenceTest, AnEffectPlaysWithItsOffsets) {
    AddTone("beep", 1000, kRate);
    Sequence* beep = TheSynth->TryFind<Sequence>("beep");
    ASSERT_NE(beep, nullptr);
    beep->Play(-6, 0, 12);
    Heard heard = Play(12);
    EXPECT_NEAR(Frequency(heard.left), 2000, 1);
    EXPECT_NEAR(Decibels(Level(heard.left) / Level(Tone(1000, kRate))), -6, 0.1);
    EXPECT_EQ(Level(heard.right), 0);
    EXPECT_TRUE(beep->IsPlaying());

    Fader fader;
    beep->Faders().Add(&fader);
    fader.SetVal(-10);
    Play(1);
    EXPECT_NEAR(Decibels(Level(Play(6).left) / Level(Tone(1000, kRate))), -16, 0.1);
    TheSynth->SfxFader()->SetVal(-96);
    Play(1);
    EXPECT_LT(Level(Play(6).left), 1e-5);
    Play(20);
    EXPECT_FALSE(beep->IsPlaying()) << "half a second at twice the pitch";
}

TEST_F(SequenceTest, StopEndsWhatMayBeStopped) {
    Sfx* beep = AddTone("beep", 1000, kRate);
    beep->SetProperty("can_stop", DataNode(0));
    beep->Play(0, 0, 0);
    Play(2);
    beep->Stop(false);
    EXPECT_GT(Level(Play(2).left), 0.1);
    beep->Pause(true);
    Play(1); // it dies away
    EXPECT_EQ(Level(Play(3).left), 0);
    EXPECT_TRUE(beep->IsPlaying());
    beep->Pause(false);
    EXPECT_GT(Level(Play(2).left), 0.1);
    TheSynth->StopAllSfx(true);
    EXPECT_FALSE(beep->IsPlaying());
    Play(1);
    EXPECT_EQ(Level(Play(2).left), 0);
}

TEST_F(SequenceTest, GroupsPlayTogetherInTurnOrOneOf) {
    GroupSeq* group = Add<GroupSeq>("group");
    const int length = 12 * 800;
    for (DataNode child : {DataNode(AddTone("low", 500, length)), DataNode(AddTone("high", 2000, length, 1))})
        group->InsertProperty(DataArrayPtr(Symbol("children"), 0), child);

    group->Play(0, 0, 0);
    Heard heard = Play(20);
    EXPECT_NEAR(Frequency(Part(heard.left, 0, length)), 500, 1);
    EXPECT_NEAR(Frequency(Part(heard.right, 0, length)), 2000, 1);

    group->SetProperty("order", DataNode(GroupSeq::kInTurn));
    group->Play(0, 0, 0);
    heard = Play(26);
    const double levels[] = {Level(Part(heard.left, 0, 8000)), Level(Part(heard.right, 0, 8000)),
                             Level(Part(heard.left, 12000, 7000)), Level(Part(heard.right, 12000, 7000))};
    EXPECT_NE(levels[0] > 0.1, levels[1] > 0.1) << "one first";
    EXPECT_NE(levels[2] > 0.1, levels[0] > 0.1) << "then the other";
    EXPECT_NE(levels[3] > 0.1, levels[1] > 0.1);

    group->SetProperty("order", DataNode(GroupSeq::kOneOf));
    bool left = false, first = true;
    for (int i = 0; i < 6; i++) {
        group->Play(0, 0, 0);
        heard = Play(20);
        const bool nowLeft = Level(heard.left) > 0.1;
        EXPECT_NE(nowLeft, Level(heard.right) > 0.1);
        EXPECT_TRUE(first || nowLeft != left) << "not the same twice running";
        left = nowLeft;
        first = false;
    }
}

TEST_F(SequenceTest, AGroupRepeatsItselfWhereItMust) {
    GroupSeq* group = Add<GroupSeq>("group");
    group->SetProperty("order", DataNode(GroupSeq::kOneOf));
    Sequence* const tone = AddTone("tone", 500, 4000);
    for (Sequence* const child : std::initializer_list<Sequence*>{tone, tone, nullptr})
        group->InsertProperty(DataArrayPtr(Symbol("children"), 0), DataNode(child));
    for (int times = 0; times < 3; ++times) {
        group->Play(0, 0, 0);
        EXPECT_GT(Level(Play(10).left), 0.1) << times;
    }
}

TEST_F(SequenceTest, AGroupPausesAndStopsWithItsChildren) {
    GroupSeq* group = Add<GroupSeq>("group");
    for (const char* name : {"one", "other"})
        group->InsertProperty(DataArrayPtr(Symbol("children"), 0), DataNode(AddTone(name, 500, 12 * 800)));
    group->SetProperty("order", DataNode(GroupSeq::kInTurn));
    group->Play(0, 0, 0);
    EXPECT_GT(Level(Play(3).left), 0.1);
    group->Pause(true);
    Play(1);
    EXPECT_EQ(Level(Play(30).left), 0);
    EXPECT_TRUE(group->IsPlaying());
    group->Pause(false);
    EXPECT_GT(Level(Play(3).left), 0.1);
    group->Stop(false);
    Play(1);
    EXPECT_EQ(Level(Play(30).left), 0) << "the other has not begun either";
}

TEST_F(SequenceTest, AGroupInsideItselfEnds) {
    GroupSeq* a = Add<GroupSeq>("a");
    GroupSeq* b = Add<GroupSeq>("b");
    a->InsertProperty(DataArrayPtr(Symbol("children"), 0), DataNode(b));
    b->InsertProperty(DataArrayPtr(Symbol("children"), 0), DataNode(a));
    a->Play(0, 0, 0);
    Play(5);
    EXPECT_FALSE(a->IsPlaying());
}

TEST_F(SequenceTest, SoundsOutliveTheirSamplesAndDieWithTheirBank) {
    Sfx* beep = AddTone("beep", 1000, kRate);
    beep->Play(0, 0, 0);
    Play(1);
    delete TheSynth->TryFind<SynthSample>("beep.smp");
    EXPECT_GT(Level(Play(2).left), 0.1);
    delete bank;
    EXPECT_EQ(Level(Play(2).left), 0);
    TheSynth->Play("beep");
    bank = new SynthDir;
}

TEST_F(SequenceTest, ABankSurvivesItsRecord) {
    Sfx* beep = AddTone("beep", 1000, kRate / 2);
    Add<Fader>("level.fade")->SetVal(-6);
    AddTone("long", 500, 30 * kRate);
    beep->Send(DataArrayPtr(beep, Symbol("add_fader"), TheSynth->TryFind<Fader>("level.fade")));
    const TempFolder folder;
    ASSERT_TRUE(DirLoader::SaveObjects("bank.tolv", bank));
    delete bank;

    bank = dynamic_cast<SynthDir*>(DirLoader::LoadObjects(FilePath("bank.tolv")));
    ASSERT_NE(bank, nullptr);
    ASSERT_NE(TheSynth->TryFind<SynthSample>("beep.smp"), nullptr);
    EXPECT_EQ(TheSynth->FindBank("bank"), bank);
    EXPECT_EQ(TheSynth->TryFind<SynthSample>("long.smp")->GetNumBytes(), 30 * kRate * 2);
    EXPECT_EQ(TheSynth->TryFind<SynthSample>("beep.smp")->GetNumBytes(), kRate);
    TheSynth->Play("beep");
    const Heard heard = Play(12);
    EXPECT_NEAR(Frequency(heard.left), 1000, 1);
    EXPECT_NEAR(Decibels(Level(heard.left) / Level(Tone(1000, kRate))), -6, 0.1);
}
