#include "meta/story/StoryPerformer.h"

#include "core/DataArray.h"
#include "game/Game.h"
#include "game/GameMode.h"
#include "game/PersistentGameData.h"
#include "game/RovuPerformer.h"
#include "game/RovuUserMgr.h"
#include "game/Ruza.h"
#include "game/SongMgr.h"
#include "meta/shell/V6Label.h"
#include "meta/story/Story.h"
#include "meta/story/StoryProgress.h"
#include "meta/story/TitleManager.h"

#include <algorithm>

// Energy, score and failed players go from song to song of a challenge.
static PersistentGameData sPersistentGameData;

const Messages<StoryPerformer> StoryPerformer::kMessages = {
    {"is_local", &StoryPerformer::IsLocal},
    {"has_write_permission", [](StoryPerformer& self) { return self.HasSyncPermission(); }},

    // What is chosen
    {"get_current_songset", &StoryPerformer::CurSongSet},
    {"selected_song_name", &StoryPerformer::SelectedSongName},
    {"in_chapter_challenge", &StoryPerformer::InChapterChallenge},
    {"is_current_chapter_unplayed", &StoryPerformer::IsCurrentChapterUnplayed},
    {"can_play_song", &StoryPerformer::CanPlaySong},

    // On the way to a song
    {"should_play_venue_intro", &StoryPerformer::ShouldPlayVenueIntro},
    {"handle_venue_intro_seen", &StoryPerformer::MarkCurrentChapterVenueIntroSeen},
    {"should_play_venue_outro", &StoryPerformer::ShouldPlayVenueOutro},

    // What the last set has brought
    {"chapter_songset_stars", [](StoryPerformer& self) { return self.LastSet().mStars; }},
    {"chapter_songset_total_stars",
     [](StoryPerformer& self) { return self.LastSet().mNumSongs * StoryChapter::MaxStarsPerSong(); }},
    {"chapter_songset_score", [](StoryPerformer& self) { return self.LastSet().mScore; }},
    {"has_set_unlocks", [](StoryPerformer& self) { return !self.LastSet().mUnlocks.empty(); }},
    {"is_current_song_finale", [](StoryPerformer& self) { return self.LastSet().mFinishedStory; }},
    {"apply_story_set_complete_title", &StoryPerformer::ApplyStorySetCompleteTitle},
};
const Properties<StoryPerformer> StoryPerformer::kProperties;

static const StoryChapter* ChapterFrom(const DataNode& value) {
    return value.Type() == kDataObject ? dynamic_cast<StoryChapter*>(value.GetObj())
                                       : TheStory->FindChapter(value.ForceSym());
}

const Messages<StoryPerformerLocal> StoryPerformerLocal::kMessages = {
    {"set_chapter",
     [](StoryPerformerLocal& self, Args args) { self.SetChapter(ChapterFrom(args.Value(0))); }},
    {"set_song", &StoryPerformerLocal::SetCurrentSong},
    {"clear_song_set", &StoryPerformerLocal::ClearSongSet},
    {"select_most_recent_chapter", &StoryPerformerLocal::SelectMostRecentChapter},
    {"select_default_chapter_song", &StoryPerformerLocal::SelectDefaultChapterSong},
    {"select_default_chapter_challenge", &StoryPerformerLocal::SelectDefaultChapterChallenge},
    {"select_venue", &StoryPerformerLocal::SelectVenue},
    {"set_sync_dirty", [](StoryPerformerLocal& self, Args args) { self.SetSyncDirty(args.Int(0)); }},
};
const Properties<StoryPerformerLocal> StoryPerformerLocal::kProperties;
const Messages<StoryPerformerRemote> StoryPerformerRemote::kMessages;
const Properties<StoryPerformerRemote> StoryPerformerRemote::kProperties;

StoryPerformer::StoryPerformer() : MetaPerformer(*TheSongMgr, "performer") {}

const LastSetState& StoryPerformer::LastSet() const {
    static const LastSetState kNone;
    return GetProgress() ? GetProgress()->GetLastSet() : kNone;
}

// ---- What is chosen

StoryChapter* StoryPerformer::CurChapter() const { return TheStory->FindChapter(mChapter); }
Symbol StoryPerformer::SelectedSongName() const { return InChapterChallenge() ? "Set List" : FirstSong(); }

bool StoryPerformer::CanPlaySong(Symbol song) const {
    return TheSongMgr->HasSong(song) &&
           !TheSongMgr->IsSongUnplayable(song, kEveryPartNeeded, *TheRovuUserMgr);
}

// ---- Playing it

Difficulty StoryPerformer::MinDifficulty() const {
    const std::vector<RovuUser*> band = TheRovuUserMgr->GetParticipatingRovuUsers();
    if (band.empty()) return kDifficultyEasy;
    Difficulty lowest = kDifficultyExpert;
    for (const RovuUser* user : band) lowest = std::min(lowest, user->GetDifficulty());
    return lowest;
}

// Who lacks a part is not held up by its song.
bool StoryPerformer::EndsChapter() const {
    const StoryChapter* const chapter = CurChapter();
    StoryProgress* const progress = GetProgress();
    if (!chapter || !progress || InChapterChallenge() || !chapter->HasSong(mSongSet)) return false;
    const auto isPlayed = [&](Symbol song) { return progress->IsChapterSongPlayed(*chapter, song); };
    return !isPlayed(mSongSet) && std::ranges::all_of(chapter->Songs(), [&](Symbol song) {
        return song == mSongSet || isPlayed(song) || !CanPlaySong(song);
    });
}

bool StoryPerformer::IsWinning() const {
    return EndsChapter() &&
           CurChapter()->ChapterNumber() >= static_cast<int>(TheStory->GetChapterData().size());
}

bool StoryPerformer::IsCurrentChapterUnplayed() const {
    return CurChapter() && GetProgress() && GetProgress()->IsChapterUnplayed(*CurChapter());
}

// Once in a town, and once each time that a challenge is chosen, however often it starts over.
bool StoryPerformer::ShouldPlayVenueIntro() const {
    return CurChapter() && GetProgress() && (IsFirstSong() || !InChapterChallenge()) &&
           !GetProgress()->HasSeenChapterVenueIntro(CurChapter()->ChapterNumber());
}

bool StoryPerformer::ShouldPlayVenueOutro() const {
    return InChapterChallenge() ? IsLastSong() : EndsChapter();
}

void StoryPerformer::ApplyStorySetCompleteTitle(UILabel* label) const {
    if (InChapterChallenge()) return label->SetTokenFmt("story_chapter_challengecomplete", mChapter);
    if (auto* const named = dynamic_cast<V6Label*>(label)) named->SetSongName(FirstSong());
}

PersistentGameData* StoryPerformer::GetPersistentGameData() {
    return InChapterChallenge() ? &sPersistentGameData : nullptr;
}

// A set begins with nothing of the one before, whether that was finished or not.
void StoryPerformer::OnSongStarts() {
    if (!IsFirstSong()) return;
    sPersistentGameData = PersistentGameData();
    TheStory->GetSetlistStats().ReInit();
}

void StoryPerformer::SetAttemptedChapter() {
    if (CurChapter() && GetProgress()) GetProgress()->SetAttemptedChapter(*CurChapter());
}

void StoryPerformer::CompleteSong(const std::vector<RovuUser*>& band, int stars, int score,
                                  int accumulatedScore, int longestStreak, float totalStars,
                                  bool skipLeaderboards) {
    MetaPerformer::CompleteSong(band, stars, score, accumulatedScore, longestStreak, totalStars,
                                skipLeaderboards);
    TheStory->GetSetlistStats().AddSongStats(Song());
    if (!IsLastSong()) return;
    if (InChapterChallenge()) {
        stars = std::min(stars, StoryChapter::MaxStarsPerSong()) + GetTotalStarsCapped();
        PotentiallyUpdateLeaderboards(band, skipLeaderboards, mSongSet, accumulatedScore, stars, true);
        UpdateAccomplishmentProgressForSong(mSongSet, band);
    }
    CompleteChapterSongSet(stars, accumulatedScore);
    TheStory->GetSetlistStats().ReInit();
}

// ---- On the console that the save belongs to

StoryPerformerLocal::StoryPerformerLocal(StoryProgress* progress) : mProgress(this, progress) {
    SelectMostRecentChapter();
}

void StoryPerformerLocal::SetChapter(const StoryChapter* chapter) {
    if (!chapter) return;
    mChapter = chapter->ChapterName();
    MakeDirty();
}

void StoryPerformerLocal::StartSet(Symbol songSet, std::vector<Symbol> songs) {
    mSongSet = songSet;
    ResetSongs();
    mSongs = std::move(songs);
    if (mProgress) mProgress->ClearLastSetState();
    TheStory->GetSetlistStats().ReInit();
    MakeDirty();
    TheSyncStore.Poll();
}

void StoryPerformerLocal::SetCurrentChallenge(Symbol name) {
    const StoryChapter* const chapter = TheStory->FindChapter(name);
    if (!chapter) return;
    SetChapter(chapter);
    if (mProgress) mProgress->MarkChapterVenueIntroAsSeen(chapter->ChapterNumber(), false);
    std::vector<Symbol> songs = chapter->Songs();
    // A set that names a song which another console doesn't know would be lost on it.
    std::erase_if(songs,
                  [this](Symbol song) { return !CanPlaySong(song) || !TheSongMgr->IsSongShared(song); });
    StartSet(name, std::move(songs));
}

void StoryPerformerLocal::SetCurrentSong(Symbol song) {
    if (CurChapter()) StartSet(song, {song});
}

void StoryPerformerLocal::ClearSongSet() {
    mSongSet = Symbol();
    ResetSongs();
}

void StoryPerformerLocal::SelectSong(int index, Symbol song) {
    if (index < 0 || index >= NumSongs()) return;
    mSongs[index] = song;
    MakeDirty();
}

void StoryPerformerLocal::AdvanceSong(int stars) {
    MetaPerformer::AdvanceSong(stars);
    MakeDirty();
}

void StoryPerformerLocal::SelectVenue() { SetVenue(TheSongMgr->Venue(FirstSong())); }

void StoryPerformerLocal::SelectMostRecentChapter() {
    for (const auto& chapter : TheStory->GetChapterData())
        if (mProgress && !mProgress->IsChapterLocked(*chapter)) return SetChapter(chapter.get());
}

void StoryPerformerLocal::SelectDefaultChapterChallenge() {
    const ChapterData& chapters = TheStory->GetChapterData();
    for (const auto& chapter : chapters)
        if (mProgress && chapter->IsChallenge() && !mProgress->IsChapterLocked(*chapter))
            return SetCurrentChallenge(chapter->ChapterName());
    if (!chapters.empty() && !TheStory->IsChapterChallenge(mSongSet))
        SetCurrentChallenge(chapters[0]->ChapterName());
}

// The first that was not played yet; when all were, the last one.
void StoryPerformerLocal::SelectDefaultChapterSong() {
    const StoryChapter* const chapter = CurChapter();
    if (!chapter || !mProgress) return;
    Symbol last;
    for (Symbol song : chapter->Songs()) {
        if (!CanPlaySong(song)) continue;
        if (!mProgress->IsChapterSongPlayed(*chapter, song)) return SetCurrentSong(song);
        last = song;
    }
    if (!last.Null() && !chapter->HasSong(mSongSet)) SetCurrentSong(last);
}

void StoryPerformerLocal::CompleteChapterSongSet(int stars, int score) {
    const StoryChapter* const chapter = CurChapter();
    if (!chapter || !mProgress) return;
    mProgress->HandleCompleteSongSet(*chapter, mSongSet, stars, score, MinDifficulty(),
                                     TheRovuUserMgr->GetNumParticipants(), NumSongs());
    SetSyncDirty(kSyncResult);
    TheSyncStore.Poll();
}

void StoryPerformerLocal::MarkCurrentChapterVenueIntroSeen() {
    if (!CurChapter() || !mProgress) return;
    mProgress->MarkChapterVenueIntroAsSeen(CurChapter()->ChapterNumber());
    MakeDirty();
}

void StoryPerformerLocal::SyncSave(BinStream& stream, unsigned mask) const {
    MetaPerformer::SyncSave(stream, mask);
    const bool withProgress = mProgress && (mProgress->IsDirtySave() || (mask & kSyncProgress));
    stream << static_cast<int>(withProgress);
    if (withProgress) mProgress->GetRecord().SyncSave(stream);
    stream << mChapter << mSongSet;
}

// ---- On the others

StoryPerformerRemote::StoryPerformerRemote() : mProgress(TheTitleManager.CreateStoryProgress()) {}
StoryPerformerRemote::~StoryPerformerRemote() = default;

// What names something that is not known here is dropped as a whole.
void StoryPerformerRemote::SyncLoad(BinStream& stream, unsigned) {
    State state;
    LoadState(stream, state);
    int withProgress;
    stream >> withProgress;
    StoryRecord progress = mProgress->GetRecord();
    if (withProgress != 0) progress.SyncLoad(stream);
    Symbol chapter, songSet;
    stream >> chapter >> songSet;

    const auto isKnown = [](Symbol song) { return TheSongMgr->HasSong(song) || TheStory->FindChapter(song); };
    const bool known = (chapter.Null() || TheStory->FindChapter(chapter)) &&
                       (songSet.Null() || isKnown(songSet)) &&
                       std::all_of(state.mSongs.begin(), state.mSongs.end(), isKnown);
    if (stream.Fail() || !known) return;
    Assign(std::move(state));
    if (withProgress != 0) mProgress->AssignCopy(std::move(progress));
    mChapter = chapter;
    mSongSet = songSet;
}

void StoryPerformerRemote::OnSynchronized(unsigned mask) {
    StoryPerformer::OnSynchronized(mask);
    static const DataArrayPtr kCommand(DataNode(Symbol("update_story_display")));
    kCommand->Execute();
}
