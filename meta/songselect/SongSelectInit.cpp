#include "meta/songselect/SongSelectInit.h"

#include "core/Config.h"
#include "core/Dir.h"
#include "meta/profile/AutoloadScreen.h"
#include "meta/profile/MemcardMgr.h"
#include "meta/profile/ProfileMgr.h"
#include "meta/profile/SaveScreen.h"
#include "meta/profile/UploadErrorMgr.h"
#include "meta/shell/UIEventMgr.h"
#include "meta/songselect/MetaPerformer.h"
#include "meta/songselect/SongPreview.h"
#include "meta/songselect/SongSelectPanel.h"
#include "meta/songselect/SongSortMgr.h"
#include "meta/story/AccomplishmentManager.h"
#include "meta/story/Achievements.h"
#include "meta/story/Story.h"
#include "meta/story/TitleManager.h"
#include "system/PlatformMgr.h"
#include "system/VirtualKeyboard.h"

static std::unique_ptr<Story> sStory;

// They lie over everything, also over a question.
static void CloseSystemScreens() {
    if (ThePlatformMgr.IsHomeMenuShown()) ThePlatformMgr.GetHomeMenu().Toggle();
    if (TheVirtualKeyboard.IsShown()) TheVirtualKeyboard.Cancel();
}

// Whoever closes the window keeps what they have earned since the last save, such as the song just played.
// Where nothing is saved any more they are asked first, while a band breaks up as soon as it is back in the menu;
// who closes it again has answered.
static bool MayQuit() {
    constexpr char kQuestion[] = "quit_game";
    auto* const screen = ObjectDir::sMainDir->TryFind<SaveScreen>("save_screen");
    if (screen && !screen->WouldLoseByQuitting()) screen->SaveUnseen();
    if (!screen || !screen->WouldLoseByQuitting() || TheUIEventMgr->HasEvent(kQuestion)) return true;
    CloseSystemScreens();
    ThePlatformMgr.Export(FocusLostMsg(), false); // a song waits for the answer
    TheUIEventMgr->TriggerEvent(kQuestion);
    return !TheUIEventMgr->HasEvent(kQuestion);
}

void SongSelectInit() {
    Yrn::Object::Register<AutoloadScreen>();
    Yrn::Object::Register<SaveScreen>();
    Yrn::Object::Register<SongSelectPanel>();
    TheTitleManager.Init();
    sStory = TheTitleManager.CreateStory(SystemConfig("story"));
    TheAccomplishmentMgr.Init();
    TheAchievements.Init();
    MetaPerformer::Init();
    TheProfileMgr.Init();
    TheMemcardMgr.Init();
    ThePlatformMgr.SetBeforeQuit(MayQuit);
    TheUploadErrorMgr.Init();
    SongSortMgr::Init();
    TheSongPreview.Init();
}

void SongSelectPoll() {
    TheSongPreview.Poll();
    TheStory->Poll();
}

// The profile's stories go before the story, which knows whose turn it is.
void SongSelectTerminate() {
    TheSongPreview.Terminate();
    SongSortMgr::Terminate();
    TheMemcardMgr.Terminate();
    TheProfileMgr.Terminate();
    MetaPerformer::Terminate();
    sStory.reset();
    TheTitleManager.Terminate();
}
