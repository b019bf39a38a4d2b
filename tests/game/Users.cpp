#include "Band.h"
#include "core/MemStream.h"

#include <gtest/gtest.h>

namespace {

TEST(RovuUser, OtherMachinesLearnWhatIsPlayed) {
    const MainDir mainDir;
    const GameRules rules;
    RovuUserMgr users;
    LocalRovuUser here;
    here.SetTrackType(Symbol("bass"));
    here.SetDifficulty(Symbol("hard"));
    here.SetControllerType(kControllerGuitar);
    here.SetSlot(2);
    const auto send = [&](unsigned groups, RemoteRovuUser& there) {
        MemStream stream;
        here.SyncSave(stream, groups);
        stream.Seek(0, BinStream::kSeekBegin);
        there.SyncLoad(stream, groups);
        EXPECT_EQ(stream.Remaining(), 0);
    };
    RemoteRovuUser there;
    send(0xF0, there);
    EXPECT_EQ(there.GetTrackSym(), "bass");
    EXPECT_EQ(there.GetDifficulty(), kDifficultyHard);
    EXPECT_EQ(there.GetSlot(), -1) << "that was not sent";
    send(~0u, there);
    EXPECT_EQ(there.GetSlot(), 2);

    // A part that does not exist
    MemStream stream;
    there.User::SyncSave(stream, 0);
    for (int i = 0; i < 4; ++i) stream << static_cast<unsigned char>(200);
    stream << 0 << static_cast<unsigned char>(0);
    stream.Seek(0, BinStream::kSeekBegin);
    there.SyncLoad(stream, 0xF0);
    EXPECT_TRUE(stream.Fail());
    EXPECT_EQ(there.GetTrackSym(), "bass");
}

TEST(RovuUserMgr, FiltersItsUsers) {
    const MainDir mainDir;
    const GameRules rules;
    RovuUserMgr users;
    for (int i = 0; i < 4; ++i) {
        std::unique_ptr<RovuUser> user;
        if (i < 2)
            user = std::make_unique<LocalRovuUser>();
        else
            user = std::make_unique<RemoteRovuUser>();
        user->SetUserGuid(Song::User(i + 1));
        if (i % 2) user->SetSlot(3 - i); // the later one sits further left
        users.AddUser(std::move(user));
    }
    using Mgr = RovuUserMgr;
    const struct {
        int filter;
        int count;
    } kCases[] = {
        {Mgr::kAllUsers, 4},           {Mgr::kNotLocal, 2},
        {Mgr::kNotRemote, 2},          {Mgr::kOnlyParticipating, 2},
        {Mgr::kNotParticipating, 2},   {Mgr::kNotLocal | Mgr::kOnlyParticipating, 1},
        {Mgr::kOnlyWithController, 0}, {Mgr::kNotWithController, 4},
    };
    for (const auto& test : kCases) EXPECT_EQ(users.CountRovuUsers(test.filter), test.count) << test.filter;
    EXPECT_EQ(users.GetParticipantByIndex(0), users.GetUserFromSlot(0));
    EXPECT_EQ(users.GetSlot(Song::User(4)), 0);
    EXPECT_EQ(users.GetParticipantByIndex(2), nullptr);
    users.ClearSlot(Song::User(4));
    EXPECT_EQ(users.GetNumParticipants(), 1);
}

} // namespace
