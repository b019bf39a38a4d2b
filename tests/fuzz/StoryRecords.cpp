// A band's save of the story: as the save file of each version has it, as another console sends it, and the
// collections that the story is made of.
#include "meta/story/AccomplishmentProgress.h"
#include "meta/story/DataDrivenCollection.h"
#include "meta/story/StoryRecord.h"
#include "tests/fuzz/driver/Driver.h"
#include "tests/fuzz/driver/Streams.h"

namespace {

StoryRecord Played() {
    StoryRecord story;
    ChapterState& chapter = story.mChapters.emplace_back();
    chapter.mName = "harbour";
    chapter.mSongSets.resize(2);
    chapter.mUnlockedSongs = {1, 2};
    story.mUnlockedMemorabilia = {"postcard"};
    story.mVenueIntrosSeen = {1};
    story.mLastSet.AddUnlock(kUnlockMemorabilia, "postcard", 0);
    return story;
}

} // namespace

// The first byte says which version the rest is in.
std::vector<std::string> FuzzSeeds() {
    DataDrivenCollection collection;
    collection.AddAsset({"Song", "one"});
    collection.AddCriterion({{"all_songs"}, {"songs_are_played"}});
    collection.SetUnlockedBy(UnlockedByNode{0, 1, {UnlockedByNode{20, 0, {}, {}}}, {}});
    AccomplishmentRecord earned;
    earned.mEarned = {"one"};
    earned.mCounters = {{"two", 2}};

    MemStream saved(kLittleEndian), sent(kLittleEndian), stored(kLittleEndian), counted(kLittleEndian);
    Played().Save(saved);
    Played().SyncSave(sent);
    collection.Save(stored);
    earned.Save(counted);
    const std::string newest(1, FixedSizeSaveable::kVersion - FixedSizeSaveable::kOldestVersion);
    return {newest + BytesOf(saved), newest + BytesOf(sent), newest + BytesOf(stored),
            newest + BytesOf(counted)};
}

void FuzzRead(const std::string& input) {
    if (input.empty()) return;
    const int version = FixedSizeSaveable::kOldestVersion + static_cast<unsigned char>(input[0]) % 18;
    const auto stream = [&input] { return StreamOf(input.substr(1), kLittleEndian); };
    StoryRecord().Load(*stream(), version);
    AccomplishmentRecord().Load(*stream(), version);
    DataDrivenCollection().Load(*stream());
    StoryRecord copy = Played();
    copy.SyncLoad(*stream());
    MemStream again(kLittleEndian);
    copy.SyncSave(again);
}
