// Who takes part in a session, and how a game begins and ends for all of them.
#include "Console.h"

#include "net/SyncMessages.h"

#include <gtest/gtest.h>

class Session : public testing::Test, protected Console {};

TEST_F(Session, PlayAtOneMachineNeedsNobody) {
    TheSessionMgr->AddLocalUser(GetUser(0));
    EXPECT_TRUE(TheNetSession->IsBusy());
    Frames();
    EXPECT_EQ(Log(), "session_disabled; session_busy; wait_for_session; session_busy; session_ready 1; "
                     "add_local_user_result_msg 1; session_ready_complete_msg; ");
    TheNetSession->StartGame();
    EXPECT_FALSE(TheNetSession->IsInGame());
    Frames(1);
    EXPECT_TRUE(TheNetSession->IsInGame());
    TheNetSession->EndGame(2, false);
    TheNetSession->EndGame(2, false); // there is none any more
    EXPECT_EQ(Log(), "sync_start_game; game_ended 2; ");
    EXPECT_EQ(Sent(), "");
    EXPECT_FALSE(mOpen) << "nothing is to reach another machine";
}

TEST_F(Session, AnotherConsoleJoins) {
    Host(2);
    Receive(kFriend, Request(5));
    EXPECT_EQ(Sent(), "20:JoinResponseMsg 20:NewUserMsg 20:NewUserMsg 20:SyncAllMsg ");
    EXPECT_EQ(Log(), "new_remote_user; processed_join_request 1; ");
    Frames();
    EXPECT_NE(Sent().find("20:SyncObjMsg"), std::string::npos);
    EXPECT_FALSE(TheNetSession->IsLocal());

    Receive(kOther, Request(7, 1, kControllerMic));
    EXPECT_EQ(Sent(),
              "20:NewUserMsg 30:JoinResponseMsg 30:NewUserMsg 30:NewUserMsg 30:NewUserMsg 20:SyncUserMsg "
              "30:SyncAllMsg ");
}

TEST_F(Session, AConsoleBringsOneMoreUser) {
    Host();
    Join(kFriend, 5);
    Join(kOther, 6, kControllerGuitar);
    RemoteRovuUser another;
    another.SetUserGuid(Song::User(7));
    const auto ask = [&](ControllerType controller) {
        AddUserRequestMsg request(&another);
        request.mAuthentication = NetBlock([controller](BinStream& stream) {
            stream << false << 1 << static_cast<unsigned char>(controller);
        });
        Receive(kFriend, request);
        return Sent();
    };
    EXPECT_EQ(ask(kControllerDrum), "20:AddUserResponseMsg ") << "there is a drummer";
    EXPECT_EQ(TheNetSession->NumUsers(), 3);
    EXPECT_EQ(ask(kControllerMic), "30:NewUserMsg 20:AddUserResponseMsg ");
    EXPECT_EQ(TheNetSession->NumUsers(), 4);
    mDeparted = {kFriend};
    Frames();
    EXPECT_EQ(TheNetSession->NumUsers(), 2) << "both of them went with their console";
}

struct Refusal {
    const char* mWhy;
    JoinResponseError mError;
    std::function<void(JoinRequestMsg&)> mChange;
};

TEST_F(Session, TheHostRefusesWhomItCannotTake) {
    Host();
    Join(kOther, 9, kControllerMic);
    const Refusal refusals[] = {
        {"nobody", kJoinNoRoom, [](auto& request) { request.mUsers.clear(); }},
        {"too many", kJoinNoRoom, [&](auto& request) { request = Request(5, 3); }},
        {"the same one twice", kJoinUserIsMember,
         [&](auto& request) {
             request = Request(5, 2);
             request.mUsers[1].mID = request.mUsers[0].mID;
         }},
        {"nobody's id", kJoinUserIsMember, [](auto& request) { request.mUsers[0].mID = gNullUserGuid; }},
        {"a user of this console who doesn't play", kJoinUserIsMember,
         [](auto& request) { request.mUsers[0].mID = Song::User(4); }},
        {"a user who is in", kJoinUserIsMember, [](auto& request) { request.mUsers[0].mID = Song::User(9); }},
        {"another game", kJoinOtherMode, [](auto& request) { request.mModeID = 12; }},
        {"a second singer", kJoinNotAuthentic,
         [&](auto& request) { request = Request(5, 1, kControllerMic); }},
        {"more controllers than users", kJoinNotAuthentic,
         [&](auto& request) { request.mAuthentication = Request(6, 2).mAuthentication; }},
        {"half a user", kJoinNoRoom,
         [](auto& request) { request.mUsers[0].mData = NetBlock([](BinStream& stream) { stream << 20; }); }},
    };
    for (const Refusal& refusal : refusals) {
        JoinRequestMsg request = Request(5);
        refusal.mChange(request);
        MemStream packet;
        packet << request.ByteCode();
        request.Save(packet);
        TheNetMessenger.DispatchMsg(kFriend, packet.Buffer(), packet.Size());
        EXPECT_EQ(Sent(), "20:JoinResponseMsg ") << refusal.mWhy;
        EXPECT_EQ(Log(), "processed_join_request 0; ") << refusal.mWhy;
        EXPECT_EQ(mError, refusal.mError) << refusal.mWhy;
        EXPECT_EQ(TheNetSession->NumUsers(), 2) << refusal.mWhy;
    }
    mConfig.SetJoiningAllowed(false);
    Receive(kFriend, Request(5));
    EXPECT_EQ(mError, kJoinNotAuthentic);
}

TEST_F(Session, JoinsAnotherConsole) {
    Host();
    NetSearchResult found;
    found.mData = {7, 7};
    const auto join = [&] {
        TheNetSession->Join(&found);
        Frames();
        EXPECT_EQ(Sent(), "20:JoinRequestMsg ");
        EXPECT_TRUE(TheNetSession->IsJoining());
        Log();
    };
    join();
    Receive(kStranger, JoinResponseMsg(kJoinAccepted, 0));
    EXPECT_TRUE(TheNetSession->IsJoining()) << "only the host lets anybody in";
    Receive(kFriend, JoinResponseMsg(kJoinNoRoom, -1));
    Frames();
    EXPECT_EQ(Log(), "session_busy; join_result 3 -1; ");
    EXPECT_TRUE(TheNetSession->IsHost()) << "of a session of its own, as before";

    join();
    TheNetSession->GiveUpJoining();
    TheNetSession->GiveUpJoining(); // is done already
    Frames();
    EXPECT_EQ(Log(), "session_busy; join_result 8 0; ");
    EXPECT_TRUE(TheNetSession->IsHost());

    join();
    Receive(kFriend, JoinResponseMsg(kJoinAccepted, 0));
    EXPECT_EQ(Log(), "session_busy; join_result 0 0; ");
    EXPECT_FALSE(TheNetSession->IsHost() || TheNetSession->IsLocal());
    Receive(kFriend, JoinResponseMsg(kJoinNoRoom, -1));
    EXPECT_EQ(TheNetSession->GetState(), NetSession::kInSession) << "a late answer breaks nothing up";

    TheSessionMgr->AddLocalUser(GetUser(1));
    EXPECT_EQ(Sent(), "20:AddUserRequestMsg ");
    Receive(kFriend, AddUserResponseMsg(GetUser(2)));
    EXPECT_FALSE(TheNetSession->HasUser(GetUser(2))) << "who was not asked for";
    Receive(kFriend, AddUserResponseMsg(GetUser(1)));
    EXPECT_TRUE(TheNetSession->HasUser(GetUser(1)));

    TheSessionMgr->AddLocalUser(GetUser(3));
    TheSessionMgr->Send(Message("signin_changed", 0, 1 << GetUser(3)->GetPadNum()));
    Receive(kFriend, AddUserResponseMsg(GetUser(3)));
    EXPECT_FALSE(TheNetSession->HasUser(GetUser(3))) << "who has gone meanwhile";
    EXPECT_EQ(Sent(), "20:AddUserRequestMsg 20:UserLeftMsg ");
}

TEST_F(Session, WhoeverCannotWaitGetsASessionAtOnce) {
    mMode.SetMode("qp_online");
    mPollsToOpen = 2;
    TheNetSession->Reset(GetUser(0), false);
    EXPECT_TRUE(mOpen);
    EXPECT_EQ(TheNetSession->GetState(), NetSession::kInSession);
    EXPECT_TRUE(TheNetSession->HasUser(GetUser(0)));
    EXPECT_EQ(GetUser(0)->StationID(), kHere);
}

TEST_F(Session, EverybodyStartsAtOneMoment) {
    Host();
    Join(kFriend, 5);
    TheNetSession->StartGame();
    EXPECT_EQ(Sent(), "20:StartGameOnTimeMsg ");
    Frames(1000);
    EXPECT_FALSE(TheNetSession->IsInGame());
    Frames(1);
    EXPECT_TRUE(TheNetSession->IsInGame());
    Receive(kFriend, EndGameMsg(2, false));
    EXPECT_TRUE(TheNetSession->IsInGame()) << "only the leader's console ends it";
    TheSessionMgr->SetLeaderUser(mUsers.GetRovuUser(Song::User(5)));
    Sent();
    Receive(kFriend, EndGameMsg(2, false));
    EXPECT_EQ(Sent(), "20:EndGameMsg ");
    EXPECT_EQ(Log(), "sync_start_game; game_ended 2; ");
}

TEST_F(Session, ARankedGameWaitsForEveryConsole) {
    Host();
    Join(kFriend, 5);
    Join(kOther, 6, kControllerMic);
    TheNetSession->GetSettings().SetRanked(true);
    TheNetSession->StartGame();
    Receive(kFriend, FinishedArbitrationMsg(kOther));
    Receive(kFriend, FinishedArbitrationMsg(kFriend));
    Frames();
    EXPECT_EQ(TheNetSession->GetState(), NetSession::kArbitrating);
    mDeparted = {kOther};
    Frames();
    EXPECT_EQ(TheNetSession->GetState(), NetSession::kCountingDown);
}

TEST_F(Session, AGuestSaysThatItIsReadyToBeJudged) {
    Host();
    Join(kFriend, 5);
    SetHost(kFriend);
    TheSessionMgr->SetLeaderUser(mUsers.GetRovuUser(Song::User(5)));
    for (int song : {1, 2}) {
        Sent();
        Receive(kFriend, BeginArbitrationMsg());
        EXPECT_EQ(Sent(), "20:FinishedArbitrationMsg ") << song;
        EXPECT_EQ(TheNetSession->GetState(), NetSession::kArbitrating) << song;
        Receive(kFriend, StartGameOnTimeMsg(mTime));
        Frames(1);
        EXPECT_TRUE(TheNetSession->IsInGame()) << song;
    }
}

TEST_F(Session, WhoeverLeavesARankedDuelLosesIt) {
    Host();
    Join(kFriend, 5);
    mMode.SetMode("h2h_score_duel_ranked");
    GetUser(0)->SetTrackType(kTrackGuitar);
    TheNetSession->StartGame();
    Receive(kFriend, FinishedArbitrationMsg(kFriend));
    Frames(1002);
    ASSERT_TRUE(TheNetSession->IsInGame());
    const User* theirs = mUsers.GetUserFromSlot(1);
    const auto winners = [] {
        std::vector<UserStat> stats;
        TheNet.GetGameData()->GetEndGameStats(stats);
        return std::vector{stats[0].mWon, stats[1].mWon};
    };
    EXPECT_EQ(winners(), (std::vector{0, 0}));
    mDeparted = {kFriend};
    Frames(1);
    EXPECT_EQ(winners(), (std::vector{1, 0}));
    const auto& stats = dynamic_cast<TestSession*>(TheNetSession)->mStats;
    ASSERT_EQ(stats.size(), 2u);
    EXPECT_EQ(stats[0].mUser, GetUser(0));
    EXPECT_EQ(stats[1].mUser, theirs);
    EXPECT_TRUE(stats[0].mWon && !stats[1].mWon);
    EXPECT_EQ(stats[0].mLeaderboard, 0xFFFF0005);
}

TEST_F(Session, AConsoleLeavesWithAllItsUsers) {
    Host();
    Receive(kFriend, Request(5, 2, kControllerGuitar));
    Log();
    mDeparted = {kFriend};
    Frames();
    EXPECT_EQ(Log(), "removing_remote_user; remote_user_left; removing_remote_user; remote_user_left; ");
    EXPECT_TRUE(TheNetSession->IsLocal());
    EXPECT_FALSE(mUsers.TryGetUser(Song::User(5))) << "the place is free for somebody else";
    Join(kFriend, 5);
}

TEST_F(Session, WhatIsKnownOfAUserFollowsTheirOwnConsole) {
    Host();
    Join(kFriend, 5);
    RovuUser* drummer = mUsers.GetRovuUser(Song::User(5));
    mRemotes[0]->SetTrackType(kTrackDrum);
    mRemotes[0]->SetStationID(kHere); // is not theirs to say
    Receive(kFriend, UpdateUserDataMsg(mRemotes[0].get(), ~0u));
    EXPECT_EQ(drummer->GetTrackType(), kTrackDrum);
    EXPECT_EQ(drummer->StationID(), kFriend);
    Receive(kOther, UserLeftMsg(drummer));
    EXPECT_TRUE(TheNetSession->HasUser(drummer));
    Receive(kFriend, UserLeftMsg(GetUser(0)));
    EXPECT_TRUE(TheNetSession->HasUser(GetUser(0)));
    Receive(kFriend, UserLeftMsg(drummer));
    EXPECT_FALSE(TheNetSession->HasUser(drummer));
}

TEST_F(Session, ScriptsSpeakToOtherConsoles) {
    Host();
    Join(kFriend, 5);
    Join(kOther, 6, kControllerMic);
    const DataNode command(DataArrayPtr(DataNode(Symbol("song_select_panel")), DataNode(Symbol("play"))));
    const DataNode user(static_cast<Yrn::Object*>(mUsers.GetRovuUser(Song::User(6))));
    TheNetSession->Send(Message("send_msg", user, command, 1));
    EXPECT_EQ(Sent(), "30:DataArrayMsg ");
    TheNetSession->Send(Message("send_msg_to_all", command, 1));
    EXPECT_EQ(Sent(), "20:DataArrayMsg 30:DataArrayMsg ");
    TheNetSession->Send(Message("restart_game"));
    EXPECT_EQ(Sent(), "20:RestartGameMsg 30:RestartGameMsg ");
}

// ---- Whom a console believes

TEST_F(Session, DamagedPacketsAreDropped) {
    Host();
    MemStream packet;
    const JoinRequestMsg request = Request(5);
    packet << request.ByteCode();
    request.Save(packet);
    for (int size = 0; size < packet.Size(); ++size)
        TheNetMessenger.DispatchMsg(kFriend, packet.Buffer(), size);
    EXPECT_EQ(Sent() + Log(), "");
}

TEST_F(Session, OnlyListedMessagesReachObjectsAndOnlyFromWhoMaySendThem) {
    struct Setlist : Synchronizable {
        Setlist() : Synchronizable("quickplay_performer") {}
        void SyncSave(BinStream&, unsigned) const override {}
        void SyncLoad(BinStream&, unsigned) override {}
        bool HasSyncPermission() const override { return false; }
        bool IsSyncAllowedFrom(unsigned station) const override { return station == kFriend; }
    } setlist;
    Host();
    Join(kFriend, 5);
    Join(kOther, 6, kControllerMic);
    Listener panel;
    panel.SetName("song_select_panel", ObjectDir::sMainDir);
    const char* const commands[] = {
        "(song_select_panel move_on_quickplay)",
        "(song_select_panel delete)",
        "(song_select_panel move_on_quickplay (1 2))",
        "(gamemode set_mode practice)",
        "(write_file \"x\" 1)",
        "()",
    };
    for (const char* command : commands) {
        const DataArrayPtr array(DataReadString(command, ScriptTrust::kDisc));
        for (const unsigned station : {kFriend, kOther}) Receive(station, DataArrayMsg(array->Array(0)));
    }
    EXPECT_EQ(panel.mLog, "move_on_quickplay; ");
    EXPECT_EQ(mMode.Mode(), "qp_online");
}
