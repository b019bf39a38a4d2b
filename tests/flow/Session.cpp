#include "tests/flow/Session.h"

#include "app/Falwen.h"
#include "core/Debug.h"
#include "core/Dir.h"
#include "core/Slip.h"
#include "game/Game.h"
#include "game/GameMode.h"
#include "game/RovuUserMgr.h"
#include "meta/songselect/MetaPerformer.h"
#include "net/SessionMgr.h"
#include "platform/PadSources.h"
#include "tests/TempFolder.h"
#include "ui/UI.h"
#include "ui/UIScreen.h"

#include <gtest/gtest.h>

#include <cstdlib>
#include <sstream>
#include <stdexcept>

Session::Session(const Machine& machine)
    : mStorage(machine.mStorage), mStorageStays(!machine.mStorage.empty()) {
    if (!mStorageStays) mStorage = TempFolder::MakeFolder();
    setenv("FALWEN_DISC", FALWEN_BINARY_DIR "/disc", 1);
    setenv("FALWEN_STORAGE", mStorage.c_str(), 1);
    setenv("FALWEN_CLOCK", machine.mInRealTime ? "" : "step", 1);
    setenv("FALWEN_ADDRESS", machine.mAddress.c_str(), 1);
    setenv("FALWEN_VIDEO", "offscreen", 1);
    setenv("FALWEN_SCREEN", machine.mWidescreen ? "" : "standard", 1);
    setenv("FALWEN_SOUND", "/dev/null", 0); // unless somebody wants to hear the test
    setenv("FALWEN_INPUT", "/dev/null", 1);
    setenv("FALWEN_MIC", machine.mMicrophones.c_str(), 1);
    SetSlipListener([](const char* what) { ADD_FAILURE() << what; });
    mArguments = machine.mSongOptions;
    mArguments.insert(mArguments.begin(), "falwen");
    mLog = TheDebug.SetLog(this);
    mApp = StartFalwen(static_cast<int>(mArguments.size()), const_cast<char**>(mArguments.data()));
    CheckStartUp();
    if (!machine.mSongOptions.empty())
        UntilScreen("play_screen");
    else if (mStorageStays)
        UntilScreen("intro_screen");
    else
        PassNotice();
}

Session::~Session() {
    TheDebug.Exit(EXIT_SUCCESS, false);
    SetSlipListener(nullptr);
    TheDebug.SetLog(mLog);
    if (!mStorageStays) std::filesystem::remove_all(mStorage);
}

void Session::Print(const char* text) {
    if (!mApp)
        mStartUp += text;
    else if (!mExpectsNotices && *text != '\n')
        ADD_FAILURE() << text;
}

// Among the lines that tell how far the start is, a notice is one too many.
void Session::CheckStartUp() const {
    std::istringstream lines(mStartUp);
    for (std::string line; std::getline(lines, line);)
        if (!line.starts_with("After ") && line != "Started") ADD_FAILURE() << line;
}

// The game says first that it saves by itself.
void Session::PassNotice() {
    UntilScreen("intro_screen");
    Frames(10);
    Tap(0, kPadSouth);
    UntilScreen("save_screen");
    Frames(30);
    Tap(0, kPadSouth);
    UntilScreen("start_screen");
}

// ---- Time

void Session::Frames(int count) {
    for (int i = 0; i < count; ++i) {
        mApp->Poll();
        VIWaitForRetrace();
    }
}

void Session::DrawnFrames(int count) {
    for (int i = 0; i < count; ++i) {
        mApp->Poll();
        mApp->Draw();
    }
}

void Session::Until(const std::string& what, const std::function<bool()>& hasCome) {
    constexpr int kPatience = 5 * 60 * 60; // frames
    for (int waited = 0; !hasCome(); ++waited) {
        if (waited == kPatience) throw std::runtime_error(what + " never came; the screen is " + Screen());
        Frames();
    }
}

void Session::UntilScreen(const std::string& name) {
    Until(name, [&] { return Screen() == name; });
}

void Session::UntilSongMs(float ms) {
    Until("that time of the song", [=] { return TheGame && TheGame->GetSongMs() >= ms; });
}

// ---- What is shown

VIPicture Session::TakePicture(const std::string& name) {
    DrawnFrames();
    VIWaitForRetrace();
    if (const char* const folder = std::getenv("FALWEN_TEST_PICTURES")) {
        std::filesystem::create_directories(folder);
        const std::filesystem::path path = std::filesystem::path(folder) / (name + ".bmp");
        EXPECT_TRUE(VIWritePicture(path.c_str())) << path;
    }
    return VIReadPicture();
}

std::string Session::Screen() const {
    const UIScreen* const screen = TheUI ? TheUI->CurrentScreen() : nullptr;
    return screen && !TheUI->InTransition() && !TheUI->InComponentSelect() ? screen->Name() : "";
}

// ---- Playing

void Session::Tap(int pad, JoypadButton button) {
    const bool strum =
        button == kPadUp || button == kPadDown; // two in a row must not pass for a bouncing one
    for (const bool down : {true, false}) {
        PadsSetButton(pad, button, down);
        Frames(strum ? 2 : 1);
    }
}

void Session::Play(const char* song, const std::vector<Member>& band, const char* mode) {
    StartLoading(song, band, mode);
    UntilScreen("play_screen");
}

void Session::StartLoading(const char* song, const std::vector<Member>& band, const char* mode) {
    StartBand(band);
    if (mode) TheGameMode->SetMode(mode);
    static_cast<QuickplayPerformer*>(MetaPerformer::Current())->SetSongs({song});
    GotoScreen("play_screen");
}

void Session::GotoScreen(const char* name) {
    TheUI->GotoScreen(ObjectDir::sMainDir->Find<UIScreen>(name), false, false);
}

void Session::StartBand(const std::vector<Member>& band) {
    constexpr PadKind kKinds[] = {PadKind::Drums, PadKind::Guitar, PadKind::Plain};
    UnlockAllWiiJoypads();
    std::vector<LocalRovuUser*> players;
    for (int slot = 0; slot < static_cast<int>(band.size()); ++slot) {
        const Member& member = band[slot];
        RovuUser& user = *TheRovuUserMgr->GetRovuUsers()[slot];
        user.SetTrackType(Symbol(member.mPart));
        const ControllerType controller = TrackTypeToControllerType(user.GetTrackType());
        PadsSetKind(slot, kKinds[controller]);
        Frames(2); // for the pad to be noticed
        user.SetSlot(slot);
        user.SetControllerType(controller);
        user.SetDifficulty(member.mDifficulty);
        user.SetAutoplay(member.mAutoplay);
        if (member.mChoose) member.mChoose(user);
        players.push_back(user.GetLocalRovuUser());
    }
    TheSessionMgr->StartBand(players);
    Until("the session", [] { return !TheSessionMgr->IsAddingUser(); });
}
