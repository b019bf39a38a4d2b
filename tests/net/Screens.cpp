// What the menus of several consoles do together: screens in step, lists of players, and small messages.
#include "Console.h"

#include "core/Config.h"
#include "core/Debug.h"
#include "net/LockStepMgr.h"
#include "net/MenuHost.h"
#include "net/MetaMessages.h"
#include "net/NetSync.h"
#include "net/PlayerLists.h"
#include "net/SessionPanel.h"
#include "system/JoypadMsgs.h"
#include "ui/PanelDir.h"
#include "ui/UI.h"
#include "ui/UISlider.h"

#include <gtest/gtest.h>

namespace {

class Menus : public MenuHost {
public:
    void SubmitAchievement(LocalRovuUser*, Symbol) override { ++mAchievements; }
    void UpdateLobby() override { mSeated = TheRovuUserMgr->GetNumParticipants(); }
    int mAchievements = 0;
    int mSeated = 0; // in the lobby, as it was shown last
};

// This console is a guest of a friend's, who leads.
class Screens : public testing::Test, protected Console {
protected:
    Screens() {
        TheTaskMgr.Init();
        TheUI = &mUI;
        TheMenus.Provide(&mMenus);
        Host();
        Join(kFriend, 5);
        mFriend = mUsers.GetRovuUser(Song::User(5));
        for (UIScreen* screen : {&mLobby, &mSongs, &mShop}) SetType(screen, screen == &mShop ? 0 : 1);
        mLobby.SetName("lobby", ObjectDir::sMainDir);
        mSongs.SetName("songs", ObjectDir::sMainDir);
        mShop.SetName("shop", ObjectDir::sMainDir);
    }
    ~Screens() override {
        TheMenus.Provide(nullptr);
        TheUI = nullptr;
        TheTaskMgr.Terminate();
    }

    static void SetType(Yrn::Object* object, int mirrored) {
        object->SetTypeDef(
            DataArrayPtr(DataNode(Symbol("test")),
                         DataNode(DataArrayPtr(DataNode(Symbol("net_sync")), DataNode(mirrored)))));
    }
    void Lead(StartTransitionMsg&& message) {
        message.SetLockInfo(mFriend, "ui_lock_step");
        Receive(kFriend, message);
        for (int i = 0; i < 3; ++i) {
            Frames(1);
            mUI.Poll();
        }
    }

    UIManager mUI;
    Menus mMenus;
    UIScreen mLobby, mSongs, mShop;
    RovuUser* mFriend;
};

TEST_F(Screens, AGuestFollowsTheLeaderWhereConsolesGoTogether) {
    SetHost(kFriend);
    TheSessionMgr->SetLeaderUser(mFriend);
    Lead(NetGotoScreenMsg(&mSongs, false, false));
    EXPECT_EQ(mUI.CurrentScreen(), nullptr) << "they are not in step yet";
    Lead(NetSyncScreenMsg(&mShop, 0));
    EXPECT_FALSE(TheNetSync->IsEnabled());
    Sent();

    Lead(NetSyncScreenMsg(&mLobby, 0));
    EXPECT_TRUE(TheNetSync->IsEnabled());
    EXPECT_FALSE(TheNetSync->IsTransitionAllowed(&mSongs)) << "only the leader chooses the way";
    Receive(kFriend, EndLockMsg("ui_lock_step"));
    mUI.Poll();
    EXPECT_EQ(mUI.CurrentScreen(), &mLobby);
    EXPECT_NE(Sent().find("20:LockResponseMsg"), std::string::npos);

    Lead(NetGotoScreenMsg(&mShop, false, false));
    EXPECT_EQ(mUI.CurrentScreen(), &mLobby) << "that one is nobody else's business";
    EXPECT_EQ(Sent(), "20:LockResponseMsg ") << "and nobody waits for it";
}

TEST_F(Screens, AGuestFollowsOntoAPushedScreenAndBack) {
    SetHost(kFriend);
    TheSessionMgr->SetLeaderUser(mFriend);
    const auto follow = [this](StartTransitionMsg&& message) {
        Lead(std::move(message));
        Receive(kFriend, EndLockMsg("ui_lock_step"));
        mUI.Poll();
        return mUI.CurrentScreen();
    };
    EXPECT_EQ(follow(NetSyncScreenMsg(&mLobby, 0)), &mLobby);
    EXPECT_EQ(follow(NetPushScreenMsg(&mSongs)), &mSongs);
    EXPECT_EQ(mUI.BottomScreen(), &mLobby);
    EXPECT_EQ(follow(NetPopScreenMsg(&mShop)), &mSongs) << "that one is nobody else's business";
    EXPECT_EQ(follow(NetPopScreenMsg(nullptr)), &mLobby);
}

TEST_F(Screens, AGuestSeesWhatTheLeaderScrollsTo) {
    SetHost(kFriend);
    TheSessionMgr->SetLeaderUser(mFriend);
    PanelDir scene;
    scene.SetName("scene", &scene);
    UISlider slider;
    slider.SetName("volume.sld", &scene);
    UIPanel panel;
    panel.SetName("panel", ObjectDir::sMainDir);
    panel.SetLoadedDir(&scene, true);
    const DataArrayPtr type(DataReadString("(test (net_sync 1) (panels panel))", ScriptTrust::kDisc));
    mLobby.SetTypeDef(type->Array(0));
    Lead(NetSyncScreenMsg(&mLobby, 0));
    Receive(kFriend, EndLockMsg("ui_lock_step"));
    mUI.Poll();
    ASSERT_EQ(mUI.FocusPanel(), &panel);

    slider.SetCurrent(7);
    const ComponentScrollNetMsg scrolled(mFriend, &slider);
    slider.SetCurrent(2);
    Receive(kOther, scrolled);
    EXPECT_EQ(slider.Current(), 2) << "only the leader's console speaks for the leader";
    Receive(kFriend, scrolled);
    EXPECT_EQ(slider.Current(), 7);
    panel.UnsetLoadedDir();
}

TEST_F(Screens, APanelWaitsForItsSession) {
    SessionPanel panel;
    const ButtonDownMsg press(GetUser(0), kPadSouth, kActionConfirm, 0);
    const auto reaches = [&] { return panel.Offer(press).Type() == kDataUnhandled; };
    TheNetSession->Clear();
    EXPECT_TRUE(reaches());
    panel.Send(Message("wait_for_session_ready"));
    TheSessionMgr->AddLocalUser(GetUser(0));
    EXPECT_FALSE(reaches());
    Frames();
    EXPECT_TRUE(reaches());
}

TEST_F(Screens, ListsShowWhoIsInTheBand) {
    auto& remote = *ObjectDir::sMainDir->Find<RemotePlayersProvider>("remote_players_provider");
    auto& everybody = *ObjectDir::sMainDir->Find<SessionPlayersProvider>("session_players_provider");
    remote.RefreshUserList();
    everybody.RefreshUserList();
    EXPECT_EQ(remote.NumData(), 1);
    EXPECT_EQ(everybody.NumData(), 2);
    remote.KickPlayer(1); // there is none
    remote.KickPlayer(0);
    EXPECT_EQ(Sent(), "20:KickPlayerMsg ");
    EXPECT_EQ(remote.NumData(), 0) << "whatever the other console makes of it";
    EXPECT_EQ(everybody.NumData(), 1);
}

TEST_F(Screens, TheLobbyShowsWhoeverHasLeftNoLonger) {
    TheSessionMgr->SetLeaderUser(GetUser(0));
    Frames();
    EXPECT_EQ(mMenus.mSeated, 2);
    mDeparted = {kFriend};
    Frames();
    EXPECT_EQ(mMenus.mSeated, 1);
}

TEST_F(Screens, TheLeaderSharesAnAchievementAndAPreview) {
    TheSessionMgr->SetLeaderUser(mFriend);
    Listener panel;
    panel.SetName("story_rovu_event_panel", ObjectDir::sMainDir);
    RovuEventPreviewMsg preview;
    preview.mPreview = true;
    Receive(kFriend, preview);
    Receive(kFriend, CoattailsAchievementMsg());
    Receive(kOther, CoattailsAchievementMsg());
    EXPECT_EQ(panel.mLog, "play_preview 1; ");
    EXPECT_EQ(mMenus.mAchievements, kPads);
}

TEST_F(Screens, AnotherVersionOfTheGameIsReported) {
    struct Log : TextStream {
        void Print(const char* text) override { mText += text; }
        std::string mText;
    } log;
    const auto receiveFrom = [&log](const char* version) {
        SystemConfig()->FindArray("version")->Node(1) = DataNode(version);
        const VerifyBuildVersionMsg message;
        SystemConfig()->FindArray("version")->Node(1) = DataNode("2");
        TextStream* const before = TheDebug.SetLog(&log);
        Receive(kFriend, message);
        TheDebug.SetLog(before);
        return std::exchange(log.mText, "");
    };
    SystemConfig()->Append(DataNode(DataArrayPtr(DataNode(Symbol("version")), DataNode("2"))));
    EXPECT_EQ(receiveFrom("2"), "");
    EXPECT_NE(receiveFrom("1").find("A machine with 1 just joined our machine with 2"), std::string::npos);
    EXPECT_EQ(TheNetSession->NumUsers(), 2);
}

} // namespace
