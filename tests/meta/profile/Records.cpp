// What the save file is made of: every record takes the same room whatever it holds, and files of every
// version are still understood.
#include "../Home.h"

#include "core/MakeString.h"
#include "core/MemStream.h"
#include "meta/story/StoryProgress.h"

namespace {

constexpr int kNow = FixedSizeSaveable::kVersion;

// Writes records as programs of other versions did.
class OldFile {
public:
    explicit OldFile(int version) : mVersion(version) {}

    template <class... Values> OldFile& operator()(Values... values) {
        (void)(mStream << ... << values);
        return *this;
    }
    OldFile& Name(const char* name) {
        FixedSizeSaveable::SaveSymbol(mStream, name);
        return *this;
    }
    OldFile& Zeros(int bytes) {
        FixedSizeSaveable::PadStream(mStream, bytes);
        return *this;
    }
    OldFile& NoNames(int max) { return (*this)(0).Zeros(max * 50); }

    OldFile& Chapter(const char* name, int song, int stars) {
        Name(name)(1);
        const int set = mVersion < 53 ? 16 : 28;
        mVersion < 53 ? (*this)(song, stars, 2, 3) : (*this)(song, stars, 0, 0, 0, 2, 3);
        Zeros(14 * set);
        if (mVersion >= 48) (*this)(false);
        if (mVersion >= 54) (*this)(true);
        if (mVersion >= 55) (*this)(1, 77).Zeros(14 * 4);
        if (mVersion >= 56) (*this)(true);
        return *this;
    }
    OldFile& Story(int stars) {
        if (mVersion < 48) (*this)(12345);
        (*this)(1).Chapter("first_light", 41, stars);
        Zeros(((mVersion < 49 ? 15 : 25) - 1) * ChapterState::SaveSize(mVersion));
        (*this)(1).Name("postcard").Zeros(((mVersion < 51 ? 125 : 200) - 1) * 50);
        if (mVersion < 50) NoNames(30);
        NoNames(30).NoNames(30);
        if (mVersion < 47) Zeros(2 * 4054);
        NoNames(230).NoNames(20)(4).Zeros(6)(9);
        if (mVersion >= 48) (*this)(500, 300);
        if (mVersion >= 58) (*this)(true);
        return *this;
    }

    MemStream& Read() {
        mStream.Seek(0, BinStream::kSeekBegin);
        return mStream;
    }
    int Size() { return mStream.Size(); }

private:
    int mVersion;
    MemStream mStream{kLittleEndian};
};

TEST(SaveRecords, ANameHasAPlaceOfFiftyBytes) {
    const std::string longest(46, 'x'), tooLong(60, 'y');
    for (const auto& [name, size] :
         {std::pair<std::string, int>{"lanterns", 50}, {longest, 50}, {tooLong, 64}}) {
        MemStream stream(kLittleEndian);
        FixedSizeSaveable::SaveSymbol(stream, name.c_str());
        EXPECT_EQ(stream.Size(), size);
        stream.Seek(0, BinStream::kSeekBegin);
        Symbol read;
        FixedSizeSaveable::LoadSymbol(stream, read);
        EXPECT_EQ(read, name.c_str());
        EXPECT_EQ(stream.Tell(), size);
    }
}

TEST(SaveRecords, CollectionsKeepRoomForWhatTheyCouldHold) {
    for (const int count : {0, 3, 24, 30}) {
        std::vector<Symbol> names;
        for (int i = 0; i < count; ++i) names.push_back(MakeString("name%d", i));
        MemStream stream(kLittleEndian);
        FixedSizeSaveable::SaveStd(stream, names, 24);
        EXPECT_EQ(stream.Size(), 4 + 50 * std::max(count, 24)) << "one that is too full is written whole";
        stream.Seek(0, BinStream::kSeekBegin);
        std::vector<Symbol> read{"first"};
        FixedSizeSaveable::LoadStd(stream, read, 24);
        EXPECT_EQ(stream.Tell(), stream.Size());
        names.insert(names.begin(), "first");
        EXPECT_EQ(read, names) << "reading adds";
    }
    MemStream damaged(kLittleEndian);
    damaged << 0x7FFFFFFF << 1 << 2;
    damaged.Seek(0, BinStream::kSeekBegin);
    std::vector<Symbol> none;
    FixedSizeSaveable::LoadStd(damaged, none, 24);
    EXPECT_TRUE(damaged.Fail());
    EXPECT_TRUE(none.empty());
}

TEST(SaveRecords, StoriesOfEveryVersionAreRead) {
    for (int version = FixedSizeSaveable::kOldestVersion; version <= kNow; ++version) {
        SCOPED_TRACE(version);
        OldFile file(version);
        file.Story(3);
        ASSERT_EQ(file.Size(), StoryRecord::SaveSize(version));
        StoryRecord story;
        story.Load(file.Read(), version);
        EXPECT_FALSE(file.Read().Fail());
        ASSERT_EQ(story.mChapters.size(), 1u);
        const ChapterState& chapter = story.mChapters.front();
        EXPECT_EQ(chapter.mName, "first_light");
        ASSERT_EQ(chapter.mSongSets.size(), 1u);
        EXPECT_EQ(chapter.mSongSets[0].GetStars(kDifficultyHard), version < 53 ? 3 : 0);
        EXPECT_EQ(chapter.mSongSets[0].GetStars(), 3);
        EXPECT_EQ(chapter.mSongSets[0].mNumPlayers, 2);
        EXPECT_EQ(chapter.mLocked, version < 48);
        EXPECT_EQ(chapter.mCriteriaMet, version >= 54);
        EXPECT_EQ(chapter.mUnlockedSongs.contains(77), version >= 55);
        EXPECT_EQ(chapter.mAttempted, version >= 56);
        EXPECT_TRUE(story.mUnlockedMemorabilia.contains("postcard"));
        EXPECT_EQ(story.mNewGroups, 4);
        EXPECT_EQ(story.mCreditsBanked, version < 48 ? 0 : 300);
        EXPECT_EQ(story.mStoryComplete, version == 58);
    }
}

TEST(SaveRecords, ANewStoryKnowsTheFirstFilmAndNothingElse) {
    const StoryProgress story;
    MemStream stream(kLittleEndian);
    stream << story.GetRecord();
    EXPECT_EQ(stream.Size(), 39072);
    EXPECT_TRUE(story.GetRecord().mChapters.empty());
    EXPECT_EQ(story.GetRecord().mUnlockedMedia, std::set<Symbol>{"intro_movie"});
    EXPECT_TRUE(story.IsDirtySave());
}

TEST(SaveRecords, ADamagedStoryFromAnotherConsoleChangesNothing) {
    StoryRecord theirs;
    theirs.mUnlockedMemorabilia = {"postcard", "ticket"};
    theirs.mChapters.emplace_back().mName = "first_light";
    theirs.mLastSet.AddUnlock(kUnlockBonusSong, "encore", 0);
    MemStream whole;
    theirs.SyncSave(whole);
    for (int size = 0; size <= whole.Size(); size += size < 700 ? 13 : 1) {
        MemStream part;
        part.Write(whole.Buffer(), size);
        part.Seek(0, BinStream::kSeekBegin);
        StoryRecord ours;
        ours.mUnlockedMemorabilia = {"medal"};
        ours.SyncLoad(part);
        const bool complete = size == whole.Size();
        EXPECT_EQ(ours.mUnlockedMemorabilia.size(), complete ? 3u : 1u);
        EXPECT_EQ(ours.mLastSet.GetNumUnlocks(), complete);
    }
}

TEST(SaveRecords, AccomplishmentsBeforeVersion52HadNoCounters) {
    for (const int version : {51, 52}) {
        OldFile file(version);
        file(1).Name("encore").Zeros(49 * 50)(true);
        version < 52 ? file.Zeros(1950) : file(1).Name("max_song_score")(7000).Zeros(99 * 54);
        ASSERT_EQ(file.Size(), AccomplishmentRecord::SaveSize(version));
        AccomplishmentRecord record;
        record.Load(file.Read(), version);
        EXPECT_TRUE(record.mEarned.contains("encore"));
        EXPECT_TRUE(record.mStatusUpdatePending);
        EXPECT_EQ(record.mCounters.size(), version - 51u);
    }
}

class Profiles : public Home {};

// The layout as each version had it, with something in every collection that changed.
TEST_F(Profiles, OfEveryVersionAreRead) {
    for (int version = FixedSizeSaveable::kOldestVersion; version <= kNow; ++version) {
        SCOPED_TRACE(version);
        OldFile file(version);
        const int stories = version < 45 ? 3 : 5, beats = version < 44 ? 125 : 150;
        file(1, 2).Story(4).Zeros((stories - 1) * (4 + StoryRecord::SaveSize(version)));
        file(1).Name("lesson_1").Zeros(23 * 50).NoNames(30);
        file(1, 41, 41);
        for (int type = 0; type < kNumScoreTypes; ++type) {
            file(1000 + type, char(2), 1, false, 4);
            if (version >= 42) file(5);
            if (version >= 57) file(900);
        }
        file(0x400).Zeros(1999 * (4 + SongStatus::SaveSize(version)));
        file(1).Name("swing")(3).Zeros((beats - 1) * 54);
        file.Zeros(AccomplishmentRecord::SaveSize(version));
        if (version >= 46) file(2);
        file(6)(true, 9, 0).NoNames(10);
        ASSERT_EQ(file.Size(), Profile::SaveSize(version));

        StartAgain();
        TheProfile().Load(file.Read(), version);
        EXPECT_NE(TheProfile().GetProgress(2), nullptr);
        EXPECT_TRUE(TheProfile().IsLessonComplete("lesson_1"));
        EXPECT_TRUE(TheProfile().IsBeatComplete("swing", 3));
        EXPECT_EQ(TheProfile().GetSongHighScore(41, kScoreVocals), 1003);
        EXPECT_EQ(TheProfile().GetSongStatusMgr().GetBestStars(41, kScoreRovu), version < 42 ? 4 : 5);
        EXPECT_EQ(TheProfile().GetSongStatusMgr().GetSongStatus(41)->mFlags,
                  version < 42 ? 0x400u | kSongStatusFinished
                               : 0x400u | kSongStatusFinished | kSongStatusHardFiveStars);
        EXPECT_EQ(TheProfile().GetHardcoreIconLevel(), version < 46 ? 0 : 2);
        EXPECT_EQ(TheProfile().GetGameplayOptions().GetVocalVolume(), 9);
        EXPECT_TRUE(TheProfile().GetGameplayOptions().GetLefty());
        TheProfile().SaveLoadComplete(kSaveStateAutosave);
        EXPECT_FALSE(TheProfile().IsUnsaved());
    }
}

TEST_F(Profiles, AStoryThatIsPlayedOnStaysTheSameObject) {
    TheProfile().AddNewProgress(std::make_unique<StoryProgress>(), 1);
    TheProfile().AddNewProgress(std::make_unique<StoryProgress>(), 3);
    const StoryProgress* const played = TheProfile().GetProgress(1);
    MemStream stream(kLittleEndian);
    stream << TheProfile();
    EXPECT_EQ(stream.Size(), Profile::SaveSize(kNow));
    TheProfile().DeleteProgress(TheProfile().GetProgress(3));
    TheProfile().AddNewProgress(std::make_unique<StoryProgress>(), 4);
    stream.Seek(0, BinStream::kSeekBegin);
    TheProfile().Load(stream, kNow);
    EXPECT_EQ(TheProfile().GetProgress(1), played);
    EXPECT_NE(TheProfile().GetProgress(3), nullptr);
    EXPECT_EQ(TheProfile().GetProgress(4), nullptr) << "the file doesn't know it";
}

TEST_F(Profiles, APurgeLeavesNothingOfThePlayer) {
    Profile& profile = TheProfile();
    profile.AddNewProgress(std::make_unique<StoryProgress>(), 1);
    profile.UnlockSong("encore");
    profile.SetLessonComplete("lesson_1");
    profile.SetBeatComplete("swing", 3);
    profile.EarnAccomplishment("kicks");
    profile.UpdateScore(41, kScoreDrum, kDifficultyHard, 900, 4, 1, false);
    const auto has = [&] {
        return std::vector<bool>{
            profile.GetProgress(1) != nullptr,    profile.IsSongUnlocked("encore"),
            profile.IsLessonComplete("lesson_1"), profile.IsBeatComplete("swing", 3),
            profile.HasAccomplishment("kicks"),   profile.GetSongHighScore(41, kScoreDrum) > 0};
    };
    TheProfileMgr.PurgeOldData();
    EXPECT_EQ(has(), std::vector<bool>(6, true)) << "nobody has asked for it";
    profile.SetSaveState(kSaveStatePurge);
    TheProfileMgr.PurgeOldData();
    EXPECT_EQ(has(), std::vector<bool>(6, false));
    EXPECT_TRUE(profile.IsUnsaved());
}

TEST_F(Profiles, KnowWhatHasToBeSaved) {
    const struct {
        const char* mWhat;
        void (*mChange)(Profile&);
        bool mUnsaved;
    } kChanges[] = {
        {"a song unlocked", [](Profile& p) { p.UnlockSong("encore"); }, true},
        {"the same again", [](Profile& p) { p.UnlockSong("encore"); }, false},
        {"a lesson", [](Profile& p) { p.SetLessonComplete("lesson_1"); }, true},
        {"the same again", [](Profile& p) { p.SetLessonComplete("lesson_1"); }, false},
        {"a beat", [](Profile& p) { p.SetBeatComplete("swing", 3); }, true},
        {"a lower level", [](Profile& p) { p.SetBeatComplete("swing", 2); }, false},
        {"a counter", [](Profile& p) { p.AccessAccomplishmentProgress().ImproveProgress("hits", 7); }, true},
        {"a lower count", [](Profile& p) { p.AccessAccomplishmentProgress().ImproveProgress("hits", 5); },
         false},
        {"the other hand", [](Profile& p) { p.GetGameplayOptions().SetLefty(true); }, true},
        {"the same hand", [](Profile& p) { p.GetGameplayOptions().SetLefty(true); }, false},
        {"no such volume", [](Profile& p) { p.GetGameplayOptions().SetVocalVolume(12); }, false},
        {"a first score",
         [](Profile& p) { p.UpdateScore(41, kScoreDrum, kDifficultyHard, 900, 4, 1, false); }, true},
        {"a worse one", [](Profile& p) { p.UpdateScore(41, kScoreDrum, kDifficultyHard, 800, 4, 1, false); },
         false},
        {"more stars", [](Profile& p) { p.UpdateScore(41, kScoreDrum, kDifficultyHard, 800, 5, 1, false); },
         true},
    };
    for (const auto& change : kChanges) {
        SCOPED_TRACE(change.mWhat);
        MemStream stream(kLittleEndian);
        stream << TheProfile();
        EXPECT_FALSE(TheProfile().IsUnsaved());
        change.mChange(TheProfile());
        EXPECT_EQ(TheProfile().IsUnsaved(), change.mUnsaved);
    }
    EXPECT_EQ(TheProfile().GetSongHighScore(41, kScoreRovu), 900) << "who plays alone is the band";
    EXPECT_EQ(TheProfile().GetSongStatusMgr().GetStars(41, kScoreDrum), 4) << "those of the best score";
    EXPECT_EQ(TheProfile().GetSongStatusMgr().GetBestStars(41, kScoreDrum), 5);
}

} // namespace
