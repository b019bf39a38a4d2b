// What several consoles do in step: locks, the common start, the songs that all have, mirrored objects, and
// who sits where.
#include "Console.h"

#include "game/ContentMgr.h"
#include "game/Scoring.h"
#include "net/GameMessages.h"
#include "net/LockStepMgr.h"
#include "net/SongSyncPanel.h"
#include "net/SyncGameStartPanel.h"
#include "net/SyncMessages.h"
#include "platform/Clock.h"

#include <gtest/gtest.h>

namespace {

class Together : public testing::Test, protected Console {
protected:
    Together() {
        Host();
        Join(kFriend, 5);
        mFriend = mUsers.GetRovuUser(Song::User(5));
    }
    static BasicStartLockMsg StartOf(RovuUser* user, const char* lock) {
        BasicStartLockMsg start;
        start.SetLockInfo(user, lock);
        return start;
    }
    static LockResponseMsg Answer(RovuUser* user, bool success, const char* lock) {
        // Only a user's own console says LocalRovuUser; the bytes are the same.
        LockResponseMsg message;
        MemStream bytes;
        bytes << success << std::vector<UserGuid>{user->GetUserGuid()} << lock;
        bytes.Seek(0, BinStream::kSeekBegin);
        message.Load(bytes);
        return message;
    }

    Scoring mScoring; // for the game that some of them start
    RovuUser* mFriend;
    Listener mOwner;
};

// ---- Locks

TEST_F(Together, ALockEndsOnceWhenEverybodyHasAnswered) {
    LockStepMgr lock("lock", &mOwner);
    lock.StartLock();
    EXPECT_EQ(Sent(), "20:BasicStartLockMsg ");
    lock.RespondToLock(true);
    EXPECT_TRUE(lock.InLock());
    Receive(kFriend, Answer(mFriend, false, "lock"));
    EXPECT_EQ(mOwner.mLog, "lock_step_start; releasing_lock_step 0; lock_step_complete; ");
    EXPECT_EQ(Sent(), "20:EndLockMsg ");
    Receive(kFriend, Answer(mFriend, true, "lock"));
    Receive(kFriend, EndLockMsg("lock"));
    EXPECT_EQ(mOwner.mLog, "lock_step_start; releasing_lock_step 0; lock_step_complete; ");
}

TEST_F(Together, ALockWaitsForNobodyWhoIsGone) {
    LockStepMgr lock("lock", &mOwner);
    lock.StartLock();
    lock.StartLock(); // a change of mind
    lock.RespondToLock(true);
    mDeparted = {kFriend};
    Frames(1);
    EXPECT_EQ(mOwner.mLog, "lock_step_start; lock_step_start; releasing_lock_step 1; lock_step_complete; ");
}

TEST_F(Together, ALateAnswerToTheLockBeforeCountsForNothing) {
    LockStepMgr lock("lock", &mOwner);
    lock.StartLock();
    lock.StartLock();
    lock.RespondToLock(true);
    Receive(kFriend, Answer(mFriend, false, "lock"));
    EXPECT_TRUE(lock.InLock());
    Receive(kFriend, Answer(mFriend, true, "lock"));
    EXPECT_EQ(mOwner.mLog, "lock_step_start; lock_step_start; releasing_lock_step 1; lock_step_complete; ");
}

TEST_F(Together, EveryLockOfAnotherConsoleIsAnswered) {
    LockStepMgr lock("lock", &mOwner);
    TheSessionMgr->SetLeaderUser(mFriend);
    const BasicStartLockMsg start = StartOf(mFriend, "lock");
    Receive(kFriend, start);
    Sent();
    Receive(kFriend, start);
    EXPECT_EQ(Sent(), "20:LockResponseMsg ") << "the first was still open";
    lock.RespondToLock(true);
    EXPECT_EQ(Sent(), "20:LockResponseMsg ");
    Receive(kFriend, start);
    EXPECT_EQ(Sent(), "");
}

TEST_F(Together, ALockDoesNotWaitForAPlayerWhoLeftThisConsole) {
    TheSessionMgr->AddLocalUser(GetUser(1));
    Frames();
    LockStepMgr lock("lock", &mOwner);
    lock.StartLock();
    TheSessionMgr->RemoveLocalUser(GetUser(1));
    lock.RespondToLock(true);
    EXPECT_TRUE(lock.InLock());
    Receive(kFriend, Answer(mFriend, true, "lock"));
    EXPECT_EQ(mOwner.mLog, "lock_step_start; releasing_lock_step 1; lock_step_complete; ");
}

TEST_F(Together, ALockOfAnotherConsoleEndsWithIt) {
    LockStepMgr lock("lock", &mOwner);
    TheSessionMgr->SetLeaderUser(mFriend);
    const BasicStartLockMsg start = StartOf(mFriend, "lock");
    Receive(kFriend, start);
    Sent();
    lock.RespondToLock(true);
    lock.RespondToLock(true);
    EXPECT_EQ(Sent(), "20:LockResponseMsg ");
    Receive(kOther, EndLockMsg("lock"));
    EXPECT_TRUE(lock.InLock()) << "that was none of theirs";
    Receive(kFriend, EndLockMsg("lock"));
    EXPECT_EQ(mOwner.mLog, "lock_step_start; lock_step_complete; ");
}

// ---- The start of a song

TEST_F(Together, ASongStartsWhenAllHaveIt) {
    SyncGameStartPanel panel;
    EXPECT_TRUE(panel.IsSynced());
    panel.Send(Message("start_sync"));
    Game game;
    game.Load(false); // fails, as there is none, which holds nobody up
    for (int i = 0; i < 5; ++i) EXPECT_FALSE(panel.IsSynced());
    EXPECT_EQ(TheNetSession->GetState(), NetSession::kInSession);
    Receive(kFriend, StartGameReadyMsg({mFriend}));
    EXPECT_EQ(TheNetSession->GetState(), NetSession::kCountingDown);
    Frames(1100);
    EXPECT_TRUE(panel.IsSynced());
}

TEST_F(Together, AGuestReportsToTheLeaderUntilTheSongStarts) {
    SetHost(kFriend);
    TheSessionMgr->SetLeaderUser(mFriend);
    SyncGameStartPanel panel;
    panel.Send(Message("start_sync"));
    Game game;
    game.Load(false);
    Sent();
    for (int i = 0; i < 65; ++i) panel.IsSynced();
    EXPECT_EQ(Sent(), "20:StartGameReadyMsg 20:StartGameReadyMsg ");
    Receive(kFriend, StartGameOnTimeMsg(mTime));
    Frames(1);
    EXPECT_TRUE(panel.IsSynced());
}

// ---- Songs

TEST_F(Together, ListsOfSongsSurviveTheWay) {
    const char* const catalogue = R"((one (name "One") (song_id 1) (song (name "one") (tracks ())))
                                     (two (name "Two") (song_id 2) (song (name "two") (tracks ()))))";
    mSongs.AddSongs(DataArrayPtr(DataReadString(catalogue, ScriptTrust::kOutside)), Symbol());
    MemStream packet;
    LocalSongsMsg({mFriend->GetUserGuid()}, {"one", "two"}).Save(packet);
    const auto load = [&packet] {
        packet.Seek(0, BinStream::kSeekBegin);
        LocalSongsMsg message;
        message.Load(packet);
        return packet.Fail() ? std::vector<int>{-1} : message.mSongs;
    };
    EXPECT_EQ(load(), (std::vector{1, 2}));
    packet.Seek(0, BinStream::kSeekBegin);
    packet << 1000; // it will not inflate to so much
    EXPECT_EQ(load(), std::vector{-1});
}

struct NoPacks : ContentMgr {
    std::vector<Symbol> ListContent() override { return {}; }
    bool Mount(Symbol) override { return false; }
    void Unmount() override {}
    const char* MountFolder() const override { return ""; }
    void LoadFor(SongSyncPanel& panel) {
        panel.Load();
        while (!RefreshDone()) PollRefresh();
    }
};

// Who waits for songs must not wait for those who have gone.
TEST_F(Together, SongsAreSharedByThoseWhoStay) {
    Join(kOther, 6, kControllerMic);
    NoPacks content;
    SongSyncPanel panel;
    content.LoadFor(panel);
    EXPECT_FALSE(panel.IsLoaded());
    EXPECT_EQ(Sent(), "20:ReadyForSongsMsg 30:ReadyForSongsMsg ");
    Receive(kFriend, LocalSongsMsg({mFriend->GetUserGuid()}, {}));
    EXPECT_FALSE(panel.IsLoaded());
    mDeparted = {kOther};
    Frames(1);
    EXPECT_EQ(Sent(), "20:UserLeftMsg 20:SharedSongsMsg ");
    EXPECT_TRUE(panel.IsLoaded());
    panel.Unload();
}

TEST_F(Together, AGuestPlaysItsOwnSongsWhenTheLeaderLeaves) {
    SetHost(kFriend);
    TheSessionMgr->SetLeaderUser(mFriend);
    NoPacks content;
    SongSyncPanel panel;
    content.LoadFor(panel);
    EXPECT_FALSE(panel.IsLoaded());
    Sent();
    Receive(kFriend, ReadyForSongsMsg());
    EXPECT_FALSE(panel.IsLoaded());
    EXPECT_EQ(Sent(), "20:LocalSongsMsg ");
    mDeparted = {kFriend};
    Frames(1);
    EXPECT_TRUE(panel.IsLoaded());
    panel.Unload();
}

// Whoever loses the band forgets who leads first, and then one after the other.
TEST_F(Together, AGuestWhoLosesTheBandWaitsForNobody) {
    Join(kOther, 6, kControllerMic);
    SetHost(kFriend);
    TheSessionMgr->SetLeaderUser(mFriend);
    NoPacks content;
    SongSyncPanel panel;
    content.LoadFor(panel);
    Receive(kFriend, ReadyForSongsMsg());
    EXPECT_FALSE(panel.IsLoaded());
    TheSessionMgr->ClearLeader();
    TheNetSession->Disconnect();
    EXPECT_TRUE(panel.IsLoaded());
    panel.Unload();
}

// ---- Machines that never answer

// While a band waits, nobody's keys do anything.
TEST_F(Together, WhoeverNeverAnswersHasToLeave) {
    ClockSetStepped(true);
    const auto expectPatience = [&](const char* wait, const std::function<bool()>& waits) {
        SCOPED_TRACE(wait);
        const auto pass = [](int seconds) {
            for (int frame = 0; frame < 60 * seconds; ++frame) ClockNextFrame();
        };
        EXPECT_TRUE(waits());
        pass(55);
        EXPECT_TRUE(waits()) << "for a slow one";
        pass(10);
        waits();
        EXPECT_FALSE(waits());
        EXPECT_EQ(TheNetSession->NumUsers(), 1);
        EXPECT_NE(Sent().find("20:KickPlayerMsg"), std::string::npos);
        TheNetSession->EndGame(0, false);
        Frames(); // their seat is free again
        Join(kFriend, 5);
    };
    LockStepMgr lock("lock", &mOwner);
    lock.StartLock();
    lock.RespondToLock(true);
    expectPatience("lock", [&] {
        lock.Poll();
        return lock.InLock();
    });

    NoPacks content;
    SongSyncPanel songs;
    content.LoadFor(songs);
    expectPatience("songs", [&] { return !songs.IsLoaded(); });
    songs.Unload();

    TheNetSession->GetSettings().SetRanked(true);
    TheNetSession->StartGame();
    expectPatience("ranked game", [&] {
        Frames(1);
        return TheNetSession->GetState() == NetSession::kArbitrating;
    });
    TheNetSession->GetSettings().SetRanked(false);

    SyncGameStartPanel start;
    start.Send(Message("start_sync"));
    Game game;
    game.Load(false);
    expectPatience("start", [&] {
        start.IsSynced();
        return TheNetSession->GetState() == NetSession::kInSession;
    });
    ClockSetStepped(false);
}

// ---- Who plays what

TEST_F(Together, AUsersOwnConsoleChangesWhatTheyPlay) {
    LocalRovuUser *here = GetUser(0), *idle = GetUser(1);
    TheSessionMgr->SetLeaderUser(mFriend);
    const auto ask = [](const NetMessage& message) { Receive(kFriend, message); };
    ask(SetUserTrackTypeMsg(here, "bass"));
    ask(SetUserDifficultyMsg(here, "hard"));
    EXPECT_EQ(here->GetTrackType(), kTrackBass);
    EXPECT_EQ(here->GetDifficulty(), kDifficultyHard);
    ask(SetUserDifficultyMsg(here, "impossible"));
    EXPECT_EQ(here->GetDifficulty(), kDifficultyHard);
    ask(ReassignUserTrackTypeMsg(here, kTrackGuitar));
    for (const int none : {-1, 5, 1 << 30}) ask(ReassignUserTrackTypeMsg(here, none));
    EXPECT_EQ(here->GetTrackType(), kTrackGuitar);
    const TrackType before = idle->GetTrackType();
    ask(SetUserTrackTypeMsg(idle, "vocals"));
    EXPECT_EQ(idle->GetTrackType(), before) << "who is not in the session";

    Sent();
    TheSession->ReassignUserTrackType(mFriend, kTrackBass);
    EXPECT_EQ(mFriend->GetTrackType(), kTrackBass) << "at once, so that nobody asks twice";
    TheSession->SetUserDifficulty(mFriend, "easy");
    TheSession->SetUserTrackType(mFriend, "drum");
    EXPECT_EQ(Sent(), "20:ReassignUserTrackTypeMsg 20:SetUserDifficultyMsg 20:SetUserTrackTypeMsg ");
}

// ---- Mirrored objects

struct Mirrored : Synchronizable {
    Mirrored() : Synchronizable("mirrored") {}
    void SyncSave(BinStream& stream, unsigned) const override { stream << mValue; }
    void SyncLoad(BinStream& stream, unsigned) override { stream >> mValue; }
    bool HasSyncPermission() const override { return mOwned; }
    int mValue = 0;
    bool mOwned = true;
};

TEST_F(Together, OnlyItsOwnerChangesAMirroredObject) {
    Mirrored object;
    object.SetSyncDirty(1);
    Frames(1);
    EXPECT_EQ(Sent(), "20:SyncObjMsg ");
    TheSyncStore.SyncUser(mFriend); // a whole copy for one who has just come
    Frames(2);
    EXPECT_NE(Sent().find("20:SyncObjMsg"), std::string::npos);
    object.mOwned = false;
    object.SetSyncDirty(1);
    Frames(1);
    EXPECT_EQ(Sent(), "");

    TheSessionMgr->SetLeaderUser(mFriend);
    Mirrored theirs;
    theirs.mValue = 7;
    const SyncObjMsg message(theirs, 1);
    Receive(kOther, message);
    EXPECT_EQ(object.mValue, 0);
    Receive(kFriend, message);
    EXPECT_EQ(object.mValue, 7);
}

TEST_F(Together, JoinersFindASeatThatFits) {
    Join(kOther, 6, kControllerMic);
    RovuUser* singer = mUsers.GetRovuUser(Song::User(6));
    EXPECT_EQ(GetUser(0)->GetSlot(), 0);
    EXPECT_EQ(mFriend->GetSlot(), 1);
    EXPECT_EQ(singer->GetSlot(), 2);
    EXPECT_EQ(mUsers.GetNumParticipants(), 3);
    Receive(kFriend, UserLeftMsg(mFriend));
    EXPECT_EQ(mUsers.GetUserFromSlot(1), nullptr);
}

} // namespace
