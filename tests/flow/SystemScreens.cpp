// The console's own screens over the running game: the on-screen keyboard, the HOME menu, disc errors and the
// end; screen dumps.
#include "core/DataFile.h"
#include "core/Dir.h"
#include "core/MakeString.h"
#include "core/StreamChecksum.h"
#include "platform/Events.h"
#include "platform/NAND.h"
#include "platform/PadSources.h"
#include "render/Rnd.h"
#include "system/PlatformMgr.h"
#include "system/VirtualKeyboard.h"
#include "tests/Script.h"
#include "tests/flow/Keys.h"
#include "tests/flow/MenuVisit.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <utility>

namespace {

struct Listener : Yrn::Object {
    DataNode Handle(DataArray* message, bool) override {
        mHeard += message->Sym(1).Str();
        mHeard += message->Size() > 3 ? " " + std::to_string(message->Int(2)) + " " + message->Str(3) : ";";
        return DataNode(0);
    }
    std::string Take() { return std::exchange(mHeard, {}); }

    std::string mHeard;
};

TEST(ScreenDump, GoesIntoTheNextFreeFileOfTheStorage) {
    Session session;
    const VIPicture shown = session.TakePicture("dumped");
    for (int i = 0; i < 2; ++i) {
        PressKey(SDLK_F12);
        session.Frames(2);
    }
    EXPECT_GT(std::filesystem::file_size(NANDFolder() + "/pictures/falwen_2.bmp"), shown.mPixels.size());
    session.mExpectsNotices = true;
    EXPECT_FALSE(TheRnd->ScreenDump("../saved_game"));
}

TEST(VirtualKeyboard, IsWorkedWithAController) {
    Session session;
    Listener listener;
    PadsSetKind(0, PadKind::Guitar);
    const Message show("show_keyboard", "Your name", "", 3, &listener);
    Yrn::Object& keyboard = *ObjectDir::sMainDir->FindObject("virtual_keyboard");
    const auto answer = [&](std::initializer_list<JoypadButton> buttons) {
        EXPECT_EQ(keyboard.Offer(show).Int(), 1);
        EXPECT_EQ(keyboard.Offer(show).Int(), 0) << "one question at a time";
        for (const JoypadButton button : buttons) session.Tap(0, button);
        return listener.Take();
    };
    EXPECT_EQ(answer({kPadSouth, kPadLeft, kPadSouth, kPadUp, kPadSouth, kPadSouth, kPadStart}),
              "virtual_keyboard_result 1 Qp0");
    EXPECT_EQ(answer({kPadSouth, kPadSouth, kPadEast, kPadUp, kPadUp, kPadLeft, kPadSouth}),
              "virtual_keyboard_result 1 Q");
    EXPECT_EQ(answer({kPadEast}), "virtual_keyboard_result 0 ");
    session.Frames(60);
    EXPECT_EQ(session.Screen(), "start_screen") << "the game hears none of it";
}

TEST(VirtualKeyboard, TakesWhatIsTyped) {
    Session session;
    Listener listener;
    const VIPicture game = session.TakePicture("before_keyboard");
    TheVirtualKeyboard.ShowKeyboard("Your name", "Zo", 10, &listener);
    TypeText("\u00EB\u30AB!x"); // a letter that it has, and one that it has not
    PressKey(SDLK_BACKSPACE);
    EXPECT_NE(session.TakePicture("keyboard").mPixels, game.mPixels);
    PressKey(SDLK_RETURN);
    session.Frames();
    EXPECT_EQ(listener.Take(), "virtual_keyboard_result 1 Zo\u00EB!");

    TheVirtualKeyboard.ShowKeyboard("Your name", "Zo", 10, &listener);
    ThePlatformMgr.AddSink(&listener, VirtualKeyboardMsg::Type());
    session.Frames();
    ThePlatformMgr.SetConnected(true);
    TypeText("e");
    PressKey(SDLK_ESCAPE);
    session.Frames(2);
    EXPECT_EQ(listener.Take(), "virtual_keyboard_message;virtual_keyboard_result 0 Zo");
}

TEST(HomeMenu, TakesThePictureAndTheControllers) {
    Session session;
    PadsSetKind(0, PadKind::Guitar);
    session.Frames(60);
    const VIPicture game = session.TakePicture("before_home");
    PadsPressHome();
    EXPECT_NE(session.TakePicture("home").mPixels, game.mPixels);
    EXPECT_TRUE(ThePlatformMgr.IsHomeMenuShown());
    session.Tap(0, kPadSouth);
    EXPECT_FALSE(ThePlatformMgr.IsHomeMenuShown());
    session.Frames(60);
    session.TakePicture("after_home");
    EXPECT_EQ(session.Screen(), "start_screen");
}

TEST(Controllers, WhenThereAreTooManyTheHelpBarSaysSo) {
    Session session;
    const auto isShown = [](const char* hint) {
        return Script(MakeString("{with helpbar {%s.grp get showing}}", hint)).Int() != 0;
    };
    StartControllers();
    for (int i = 0; i <= kNumPads; ++i)
        SDL_JoystickAttachVirtual(SDL_JOYSTICK_TYPE_GAMECONTROLLER, SDL_CONTROLLER_AXIS_MAX,
                                  SDL_CONTROLLER_BUTTON_MAX, 0);
    session.Frames(60);
    session.TakePicture("too_many_controllers");
    EXPECT_TRUE(!isShown("confirm") && isShown("waiting"));
    SDL_JoystickDetachVirtual(0);
    session.Frames(60);
    EXPECT_TRUE(isShown("confirm") && !isShown("waiting"));
}

TEST(HelpBar, ScriptsChangeASingleHint) {
    MenuVisit visit;
    visit.UseKeyboard(); // hints are for whoever can follow them
    visit.UntilScreen("start_screen");
    visit.Frames(60);
    const auto confirm = [&](const char* text) -> std::string {
        Script(MakeString("{helpbar set_widget confirm %s}", text));
        visit.Frames(60);
        const bool shown = Script("{with helpbar {confirm.grp get showing}}").Int() != 0;
        return shown ? Shown("helpbar", {"confirm_text.lbl"}) : "";
    };
    EXPECT_EQ(confirm("helpbar_back"), "Back");
    EXPECT_EQ(confirm("''"), "");
    Script("{helpbar set_widget nothing helpbar_back}"); // which there is not
    EXPECT_EQ(confirm("mm_hb_fmp"), "Find players");
}

TEST(DiscError, IsRaisedByAScriptThatIsNotTheProgramsOwn) {
    Session session;
    static const FileChecksum kOther = {"config/gen/joypad.dtb", {}};
    SetFileChecksumData(&kOther, 1);
    const DataArrayPtr script(DataReadFile("config/joypad.dta"));
    SetFileChecksumData(nullptr, 0);
    EXPECT_EQ(ThePlatformMgr.GetDiscErrorMgr().GetError(), kDiscErrorChecksum);
}

TEST(Quitting, WaitsInTheDarkForTheStorage) {
    Session session;
    session.DrawnFrames(2);
    ThePlatformMgr.SetStorageBusy(true);
    EventsRequestQuit();
    session.Frames(2);
    EXPECT_EQ(std::ranges::max(session.TakePicture("quitting").mPixels), 0);
    EXPECT_FALSE(ThePlatformMgr.IsShuttingDown());
}

} // namespace
