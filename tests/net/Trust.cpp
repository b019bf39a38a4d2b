// Which console may say what. A band plays at three: this one holds the session, a friend's, and another's,
// where the leader sits in some of the cases.
#include "Console.h"

#include "net/GameMessages.h"
#include "net/LockStepMgr.h"
#include "net/MetaMessages.h"
#include "net/SyncGameStartPanel.h"
#include "net/SyncMessages.h"

#include <gtest/gtest.h>

namespace {

// Stations that are believed, one letter each: (f)riend, (o)ther, (s)tranger.
class Trust : public testing::Test, protected Console {
protected:
    Trust() {
        Host();
        Join(kFriend, 5, kControllerDrum);
        Join(kOther, 6, kControllerMic);
    }
    std::string Believed(const NetMessage& message) {
        std::string stations;
        const NetSender rule = NetMessageFactory::GetSender(message.ByteCode());
        for (const auto& [letter, station] :
             {std::pair('f', kFriend), {'o', kOther}, {'s', kStranger}, {'h', kHere}})
            if (TheNetSession->IsBelieved(message, rule, station)) stations += letter;
        return stations;
    }
    RovuUser* Theirs(int number) { return mUsers.GetRovuUser(Song::User(number)); }
};

TEST_F(Trust, EveryConsoleSpeaksForItself) {
    RovuUser *drummer = Theirs(5), *singer = Theirs(6), *local = GetUser(0);
    const StartGameReadyMsg ready({drummer});
    const StartGameReadyMsg forBoth({drummer, singer});
    const struct {
        const NetMessage& message;
        const char* believed;
    } cases[] = {
        {JoinRequestMsg(), "s"},
        {NewUserMsg(singer), ""}, // this console is the host
        {JoinResponseMsg(), ""},
        {SyncAllMsg(), ""},
        {UserLeftMsg(drummer), "f"},
        {UserLeftMsg(local), ""},
        {UpdateUserDataMsg(singer, 0), "o"},
        {EndGameMsg(), ""},
        {PlayerGameplayMsg(drummer, 0, 0, 0, 0), "f"},
        {PlayerGameplayMsg(local, 0, 0, 0, 0), ""},
        {FinishedArbitrationMsg(kOther), "o"},
        {StartGameOnTimeMsg(0), ""}, // the leader is here
        {KickPlayerMsg(), ""},
        {RestartGameMsg(), ""},
        {SharedSongsMsg(), ""},
        {SetUserTrackTypeMsg(local, "drum"), ""},
        {SetUserDifficultyMsg(local, "easy"), ""},
        {ReassignUserTrackTypeMsg(local, kTrackDrum), ""},
        {H2HSetTrackTypesMsg(), ""},
        {TriggerBackSoundMsg(), "fo"},
        {ready, "f"},
        {forBoth, ""},
    };
    for (const auto& [message, believed] : cases) EXPECT_EQ(Believed(message), believed) << message.Name();
}

TEST_F(Trust, WhoNamesNobodySpeaksForNobody) {
    struct ForgetfulMsg : NetMessage {
        NET_MESSAGE(ForgetfulMsg);
        void Dispatch() override {}
    };
    for (const NetSender rule : {NetSender::Speaker, NetSender::LeaderSpeaker, NetSender::ThroughHost})
        EXPECT_FALSE(TheNetSession->IsBelieved(ForgetfulMsg(), rule, kFriend));
}

TEST_F(Trust, TheLeadersConsoleLeads) {
    TheSessionMgr->SetLeaderUser(Theirs(6));
    BasicStartLockMsg theirs, notTheirs;
    theirs.SetLockInfo(Theirs(6), "lock");
    notTheirs.SetLockInfo(Theirs(5), "lock");
    for (const NetMessage* message : std::initializer_list<const NetMessage*>{
             new StartGameOnTimeMsg, new KickPlayerMsg, new SharedSongsMsg, new EndGameMsg}) {
        EXPECT_EQ(Believed(*message), "o") << message->Name();
        delete message;
    }
    EXPECT_EQ(Believed(theirs), "o");
    EXPECT_EQ(Believed(notTheirs), "");
}

TEST_F(Trust, AGuestHearsOfOthersThroughTheHost) {
    SetHost(kFriend); // which holds the session now
    EXPECT_EQ(Believed(NewUserMsg(Theirs(5))), "f");
    EXPECT_EQ(Believed(UserLeftMsg(Theirs(6))), "f");
    EXPECT_EQ(Believed(EndGameMsg()), "f");
    TheSessionMgr->ClearLeader();
    EXPECT_EQ(Believed(KickPlayerMsg()), "f") << "without a leader the host leads";
}

TEST_F(Trust, MirroredObjectsFollowTheirOwner) {
    const auto settings = [](const char* tag) {
        SyncObjMsg message;
        message.mTag = tag;
        return message;
    };
    TheSessionMgr->SetLeaderUser(Theirs(6));
    EXPECT_EQ(Believed(settings("gamecfg")), "o");
    EXPECT_EQ(Believed(settings("sessionsettings")), "");
    EXPECT_EQ(Believed(settings("nothing")), "");
}

} // namespace
