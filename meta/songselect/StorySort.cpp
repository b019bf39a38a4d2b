#include "meta/songselect/StorySort.h"

#include "core/MakeString.h"
#include "game/RovuUserMgr.h"
#include "game/SongMgr.h"
#include "meta/shell/StarDisplay.h"
#include "meta/songselect/SongRecord.h"
#include "meta/songselect/SongSortMgr.h"
#include "meta/story/Story.h"
#include "meta/story/StoryPerformer.h"
#include "meta/story/StoryProgress.h"
#include "ui/UIListCustom.h"
#include "ui/UIListLabel.h"

#include <algorithm>

const Messages<StoryHeaderSortNode> StoryHeaderSortNode::kMessages = {
    {"get_chapter", [](StoryHeaderSortNode& self) { return self.mChapter.ChapterName(); }},
    {"is_challenge", [](StoryHeaderSortNode& self) { return self.mChapter.IsChallenge(); }},
    {"show_unlocked_info", &StoryHeaderSortNode::IsEnabled},
    {"get_challenge_criteria",
     [](StoryHeaderSortNode& self) {
         return Symbol(MakeString("%s_criteria", self.mChapter.ChapterName()));
     }},
};
const Properties<StoryHeaderSortNode> StoryHeaderSortNode::kProperties;
const Messages<StorySongSortNode> StorySongSortNode::kMessages = {
    {"get_chapter", [](StorySongSortNode& self) { return self.mChapter.ChapterName(); }},
};
const Properties<StorySongSortNode> StorySongSortNode::kProperties;
const Messages<CredStoreHeaderSortNode> CredStoreHeaderSortNode::kMessages = {
    {"show_cred_store", [](CredStoreHeaderSortNode&) { return true; }},
};
const Properties<CredStoreHeaderSortNode> CredStoreHeaderSortNode::kProperties;

int ChapterSortCmp::Compare(const SongSortCmp& other, SongNodeType level) const {
    const auto& that = static_cast<const ChapterSortCmp&>(other);
    if (level == kNodeSong) return mSong - that.mSong;
    return mIsChallenge != that.mIsChallenge ? mIsChallenge - that.mIsChallenge : mChapter - that.mChapter;
}

// The rows live only while somebody plays the story, but may be drawn once more after that.
static StoryProgress* Progress() { return TheStory ? TheStory->GetProgress() : nullptr; }
static StoryPerformerLocal* LocalPerformer() {
    return dynamic_cast<StoryPerformerLocal*>(TheStory->GetPerformer());
}

// ---- What chapters and songs show alike

static bool IsPlayed(const StoryChapter& chapter, Symbol song) {
    return Progress() && Progress()->IsChapterSongPlayed(chapter, song);
}

// With what difficulty and how many players it was played best. True when the slot is one of these.
static bool ShowHowPlayed(const UIListLabel& slot, UILabel& label, const StoryChapter& chapter, Symbol song) {
    const bool isDifficulty = slot.Matches("difficulty");
    if (!isDifficulty && !slot.Matches("players")) return false;
    const bool played = IsPlayed(chapter, song);
    label.SetShowing(played);
    if (!played) return true;
    static constexpr const char* kPlayers[] = {"story_select_screen_1player", "story_select_screen_2player",
                                               "story_select_screen_3player", "story_select_screen_4player"};
    const int players = std::clamp(Progress()->GetNumPlayersForSong(chapter, song), 1, 4);
    const Symbol difficulty =
        DifficultyToSym(static_cast<Difficulty>(Progress()->GetDifficultyForSong(chapter, song)));
    label.SetTextToken(isDifficulty ? Symbol(MakeString("%s_short", difficulty))
                                    : Symbol(kPlayers[players - 1]));
    return true;
}

static void ShowStars(const UIListCustom& slot, Yrn::Object* object, const StoryChapter& chapter, Symbol song,
                      int total) {
    auto* const stars = dynamic_cast<StarDisplay*>(object);
    if (!stars || !slot.Matches("stars")) return;
    const bool played = IsPlayed(chapter, song);
    stars->SetShowing(played);
    if (played)
        stars->SetValues(Progress()->ChapterSongStarsAtBest(chapter, song), total,
                         Progress()->ChapterSongStars(chapter, song));
}

// ---- Chapters and challenges

static ChapterSortCmp PlaceOf(const StoryChapter& chapter) {
    return {chapter.ChapterNumber(), ChapterSortCmp::kNoSong, chapter.IsChallenge()};
}

StoryHeaderSortNode::StoryHeaderSortNode(const StoryChapter& chapter, ShortcutNode* shortcut)
    : HeaderSortNode(chapter.ChapterName(), true, std::make_shared<ChapterSortCmp>(PlaceOf(chapter)),
                     shortcut),
      mChapter(chapter) {}

bool StoryHeaderSortNode::IsLockedChapter() const {
    return !Progress() || Progress()->IsChapterLocked(mChapter);
}

bool StoryHeaderSortNode::IsEmptyDLCChapter() const {
    return !mChapter.IsChallenge() && mChapter.IsDownload() && mChapter.ValidSongCount() == 0;
}

Symbol StoryHeaderSortNode::GetToken() const {
    return IsLockedChapter() ? Symbol("story_chapter_unlock_title") : HeaderSortNode::GetToken();
}

void StoryHeaderSortNode::Renumber(std::vector<SortNode*>& rows) {
    if (IsLockedChapter()) return;
    if (!mChapter.IsChallenge() && GetSongs().empty()) AddSongs();
    HeaderSortNode::Renumber(rows);
}

void StoryHeaderSortNode::AddSongs() {
    const SongSortMgr::Records& records = TheSongSortMgr->GetRecords();
    for (int i = 0; i < mChapter.NumSongs(); ++i) {
        const auto record = records.find(mChapter.GetSong(i));
        if (record != records.end() && Progress()->IsChapterSongUnLocked(mChapter, mChapter.GetSong(i)))
            Insert(std::make_unique<StorySongSortNode>(*record->second, mChapter, i));
    }
}

// Of a chapter the songs are chosen, not the whole.
bool StoryHeaderSortNode::IsActive() const { return mChapter.IsChallenge() && !IsLockedChapter(); }

bool StoryHeaderSortNode::IsEnabled() const {
    if (mChapter.IsChallenge() && (!mChapter.IsShared() || !mChapter.IsComplete())) return false;
    return !IsLockedChapter();
}

SortNode* StoryHeaderSortNode::GetFirstActive() {
    return IsActive() ? this : HeaderSortNode::GetFirstActive();
}

Symbol StoryHeaderSortNode::Select() {
    if (const Symbol refusal = mChapter.Refusal(); !refusal.Null()) return refusal;
    if (mChapter.IsChallenge() && !IsLockedChapter()) return Symbol();
    return IsEmptyDLCChapter() ? Symbol("missing_dlc_screen") : HeaderSortNode::Select();
}

Symbol StoryHeaderSortNode::OnSelect() {
    const bool taken = IsActive() && IsEnabled();
    if (StoryPerformerLocal* const performer = taken ? LocalPerformer() : nullptr)
        performer->SetCurrentChallenge(mChapter.ChapterName());
    return HeaderSortNode::OnSelect();
}

String StoryHeaderSortNode::GetAlbumArtPath() const {
    const String& teaser = IsLockedChapter() ? mChapter.LockedTeaserImage() : mChapter.TeaserImage();
    return teaser.empty() ? HeaderSortNode::GetAlbumArtPath() : teaser;
}

// Of a challenge's prizes one icon tells as long as there is at most one.
Symbol StoryHeaderSortNode::PrizeIcon() const {
    const std::vector<StoryMemorabilia*> items = TheStory->GetMemosForSymbol(mChapter.ChapterName());
    const auto earned = std::count_if(items.begin(), items.end(), [](const StoryMemorabilia* item) {
        return item->IsPrize() && Progress() && Progress()->IsMemorabiliaUnlocked(item->GetName());
    });
    return earned == 0 ? "award_icon_not_earned" : earned == 1 ? "award_icon_earned" : "";
}

void StoryHeaderSortNode::Text(const UIListLabel& slot, UILabel& label) const {
    const bool isChallenge = mChapter.IsChallenge();
    if (ShowHowPlayed(slot, label, mChapter, GetToken())) return;
    if (slot.Matches("prize") && isChallenge) return label.SetTextToken(PrizeIcon());
    if (slot.Matches("memo") && !isChallenge && !IsLockedChapter()) {
        const int earned = Progress()->GetMemoUnlockedForSymbol(GetToken());
        return label.SetTextToken(earned == 0 ? "photos_1_unearned" : earned == 1 ? "photos_1_earned" : "");
    }
    if (slot.Matches("chapter_new") && isChallenge && mChapter.IsComplete() && Progress() &&
        Progress()->IsChapterUnplayed(mChapter))
        return label.SetTextToken("story_song_new");
    if (slot.Matches("challenge") && isChallenge) return label.SetTextToken(GetToken());
    if (slot.Matches("group") && isChallenge) return label.SetTextToken(Symbol());
    if (slot.Matches("song_count")) return label.SetTextToken(Symbol()); // postcards stand there
    HeaderSortNode::Text(slot, label);
}

void StoryHeaderSortNode::Custom(const UIListCustom& slot, Yrn::Object* object) const {
    ShowStars(slot, object, mChapter, GetToken(), StoryChapter::MaxStarsPerSong() * mChapter.NumSongs());
}

// ---- A chapter's songs

StorySongSortNode::StorySongSortNode(const SongRecord& record, const StoryChapter& chapter, int place)
    : SongSortNode(record, std::make_shared<ChapterSortCmp>(chapter.ChapterNumber(), place, false)),
      mChapter(chapter) {}

Symbol StorySongSortNode::OnSelect() {
    const MissingPartType rule = MissingPartRule();
    const bool playable = TheSongMgr->IsSongShared(GetToken()) &&
                          !TheSongMgr->IsSongUnplayable(GetToken(), rule, *TheRovuUserMgr);
    if (StoryPerformerLocal* const performer = playable ? LocalPerformer() : nullptr) {
        performer->SetChapter(&mChapter);
        performer->SetCurrentSong(GetToken());
    }
    return SongSortNode::OnSelect();
}

void StorySongSortNode::Text(const UIListLabel& slot, UILabel& label) const {
    if (ShowHowPlayed(slot, label, mChapter, GetToken())) return;
    if (slot.Matches("memo") && Progress()) {
        const int earned = Progress()->GetMemoUnlockedForSymbol(GetToken());
        return label.SetTextToken(earned <= 2 ? Symbol(MakeString("photos_list_%i", earned)) : Symbol());
    }
    SongSortNode::Text(slot, label);
}

void StorySongSortNode::Custom(const UIListCustom& slot, Yrn::Object* object) const {
    SongSortNode::Custom(slot, object);
    ShowStars(slot, object, mChapter, GetToken(), StoryChapter::MaxStarsPerSong());
}

// ---- Where credits open challenges

void CredStoreHeaderSortNode::Renumber(std::vector<SortNode*>& rows) {
    if (Progress() && Progress()->GetNumChallenges(StoryProgress::kLocked | StoryProgress::kOnlyValid) > 0)
        HeaderSortNode::Renumber(rows);
}

void CredStoreHeaderSortNode::Text(const UIListLabel& slot, UILabel& label) const {
    if (slot.Matches("challenge")) return label.SetTextToken(GetToken());
    if (slot.Matches("group")) return label.SetTextToken(Symbol());
    HeaderSortNode::Text(slot, label);
}

// ---- The sort

ShortcutNode& SongSortByChapter::AddShortcut(Symbol token, const ChapterSortCmp& place) {
    auto shortcut = std::make_unique<ShortcutNode>(token, true, std::make_shared<ChapterSortCmp>(place));
    ShortcutNode& added = *shortcut;
    Insert(std::move(shortcut));
    return added;
}

void SongSortByChapter::AddChapter(const StoryChapter& chapter, ShortcutNode& shortcut) {
    shortcut.Insert(std::make_unique<StoryHeaderSortNode>(chapter, &shortcut));
}

static bool IsInTown(const StoryChapter& chapter) {
    return chapter.GetVenue() == TheStory->GetPerformer()->GetVenue();
}

void SongSortByChapter::BuildTree() {
    DeleteTree();
    if (!Progress()) return;
    for (const auto& chapter : TheStory->GetChapterData())
        if (IsInTown(*chapter)) AddChapter(*chapter, AddShortcut(chapter->ChapterName(), PlaceOf(*chapter)));
}

void SongSortByChapterFalwen::BuildTree() {
    DeleteTree();
    if (!Progress()) return;
    const ChapterData& chapters = TheStory->GetChapterData();
    const ChapterSortCmp first(-1, ChapterSortCmp::kNoSong, true);
    const ChapterSortCmp last(static_cast<int>(chapters.size()) + 1, ChapterSortCmp::kNoSong, true);
    ShortcutNode& challenges = AddShortcut("challenge_header", first);
    challenges.Insert(std::make_unique<HeaderSortNode>("challenge_header", true,
                                                       std::make_shared<ChapterSortCmp>(first), &challenges));
    challenges.Insert(std::make_unique<CredStoreHeaderSortNode>(
        "challenge_unlock", true, std::make_shared<ChapterSortCmp>(last), &challenges));
    for (const auto& chapter : chapters) {
        if (!IsInTown(*chapter) || chapter->ValidSongCount() == 0) continue;
        AddChapter(*chapter, chapter->IsChallenge() ? challenges
                                                    : AddShortcut(chapter->ChapterName(), PlaceOf(*chapter)));
    }
}

bool SongSortByChapter::IsHidden(int data) const {
    const auto& headers = mShortcuts[data]->GetHeaders();
    return std::none_of(headers.begin(), headers.end(),
                        [](const auto& header) { return header->GetIndex() >= 0; });
}
