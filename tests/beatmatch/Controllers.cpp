// Controllers: the buttons of a pad as the events of an instrument.
#include "beatmatch/BeatMatchController.h"
#include "beatmatch/BeatMatchControllerSink.h"
#include "core/Config.h"
#include "core/DataFile.h"
#include "system/JoypadMsgs.h"
#include "system/User.h"

#include <gtest/gtest.h>

#include <sstream>

namespace {

constexpr char kConfig[] = R"(
(beatmatcher (controllers (beatmatch_controller_mapping (guitar guitar) (drum joypad) (pad joypad_guitar))))
(joypad (controllers
    (guitar (negative_rx_whammy_val) (xbox_mercury_switch))
    (drum (pad_shift_button 10) (cymbal_shift_button 9))))
(guitar (slots (6 0) (5 1) (4 2) (7 3) (2 4)) (shift_button 1) (controller_style kv_xbox) (force_mercury 8))
(drum (slots (2 0) (5 1) (4 2) (7 3) (6 4)) (velocity_pressures (1 5)))
(pad (slots (6 0) (5 1) (4 2) (7 3) (2 4))))";

class Sink : public BeatMatchControllerSink {
public:
    bool Swing(int slot, bool strum, bool second, bool solo) override {
        mHeard << (strum ? "strum" : solo ? "solo" : "swing") << slot << (strum && second ? "b " : " ");
        return mTakesSolos;
    }
    void ReleaseSwing() override { mHeard << "release "; }
    void NonStrumSwing(int slot, bool down) override { mHeard << (down ? "hammer" : "pull") << slot << " "; }
    void MercurySwitch(float tilt) override { mHeard << "tilt" << tilt << " "; }
    void ForceMercurySwitch(bool on) override { mHeard << "force" << on << " "; }
    void ChangeTrack(int direction) override { mHeard << "track" << direction << " "; }
    void FretButtonDown(int slot) override { mHeard << "down" << slot << " "; }
    void FretButtonUp(int slot) override { mHeard << "up" << slot << " "; }
    std::ostringstream mHeard;
    bool mTakesSolos = false;
};

class ControllerTest : public testing::Test {
protected:
    ControllerTest() { SetSystemConfig(mConfig.LiteralArray()); }
    ~ControllerTest() override {
        mController.reset();
        *mPad = JoypadData();
        SetSystemConfig(nullptr);
    }

    void Use(const char* type, bool lefty = false) {
        mPad->mConnected = true;
        mPad->mControllerType = type;
        mController.reset(NewController(&mUser, SystemConfig(type), &mSink, false, lefty));
        mSink.mHeard.str("");
    }
    // "+6 -6": presses and releases in the order given; the pad knows of them first.
    std::string Press(const char* buttons) {
        std::istringstream words(buttons);
        for (int button; words >> button;) {
            const auto id = static_cast<JoypadButton>(std::abs(button));
            mPad->mButtons = button > 0 ? mPad->mButtons | 1u << id : mPad->mButtons & ~(1u << id);
            mPad->mNewPressed = button > 0 ? 1u << id : 0;
            if (button > 0)
                mController->Offer(ButtonDownMsg(&mUser, id, kActionNone, 0));
            else
                mController->Offer(ButtonUpMsg(&mUser, id, kActionNone, 0));
        }
        std::string heard = mSink.mHeard.str();
        mSink.mHeard.str("");
        return heard;
    }

    DataNode mConfig = DataNode::Adopt(DataReadString(kConfig, ScriptTrust::kDisc));
    LocalUser mUser;
    JoypadData* mPad = JoypadGetPadData(mUser.GetPadNum());
    Sink mSink;
    std::unique_ptr<BeatMatchController> mController;
};

TEST_F(ControllerTest, Guitar) {
    Use("guitar");
    EXPECT_EQ(Press("+6 +4 +12 -12 +14"), "down0 hammer0 down2 hammer2 strum2 release strum2b ");
    EXPECT_EQ(Press("-4 -6"), "up2 pull0 up0 ") << "the last fret is no pull-off";
    EXPECT_EQ(Press("+8 -8"), "force1 force0 ");
    EXPECT_EQ(Press("+1 +5"), "down1 solo1 hammer1 ") << "a solo tap that nobody wants may be a hammer-on";
    mSink.mTakesSolos = true;
    EXPECT_EQ(Press("+7"), "down3 solo3 ");
    mController->Disable(true);
    EXPECT_EQ(Press("+6"), "up1 up3 ");
    mController->Disable(false);
    EXPECT_EQ(Press(""), "down0 down1 down3 force0 ");

    mPad->mAxes[kAxisRX] = 0.75f;
    EXPECT_FLOAT_EQ(mController->GetWhammyBar(), -0.75f);
    mPad->mAxes[kAxisRY] = -0.5f;
    mController->Poll();
    EXPECT_EQ(Press(""), "tilt0.5 ");
}

TEST_F(ControllerTest, LeftHandedGuitarsStrumTheOtherWay) {
    Use("guitar", true);
    EXPECT_EQ(Press("+14 +12"), "strum-1 strum-1b ");
}

TEST_F(ControllerTest, Drums) {
    Use("drum");
    EXPECT_EQ(Press("+2 -2 +6"), "swing0 up0 swing4 ");
    mPad->mPressures[kPadEast] = 1;
    EXPECT_EQ(mController->GetVelocityBucket(1), 1);
    EXPECT_EQ(mController->GetVelocityBucket(2), 0);
    EXPECT_EQ(mController->GetVirtualSlot(4), 8) << "a pad where the crash would be";
    mPad->mCymbalMask = 1 << 4;
    Press("+9");
    EXPECT_EQ(mController->GetVirtualSlot(4), 4);
    EXPECT_EQ(mController->GetVirtualSlot(3), 7);
}

TEST_F(ControllerTest, LeftHandedDrumsKeepTheKick) {
    Use("drum", true);
    mController->SetDrumTrack(1);
    EXPECT_EQ(Press("+2 +5 +4 +7 +6"), "swing0 swing4 swing3 swing2 swing1 ");
    EXPECT_EQ(mController->SlotToButton(1), kPadSouth);
    mController->SetDrumTrack(0);
    EXPECT_EQ(mController->ButtonToSlot(kPadL1), 4);
}

// The crash cymbal and the pad under it come as one button, with a button for each kind of surface.
TEST_F(ControllerTest, ALeftHandedCrashAndItsPadAreTwoHits) {
    Use("drum", true);
    mController->SetDrumTrack(1);
    mPad->mCymbalMask = 1 << 4;
    Press("+9 +10");
    EXPECT_EQ(Press("+6"), "swing4 swing1 ");
    EXPECT_EQ(Press("-6 -9 +6"), "up4 swing1 ") << "the pad alone";
}

TEST_F(ControllerTest, PlainPad) {
    Use("pad");
    EXPECT_EQ(Press("+6 -6 +15 +13 +20"), "down0 swing0 up0 track-1 track1 ");
    mPad->mAxes[kAxisLY] = -0.5f;
    EXPECT_FLOAT_EQ(mController->GetWhammyBar(), -0.5f);
    mPad->mAxes[kAxisLY] = 0.5f;
    EXPECT_FLOAT_EQ(mController->GetWhammyBar(), 0) << "the stick bends one way only";
    Press("+5 +4");
    mController->Disable(true);
    EXPECT_EQ(Press("-5"), "");
    mController->Disable(false);
    EXPECT_EQ(Press(""), "up1 force0 ");
}

TEST_F(ControllerTest, HearsItsOwnUserOnly) {
    Use("guitar");
    LocalUser other;
    mController->Offer(ButtonDownMsg(&other, kPadSouth, kActionNone, 1));
    EXPECT_EQ(Press(""), "");
    EXPECT_EQ(NewController(&mUser, SystemConfig("joypad"), &mSink, false, false), nullptr);
}

} // namespace
