#include "meta/story/Story.h"

#include "core/Contains.h"
#include "core/Debug.h"
#include "core/Dir.h"
#include "core/MakeString.h"
#include "game/RovuUserMgr.h"
#include "game/SongMgr.h"
#include "meta/profile/ProfileMgr.h"
#include "meta/shell/ContextChecker.h"
#include "meta/story/StoryPerformer.h"
#include "meta/story/StoryProgress.h"
#include "meta/story/TitleManager.h"
#include "net/NetSession.h"
#include "net/SessionMgr.h"
#include "net/SessionMsgs.h"
#include "ui/UILabel.h"

#include <algorithm>
#include <cstring>

Story* TheStory = nullptr;

// ---- Script face

static Symbol NameOf(const StoryHint* hint) { return hint ? hint->Name() : Symbol(); }
static Symbol DescriptionOf(const StoryHint* hint) { return hint ? hint->Description() : Symbol(); }

const Messages<Story> Story::kMessages = {
    // What there is
    {"get_chapters", [](Story& story) { return story.ListChapters(kAllChapters, false); }},
    {"get_chapter_challenge_array", [](Story& story) { return story.ListChapters(kOnlyChallenges, true); }},
    {"get_memorabilia_description", &Story::GetMemorabiliaDescription},
    {"get_memorabilia_image_path", &Story::GetMemorabiliaImagePath},

    // Who plays it
    {"create_new_progress", &Story::CreateNewProgress},
    {"set_progress", &Story::SetProgress},
    {"set_remote_performer", &Story::CreateAndSetRemotePerformer},
    {"clear_performer", &Story::ClearPerformer},
    {"performer", &Story::GetPerformer},
    {"has_performer", [](Story& story) { return story.GetPerformer() != nullptr; }},
    {"progress", &Story::GetProgress},
    {"chapter", &Story::GetSelectedChapter},
    {"mode", &Story::GetMode},
    {"get_story_owner_name", &Story::GetStoryOwnerName},
    {"apply_story_owner_name", &Story::ApplyStoryOwnerName},
    {"new_remote_user", &Story::TellNewcomer},

    // Hints
    {"has_hints_to_show", [](Story& story) { return story.GetReadyHint() != nullptr; }},
    {"get_first_hint", [](Story& story) { return NameOf(story.GetReadyHint()); }},
    {"get_hint_name_token", [](Story& story, Args args) { return NameOf(story.FindHint(args.Sym(0))); }},
    {"get_hint_description_token",
     [](Story& story, Args args) { return DescriptionOf(story.FindHint(args.Sym(0))); }},
    {"mark_hint_seen",
     [](Story& story, Args args) {
         if (StoryProgress* const progress = story.GetProgress()) progress->HandleHintSeen(args.Sym(0));
     }},

    // Where the way goes on. No chapter of this story has a film of its own.
    {"loading_screen", [](Story&) { return ""; }},
    {"get_chaptervideo", [](Story&) { return Symbol(); }},
    {"should_play_chapter_video", [](Story&) { return false; }},
    {"handle_current_chaptervideo_seen", [](Story&) {}},
    {"story_haspostsong_screen", [](Story&) { return false; }}, // whatever the next one answers
    {"story_postsong_screen", &Story::StoryPostSongScreen},
    {"should_skip_to_song_select", &Story::ShouldSkipToSongSelect},
    {"should_return_to_challenges", &Story::ShouldReturnToChallenges},
    {"is_story_complete", [](Story& story) { return story.LastSet().mFinishedStory; }},
    {"should_play_credits",
     [](Story& story) {
         const StoryProgress* const progress = story.GetProgress();
         return progress && progress->IsBonusItemNew(StoryProgress::kEndCredits);
     }},
    {"handle_credits_finished",
     [](Story& story) {
         StoryProgress* const progress = story.GetProgress();
         if (!progress) return;
         progress->HandleBonusItemViewed(StoryProgress::kEndCredits);
         progress->ClearLastSetState();
     }},
    {"should_force_loading_tip", &Story::ShouldForceLoadingTip},
    {"should_force_voiceover", &Story::ShouldForceVoiceover},
    {"get_forced_voiceover", &Story::GetForcedVoiceover},
};
const Properties<Story> Story::kProperties = {
    {"win_sequence", &Story::mWinSequence},
};

// ---- What there is

Story::Story(const DataArray* config) {
    TheStory = this;
    SetName("story", ObjectDir::sMainDir);
    if (!config) return;
    StoryProgress::Init(config);
    const char* file = nullptr;
    if (config->FindData("collections_file", file)) ReadCollections(file);
    if (const DataArray* const hints = config->FindArray("hints")) ReadHints(hints);
}

Story::~Story() {
    ClearPerformer();
    TheStory = nullptr;
}

template <class Visit> void Story::ForEachCollection(const char* type, Visit visit) {
    for (ObjDirItr<DataDrivenCollection> collection(mCollections, true); collection; ++collection)
        if (collection->Type() == type) visit(*collection);
}

// A directory lists its objects in no order that anybody would know.
void Story::ReadCollections(const char* file) {
    mCollections.LoadFile(FilePath(file), false, true, kLoadFront);
    ForEachCollection("Song_Group", [this](DataDrivenCollection& collection) {
        mChapters.push_back(TheTitleManager.CreateStoryChapter(collection));
    });
    std::stable_sort(mChapters.begin(), mChapters.end(),
                     [](const auto& a, const auto& b) { return a->ChapterNumber() < b->ChapterNumber(); });
    ForEachCollection("Memorabilia", [this](DataDrivenCollection& collection) {
        mMemorabilia.push_back(std::make_unique<StoryMemorabilia>(collection));
    });
    std::sort(mMemorabilia.begin(), mMemorabilia.end(), [](const auto& a, const auto& b) {
        return std::strcmp(a->GetName().Str(), b->GetName().Str()) < 0;
    });
    ForEachCollection("Accomplishment", [this](DataDrivenCollection& collection) {
        mAccomplishments.emplace_back(collection);
    });
}

void Story::ReadHints(const DataArray* hints) {
    for (int i = 1; i < hints->Size(); ++i) {
        StoryHint hint(hints->Array(i));
        if (FindHint(hint.Name()))
            return TheDebug.Notify(
                MakeString("The story has two hints \"%s\": the list ends there", hint.Name()));
        mHints.push_back(std::move(hint));
    }
}

StoryChapter* Story::FindChapter(Symbol name) const {
    const auto found = std::find_if(mChapters.begin(), mChapters.end(),
                                    [&](const auto& chapter) { return chapter->ChapterName() == name; });
    return found == mChapters.end() ? nullptr : found->get();
}

int Story::GetNumSongsInChapterChallenge(Symbol name) const {
    const StoryChapter* const chapter = FindChapter(name);
    return chapter ? chapter->NumSongs() : 0;
}

static bool Passes(const StoryChapter& chapter, Story::ChapterFilter filter) {
    return filter == Story::kAllChapters || chapter.IsChallenge() == (filter == Story::kOnlyChallenges);
}

std::vector<StoryChapter*> Story::GetAvailableChapters(ChapterFilter filter) const {
    std::vector<StoryChapter*> available;
    StoryProgress* const progress = GetProgress();
    for (const auto& chapter : mChapters)
        if (progress && Passes(*chapter, filter) && !progress->IsChapterLocked(*chapter))
            available.push_back(chapter.get());
    return available;
}

DataNode Story::ListChapters(ChapterFilter filter, bool names) const {
    const DataArrayPtr list;
    for (const auto& chapter : mChapters)
        if (Passes(*chapter, filter))
            list->Append(names ? DataNode(chapter->ChapterName()) : DataNode(chapter.get()));
    return DataNode(list, kDataArray);
}

StoryMemorabilia* Story::FindMemorabilia(Symbol name) const {
    const auto found = std::find_if(mMemorabilia.begin(), mMemorabilia.end(),
                                    [&](const auto& item) { return item->GetName() == name; });
    return found == mMemorabilia.end() ? nullptr : found->get();
}

std::vector<StoryMemorabilia*> Story::GetMemosForSymbol(Symbol songOrChapter) const {
    std::vector<StoryMemorabilia*> items;
    for (const auto& item : mMemorabilia)
        if (item->GetAssociatedSymbol() == songOrChapter) items.push_back(item.get());
    std::stable_sort(items.begin(), items.end(), [](const StoryMemorabilia* a, const StoryMemorabilia* b) {
        return a->GetAwardNumber() > b->GetAwardNumber();
    });
    return items;
}

Symbol Story::GetMemorabiliaDescription(Symbol name) const {
    const StoryMemorabilia* const item = FindMemorabilia(name);
    return item ? item->GetDescriptionToken() : Symbol();
}

String Story::GetMemorabiliaImagePath(Symbol name) const {
    const StoryMemorabilia* const item = FindMemorabilia(name);
    return item ? MakeString("ui/story/memo_art/%s_keep.png", item->GetImage(0)) : "";
}

String Story::GetMemorabiliaThumbnailImagePath(Symbol name) const {
    const StoryMemorabilia* const item = FindMemorabilia(name);
    return item ? MakeString("ui/story/memo_art/thumbnails/%s_thumbnail_keep.bmp", item->GetImage(0)) : "";
}

const StoryHint* Story::FindHint(Symbol name) const {
    const auto found = std::find_if(mHints.begin(), mHints.end(),
                                    [&](const StoryHint& hint) { return hint.Name() == name; });
    return found == mHints.end() ? nullptr : &*found;
}

const StoryHint* Story::GetReadyHint() const {
    return GetProgress() ? GetProgress()->GetFirstUnseenReadyHint() : nullptr;
}

bool Story::IsMediaConfigured(Symbol name) const {
    return name == "intro_movie" || std::any_of(mChapters.begin(), mChapters.end(), [&](const auto& chapter) {
               return Contains(chapter->BonusMedia(), name);
           });
}

// ---- Who plays it

void Story::Poll() {
    if (StoryProgress* const progress = GetProgress()) progress->Poll();
}

// Nobody plays on a save that was deleted.
StoryPerformer* Story::GetPerformer() const {
    return mPerformer && mPerformer->GetProgress() ? mPerformer.get() : nullptr;
}
StoryPerformerLocal* Story::GetLocalPerformer() const {
    return dynamic_cast<StoryPerformerLocal*>(GetPerformer());
}
StoryProgress* Story::GetProgress() const { return mPerformer ? mPerformer->GetProgress() : nullptr; }
StoryChapter* Story::GetSelectedChapter() const {
    return GetPerformer() ? GetPerformer()->CurChapter() : nullptr;
}

const LastSetState& Story::LastSet() const {
    static const LastSetState kNone;
    return GetProgress() ? GetProgress()->GetLastSet() : kNone;
}

StoryProgress* Story::CreateNewProgress(LocalRovuUser* user, int slot) const {
    Profile* const profile = user ? TheProfileMgr.GetSaveData(user, false) : nullptr;
    const bool isFree =
        slot >= 0 && slot < Profile::MaxProgressSaves() && profile && !profile->GetProgress(slot);
    if (!isFree || !profile->HasValidSaveData()) return nullptr;
    profile->AddNewProgress(TheTitleManager.CreateStoryProgress(), slot);
    return profile->GetProgress(slot);
}

// The old one goes first: both have the same tag.
void Story::SetProgress(StoryProgress* progress) {
    ClearPerformer();
    if (!progress) return;
    mPerformer = std::make_unique<StoryPerformerLocal>(progress);
    if (TheNetSession) TheNetSession->AddSink(this, NewRemoteUserMsg::Type());
}

void Story::CreateAndSetRemotePerformer() {
    ClearPerformer();
    mPerformer = std::make_unique<StoryPerformerRemote>();
}

void Story::ClearPerformer() {
    if (TheNetSession) TheNetSession->RemoveSink(this, NewRemoteUserMsg::Type());
    mPerformer.reset();
}

// Whoever joins has a performer by now, and nothing in it.
void Story::TellNewcomer() {
    if (mPerformer) mPerformer->SetSyncDirty(~0u);
}

Story::Mode Story::GetMode() const {
    if (!GetPerformer()) return kNobodyPlays;
    if (GetPerformer()->IsLocal()) return kPlaysOwnSave;
    return !TheNetSession || TheNetSession->IsLocal() ? kPlaysCopyAlone : kFollowsLeader;
}

String Story::GetStoryOwnerName() const {
    const LocalRovuUser* const owner = GetProgress() ? GetProgress()->GetProgressOwner() : nullptr;
    if (IsLeaderLocal()) return owner ? owner->UserName() : "";
    const RovuUser* const leader = TheSessionMgr ? TheSessionMgr->GetLeaderUser() : nullptr;
    return leader ? leader->UserName() : "";
}

void Story::ApplyStoryOwnerName(UILabel* label) const {
    if (label) label->SetTokenFmt("rovu_chooser_profile_header", GetStoryOwnerName());
}

// ---- Where the way goes on

const char* Story::StoryPostSongScreen() const {
    return LastSet().mRecentMemorabilia.empty() ? "" : "story_new_memorabilia_screen";
}

bool Story::ShouldSkipToSongSelect() const { return LastSet().mFinishedSong && !LastSet().mFinishedChapter; }

bool Story::ShouldReturnToChallenges() const {
    const StoryChapter* const chapter = GetSelectedChapter();
    return chapter && GetPerformer()->CurSongSet() == chapter->ChapterName();
}

bool Story::ShouldForceLoadingTip() const {
    const StoryPerformer* const performer = GetPerformer();
    return performer && performer->ShouldPlayVenueIntro() && performer->GetVenue() != "dreamscape";
}

// A song that has something to say says it until it was played.
bool Story::ShouldForceVoiceover() const {
    const StoryPerformer* const performer = GetPerformer();
    const StoryChapter* const chapter = GetSelectedChapter();
    if (!chapter || performer->InChapterChallenge()) return false;
    return !GetProgress()->IsChapterSongPlayed(*chapter, performer->Song()) &&
           TheSongMgr->GetNumSoundCategoryEntries(performer->Song(), "loading_sounds") > 0;
}

Symbol Story::GetForcedVoiceover() const {
    const StoryPerformer* const performer = GetPerformer();
    return performer ? GenerateSymbolForSongSpecificEntry(performer->Song(), "loading_sounds", 0) : Symbol();
}
