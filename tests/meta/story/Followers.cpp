// A console that follows another one's story.
#include "StoryHome.h"

#include "core/MemStream.h"
#include "meta/story/AccomplishmentManager.h"
#include "meta/story/TitleAccomplishments.h"
#include "net/NetMessage.h"

namespace {

class Followers : public StoryHome {
protected:
    // What the leader's console sends
    std::string Sent(unsigned mask = ~0u) {
        MemStream stream(kLittleEndian);
        Performer().SyncSave(stream, mask);
        return {stream.Buffer(), static_cast<std::size_t>(stream.Size())};
    }
    void Receive(const std::string& bytes) {
        MemStream stream(kLittleEndian);
        stream.Write(bytes.data(), static_cast<int>(bytes.size()));
        stream.Seek(0, BinStream::kSeekBegin);
        mStory->GetPerformer()->SyncLoad(stream, ~0u);
    }
};

TEST_F(Followers, SeeTheSaveAndTheSet) {
    Begin();
    PlaySong("harbour", "lanterns", 5);
    Performer().SetCurrentSong("gaslight");
    const std::string whole = Sent();
    Progress().SetDirty(false, StoryProgress::kDirtySave);
    Performer().SetCurrentSong("lanterns");
    const std::string setAlone = Sent(0xF);
    EXPECT_LT(setAlone.size(), 100u);

    mStory->CreateAndSetRemotePerformer();
    EXPECT_EQ(mStory->GetMode(), Story::kPlaysCopyAlone);
    Receive(whole);
    EXPECT_EQ(mStory->GetPerformer()->Song(), "gaslight");
    EXPECT_EQ(Progress().GetCreditsBanked(), 25);
    EXPECT_TRUE(Progress().IsMemorabiliaUnlocked("memo_3star_lanterns"));
    EXPECT_EQ(Progress().GetOwner(), nullptr);
    Receive(setAlone);
    EXPECT_EQ(mStory->GetPerformer()->Song(), "lanterns");
    EXPECT_EQ(Progress().GetCreditsBanked(), 25);

    for (std::size_t size = 0; size < whole.size(); size += 97) Receive(whole.substr(0, size));
    EXPECT_EQ(mStory->GetPerformer()->Song(), "lanterns") << "a damaged one changes nothing";
}

// Else their song would begin that much earlier.
TEST_F(Followers, AreWelcomedInATownWheneverTheLeaderIs) {
    Begin();
    Progress().MarkChapterVenueIntroAsSeen(1);
    const std::string afterwards = Sent();
    Progress().MarkChapterVenueIntroAsSeen(1, false);
    const std::string nextTime = Sent();

    mStory->CreateAndSetRemotePerformer();
    Receive(afterwards);
    EXPECT_TRUE(Progress().HasSeenChapterVenueIntro(1));
    Receive(nextTime);
    EXPECT_FALSE(Progress().HasSeenChapterVenueIntro(1));
}

TEST_F(Followers, KnowWhoseStoryItIs) {
    Begin();
    EXPECT_EQ(mStory->GetStoryOwnerName(), Singer().UserName());
    mStory->CreateAndSetRemotePerformer();
    EXPECT_EQ(mStory->GetStoryOwnerName(), "") << "nobody leads yet";
}

// Whoever looks at the story sees what has just come.
TEST_F(Followers, ShowTheStoryAnewWhenItHasChanged) {
    Begin();
    mStory->CreateAndSetRemotePerformer();
    Run("{func update_story_display () {set $shown {+ $shown 1}}}");
    DataVariable("shown") = DataNode(0);
    mStory->GetPerformer()->OnSynchronized(~0u);
    EXPECT_EQ(DataVariable("shown").Int(), 1);
}

// The leader's console tells of what its story awards, and can give nothing else away.
TEST_F(Followers, EarnWhatTheLeadersStoryAwards) {
    Begin();
    TheAccomplishmentMgr.Init();
    const DataArrayPtr instruments(DataReadString("(instrument_mapping (pad_mic 2))", ScriptTrust::kDisc));
    SystemConfig("joypad")->Append(instruments->Node(0));
    JoypadData& pad = *JoypadGetPadData(Singer().GetPadNum());
    pad.mConnected = true;
    pad.mControllerType = "pad_mic";
    const auto earns = [](Symbol name) {
        const unsigned char code = TheNetMessageFactory.GetNetMessageByteCode("AccomplishmentMsg");
        const std::unique_ptr<NetMessage> message(TheNetMessageFactory.CreateNetMessage(code));
        MemStream stream;
        stream << name;
        stream.Seek(0, BinStream::kSeekBegin);
        message->Load(stream);
        message->Dispatch();
        return TheProfile().HasAccomplishment(name);
    };
    EXPECT_FALSE(earns(TitleAccomplishments::kHalfDay)) << "this console leads its own story";
    mStory->CreateAndSetRemotePerformer();
    EXPECT_FALSE(earns("best_band_ever"));
    EXPECT_TRUE(earns(TitleAccomplishments::kHalfDay));
    pad.mConnected = false;
    TheAccomplishmentMgr.SetName(nullptr, nullptr); // it outlives the directory
}

TEST_F(Followers, TakeOnlyWhatTheyKnow) {
    StoryRecord theirs = Begin().GetRecord();
    theirs.mUnlockedMedia = {"intro_movie", "../../secret"};
    theirs.mUnlockedMemorabilia = {"memo_3star_lanterns", "memo_of_nobody"};
    theirs.mVenueIntrosSeen = {1, 77};
    Progress().Assign(theirs);
    const std::string known = Sent();
    Performer().SetCurrentSong("no_such_song");
    const std::string unknown = Sent();

    mStory->CreateAndSetRemotePerformer();
    Receive(unknown);
    EXPECT_EQ(mStory->GetPerformer()->NumSongs(), 0);
    Receive(known);
    EXPECT_FALSE(Progress().IsMediaUnlocked("../../secret"));
    EXPECT_FALSE(Progress().IsMemorabiliaUnlocked("memo_of_nobody"));
    EXPECT_TRUE(Progress().IsMemorabiliaUnlocked("memo_3star_lanterns"));
    EXPECT_TRUE(Progress().HasSeenChapterVenueIntro(1));
    EXPECT_FALSE(Progress().HasSeenChapterVenueIntro(77));
}

} // namespace
