#include "platform/PadSources.h"

#include "platform/Clock.h"
#include "platform/KBD.h"

#include <SDL2/SDL.h>
#include <gtest/gtest.h>

#include <cstdlib>
#include <fstream>
#include <string>
#include <vector>

namespace {

std::string Drain(int pad) {
    std::string text;
    PadsPoll();
    for (PadEvent event; PadsNextEvent(event);) {
        if (event.mPad == pad) text += (event.mDown ? "+" : "-") + std::to_string(event.mButton) + " ";
    }
    return text;
}

void Key(SDL_Scancode key, bool down, Uint16 modifiers = 0) {
    SDL_Event event = {};
    event.type = down ? SDL_KEYDOWN : SDL_KEYUP;
    event.key.keysym.scancode = key;
    event.key.keysym.mod = modifiers;
    SDL_PushEvent(&event);
}

TEST(Pads, TheKeyboardAlonePlaysEveryInstrument) {
    PadsPoll();
    ASSERT_EQ(PadsKind(0), PadKind::Guitar);
    Key(SDL_SCANCODE_1, true);
    Key(SDL_SCANCODE_RETURN, true);
    Key(SDL_SCANCODE_1, false);
    Key(SDL_SCANCODE_UP, true);
    Key(SDL_SCANCODE_UP, false);
    Key(SDL_SCANCODE_UP, true);
    EXPECT_EQ(Drain(0), "+6 +12 -12 +12 ") << "one green fret under two keys, and every strum counts";

    PadsSetKind(0, PadKind::Drums);
    EXPECT_EQ(Drain(0), "-6 -12 ") << "a new instrument starts with nothing held";
    Key(SDL_SCANCODE_D, true);
    Key(SDL_SCANCODE_SPACE, true);
    EXPECT_EQ(Drain(0), "+5 +2 ");
    Key(SDL_SCANCODE_D, false);
    Key(SDL_SCANCODE_SPACE, false);
    Key(SDL_SCANCODE_RETURN, true, KMOD_LALT);
    Key(SDL_SCANCODE_RETURN, false);
    EXPECT_EQ(Drain(0), "-5 -2 ") << "filling the screen confirms nothing";

    Key(SDL_SCANCODE_F2, true);
    Drain(0);
    EXPECT_EQ(PadsKind(1), PadKind::Guitar);
    Key(SDL_SCANCODE_F2, true);
    Drain(0);
    EXPECT_EQ(PadsKind(1), PadKind::None);
}

TEST(Pads, WhileSomebodyTypesTheKeysPlayNothing) {
    PadsPoll();
    PadsSetKind(0, PadKind::Guitar);
    Key(SDL_SCANCODE_1, true);
    Drain(0);
    KBDSetTyping(true);
    Key(SDL_SCANCODE_2, true);
    Key(SDL_SCANCODE_1, false);
    EXPECT_EQ(Drain(0), "-6 ") << "what was held before can be let go";
    KBDSetTyping(false);
    Key(SDL_SCANCODE_2, false);
    Key(SDL_SCANCODE_2, true);
    Key(SDL_SCANCODE_2, false);
    EXPECT_EQ(Drain(0), "+5 -5 ");
}

TEST(Pads, KeysAreNamedForPlayingAndForMenus) {
    EXPECT_STREQ(PadsKeyName(0, PadKind::Guitar, kPadSouth, false), "1");
    EXPECT_STREQ(PadsKeyName(0, PadKind::Drums, kPadSouth, false), "K");
    EXPECT_STREQ(PadsKeyName(0, PadKind::Drums, kPadSouth, true), "Enter");
    EXPECT_STREQ(PadsKeyName(3, PadKind::Guitar, kPadUp, true), "7");
    EXPECT_STREQ(PadsKeyName(1, PadKind::Guitar, kPadLeft, true), "");
}

TEST(Pads, AnInstrumentTakesAPadUntilItIsUnplugged) {
    PadsPoll();
    const int device = SDL_JoystickAttachVirtual(SDL_JOYSTICK_TYPE_GUITAR, 6, 15, 1);
    ASSERT_GE(device, 0);
    SDL_Joystick* guitar = SDL_JoystickOpen(device);
    PadsPoll();
    ASSERT_EQ(PadsKind(1), PadKind::Guitar);
    SDL_JoystickSetVirtualButton(guitar, 0, 1);
    EXPECT_EQ(Drain(1).size(), 3u);
    SDL_JoystickClose(guitar);
    SDL_JoystickDetachVirtual(device);
    EXPECT_EQ(Drain(1)[0], '-') << "nothing stays held on a pad that is gone";
    EXPECT_EQ(PadsKind(1), PadKind::None);
}

struct Gamepad {
    Gamepad() { PadsPoll(); }
    ~Gamepad() {
        SDL_JoystickClose(mJoystick);
        SDL_JoystickDetachVirtual(mDevice);
        PadsPoll();
    }
    int mDevice = SDL_JoystickAttachVirtual(SDL_JOYSTICK_TYPE_GAMECONTROLLER, SDL_CONTROLLER_AXIS_MAX,
                                            SDL_CONTROLLER_BUTTON_MAX, 0);
    SDL_Joystick* mJoystick = SDL_JoystickOpen(mDevice);
};

TEST(Pads, AGamepadComesBackAsTheInstrumentItWas) {
    PadsPoll();
    {
        const Gamepad pad;
        ASSERT_EQ(PadsSource(1), PadSource::Controller);
        PadsSetKind(1, PadKind::Drums);
        const auto pull = [&](float way) {
            SDL_JoystickSetVirtualAxis(pad.mJoystick, SDL_CONTROLLER_AXIS_TRIGGERLEFT,
                                       Sint16(way * 65535 - 32768));
            return Drain(1);
        };
        pull(0);
        EXPECT_EQ(pull(0.35f), "+0 ");
        EXPECT_EQ(pull(0.25f), "") << "a trembling finger strikes once";
        EXPECT_EQ(pull(0.1f), "-0 ");
        SDL_JoystickSetVirtualButton(pad.mJoystick, SDL_CONTROLLER_BUTTON_GUIDE, 1);
        EXPECT_EQ(Drain(1), "");
        EXPECT_TRUE(PadsTakeHome());
    }
    EXPECT_EQ(PadsKind(1), PadKind::None);
    const Gamepad again;
    EXPECT_EQ(PadsKind(1), PadKind::Drums);
}

TEST(Pads, InstrumentsThatAreLostTogetherComeBackToTheirPlayers) {
    PadsPoll();
    const auto plug = [](SDL_JoystickType type) {
        const int device = SDL_JoystickAttachVirtual(type, 6, 15, 1);
        PadsPoll();
        return device;
    };
    plug(SDL_JOYSTICK_TYPE_GUITAR);
    plug(SDL_JOYSTICK_TYPE_DRUM_KIT);
    ASSERT_EQ(PadsKind(1), PadKind::Guitar);
    ASSERT_EQ(PadsKind(2), PadKind::Drums);
    while (SDL_NumJoysticks() > 0) SDL_JoystickDetachVirtual(0);
    PadsPoll();
    ASSERT_EQ(PadsKind(1), PadKind::None);
    plug(SDL_JOYSTICK_TYPE_DRUM_KIT);
    EXPECT_EQ(PadsKind(2), PadKind::Drums);
    plug(SDL_JOYSTICK_TYPE_GUITAR);
    EXPECT_EQ(PadsKind(1), PadKind::Guitar);
    while (SDL_NumJoysticks() > 0) SDL_JoystickDetachVirtual(0);
    PadsPoll();
}

TEST(Pads, AScriptPlaysItsFramesInOrder) {
    const std::string path = testing::TempDir() + "pads.txt";
    const std::string frame = std::to_string(ClockFrame() + 1);
    std::ofstream(path) << "# strum twice\n\n"
                        << frame << " 3 drums\n"
                        << frame << " 3 red tap\n"
                        << ClockFrame() << " 3 green down\n"
                        << frame << " 3 whammy 0.5\n";
    setenv("FALWEN_INPUT", path.c_str(), 1);
    EXPECT_EQ(Drain(3), "+6 ");
    ClockNextFrame();
    EXPECT_EQ(Drain(3), "-6 +5 -5 ");
    EXPECT_EQ(PadsKind(3), PadKind::Drums);
    EXPECT_EQ(PadsAxis(3, kAxisRX), 0.5f);
    unsetenv("FALWEN_INPUT");
}

} // namespace
