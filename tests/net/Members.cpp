// The users of one console: how they come into its session, what they keep, and who leads.
#include "Console.h"

#include "net/Matchmaker.h"

#include <gtest/gtest.h>

namespace {

class Members : public testing::Test, protected Console {
protected:
    void Add(int pad) {
        TheSessionMgr->AddLocalUser(GetUser(pad));
        Frames();
    }
};

TEST_F(Members, ComeOneAfterTheOther) {
    GetUser(0)->SetTrackType(kTrackDrum);
    GetUser(0)->GetGameplayOptions()->SetLefty(true);
    TheSessionMgr->AddLocalUser(GetUser(0));
    TheSessionMgr->AddLocalUser(GetUser(1)); // too early
    EXPECT_NE(Log().find("add_local_user_result_msg 0; "), std::string::npos);
    Frames();
    EXPECT_EQ(TheSessionMgr->GetLeaderUser(), GetUser(0));
    EXPECT_EQ(GetUser(0)->GetTrackType(), kTrackDrum) << "a new session takes nothing from its first user";
    EXPECT_TRUE(GetUser(0)->GetGameplayOptions()->GetLefty());
    Log();
    Add(1);
    Add(1); // is in
    EXPECT_EQ(Log(), "add_user_result 1; add_local_user_result_msg 1; add_local_user_result_msg 0; ");
    Add(2);
    Add(3);
    EXPECT_EQ(TheNetSession->NumUsers(), 4);
    EXPECT_EQ(TheNetSession->NumOpenSlots(), 0);
}

TEST_F(Members, KeepTheirPlacesWhenTheFirstOneLeaves) {
    for (int pad : {0, 1, 2}) {
        Add(pad);
        mUsers.SetSlot(GetUser(pad)->GetUserGuid(), pad);
        GetUser(pad)->SetTrackType(static_cast<TrackType>(pad));
    }
    TheSessionMgr->SetLeaderUser(GetUser(2));
    TheSessionMgr->RemoveLocalUser(GetUser(0));
    EXPECT_TRUE(TheSessionMgr->IsPreservingSession());
    Frames();
    EXPECT_FALSE(TheNetSession->HasUser(GetUser(0)));
    for (int pad : {1, 2}) {
        EXPECT_TRUE(TheNetSession->HasUser(GetUser(pad)));
        EXPECT_EQ(GetUser(pad)->GetSlot(), pad);
        EXPECT_EQ(GetUser(pad)->GetTrackType(), pad);
    }
    EXPECT_EQ(TheSessionMgr->GetLeaderUser(), GetUser(2));
    TheSessionMgr->RemoveLocalUser(GetUser(2));
    Frames();
    EXPECT_EQ(TheSessionMgr->GetLeaderUser(), GetUser(1)) << "somebody must lead";
    TheSessionMgr->RemoveLocalUser(GetUser(1));
    EXPECT_TRUE(TheNetSession->IsDisabled());
}

TEST_F(Members, AnUnpluggedControllerEndsWhatItsUserBegan) {
    const auto unplug = [this](int pad) {
        TheSessionMgr->Send(Message("signin_changed", 0, 1 << GetUser(pad)->GetPadNum()));
    };
    TheSessionMgr->AddLocalUser(GetUser(0));
    unplug(0);
    EXPECT_NE(Log().find("add_local_user_result_msg 0; "), std::string::npos) << "nobody waits any longer";
    Frames();
    EXPECT_TRUE(TheNetSession->IsDisabled());
    for (int pad : {1, 2, 3}) Add(pad);
    EXPECT_TRUE(TheNetSession->HasUser(GetUser(1)));

    TheSessionMgr->RemoveLocalUser(GetUser(1)); // the others get a session of their own
    unplug(TheNetSession->GetLocalHost() == GetUser(2) ? 2 : 3);
    Frames();
    EXPECT_EQ(TheNetSession->NumUsers(), 1) << "and so does the last";
}

// ---- What the session says about itself

TEST_F(Members, TheSessionSaysWhomItStillNeeds) {
    const struct {
        const char* mode;
        std::vector<ControllerType> band;
        int drummers, singers, guitarists;
    } cases[] = {
        {"qp_coop", {}, 1, 1, 2},
        {"qp_coop", {kControllerGuitar, kControllerMic}, 1, 0, 1},
        {"h2h", {kControllerDrum}, 1, 0, 0},
        {"h2h", {kControllerDrum, kControllerDrum}, -2, 0, 0},
    };
    const SessionSettings& settings = TheNetSession->GetSettings();
    for (const auto& [mode, band, drummers, singers, guitarists] : cases) {
        mUsers.ResetSlots();
        mMode.SetMode(mode);
        for (size_t slot = 0; slot < band.size(); ++slot) {
            GetUser(slot)->SetSlot(slot);
            GetUser(slot)->SetControllerType(band[slot]);
        }
        TheSessionMgr->GetMatchmaker()->UpdateMatchmakingSettings();
        EXPECT_EQ(settings.GetCustomValueByID(Matchmaker::kSettingNeedDrummer), drummers)
            << mode << band.size();
        EXPECT_EQ(settings.GetCustomValueByID(Matchmaker::kSettingNeedVocalist), singers)
            << mode << band.size();
        EXPECT_EQ(settings.GetCustomValueByID(Matchmaker::kSettingNeedGuitarist), guitarists)
            << mode << band.size();
    }
    EXPECT_EQ(settings.GetCustomValueByID(5), -1);
}

TEST_F(Members, ABandThatFindsNobodyLetsItselfBeFound) {
    Host();
    Matchmaker& matchmaker = *TheSessionMgr->GetMatchmaker();
    TheNetSession->GetSettings().SetPublic(false);
    matchmaker.FindPlayers(false, false);
    auto result = std::make_unique<NetSearchResult>();
    result->mData = {7, 7};
    TheNet.GetSearcher()->UpdateSearchList(std::move(result));
    TheNet.GetSearcher()->StopSearching();
    Frames();
    EXPECT_EQ(Sent(), "20:JoinRequestMsg ");
    Receive(kFriend, JoinResponseMsg(kJoinNoRoom, -1));
    Frames();
    EXPECT_TRUE(TheNetSession->GetSettings().IsPublic());
    Join(kFriend, 5);
    matchmaker.CancelFind();
    EXPECT_FALSE(matchmaker.IsFinding());
}

} // namespace
