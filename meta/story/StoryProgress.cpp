#include "meta/story/StoryProgress.h"

#include "core/DataArray.h"
#include "core/Locale.h"
#include "core/MakeString.h"
#include "core/Msg.h"
#include "core/Rand.h"
#include "core/Task.h"
#include "game/RovuUser.h"
#include "game/SongMgr.h"
#include "meta/profile/ProfileMgr.h"
#include "meta/story/CollectionTests.h"
#include "meta/story/Story.h"
#include "meta/story/StoryPerformer.h"

#include <algorithm>
#include <cstring>

// ---- Script face

const Messages<StorySavable> StorySavable::kMessages = {
    {"set_dirty", [](StorySavable& self, Args args) { self.SetDirty(args.Int(0) != 0, args.Int(1)); }},
};
const Properties<StorySavable> StorySavable::kProperties;

// A question about a chapter, which scripts hand over as an object, or about one of its songs.
template <auto query> static DataNode OfChapter(StoryProgress& self, Args args) {
    const StoryChapter* const chapter = args.Obj<StoryChapter>(0);
    return chapter ? DataNode((self.*query)(*chapter)) : DataNode(0);
}
template <auto query> static DataNode OfSong(StoryProgress& self, Args args) {
    const StoryChapter* const chapter = args.Obj<StoryChapter>(0);
    return chapter ? DataNode((self.*query)(*chapter, args.Sym(1))) : DataNode(0);
}

const Messages<StoryProgress> StoryProgress::kMessages = {
    {"init",
     [](StoryProgress& self) {
         GetDateAndTime(self.mCreationDate);
         self.Changed();
     }},

    // Chapters and challenges
    {"chapter_desc", OfChapter<&StoryProgress::ChapterDescription>},
    {"chapter_status", OfChapter<&StoryProgress::ChapterStatus>},
    {"chapter_played_songs", OfChapter<&StoryProgress::GetNumPlayedSongs>},
    {"chapter_songs",
     [](StoryProgress&, Args args) {
         const StoryChapter* const chapter = args.Obj<StoryChapter>(0);
         return chapter ? chapter->NumSongs() : 0;
     }},
    {"get_players_for_song", OfSong<&StoryProgress::GetNumPlayersForSong>},
    {"get_difficulty_for_song", OfSong<&StoryProgress::GetDifficultyForSong>},
    {"are_chapter_challenges_available", &StoryProgress::HasChapterChallenges},
    {"is_chapterchallenge_group_new", &StoryProgress::IsChapterChallengeGroupNew},
    {"has_unlocked_challenge", [](StoryProgress& self) { return self.mUnlockedChallenge; }},
    {"clear_unlocked_challenge_flag", [](StoryProgress& self) { self.mUnlockedChallenge = false; }},
    {"get_venue_chapter_count", &StoryProgress::GetVenueChapterCount},
    {"get_venue_chapter_completion_count", &StoryProgress::GetVenueChapterCompletionCount},
    {"get_venue_challenge_count", &StoryProgress::GetVenueChallengeCount},
    {"get_venue_challenge_completion_count", &StoryProgress::GetVenueChallengeCompletionCount},
    {"is_finale_complete", &StoryProgress::IsFinaleComplete},
    {"clear_last_set_state", &StoryProgress::ClearLastSetState},

    // What was collected
    {"has_memorabilia", [](StoryProgress& self) { return self.HasMemorabilia(kNoPrizes); }},
    {"has_prizes", [](StoryProgress& self) { return self.HasMemorabilia(kPrizes); }},
    {"has_bonus_songs", &StoryProgress::HasBonusSongs},
    {"has_media", [](StoryProgress& self) { return !self.mUnlockedMedia.empty(); }},
    {"is_memo_group_new", &StoryProgress::IsMemorabiliaGroupNew},
    {"is_prize_group_new", &StoryProgress::IsPrizeGroupNew},

    // Credits
    {"add_collectible_credits", &StoryProgress::AddCreditsEarned},
    {"credits_earned", &StoryProgress::GetCreditsEarned},
    {"credits_banked", &StoryProgress::GetCreditsBanked},
    {"credits_for_star", [](StoryProgress&) { return sCreditsForStar; }},
    {"credits_for_item", [](StoryProgress&) { return sCreditsForItem; }},
    {"add_credits_watcher", &StoryProgress::AddCreditsWatcher},
    {"remove_credits_watcher", &StoryProgress::RemoveCreditsWatcher},
};
const Properties<StoryProgress> StoryProgress::kProperties;

const Messages<StoryProgressFalwen> StoryProgressFalwen::kMessages = {
    {"num_cred_challenges", &StoryProgressFalwen::GetNumChallengesForCurrentCred},
    {"next_cred_threshold", &StoryProgressFalwen::GetNextCredThreshold},
};
const Properties<StoryProgressFalwen> StoryProgressFalwen::kProperties;

// ---- The save

int StoryProgress::sCreditsForStar = 0;
int StoryProgress::sCreditsForItem = 0;
float StoryProgress::sDisplayCreditsIncrementRate = -1;

void StoryProgress::Init(const DataArray* config) {
    int maxStars = StoryChapter::MaxStarsPerSong();
    config->FindData("max_stars_per_song", maxStars);
    StoryChapter::SetMaxStarsPerSong(maxStars);
    config->FindData("credits_for_star", sCreditsForStar);
    config->FindData("credits_for_item", sCreditsForItem);
    config->FindData("credit_display_change_rate", sDisplayCreditsIncrementRate);
}

StoryProgress::StoryProgress() {
    GetDateAndTime(mCreationDate);
    UnlockMedia("intro_movie");
}

void StoryProgress::Assign(const StoryRecord& record) {
    StoryRecord::operator=(record);
    SetDirty(false, kDirtySave);
    ShowBankedCredits();
}

void StoryProgress::AssignCopy(StoryRecord record) {
    const Story& story = *TheStory;
    const auto keep = [](auto& names, auto isKnown) {
        std::erase_if(names, [&](const auto& name) { return !isKnown(name); });
    };
    const auto isItem = [&](Symbol name) { return story.FindMemorabilia(name) != nullptr; };
    const auto isChapter = [&](const ChapterState& state) {
        return story.FindChapter(state.mName) != nullptr;
    };
    keep(record.mChapters, isChapter);
    keep(record.mUnlockedMemorabilia, isItem);
    keep(record.mNewItems, isItem);
    keep(record.mLastSet.mRecentMemorabilia, isItem);
    keep(record.mUnlockedBonusSongs, [](Symbol song) { return TheSongMgr->HasSong(song); });
    keep(record.mUnlockedMedia, [&](Symbol name) { return story.IsMediaConfigured(name); });
    keep(record.mSeenHints, [&](Symbol name) { return story.FindHint(name) != nullptr; });
    keep(record.mVenueIntrosSeen, [&](int number) {
        const ChapterData& chapters = story.GetChapterData();
        return std::any_of(chapters.begin(), chapters.end(),
                           [&](const auto& chapter) { return chapter->ChapterNumber() == number; });
    });
    Assign(record);
}

Profile* StoryProgress::GetOwner() const {
    Profile* const profile = TheProfileMgr.GetProfile();
    return profile && profile->OwnsProgress(this) ? profile : nullptr;
}

LocalRovuUser* StoryProgress::GetProgressOwner() const {
    const Profile* const owner = GetOwner();
    return owner ? owner->GetFirstUser() : nullptr;
}

void StoryProgress::HandleDirty(int mask) {
    DateTime now;
    GetDateAndTime(now);
    mLastModified = now.ToCode();
    SetDirty(true, mask);
    if (TheStory && TheStory->GetProgress() == this) TheStory->GetPerformer()->OnProgressChanged();
}

ChapterState& StoryProgress::FindChapterState(Symbol chapter) {
    const auto found = std::find_if(mChapters.begin(), mChapters.end(),
                                    [&](const ChapterState& state) { return state.mName == chapter; });
    if (found != mChapters.end()) return *found;
    mChapters.emplace_back().mName = chapter;
    return mChapters.back();
}

// ---- Chapters and their songs

SongSetState* StoryProgress::FindSongSet(Symbol chapter, Symbol songSet) {
    const int id = TheSongMgr->TryGetSongIDFromShortName(songSet);
    std::vector<SongSetState>& sets = FindChapterState(chapter).mSongSets;
    const auto found =
        std::find_if(sets.begin(), sets.end(), [id](const SongSetState& set) { return set.mSongID == id; });
    return id == 0 || found == sets.end() ? nullptr : &*found;
}

bool StoryProgress::IsChapterSongPlayed(const StoryChapter& chapter, Symbol song) {
    return FindSongSet(chapter.ChapterName(), song) != nullptr;
}

bool StoryProgress::IsChapterChallengePlayed(Symbol challenge) {
    return FindSongSet(challenge, challenge) != nullptr;
}

int StoryProgress::GetNumPlayedSongs(const StoryChapter& chapter) {
    return static_cast<int>(std::count_if(chapter.Songs().begin(), chapter.Songs().end(),
                                          [&](Symbol song) { return IsChapterSongPlayed(chapter, song); }));
}

// Who lacks a part is not held up by its song.
bool StoryProgress::AreChapterSongsCompleted(const StoryChapter& chapter) {
    const StoryPerformer* const performer = TheStory->GetPerformer();
    return performer && std::all_of(chapter.Songs().begin(), chapter.Songs().end(), [&](Symbol song) {
               return !performer->CanPlaySong(song) || IsChapterSongPlayed(chapter, song);
           });
}

bool StoryProgress::IsChapterCompleted(const StoryChapter& chapter) {
    return chapter.IsChallenge() ? IsChapterChallengePlayed(chapter.ChapterName())
                                 : AreChapterSongsCompleted(chapter);
}

bool StoryProgress::WasChapterAttempted(const StoryChapter& chapter) {
    return chapter.IsChallenge() && FindChapterState(chapter.ChapterName()).mAttempted;
}

bool StoryProgress::IsChapterUnplayed(const StoryChapter& chapter) {
    return chapter.IsChallenge()
               ? !IsChapterChallengePlayed(chapter.ChapterName()) && !WasChapterAttempted(chapter)
               : GetNumPlayedSongs(chapter) == 0;
}

StoryProgress::Status StoryProgress::ChapterStatus(const StoryChapter& chapter) {
    if (!chapter.IsAlwaysUnlocked() && FindChapterState(chapter.ChapterName()).mLocked) return kChapterLocked;
    const bool isNew = chapter.IsChallenge() ? IsChapterUnplayed(chapter) && chapter.IsComplete()
                                             : !IsChapterCompleted(chapter);
    return isNew ? kChapterNew : kChapterOpen;
}

// What is open at the start stays so in this save.
bool StoryProgress::IsChapterSongUnLocked(const StoryChapter& chapter, Symbol song) {
    const int id = TheSongMgr->TryGetSongIDFromShortName(song);
    if (id == 0) return false;
    std::set<int>& unlocked = FindChapterState(chapter.ChapterName()).mUnlockedSongs;
    if (chapter.IsSongInitiallyUnlocked(song)) unlocked.insert(id);
    return unlocked.contains(id);
}

void StoryProgress::UnlockChapter(const StoryChapter& chapter) {
    FindChapterState(chapter.ChapterName()).mLocked = false;
    chapter.UnlockChapter();
    mUnlockedChallenge |= chapter.IsChallenge();
    Changed();
}

StoryChapter* StoryProgress::GetChapter(Symbol name) const { return TheStory->FindChapter(name); }

Symbol StoryProgress::GetRandomChapterSong(Symbol name) const {
    const StoryChapter* const chapter = GetChapter(name);
    return chapter && chapter->NumSongs() > 0 ? chapter->GetSong(RandomInt(0, chapter->NumSongs()))
                                              : Symbol();
}

String StoryProgress::ChapterDescription(const StoryChapter& chapter) const {
    const bool one = chapter.NumSongs() == 1;
    return MakeString(Localize(one ? "story_chapter_description_singular" : "story_chapter_description"),
                      chapter.NumSongs());
}

// ---- All chapters, or all challenges

template <class Check> static int CountChapters(bool challenges, Check check) {
    const ChapterData& chapters = TheStory->GetChapterData();
    return static_cast<int>(std::count_if(chapters.begin(), chapters.end(), [&](const auto& chapter) {
        return chapter->IsChallenge() == challenges && check(*chapter);
    }));
}

bool StoryProgress::HasChapterChallenges() {
    return CountChapters(true, [this](const StoryChapter& chapter) { return !IsChapterLocked(chapter); }) > 0;
}

bool StoryProgress::IsChapterChallengeGroupNew() {
    return CountChapters(true, [this](const StoryChapter& chapter) {
               return !IsChapterLocked(chapter) && !IsChapterCompleted(chapter);
           }) > 0;
}

int StoryProgress::GetNumChallenges(unsigned filter) {
    return CountChapters(true, [&](const StoryChapter& chapter) {
        if ((filter & kNoDownloads) && chapter.IsDownload()) return false;
        if ((filter & kOnlyValid) && !chapter.IsValidChallenge()) return false;
        return (filter & (IsChapterLocked(chapter) ? kLocked : kUnlocked)) != 0;
    });
}

int StoryProgress::GetVenueChapterCount(Symbol venue) const {
    return CountChapters(false, [&](const StoryChapter& chapter) { return chapter.GetVenue() == venue; });
}
int StoryProgress::GetVenueChapterCompletionCount(Symbol venue) {
    return CountChapters(false, [&](const StoryChapter& chapter) {
        return chapter.GetVenue() == venue && IsChapterCompleted(chapter);
    });
}
// Those of packs that are not here are no duty.
int StoryProgress::GetVenueChallengeCount(Symbol venue) const {
    return CountChapters(true, [&](const StoryChapter& chapter) {
        return chapter.GetVenue() == venue && chapter.IsValidChallenge();
    });
}
int StoryProgress::GetVenueChallengeCompletionCount(Symbol venue) {
    return CountChapters(true, [&](const StoryChapter& chapter) {
        return chapter.GetVenue() == venue && FindChapterState(chapter.ChapterName()).mCriteriaMet;
    });
}

// A song that lacks the part of somebody here is no duty, as it is none on the way.
bool StoryProgress::StoryHasEnoughPlayers(int players, bool downloadsToo) {
    const StoryPerformer* const performer = TheStory->GetPerformer();
    const auto lacksPlayers = [&](const StoryChapter& chapter) {
        if (chapter.IsDownload() && !downloadsToo) return false;
        return std::any_of(chapter.Songs().begin(), chapter.Songs().end(), [&](Symbol song) {
            if (performer && !performer->CanPlaySong(song)) return false;
            const int parts = kNumPlayedTracks - TheSongMgr->MissingPartsCount(song);
            return GetNumPlayersForSong(chapter, song) < std::min(players, parts);
        });
    };
    return CountChapters(false, lacksPlayers) == 0;
}

// ---- Results

int StoryProgress::ChapterSongStars(const StoryChapter& chapter, Symbol song) {
    const SongSetState* const set = FindSongSet(chapter.ChapterName(), song);
    return set ? set->GetStars() : 0;
}
int StoryProgress::ChapterSongStarsAtBest(const StoryChapter& chapter, Symbol song) {
    const SongSetState* const set = FindSongSet(chapter.ChapterName(), song);
    return set ? set->GetStars(set->mBestDifficulty) : 0;
}
int StoryProgress::ChapterChallengeStars(Symbol challenge) {
    const SongSetState* const set = FindSongSet(challenge, challenge);
    return set ? set->GetStars() : 0;
}
int StoryProgress::GetNumPlayersForSong(const StoryChapter& chapter, Symbol song) {
    const SongSetState* const set = FindSongSet(chapter.ChapterName(), song);
    return set ? set->mNumPlayers : 0;
}
int StoryProgress::GetDifficultyForSong(const StoryChapter& chapter, Symbol song) {
    const SongSetState* const set = FindSongSet(chapter.ChapterName(), song);
    return set ? set->mBestDifficulty : 0;
}
int StoryProgress::GetLastSetTotalStars() const {
    return mLastSet.mNumSongs * StoryChapter::MaxStarsPerSong();
}

// ---- Bonus songs and media, and what was seen

Symbol StoryProgress::GetBonusSongByIndex(int i) const {
    return i >= 0 && i < GetNumUnlockedBonusSongs() ? *std::next(mUnlockedBonusSongs.begin(), i) : Symbol();
}

std::vector<Symbol> StoryProgress::GetUnlockedMedia() const {
    std::vector<Symbol> media(mUnlockedMedia.begin(), mUnlockedMedia.end());
    std::erase_if(media, [](Symbol name) { return !TheStory->IsMediaConfigured(name); });
    std::sort(media.begin(), media.end(),
              [](Symbol a, Symbol b) { return std::strcmp(a.Str(), b.Str()) < 0; });
    return media;
}

bool StoryProgress::HandleBonusItemViewed(Symbol name) {
    const bool wasNew = mNewItems.erase(name) > 0;
    Changed();
    return wasNew;
}

void StoryProgress::HandleHintSeen(Symbol name) {
    mSeenHints.insert(name);
    Changed();
}

const StoryHint* StoryProgress::GetFirstUnseenReadyHint() const {
    for (const StoryHint& hint : TheStory->GetHints())
        if (!HasHintBeenSeen(hint.Name()) && hint.IsConditionMet()) return &hint;
    return nullptr;
}

void StoryProgress::MarkChapterVenueIntroAsSeen(int chapterNumber, bool seen) {
    if (seen == HasSeenChapterVenueIntro(chapterNumber)) return;
    if (seen)
        mVenueIntrosSeen.insert(chapterNumber);
    else
        mVenueIntrosSeen.erase(chapterNumber);
    Changed();
}

// ---- Credits

void StoryProgress::AddCreditsEarned(int credits) {
    if (mCreditsBanked + credits < 0) return;
    mCreditsEarned += credits;
    mCreditsBanked += credits;
    Changed();
}

void StoryProgress::RemoveCreditsWatcher(Yrn::Object* watcher) {
    std::erase(mCreditsWatchers, ObjectId(watcher));
}

void StoryProgress::ShowBankedCredits() {
    mDisplayedCredits = mCreditsBanked;
    mExactDisplayedCredits = static_cast<float>(mCreditsBanked);
}

// The number that is shown runs towards the one in the bank, and stops there.
void StoryProgress::Poll() {
    if (mDisplayedCredits == mCreditsBanked) return;
    const float step = sDisplayCreditsIncrementRate * TheTaskMgr.DeltaUISeconds();
    const bool rises = mCreditsBanked > mDisplayedCredits;
    mExactDisplayedCredits += rises ? step : -step;
    mDisplayedCredits = static_cast<int>(mExactDisplayedCredits);
    const bool tooFar = rises ? mDisplayedCredits > mCreditsBanked : mDisplayedCredits < mCreditsBanked;
    if (tooFar || sDisplayCreditsIncrementRate <= 0) ShowBankedCredits();

    const Message message("credits_updated", DataNode(mDisplayedCredits));
    for (const ObjectId& watcher : std::vector(mCreditsWatchers))
        if (Yrn::Object* const object = watcher.Get()) object->Offer(message);
}

// ---- What locked challenges cost: each one the more, the more are open with it

std::vector<int> StoryProgressFalwen::GetBasePrices() {
    std::vector<int> prices;
    for (const auto& chapter : TheStory->GetChapterData())
        if (chapter->IsValidChallenge() && !chapter->IsDownload() && IsChapterLocked(*chapter))
            prices.push_back(QLMDataDrivenCollectionHook::BaseCreditsNeeded(*chapter));
    std::sort(prices.begin(), prices.end());
    return prices;
}

int StoryProgressFalwen::GetNextCredThreshold() {
    const std::vector<int> prices = GetBasePrices();
    return prices.empty() ? 0 : prices[0] * (GetNumChallenges(kUnlocked | kNoDownloads) + 1);
}

int StoryProgressFalwen::GetNumChallengesForCurrentCred() {
    int open = GetNumChallenges(kUnlocked | kNoDownloads), affordable = 0;
    for (int price : GetBasePrices()) {
        if (GetCreditsBanked() < ++open * price) break;
        ++affordable;
    }
    return affordable;
}
