#include "meta/story/StoryRecord.h"

#include <algorithm>

// ---- The result of a song or challenge

int SongSetState::GetStars() const { return *std::max_element(mStars.begin(), mStars.end()); }

int SongSetState::GetStars(int difficulty) const {
    return difficulty >= 0 && difficulty < kNumDifficulties ? mStars[difficulty] : GetStars();
}

void SongSetState::SetStars(int difficulty, int stars) {
    if (difficulty >= 0 && difficulty < kNumDifficulties) mStars[difficulty] = stars;
}

void SongSetState::Save(BinStream& stream) const {
    stream << mSongID;
    for (int stars : mStars) stream << stars;
    stream << mNumPlayers << mBestDifficulty;
}

void SongSetState::Load(BinStream& stream, int version) {
    stream >> mSongID;
    if (version < 53) {
        stream >> mStars[0];
        mStars.fill(mStars[0]);
    } else {
        for (int& stars : mStars) stream >> stars;
    }
    stream >> mNumPlayers >> mBestDifficulty;
    for (int& stars : mStars) stars = std::max(stars, 0);
    mBestDifficulty = std::clamp<int>(mBestDifficulty, kDifficultyEasy, kDifficultyExpert);
}

// ---- A chapter

void ChapterState::Save(BinStream& stream) const {
    SaveSymbol(stream, mName);
    SaveEntries(stream, mSongSets, kMaxSongs, SongSetState::SaveSize(kVersion),
                [&](const SongSetState& set) { set.Save(stream); });
    stream << mLocked << mCriteriaMet;
    SaveEntries(stream, mUnlockedSongs, kMaxSongs, sizeof(int), [&](int song) { stream << song; });
    stream << mAttempted;
}

void ChapterState::Load(BinStream& stream, int version) {
    *this = ChapterState();
    LoadSymbol(stream, mName);
    LoadEntries(stream, kMaxSongs, SongSetState::SaveSize(version),
                [&] { mSongSets.emplace_back().Load(stream, version); });
    if (version >= 48) stream >> mLocked;
    if (version >= 54) stream >> mCriteriaMet;
    if (version >= 55) {
        LoadEntries(stream, kMaxSongs, sizeof(int), [&] {
            int song;
            stream >> song;
            mUnlockedSongs.insert(song);
        });
    }
    if (version >= 56) stream >> mAttempted;
}

void LastSetState::Clear() {
    const Symbol last = mLastChapter;
    *this = LastSetState();
    mLastChapter = last;
}

// ---- The whole, in the save file

static constexpr int kMaxNewItems = 230;
static constexpr int kMaxHints = 20;

static constexpr int MaxChapters(int version) { return version < 49 ? 15 : StoryRecord::kMaxChapters; }
static constexpr int MaxMemorabilia(int version) { return version < 51 ? 125 : StoryRecord::kMaxMemorabilia; }

// What older versions kept besides: a set of names; two tables of 75 names with a value.
static constexpr int kOldNames = 4 + StoryRecord::kMaxSongNames * FixedSizeSaveable::kSymbolSize;
static constexpr int kOldTables = 2 * (4 + 75 * FixedSizeSaveable::kSymbolValueSize);

int StoryRecord::SaveSize(int version) {
    const auto names = [](int max) { return 4 + max * kSymbolSize; };
    int size = 4 + MaxChapters(version) * ChapterState::SaveSize(version);
    size +=
        names(MaxMemorabilia(version)) + 2 * names(kMaxSongNames) + names(kMaxNewItems) + names(kMaxHints);
    size += 4 + 6 + 4; // new groups, dates
    if (version < 47) size += kOldTables;
    if (version < 48) size += 4;
    if (version >= 48) size += 8; // credits
    if (version < 50) size += kOldNames;
    if (version >= 58) size += 1;
    return size;
}

void StoryRecord::Save(BinStream& stream) const {
    SaveEntries(stream, mChapters, MaxChapters(kVersion), ChapterState::SaveSize(kVersion),
                [&](const ChapterState& chapter) { chapter.Save(stream); });
    SaveStd(stream, mUnlockedMemorabilia, MaxMemorabilia(kVersion));
    SaveStd(stream, mUnlockedBonusSongs, kMaxSongNames);
    SaveStd(stream, mUnlockedMedia, kMaxSongNames);
    SaveStd(stream, mNewItems, kMaxNewItems);
    SaveStd(stream, mSeenHints, kMaxHints);
    stream << mNewGroups << mCreationDate << mLastModified << mCreditsEarned << mCreditsBanked
           << mStoryComplete;
}

void StoryRecord::Load(BinStream& stream, int version) {
    *this = StoryRecord();
    if (version < 48) stream.Skip(4);
    LoadEntries(stream, MaxChapters(version), ChapterState::SaveSize(version),
                [&] { mChapters.emplace_back().Load(stream, version); });
    LoadStd(stream, mUnlockedMemorabilia, MaxMemorabilia(version));
    if (version < 50) stream.Skip(kOldNames);
    LoadStd(stream, mUnlockedBonusSongs, kMaxSongNames);
    LoadStd(stream, mUnlockedMedia, kMaxSongNames);
    if (version < 47) stream.Skip(kOldTables);
    LoadStd(stream, mNewItems, kMaxNewItems);
    LoadStd(stream, mSeenHints, kMaxHints);
    stream >> mNewGroups >> mCreationDate >> mLastModified;
    if (version >= 48) stream >> mCreditsEarned >> mCreditsBanked;
    if (version >= 58) stream >> mStoryComplete;
    LimitCredits();
}

void StoryRecord::LimitCredits() {
    constexpr int kMostCredits = 1'000'000'000; // more can still be added
    mCreditsEarned = std::clamp(mCreditsEarned, -kMostCredits, kMostCredits);
    mCreditsBanked = std::clamp(mCreditsBanked, 0, kMostCredits);
}

// ---- The whole, for other consoles

template <class Names> static void AddNames(BinStream& stream, Names& names) {
    for (int count = stream.ReadCount(sizeof(int)); count > 0 && !stream.Fail(); --count) {
        typename Names::value_type name{};
        stream >> name;
        if (!stream.Fail()) names.insert(names.end(), name);
    }
}

static BinStream& operator<<(BinStream& stream, const ChapterUnlock& unlock) {
    return stream << unlock.mType << unlock.mValue << unlock.mName;
}
static BinStream& operator>>(BinStream& stream, ChapterUnlock& unlock) {
    return stream >> unlock.mType >> unlock.mValue >> unlock.mName;
}

void StoryRecord::SyncSave(BinStream& stream) const {
    WriteElements(stream, mChapters);
    for (const std::set<Symbol>* names :
         {&mUnlockedMemorabilia, &mUnlockedBonusSongs, &mUnlockedMedia, &mNewItems, &mSeenHints})
        WriteElements(stream, *names);
    WriteElements(stream, mVenueIntrosSeen);
    stream << mNewGroups << mCreationDate;
    stream << mLastSet.mStars << mLastSet.mNumSongs << mLastSet.mScore;
    WriteElements(stream, mLastSet.mUnlocks);
    stream << mLastSet.mRecentMemorabilia << mLastSet.mLastChapter;
    stream << mCreditsEarned << mCreditsBanked << mStoryComplete;
}

// What is damaged changes nothing.
void StoryRecord::SyncLoad(BinStream& stream) {
    StoryRecord read = *this;
    read.mChapters.clear();
    for (int count = stream.ReadCount(ChapterState::SaveSize(kVersion)); count > 0 && !stream.Fail(); --count)
        read.mChapters.emplace_back().Load(stream, kVersion);
    read.mNewItems.clear(); // what was looked at is no longer new,
    read.mVenueIntrosSeen.clear(); // and a challenge that is chosen again begins with a welcome
    for (std::set<Symbol>* names : {&read.mUnlockedMemorabilia, &read.mUnlockedBonusSongs,
                                    &read.mUnlockedMedia, &read.mNewItems, &read.mSeenHints})
        AddNames(stream, *names);
    AddNames(stream, read.mVenueIntrosSeen);
    stream >> read.mNewGroups >> read.mCreationDate;
    LastSetState& last = read.mLastSet;
    stream >> last.mStars >> last.mNumSongs >> last.mScore;
    last.mUnlocks.clear();
    AddNames(stream, last.mUnlocks);
    stream >> last.mRecentMemorabilia >> last.mLastChapter;
    stream >> read.mCreditsEarned >> read.mCreditsBanked >> read.mStoryComplete;
    read.LimitCredits();
    if (!stream.Fail()) *this = std::move(read);
}
