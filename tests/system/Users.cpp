#include "system/User.h"

#include "core/MemStream.h"
#include "platform/OS.h"
#include "system/PlatformMgr.h"
#include "system/ThreadCall.h"
#include "system/UserDataMap.h"
#include "system/UserMgr.h"

#include <gtest/gtest.h>

#include <string>
#include <vector>

namespace {

TEST(UserGuid, IsUniqueAndSurvivesAStream) {
    const UserGuid a(YrGuid::Generate());
    const UserGuid b(YrGuid::Generate());
    EXPECT_FALSE(a == b);
    EXPECT_FALSE(a.IsNull());
    EXPECT_NE(a < b, b < a);
    MemStream stream(kBigEndian);
    stream << a;
    EXPECT_EQ(stream.Tell(), 20);
    stream.Seek(0, BinStream::kSeekBegin);
    UserGuid read;
    EXPECT_TRUE(read.IsNull());
    stream >> read;
    EXPECT_TRUE(read == a);
}

TEST(Users, AnotherMachineReadsWhatAUserSends) {
    LocalUser sender;
    sender.SetStationID(77);
    sender.UpdateOnlineID();
    MemStream stream(kBigEndian);
    sender.SyncSave(stream, ~0u);
    stream.Seek(0, BinStream::kSeekBegin);
    RemoteUser copy;
    copy.SyncLoad(stream, ~0u);
    EXPECT_FALSE(stream.Fail());
    EXPECT_EQ(copy.StationID(), 77u);
    EXPECT_STREQ(copy.UserName(), sender.UserName());
    EXPECT_FALSE(copy.IsLocal());
    copy.Reset();
    EXPECT_STREQ(copy.UserName(), "");
}

TEST(Users, AGuestIsKnownElsewhereByTheMachinesOwnPlayer) {
    LocalUser first, second;
    ThePlatformMgr.SetUsername("Robin");
    const auto nameElsewhere = [](const User& user) {
        MemStream stream(kBigEndian);
        user.SyncSave(stream, ~0u);
        stream.Seek(0, BinStream::kSeekBegin);
        RemoteUser copy;
        copy.SyncLoad(stream, ~0u);
        return std::string(copy.UserName());
    };
    EXPECT_EQ(nameElsewhere(first), "Robin");
    EXPECT_EQ(nameElsewhere(second), "Robin 2");
    ThePlatformMgr.SetUsername("");
    EXPECT_EQ(nameElsewhere(second), "Player 2") << "where nobody has a name";
}

TEST(Users, TheManagerFindsThem) {
    struct : UserMgr {
        void GetUsers(std::vector<User*>& users) const override { users = mUsers; }
        std::vector<User*> mUsers;
    } manager;
    LocalUser local;
    RemoteUser remote;
    remote.SetUserGuid(UserGuid(YrGuid::Generate()));
    manager.mUsers = {&remote, &local};
    EXPECT_EQ(manager.GetUser(remote.GetUserGuid()), &remote);
    EXPECT_EQ(manager.TryGetLocalUser(remote.GetUserGuid()), nullptr);
    EXPECT_EQ(manager.TryGetUser(UserGuid(YrGuid::Generate())), nullptr);
    EXPECT_EQ(manager.GetLocalUserFromPadNum(local.GetPadNum()), &local);

    UserDataMap<int> scores;
    int score = 5;
    int better = 6;
    scores.Set(local.GetUserGuid(), &score);
    scores.Set(local.GetUserGuid(), &better);
    EXPECT_EQ(scores.Get(local.GetUserGuid()), &better);
    EXPECT_EQ(scores.Get(remote.GetUserGuid()), nullptr);
    EXPECT_TRUE(scores.GetUserGuid(&score).IsNull());
}

struct Work : ThreadCallback {
    Work(int number, std::vector<int>& done) : mNumber(number), mDone(done) {}
    int ThreadStart() override {
        mOnMainThread = MainThread();
        return mNumber * 10;
    }
    void ThreadDone(int result) override {
        EXPECT_TRUE(MainThread());
        mDone.push_back(result);
    }
    int mNumber;
    std::vector<int>& mDone;
    bool mOnMainThread = true;
};

TEST(ThreadCall, ResultsComeBackInOrderOnTheMainThread) {
    std::vector<int> done;
    Work first(1, done);
    Work second(2, done);
    ThreadCallInit();
    ThreadCall(&first);
    ThreadCall(&second);
    while (done.size() < 2) ThreadCallPoll();
    ThreadCallTerminate();
    EXPECT_EQ(done, (std::vector<int>{10, 20}));
    EXPECT_FALSE(first.mOnMainThread);

    ThreadCall(&first); // without a worker the poll does it
    ThreadCallPoll();
    EXPECT_EQ(done.size(), 3u);
}

} // namespace
