#include "tests/hud/Hud.h"

#include "hud/RovuLeadMeter.h"
#include "hud/RovuScoreDisplay.h"
#include "hud/RovuStarMeter.h"

#include <set>

namespace {

class StreakMeterTest : public HudTest {
protected:
    void SetUp() override {
        HudTest::SetUp();
        mMeter = Add<StreakMeter>("meter");
        AddTriggers(mMeter, {"new_streak.trig", "end_streak.trig", "break_overdrive.trig",
                             "hide_multiplier.trig", "flash.trig", "flash_sparks.trig", "residue_fade.trig"});
        Add<RndPropAnim>("meter_wipe.anim", mMeter);
    }
    void AddParts() {
        Add<RndGroup>("part_bars.grp", mMeter);
        for (const char* name : {"part_fade1.anim", "part_fade2.anim", "part_fade3.anim", "part_wipe1.anim",
                                 "part_wipe2.anim", "part_wipe3.anim", "part_wipe1_residual.anim",
                                 "part_wipe2_residual.anim", "part_wipe3_residual.anim"})
            Add<RndPropAnim>(name, mMeter);
        mMeter->SyncObjects();
        mMeter->SetNumParts(3);
        for (int part = 0; part < 3; ++part) mMeter->SetPartActive(part, true);
    }

    StreakMeter* mMeter;
};

TEST_F(StreakMeterTest, ShowsTheMultiplierAndItsLoss) {
    mMeter->SyncObjects();
    EXPECT_FALSE(mMeter->SetMultiplier(5)) << "above the maximum";
    EXPECT_EQ(Log(), "");
    EXPECT_TRUE(mMeter->SetMultiplier(4));
    EXPECT_FALSE(mMeter->SetMultiplier(4)) << "nothing new";
    EXPECT_EQ(Log(), "new_streak.trig ");
    mMeter->SetWipe(0.5f);
    mMeter->BreakStreak(true);
    EXPECT_EQ(Log(), "end_streak.trig ");
    EXPECT_EQ(Frame(mMeter, "meter_wipe.anim"), 0);
}

TEST_F(StreakMeterTest, MultipliesByTheBandWhenAlone) {
    mMeter->SyncObjects();
    mMeter->SetShowRovuMultiplier(true);
    mMeter->SetMultiplier(2);
    mMeter->SetRovuMultiplier(2);
    EXPECT_EQ(mMeter->GetMultiplierToShow(), 4);
    Log();
    mMeter->BreakStreak(true);
    EXPECT_EQ(Log(), "break_overdrive.trig ") << "the band's part of it is left";
    mMeter->SetRovuMultiplier(1);
    EXPECT_EQ(Log(), "new_streak.trig hide_multiplier.trig ");
}

TEST_F(StreakMeterTest, IsolatesASingersPart) {
    AddParts();
    mMeter->SetIsolatedPart(1);
    EXPECT_EQ(Frame(mMeter, "part_fade1.anim"), 1);
    EXPECT_EQ(Frame(mMeter, "part_fade2.anim"), 0);
    EXPECT_EQ(mMeter->NumActiveParts(), 3) << "the parts themselves are as active as before";
    mMeter->SetIsolatedPart(-1);
    EXPECT_EQ(Frame(mMeter, "part_fade1.anim"), 0);
}

TEST_F(StreakMeterTest, RatesAPhraseAndKeepsAResidue) {
    AddParts();
    mMeter->SetPartPct(0, 0.7f, false);
    mMeter->ShowPhraseFeedback(3, false);
    EXPECT_EQ(Log(), "flash.trig residue_fade.trig ");
    EXPECT_FLOAT_EQ(Frame(mMeter, "part_wipe1_residual.anim"), 0.7f);
    mMeter->ShowPhraseFeedback(5, false);
    mMeter->ShowPhraseFeedback(5, true);
    EXPECT_EQ(Log(), "flash_sparks.trig residue_fade.trig residue_fade.trig ");
}

class CrowdMeterTest : public HudTest {
protected:
    void SetUp() override {
        HudTest::SetUp();
        mMeter = Add<RovuCrowdMeter>("crowd_meter");
        AddTriggers(mMeter, {"rovu_energy_deploy.trig", "rovu_energy_stop.trig", "disabled_start.trig",
                             "disabled_stop.trig", "show_peak_arrow.trig", "hide_peak_arrow.trig"});
        for (const char* name : {"guitar", "drum", "bass", "vocals"}) {
            const std::string group = std::string(name) + ".grp", property = std::string(name) + "_slot_anim";
            Add<CrowdMeterIcon>(name, mMeter);
            mMeter->SetProperty(Symbol(property.c_str()),
                                DataNode(static_cast<Yrn::Object*>(Add<RndGroup>(group.c_str(), mMeter))));
        }
        mMeter->SetProperty(Symbol("peak_value"), DataNode(0.9f));
        mMeter->SyncObjects();
        mMeter->SetTrackPanel(&mPanel);
        mMeter->Reset();
        Log();
    }
    void SetAll(std::initializer_list<float> ratings) {
        int instrument = 0;
        for (float rating : ratings) mMeter->SetVal(static_cast<TrackInstrument>(instrument++), rating);
    }

    RovuCrowdMeter* mMeter;
};

TEST_F(CrowdMeterTest, StartsWhereTheRatingsDo) {
    mMeter->Poll();
    EXPECT_FLOAT_EQ(Frame(mMeter, "guitar.grp"), 0.6f);
}

TEST_F(CrowdMeterTest, StacksWhoeverReachesTheTop) {
    SetAll({1, 0.95f, 0.5f, 0.2f});
    mMeter->Poll();
    EXPECT_EQ(Log(), "show_peak_arrow.trig ");
    for (int i = 0; i < 40; ++i) mMeter->Poll(); // with the stack begun, the lower peak holds
    EXPECT_EQ(Log(), "show_peak_arrow.trig ");
    EXPECT_FLOAT_EQ(Frame(mMeter, "guitar.grp"), 2);
    EXPECT_FLOAT_EQ(Frame(mMeter, "drum.grp"), 3);
    EXPECT_FLOAT_EQ(Frame(mMeter, "bass.grp"), 0.5f);

    mMeter->SetVal(kInstrumentGuitar, 0.85f);
    mMeter->Poll();
    EXPECT_EQ(Log(), "hide_peak_arrow.trig ");
    EXPECT_FLOAT_EQ(Frame(mMeter, "drum.grp"), 0.95f) << "it leaves with the one that had begun the stack";
}

TEST_F(CrowdMeterTest, ShowsItsDesignerTheHighestStack) {
    mMeter->Send(Message("worst_case"));
    std::set<float> places;
    for (const char* group : {"guitar.grp", "drum.grp", "bass.grp", "vocals.grp"})
        places.insert(Frame(mMeter, group));
    EXPECT_EQ(places, (std::set<float>{0, 3, 4, 5}));
}

TEST_F(CrowdMeterTest, TellsOfTheFirstAndTheLastOfMany) {
    mMeter->Deploy(kInstrumentGuitar);
    mMeter->Deploy(kInstrumentBass);
    mMeter->StopDeploy(kInstrumentGuitar);
    mMeter->StopDeploy(kInstrumentBass);
    EXPECT_EQ(Log(), "rovu_energy_deploy.trig rovu_energy_stop.trig ");
    mMeter->DisablePlayer(kInstrumentDrum);
    mMeter->DisablePlayer(kInstrumentVocals);
    mMeter->EnablePlayer(kInstrumentDrum);
    mMeter->EnablePlayer(kInstrumentVocals);
    EXPECT_EQ(Log(), "disabled_start.trig disabled_stop.trig ");
}

TEST_F(CrowdMeterTest, LetsAThrilledCrowdBeHeard) {
    mPanel.mExcitement = 4;
    mMeter->SetCrowd(1);
    mMeter->SetCrowd(1);
    mPanel.mExcitement = 3;
    mMeter->SetCrowd(0.9f);
    EXPECT_EQ(Log(), "crowd quiet ");
}

class EndingBonusTest : public HudTest {
protected:
    void SetUp() override {
        HudTest::SetUp();
        mBonus = Add<EndingBonus>("ending_bonus");
        AddTriggers(mBonus, {"failure.trig", "success.trig", "unison_start.trig", "unison_end.trig"});
        for (const char* name : {"guitar.lbl", "drum.lbl", "bass.lbl", "vocals.lbl"})
            Add<UILabel>(name, mBonus);
        mBonus->SetInstrumentOrder({kInstrumentGuitar, kInstrumentDrum, kInstrumentVocals, kInstrumentBass});
    }
    std::string Icons() {
        std::string shown;
        for (const char* name : {"guitar.lbl", "drum.lbl", "vocals.lbl", "bass.lbl"}) {
            const auto* label = mBonus->Find<UILabel>(name);
            if (label->Showing())
                shown += std::to_string(static_cast<int>(100 * label->LocalXfm().v.x)) + ' ';
        }
        return shown;
    }

    EndingBonus* mBonus;
};

TEST_F(EndingBonusTest, LinesUpWhoTakesPart) {
    mMode->SetProperty(Symbol("is_rovu_arrangement"), DataNode(1));
    mBonus->Start();
    EXPECT_EQ(Icons(), "-225 -75 75 225 ");
    mBonus->SetDisabled(kInstrumentDrum, true);
    mBonus->UnisonStart();
    EXPECT_EQ(Icons(), "-75 75 ") << "singers have no energy phrases with the others";
    mBonus->SetDisabled(kInstrumentBass, true);
    mBonus->UnisonEnd();
    mBonus->UnisonStart();
    EXPECT_EQ(Icons(), "") << "one alone";
}

TEST_F(EndingBonusTest, CountsAsLostUnlessItWasWon) {
    const auto endIn = [&](float seconds, auto meanwhile) {
        mBonus->Start();
        mBonus->CodaEnd();
        meanwhile();
        PollAt(seconds);
        return Log();
    };
    EXPECT_EQ(endIn(2.1f, [] {}), "failure.trig ");
    EXPECT_EQ(endIn(4.2f, [&] { mBonus->Success(); }), "success.trig ");
    EXPECT_EQ(endIn(6.3f, [&] { mBonus->Reset(); }), "") << "another song has begun";
}

TEST_F(HudTest, StarMeterGlidesWithTheClock) {
    auto* const meter = Add<RovuStarMeter>("stars");
    auto* const level = Add<RndGroup>("level", meter);
    auto* const ready = Add<RndGroup>("ready", meter);
    meter->SetProperty(Symbol("main_group"), DataNode(static_cast<Yrn::Object*>(level)));
    meter->SetProperty(Symbol("ready_group"), DataNode(static_cast<Yrn::Object*>(ready)));
    meter->SetProperty(Symbol("value"), DataNode(1.0f));
    TheTaskMgr.SetSecondsAndBeat(0.8f, 0, false);
    meter->Poll();
    EXPECT_NEAR(level->GetFrame(), 40, 0.01f);
    EXPECT_FALSE(ready->Showing());
    TheTaskMgr.SetSecondsAndBeat(5, 0, false);
    meter->Poll();
    EXPECT_FLOAT_EQ(level->GetFrame(), 100);
    EXPECT_TRUE(ready->Showing());
}

TEST_F(HudTest, LeadMeterPointsAtTheLeader) {
    auto* const meter = Add<RovuLeadMeter>("lead");
    auto* const needle = Add<RndPropAnim>("needle", meter);
    auto* const pegged = Add<RndPropAnim>("pegged", meter);
    meter->SetProperty(Symbol("needle_anim"), DataNode(static_cast<Yrn::Object*>(needle)));
    meter->SetProperty(Symbol("pegged_anim_1"), DataNode(static_cast<Yrn::Object*>(pegged)));
    const std::pair<int, float> cases[] = {{0, 50}, {2500, 37.5f}, {-10000, 100}, {5000, 25}, {10001, 25}};
    for (const auto& [difference, frame] : cases) {
        meter->SetProperty(Symbol("score_diff"), DataNode(difference));
        EXPECT_FLOAT_EQ(needle->GetFrame(), frame) << difference;
    }
    PollAt(2);
    meter->Poll();
    EXPECT_FLOAT_EQ(pegged->GetFrame(), 60);
}

TEST_F(HudTest, ScoreDisplayAlignsItsDigitsToTheRight) {
    auto* const display = Add<RovuScoreDisplay>("score");
    const DataArrayPtr path(DataNode(Symbol("display_meshs")), DataNode(0));
    RndMesh* digits[3];
    for (int i = 0; i < 3; ++i) {
        digits[i] = Add<RndMesh>(("digit" + std::to_string(i)).c_str(), display);
        path->Node(1) = DataNode(i);
        display->InsertProperty(path, DataNode(static_cast<Yrn::Object*>(digits[i])));
    }
    path->Node(0) = DataNode(Symbol("digit_mats"));
    for (int i = 0; i < 10; ++i) {
        path->Node(1) = DataNode(i);
        display->SetProperty(
            path, DataNode(static_cast<Yrn::Object*>(Add<RndMat>(std::to_string(i).c_str(), display))));
    }
    display->SetProperty(Symbol("blank_mat"), DataNode(static_cast<Yrn::Object*>(Add<RndMat>("_", display))));
    const std::pair<int, const char*> cases[] = {
        {0, "__0"}, {7, "__7"}, {120, "120"}, {1234, "234"}, {-5, "___"}};
    for (const auto& [score, shown] : cases) {
        display->SetProperty(Symbol("score"), DataNode(score));
        std::string text;
        for (const RndMesh* digit : digits) text += digit->Mat()->Name();
        EXPECT_EQ(text, shown) << score;
    }
}

} // namespace
