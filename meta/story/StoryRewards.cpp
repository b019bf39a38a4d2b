// What a finished set is worth to the band's save, and what it opens.

#include "game/RovuUser.h"
#include "game/SongMgr.h"
#include "meta/profile/ProfileMgr.h"
#include "meta/story/AccomplishmentManager.h"
#include "meta/story/Story.h"
#include "meta/story/StoryProgress.h"
#include "meta/story/TitleManager.h"

#include <algorithm>

void StoryProgress::HandleCompleteSongSet(const StoryChapter& chapter, Symbol songSet, int stars, int score,
                                          int difficulty, int players, int numSongs) {
    // What counts is what was once reached: another band may have other songs to play.
    const bool wasStoryComplete = mStoryComplete;
    const bool wasCompleted = chapter.IsChallenge() ? IsChapterCompleted(chapter)
                                                    : FindChapterState(chapter.ChapterName()).mCriteriaMet;
    ImproveResult(chapter.ChapterName(), songSet, stars, difficulty, players);
    const bool isCompleted = IsChapterCompleted(chapter);
    const bool unlockedChapter = UnlockChapters();
    if (isCompleted) MarkCompleted(chapter);
    SetAttemptedChapter(chapter);
    UpdateStoryCompletion();

    mLastSet.Clear();
    mLastSet.mFinishedSong = true;
    mLastSet.mUnlockedChapter = unlockedChapter;
    mLastSet.mNumSongs = numSongs;
    mLastSet.mScore = score;
    mLastSet.mStars = stars;
    mLastSet.mLastChapter = chapter.ChapterName();
    UnlockMemoAndPrizes(chapter);
    if (GetOwner())
        for (const DataDrivenAccomplishment& accomplishment : TheStory->GetAccomplishments())
            if (accomplishment.ShouldAwardAccomplishment())
                EarnStoryAccomplishment(accomplishment.GetAccomplishmentSym());

    if (mStoryComplete && !wasStoryComplete) {
        mLastSet.mFinishedStory = true;
        mNewItems.insert(kEndCredits);
    }
    // Again after each set: a song may have needed another go with the whole band.
    if (mStoryComplete && GetOwner()) TheTitleManager.CheckForStoryCompletedAccomplishments(*this);
    if (isCompleted && !wasCompleted) HandleChapterFinished(chapter);
    PayForLastSet(chapter);
    Changed();
}

int StoryProgress::WorthOfLastSet() const {
    const int items = mLastSet.GetNumUnlocks() + mLastSet.mUnlockedChapter;
    return mLastSet.mStars * sCreditsForStar + items * sCreditsForItem;
}

// Some prizes come for credits, and are worth some themselves.
void StoryProgress::PayForLastSet(const StoryChapter& chapter) {
    for (int paid = 0; paid < WorthOfLastSet();) {
        const int due = WorthOfLastSet() - paid;
        AddCreditsEarned(due);
        paid += due;
        UnlockMemoAndPrizes(chapter);
    }
}

// The stars of each difficulty for themselves; the players with the highest difficulty that was played.
void StoryProgress::ImproveResult(Symbol chapter, Symbol songSet, int stars, int difficulty, int players) {
    SongSetState* set = FindSongSet(chapter, songSet);
    if (!set) {
        const int id = TheSongMgr->GetSongIDFromShortName(songSet);
        if (id == 0) return;
        set = &FindChapterState(chapter).mSongSets.emplace_back();
        set->mSongID = id;
        set->mBestDifficulty = difficulty;
    }
    set->SetStars(difficulty, std::max(stars, set->GetStars(difficulty)));
    if (difficulty < set->mBestDifficulty) return;
    set->mNumPlayers = difficulty > set->mBestDifficulty ? players : std::max(players, set->mNumPlayers);
    set->mBestDifficulty = difficulty;
}

void StoryProgress::SetAttemptedChapter(const StoryChapter& chapter) {
    if (!chapter.IsChallenge()) return;
    FindChapterState(chapter.ChapterName()).mAttempted = true;
    Changed();
}

// Challenges wait until the band chooses them.
bool StoryProgress::UnlockChapters() {
    bool any = false;
    for (const auto& chapter : TheStory->GetChapterData()) {
        if (chapter->IsChallenge() || !chapter->IsUnlockable()) continue;
        UnlockChapter(*chapter);
        any = true;
    }
    return any;
}

void StoryProgress::MarkCompleted(const StoryChapter& chapter) {
    const bool criteriaMet = chapter.IsCompletionCriteriaMet();
    if (LocalRovuUser* const owner = GetProgressOwner()) {
        if (criteriaMet) TheTitleManager.UpdateChapterAccomplishmentProgress(chapter.ChapterName(), owner);
        TheAccomplishmentMgr.CheckForFinishedAccomplishments();
    }
    if (!chapter.IsChallenge() || criteriaMet) FindChapterState(chapter.ChapterName()).mCriteriaMet = true;
}

void StoryProgress::UpdateStoryCompletion() {
    const ChapterData& chapters = TheStory->GetChapterData();
    mStoryComplete |= std::all_of(chapters.begin(), chapters.end(), [this](const auto& chapter) {
        return chapter->IsChallenge() || chapter->IsDownload() || IsChapterCompleted(*chapter);
    });
}

void StoryProgress::HandleChapterFinished(const StoryChapter& chapter) {
    mLastSet.mFinishedChapter = true;
    mLastSet.AddUnlock(kUnlockChapterCompleted, chapter.ChapterName(), 0);
    for (Symbol song : chapter.BonusSongs()) UnlockBonusSong(song);
    for (Symbol media : chapter.BonusMedia()) UnlockMedia(media);
    if (Profile* const owner = GetOwner()) owner->UnlockBonusOutfit(chapter.GetVenue());
}

void StoryProgress::EarnStoryAccomplishment(Symbol name) {
    TheAccomplishmentMgr.EarnAccomplishment(GetProgressOwner(), name);
    TheAccomplishmentMgr.EarnAccomplishmentForAllParticipants(name);
    TheAccomplishmentMgr.EarnAccomplishmentForAllRemoteParticipants(name);
}

// ---- What is collected

void StoryProgress::UnlockBonusSong(Symbol song) {
    if (!mUnlockedBonusSongs.insert(song).second) return;
    mNewGroups |= kNewBonusSongs;
    mLastSet.AddUnlock(kUnlockBonusSong, song, 0);
    if (Profile* const owner = GetOwner()) owner->UnlockSong(song);
    Changed();
}

void StoryProgress::UnlockMedia(Symbol name) {
    if (mUnlockedMedia.insert(name).second) Changed();
}

void StoryProgress::UnlockMemorabilia(Symbol name) {
    if (!mUnlockedMemorabilia.insert(name).second) return;
    mNewItems.insert(name);
    mNewGroups |= kNewMemorabilia;
    mLastSet.mRecentMemorabilia.push_back(name);
    mLastSet.AddUnlock(kUnlockMemorabilia, name, 0);
    Changed();
}

void StoryProgress::UnlockMemoAndPrizes(const StoryChapter& chapter) {
    for (const auto& item : TheStory->GetMemorabilia())
        if (!IsMemorabiliaUnlocked(item->GetName()) && item->IsUnlockable(chapter) &&
            item->IsCompletionCriteriaMet())
            UnlockMemorabilia(item->GetName());
}

// ---- What is there to collect

bool StoryProgress::IsMemorabiliaUnlocked(Symbol name) const {
    const StoryMemorabilia* const item = TheStory->FindMemorabilia(name);
    return (item && item->IsAlwaysUnlocked()) || mUnlockedMemorabilia.contains(name);
}

bool StoryProgress::IsAwardMemo(Symbol name) const {
    const StoryMemorabilia* const item = TheStory->FindMemorabilia(name);
    return item && item->IsPrize();
}

// A save may name items that are no longer there: they are of no kind.
static bool AnyOfKind(const std::set<Symbol>& names, unsigned kinds) {
    return std::any_of(names.begin(), names.end(), [kinds](Symbol name) {
        const StoryMemorabilia* const item = TheStory->FindMemorabilia(name);
        return item && (kinds & (item->IsPrize() ? StoryProgress::kPrizes : StoryProgress::kNoPrizes));
    });
}

bool StoryProgress::HasMemorabilia(unsigned kinds) const { return AnyOfKind(mUnlockedMemorabilia, kinds); }
bool StoryProgress::IsMemorabiliaGroupNew() const { return AnyOfKind(mNewItems, kNoPrizes); }
bool StoryProgress::IsPrizeGroupNew() const { return AnyOfKind(mNewItems, kPrizes); }

int StoryProgress::GetNumTotalMemorabilia() const {
    return static_cast<int>(TheStory->GetMemorabilia().size());
}

int StoryProgress::GetMemoTotalForSymbol(Symbol songOrChapter) const {
    return static_cast<int>(TheStory->GetMemosForSymbol(songOrChapter).size());
}

int StoryProgress::GetMemoUnlockedForSymbol(Symbol songOrChapter) const {
    const std::vector<StoryMemorabilia*> items = TheStory->GetMemosForSymbol(songOrChapter);
    return static_cast<int>(std::count_if(items.begin(), items.end(), [this](const StoryMemorabilia* item) {
        return IsMemorabiliaUnlocked(item->GetName());
    }));
}

int StoryProgress::GetMemoTotalForChapter(const StoryChapter& chapter) const {
    int total = GetMemoTotalForSymbol(chapter.ChapterName());
    for (Symbol song : chapter.Songs()) total += GetMemoTotalForSymbol(song);
    return total;
}

int StoryProgress::GetMemoUnlockedForChapter(const StoryChapter& chapter) const {
    int unlocked = GetMemoUnlockedForSymbol(chapter.ChapterName());
    for (Symbol song : chapter.Songs()) unlocked += GetMemoUnlockedForSymbol(song);
    return unlocked;
}

void StoryProgress::GetMemoEarnedAndTotal(int& earned, int& total) const {
    earned = total = 0;
    for (const auto& chapter : TheStory->GetChapterData()) {
        if (chapter->IsChallenge()) continue;
        earned += GetMemoUnlockedForChapter(*chapter);
        total += GetMemoTotalForChapter(*chapter);
    }
}
