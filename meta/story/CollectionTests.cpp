#include "meta/story/CollectionTests.h"

#include "core/Contains.h"
#include "meta/story/Story.h"
#include "meta/story/StoryPerformer.h"
#include "meta/story/StoryProgress.h"

#include <algorithm>
#include <cstring>

using Hook = QLMDataDrivenCollectionHook;

void Hook::Install() {
    DataDrivenCollection::sUnlockTestFunc = IsNodeUnlockable;
    DataDrivenCollection::sCompletionTestFunc = PassesCompletionTest;
}

void Hook::Remove() {
    DataDrivenCollection::sUnlockTestFunc = nullptr;
    DataDrivenCollection::sCompletionTestFunc = nullptr;
}

static bool IsChapter(const DataDrivenCollection& collection) { return collection.Type() == "Song_Group"; }

// ---- What can be unlocked

// How many times its credits a challenge costs: the more are open, the more.
static int PriceFactor(StoryProgress& progress) {
    return 1 + progress.GetNumChallenges(StoryProgress::kUnlocked | StoryProgress::kNoDownloads);
}

static int TestList(const UnlockedByNode& node, const DataDrivenCollection& owner, StoryProgress& progress);

static int TestNode(const UnlockedByNode& node, const DataDrivenCollection& owner, StoryProgress& progress) {
    if (node.mCredits > 0) {
        const long long price = (IsChapter(owner) ? PriceFactor(progress) : 1LL) * node.mCredits;
        return price <= progress.GetCreditsBanked() ? kUnlockable : kUnlockNeedsCredits;
    }
    if (node.mNumber != 0) return TestList(node, owner, progress);
    if (node.mElemName.Null()) return kUnlockable | kUnlockWithoutCriteria;
    const DataDrivenCollection* const element = owner.FindCollection(node.mElemName);
    return element && element->IsCompletionCriteriaMet() ? kUnlockable : kUnlockNeedsCompletion;
}

static int TestList(const UnlockedByNode& node, const DataDrivenCollection& owner, StoryProgress& progress) {
    const int all = static_cast<int>(node.mList.size());
    const int needed = node.mNumber == UnlockedByNode::kNeedAll ? all : node.mNumber;
    int met = 0, failures = 0;
    for (const UnlockedByNode& child : node.mList) {
        const int result = TestNode(child, owner, progress);
        if (result != kUnlockable)
            failures |= result;
        else if (++met == needed)
            return kUnlockable;
    }
    return failures | kUnlockNeedsMore;
}

int Hook::IsNodeUnlockable(const DataDrivenCollection& owner, const UnlockedByNode& node) {
    StoryProgress* const progress = TheStory ? TheStory->GetProgress() : nullptr;
    if (!progress) return 0;
    const StoryChapter* const chapter =
        IsChapter(owner) ? TheStory->FindChapter(owner.CollectionName()) : nullptr;
    if (chapter && !progress->IsChapterLocked(*chapter)) return kUnlockedAlready;
    return TestNode(node, owner, *progress);
}

static int CreditsOf(const UnlockedByNode& node) {
    if (node.mCredits > 0) return node.mCredits;
    int credits = 0;
    if (node.mNumber != 0)
        for (const UnlockedByNode& child : node.mList) credits += CreditsOf(child);
    return credits;
}

int Hook::BaseCreditsNeeded(const StoryChapter& chapter) {
    return CreditsOf(chapter.Collection().UnlockedBy());
}
int Hook::CreditsNeeded(const StoryChapter& chapter) {
    StoryProgress* const progress = TheStory->GetProgress();
    return progress ? PriceFactor(*progress) * BaseCreditsNeeded(chapter) : 0;
}

// ---- What is complete

namespace {

using Songs = std::vector<Symbol>;
using SongStats = SetlistStatKeeper::RovuStats;
using PlayerStats = SetlistStatKeeper::CriteriaStats;

// The one that the collection stands for, or that its song belongs to.
const StoryChapter* ChapterOf(const DataDrivenCollection& collection) {
    if (IsChapter(collection)) return TheStory->FindChapter(collection.CollectionName());
    const StoryMemorabilia* const item =
        collection.Type() == "Memorabilia" ? TheStory->FindMemorabilia(collection.CollectionName()) : nullptr;
    if (!item) return nullptr;
    const Symbol owner = item->GetAssociatedSymbol();
    if (const StoryChapter* const chapter = TheStory->FindChapter(owner)) return chapter;
    for (const auto& chapter : TheStory->GetChapterData())
        if (!chapter->IsChallenge() && chapter->HasSong(owner)) return chapter.get();
    return nullptr;
}

const SongStats* StatsOf(Symbol song) { return TheStory->GetSetlistStats().GetSongStats(song); }

// Whether every song was played in this set, and passes.
template <class Check> bool EverySong(const Songs& songs, Check check) {
    return !songs.empty() && std::all_of(songs.begin(), songs.end(), [&](Symbol song) {
        const SongStats* const stats = StatsOf(song);
        return stats && check(*stats);
    });
}

// Whether everybody's part passes, in every song. Who plays something else does not count.
constexpr unsigned kDrums = 1 << kTrackDrum, kBass = 1 << kTrackBass, kGuitar = 1 << kTrackGuitar,
                   kVocals = 1 << kTrackVocals, kEverybody = ~0u;
template <unsigned tracks, bool (*check)(const PlayerStats&)>
bool EveryPlayer(const Songs& songs, const DataDrivenCollection&) {
    return EverySong(songs, [](const SongStats& song) {
        return std::all_of(song.mPlayers.begin(), song.mPlayers.end(), [](const PlayerStats& player) {
            return !(tracks >> player.mTrackType & 1) || check(player);
        });
    });
}

// A challenge needs them in this set, a chapter's songs some time.
template <int stars> bool StarsInEverySong(const Songs& songs, const DataDrivenCollection& collection) {
    const StoryChapter* const chapter = ChapterOf(collection);
    StoryProgress* const progress = TheStory->GetProgress();
    if (!chapter || !progress || songs.empty()) return false;
    if (chapter->IsChallenge())
        return EverySong(songs, [](const SongStats& song) { return song.mStars >= stars; });
    return std::all_of(songs.begin(), songs.end(),
                       [&](Symbol song) { return progress->ChapterSongStars(*chapter, song) >= stars; });
}

template <int stars> bool StarsTogether(const Songs& songs, const DataDrivenCollection&) {
    int sum = 0;
    return EverySong(songs,
                     [&sum](const SongStats& song) {
                         sum += song.mStars;
                         return true;
                     }) &&
           sum >= stars;
}

bool SongsArePlayed(const Songs& songs, const DataDrivenCollection& collection) {
    const StoryChapter* const chapter = ChapterOf(collection);
    StoryProgress* const progress = TheStory->GetProgress();
    return chapter && progress && !songs.empty() && std::all_of(songs.begin(), songs.end(), [&](Symbol song) {
               return progress->IsChapterSongPlayed(*chapter, song);
           });
}

bool PlayingMediumOrHigher(const Songs&, const DataDrivenCollection&) {
    const StoryPerformer* const performer = TheStory->GetPerformer();
    return performer && performer->MinDifficulty() >= kDifficultyMedium;
}

// A perfect solo and a perfect phrase of harmony, whoever has them and in whichever song.
bool SoloAndHarmony(const Songs& songs, const DataDrivenCollection&) {
    bool solo = false, harmony = false;
    return EverySong(songs,
                     [&](const SongStats& song) {
                         for (const PlayerStats& player : song.mPlayers) {
                             solo |= player.mTrackType == kTrackGuitar && player.mBestSolo >= 100;
                             harmony |= player.mPerfectHarmonyPhrase;
                         }
                         return true;
                     }) &&
           solo && harmony;
}

bool NeverFailedOverdrive(const PlayerStats& player) { return !player.mFailedOverdrive; }
bool WonEnding(const PlayerStats& player) { return player.mWonEnding; }
bool HitUnisons(const PlayerStats& player) { return !player.mMissedUnison; }
bool NeverPaused(const PlayerStats& player) { return !player.mPaused; }
bool HitKicks(const PlayerStats& player) { return player.mMissedKicks <= 0; }
bool PerfectSolos(const PlayerStats& player) { return player.mAllSolosPerfect; }
bool HitFills(const PlayerStats& player) { return !player.mMissedFill; }
bool HitTambourines(const PlayerStats& player) { return !player.mMissedTambourine; }
bool PerfectHarmony(const PlayerStats& player) { return player.mPerfectHarmony; }
bool SangNearlyAll(const PlayerStats& player) { return player.mHitFraction >= 0.99f; }
bool HitHopos(const PlayerStats& player) { return player.mHitAllHopos; }
bool WhammiedSustains(const PlayerStats& player) { return player.mWhammiedAllSustains; }

constexpr struct {
    const char* mName;
    bool (*mPasses)(const Songs&, const DataDrivenCollection&);
} kTests[] = {
    {"3_star_all_songs", StarsInEverySong<3>},
    {"5_star_all_songs", StarsInEverySong<5>},
    {"songs_are_played", SongsArePlayed},
    {"13_stars_allow_overdrive", StarsTogether<13>},
    {"44_stars_allow_overdrive", StarsTogether<44>},
    {"48_stars_allow_overdrive", StarsTogether<48>},
    {"56_stars_allow_overdrive", StarsTogether<56>},
    {"60_stars_allow_overdrive", StarsTogether<60>},
    {"72_stars_allow_overdrive", StarsTogether<72>},
    {"85_stars_allow_overdrive", StarsTogether<85>},
    {"90_stars_allow_overdrive", StarsTogether<90>},
    {"crowd_was_never_bad",
     [](const Songs& songs, const DataDrivenCollection&) {
         return EverySong(songs, [](const SongStats& song) { return !song.mCrowdWasBad; });
     }},
    {"currently_playing_med_or_higher", PlayingMediumOrHigher},
    {"hit_solo_fill_harmony_bass_streak_300", SoloAndHarmony},
    {"never_fail_overdrive", EveryPlayer<kEverybody, NeverFailedOverdrive>},
    {"never_miss_bre", EveryPlayer<kEverybody, WonEnding>},
    {"hit_all_unisons", EveryPlayer<kEverybody, HitUnisons>},
    {"never_pause_midsong", EveryPlayer<kEverybody, NeverPaused>},
    {"hit_all_kick_notes", EveryPlayer<kDrums, HitKicks>},
    {"perfect_all_drum_solos", EveryPlayer<kDrums, PerfectSolos>},
    {"perfect_all_guitar_solos", EveryPlayer<kGuitar, PerfectSolos>},
    {"perfect_all_bass_grooves", EveryPlayer<kBass, PerfectSolos>},
    {"hit_all_drum_fills", EveryPlayer<kDrums, HitFills>},
    {"hit_all_tambourines", EveryPlayer<kVocals, HitTambourines>},
    {"perfect_harmony_part", EveryPlayer<kVocals, PerfectHarmony>},
    {"99_percent_vocals", EveryPlayer<kVocals, SangNearlyAll>},
    {"hit_all_hopos", EveryPlayer<kGuitar | kBass, HitHopos>},
    {"whammy_all_sustained_notes", EveryPlayer<kGuitar | kBass, WhammiedSustains>},
};

const auto* FindTest(Symbol name) {
    const auto* const found = std::find_if(std::begin(kTests), std::end(kTests),
                                           [&](const auto& test) { return name == test.mName; });
    return found == std::end(kTests) ? nullptr : found;
}

// Each once, as the statistics of a song hold all the times that it was played.
Songs SongsToTest(const Songs& names) {
    Songs songs;
    const StoryPerformer* const performer = TheStory->GetPerformer();
    const auto add = [&](Symbol song) {
        const bool isNew = !Contains(songs, song);
        if (isNew && (!performer || performer->CanPlaySong(song))) songs.push_back(song);
    };
    for (Symbol name : names) {
        const StoryChapter* const chapter = TheStory->FindChapter(name);
        if (!chapter) add(name);
        for (int i = 0; chapter && i < chapter->NumSongs(); ++i) add(chapter->GetSong(i));
    }
    return songs;
}

} // namespace

bool Hook::IsCompletionTest(Symbol name) { return FindTest(name) != nullptr; }

bool Hook::PassesCompletionTest(Symbol test, const Songs& songs, const DataDrivenCollection& collection) {
    const auto* const found = FindTest(test);
    return found && TheStory && found->mPasses(SongsToTest(songs), collection);
}
