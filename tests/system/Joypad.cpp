#include "system/Joypad.h"

#include "core/Config.h"
#include "platform/Clock.h"
#include "platform/PadSources.h"
#include "system/JoypadClient.h"
#include "system/JoypadMsgs.h"
#include "system/User.h"
#include "tests/Script.h"

#include <gtest/gtest.h>

#include <cstdlib>
#include <memory>
#include <string>

namespace {

// Writes down what it hears: "+6@0" for green on pad 0, "connect@1" for a controller.
class Listener : public Yrn::Object {
public:
    DataNode Handle(DataArray* message, bool) override {
        const Symbol type = message->Sym(1);
        if (type == ButtonDownMsg::Type()) Note("+", message);
        if (type == ButtonUpMsg::Type()) Note("-", message);
        if (type == JoypadConnectionMsg::Type()) {
            const JoypadConnectionMsg connection(message);
            mHeard += (connection.Connected() ? "connect@" : "gone@") +
                      std::to_string(connection.GetPadNum()) + " ";
        }
        return DataNode(0);
    }

    std::string Take() { return std::exchange(mHeard, {}); }

private:
    void Note(const char* sign, DataArray* message) {
        const ButtonDownMsg button(message);
        mHeard += sign + std::to_string(button.GetButton()) + "@" + std::to_string(button.GetPadNum()) + " ";
    }

    std::string mHeard;
};

class JoypadTest : public testing::Test {
protected:
    void SetUp() override {
        setenv("FALWEN_INPUT", "/dev/null", 1); // no pads but the test's
        ClockSetStepped(true);
        JoypadPoll();
        JoypadSubscribe(&mListener);
        PadsSetKind(0, PadKind::Guitar);
        JoypadPoll();
        mListener.Take();
    }
    void TearDown() override {
        for (int pad = 0; pad < kNumPads; pad++) PadsSetKind(pad, PadKind::None);
        JoypadPoll();
        JoypadUnsubscribe(&mListener);
        ClockSetStepped(false);
    }

    void Frames(int count) {
        for (int i = 0; i < count; i++) {
            ClockNextFrame();
            JoypadPoll();
        }
    }

    Listener mListener;
};

TEST_F(JoypadTest, EveryPressIsToldInOrderAndTapsAreNotLost) {
    PadsSetButton(0, kPadSouth, true);
    PadsSetButton(0, kPadDown, true);
    PadsSetButton(0, kPadDown, false);
    PadsSetButton(0, kPadDown, true);
    JoypadPoll();
    EXPECT_EQ(mListener.Take(), "+6@0 +14@0 -14@0 +14@0 ");
    EXPECT_EQ(JoypadGetPadData(0)->mNewPressed, 1u << kPadSouth | 1u << kPadDown);
    JoypadPoll();
    EXPECT_EQ(JoypadGetPadData(0)->mNewPressed, 0u);
    EXPECT_TRUE(JoypadGetPadData(0)->IsHeld(kPadSouth));
}

TEST_F(JoypadTest, ReleasesThatTheSystemMenuTookAreMadeUpFor) {
    PadsSetButton(0, kPadSouth, true);
    JoypadPoll();
    mListener.Take();
    PadsSetButton(0, kPadSouth, false);
    PadsSetButton(0, kPadEast, true);
    for (PadEvent event; PadsNextEvent(event);) {
    }
    JoypadPoll();
    EXPECT_EQ(mListener.Take(), "-6@0 ");
}

TEST_F(JoypadTest, ALockedPadKeepsItsController) {
    const Symbol guitar = JoypadControllerTypePadNum(0);
    LockWiiJoypad(0);
    PadsSetKind(0, PadKind::Drums);
    JoypadPoll();
    EXPECT_EQ(JoypadControllerTypePadNum(0), guitar);
    EXPECT_EQ(mListener.Take(), "");
    UnlockAllWiiJoypads();
    JoypadPoll();
    EXPECT_FALSE(JoypadControllerTypePadNum(0) == guitar);
    EXPECT_EQ(mListener.Take(), "connect@0 ");
    PadsSetKind(0, PadKind::None);
    JoypadPoll();
    EXPECT_EQ(mListener.Take(), "gone@0 ");
    EXPECT_STREQ(JoypadControllerTypePadNum(0).Str(), "none");
}

TEST_F(JoypadTest, ALockedPadTellsWhatTakesThePlaceOfALostController) {
    ASSERT_EQ(PadsConnect(PadKind::Guitar, PadSource::Instrument), 1);
    JoypadPoll();
    EXPECT_EQ(JoypadControllerTypePadNum(1), "wii_kvguitar");
    LockWiiJoypad(1);
    for (const auto& [source, type] :
         {std::pair(PadSource::Controller, "pad_guitar"), {PadSource::Instrument, "wii_kvguitar"}}) {
        mListener.Take();
        PadsDisconnect(1);
        JoypadPoll();
        PadsConnect(PadKind::Guitar, source);
        JoypadPoll();
        EXPECT_EQ(mListener.Take(), "gone@1 connect@1 ");
        EXPECT_EQ(JoypadControllerTypePadNum(1), type);
    }
    PadsSetKind(1, PadKind::Drums);
    JoypadPoll();
    EXPECT_EQ(JoypadControllerTypePadNum(1), "wii_kvdrums") << "the lock was for the one that has gone";
}

TEST_F(JoypadTest, VelocitiesFallIntoBuckets) {
    JoypadData& data = *JoypadGetPadData(0);
    const struct {
        float mValue;
        int mBucket;
    } cases[] = {{0, 0},    {0.1f, 0},  {0.11f, 6}, {0.45f, 5},  {0.6f, 4},
                 {0.7f, 3}, {0.88f, 2}, {1, 1},     {-0.05f, 1}, {-0.5f, 4}};
    for (const auto& row : cases) {
        data.mAxes[kAxisSX] = row.mValue;
        EXPECT_EQ(data.GetVelocityBucket("SX"), row.mBucket) << row.mValue;
    }
}

TEST_F(JoypadTest, UsersHoldPadsAndChangePlaces) {
    auto first = std::make_unique<LocalUser>();
    LocalUser second;
    EXPECT_EQ(first->GetPadNum(), 0);
    EXPECT_EQ(second.GetPadNum(), 1);
    EXPECT_TRUE(first->IsJoypadConnected());
    EXPECT_FALSE(UserHasController(&second));
    JoypadSwapUsers(first.get(), &second);
    EXPECT_EQ(second.GetPadNum(), 0);
    JoypadSwapPads(1, 5);
    EXPECT_EQ(first->GetPadNum(), 5);
    first.reset();
    EXPECT_EQ(JoypadGetPadData(5)->mUser, nullptr);
}

TEST_F(JoypadTest, TheClientTurnsTheStickIntoTheDpadAndRepeats) {
    LocalUser first;
    LocalUser second;
    PadsSetKind(1, PadKind::Guitar);
    Listener menu;
    JoypadClient client(&menu);
    client.SetVirtualDpad(true);
    client.SetRepeatMask(0xF000);
    PadsSetAxis(0, kAxisLY, 0.9f);
    PadsSetButton(0, kPadSouth, true);
    JoypadPoll();
    EXPECT_EQ(menu.Take(), "connect@1 +6@0 +14@0 ") << "a pad that changes its kind is a new one";
    Frames(23);
    EXPECT_EQ(menu.Take(), "") << "nothing repeats before 400 ms";
    Frames(2);
    EXPECT_EQ(menu.Take(), "+14@0 ");
    Frames(6);
    EXPECT_EQ(menu.Take(), "+14@0 ");

    PadsSetButton(1, kPadUp, true);
    PadsSetButton(1, kPadUp, false);
    Frames(20);
    EXPECT_EQ(menu.Take(), "+12@1 -12@1 ") << "another player's move makes the first wait anew";
    PadsSetAxis(0, kAxisLY, 0.2f);
    Frames(30);
    EXPECT_EQ(menu.Take(), "-14@0 ");
}

TEST_F(JoypadTest, AMenuMayDropItsClientWhileItAnswers) {
    struct Menu : Yrn::Object {
        DataNode Handle(DataArray*, bool) override {
            mClient.reset();
            return DataNode(0);
        }
        std::unique_ptr<JoypadClient> mClient;
    } menu;
    LocalUser user;
    menu.mClient = std::make_unique<JoypadClient>(&menu);
    PadsSetButton(0, kPadSouth, true);
    PadsSetButton(0, kPadEast, true);
    JoypadPoll();
    EXPECT_EQ(menu.mClient, nullptr);
}

// They tell which cymbal was struck, too.
TEST_F(JoypadTest, UpAndDownOfADrumKitAreForMenusUnlessACymbalRings) {
    SetSystemConfig(ReadScript("config/joypad.dta"));
    ASSERT_EQ(PadsConnect(PadKind::Drums, PadSource::Instrument), 1);
    JoypadPoll();
    mListener.Take();
    const auto strike = [&](std::initializer_list<JoypadButton> buttons) {
        for (const bool down : {true, false}) {
            for (const JoypadButton button : buttons) PadsSetButton(1, button, down);
            JoypadPoll();
        }
        return mListener.Take();
    };
    constexpr JoypadButton kOnPad = kPadL3, kOnCymbal = kPadR3;
    for (int again = 0; again < 2; ++again) {
        EXPECT_EQ(strike({kPadUp}), "+12@1 -12@1 ");
        EXPECT_EQ(strike({kPadDown}), "+14@1 -14@1 ");
        EXPECT_EQ(strike({kPadNorth, kOnPad}), "+4@1 +9@1 -4@1 -9@1 ");
        EXPECT_EQ(strike({kPadNorth, kOnCymbal, kPadUp}), "+4@1 +10@1 -4@1 -10@1 -12@1 ");
    }
    SetSystemConfig(nullptr);
}

TEST_F(JoypadTest, EveryControllerTypeIsConfigured) {
    const DataArrayPtr config = ReadScript("config/joypad.dta");
    ASSERT_NE(config->FindArray("joypad"), nullptr);
    SetSystemConfig(config);
    PadsSetKind(1, PadKind::Drums);
    PadsSetKind(2, PadKind::Plain);
    JoypadPoll();
    EXPECT_TRUE(JoypadTypeHasLeftyFlip(JoypadControllerTypePadNum(0)));
    EXPECT_FALSE(JoypadTypeHasLeftyFlip(JoypadControllerTypePadNum(2)));
    EXPECT_FALSE(JoypadTypeHasLeftyFlip("wii_kvdrums")) << "nobody turns a kit round";
    EXPECT_FALSE(JoypadIsTovrinGuitar(0));
    const int instruments[] = {1, 0, 2};
    for (int pad = 0; pad < 3; pad++) {
        const Symbol type = JoypadControllerTypePadNum(pad);
        const DataArray* instrument = SystemConfig("joypad", "instrument_mapping", type);
        ASSERT_NE(instrument, nullptr) << type.Str();
        EXPECT_EQ(instrument->Int(1), instruments[pad]);
    }
    SetSystemConfig(nullptr);
}

} // namespace
