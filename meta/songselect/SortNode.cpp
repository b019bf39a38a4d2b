#include "meta/songselect/SortNode.h"

#include "core/Dir.h"
#include "core/Locale.h"
#include "core/MakeString.h"
#include "game/GameMode.h"
#include "game/RovuUserMgr.h"
#include "game/SongMgr.h"
#include "meta/profile/ProfileMgr.h"
#include "meta/shell/StarDisplay.h"
#include "meta/shell/Utl.h"
#include "meta/songselect/MetaPerformer.h"
#include "meta/songselect/SongPreview.h"
#include "meta/songselect/SongRecord.h"
#include "meta/songselect/SongSort.h"
#include "meta/songselect/SongSortMgr.h"
#include "net/NetSync.h"
#include "online/LeaderboardsMgr.h"
#include "render/Mat.h"
#include "ui/UI.h"
#include "ui/UIListCustom.h"
#include "ui/UIListLabel.h"
#include "ui/UIListMesh.h"
#include "ui/UIScreen.h"

#include <algorithm>

const Messages<Node> Node::kMessages;
const Properties<Node> Node::kProperties;
const Messages<SortNode> SortNode::kMessages = {
    {"album_art_path", &SortNode::GetAlbumArtPath},
    {"get_node_type", &SortNode::GetType},
    {"get_index", &SortNode::GetIndex},
    {"get_token", &SortNode::GetToken},
};
const Properties<SortNode> SortNode::kProperties;
const Messages<SongSortNode> SongSortNode::kMessages = {
    {"best_stars", &SongSortNode::GetBestStars},
};
const Properties<SongSortNode> SongSortNode::kProperties;
const Messages<HeaderSortNode> HeaderSortNode::kMessages = {
    {"get_song_count", &HeaderSortNode::GetSongCount},
    {"get_download_count", [](HeaderSortNode& self) { return self.mDownloadCount; }},
    {"get_disc_count", [](HeaderSortNode& self) { return self.mDiscCount; }},
    {"is_locked_chapter", &HeaderSortNode::IsLockedChapter},
    {"is_empty_dlc_chapter", &HeaderSortNode::IsEmptyDLCChapter},
};
const Properties<HeaderSortNode> HeaderSortNode::kProperties;
const Messages<FunctionSortNode> FunctionSortNode::kMessages;
const Properties<FunctionSortNode> FunctionSortNode::kProperties;
const Messages<ShortcutNode> ShortcutNode::kMessages;
const Properties<ShortcutNode> ShortcutNode::kProperties;

// What the list's look has for the rows.
static struct {
    RndMat* mGroup = nullptr;
    RndMat* mSong = nullptr;
    RndMat* mDownload = nullptr;
} sMats;

void SortNode::InitData(RndDir* look) {
    const auto find = [look](const char* name) { return look ? look->TryFind<RndMat>(name) : nullptr; };
    sMats = {find("group.mat"), find("song.mat"), find("download.mat")};
}

// ---- All nodes

String Node::GetText() const { return LocalizeToken() ? Localize(GetToken()) : GetToken().Str(); }

std::vector<Symbol> Node::GetID() const {
    std::vector<Symbol> id = mParent ? mParent->GetID() : std::vector<Symbol>();
    id.push_back(GetToken());
    return id;
}

// ---- All rows

void SortNode::Renumber(std::vector<SortNode*>& rows) {
    mIndex = static_cast<int>(rows.size());
    rows.push_back(this);
}

void SortNode::OnHighlight() { TheSongPreview.Start(Symbol()); }

void SortNode::Text(const UIListLabel&, UILabel& label) const { label.SetTextToken(Symbol()); }

void SortNode::Custom(const UIListCustom& slot, Yrn::Object* object) const {
    auto* const stars = dynamic_cast<StarDisplay*>(object);
    if (stars && slot.Matches("stars")) stars->SetShowing(false);
}

// Says why a choice was not taken. One that could not even be highlighted has nothing to say.
static void ShowRefusal(Symbol name) {
    UIScreen* const screen = ObjectDir::sMainDir->TryFind<UIScreen>(name.Str());
    if (!screen) return;
    if (TheNetSync) TheNetSync->Disable();
    TheUI->PushScreen(screen);
}

// ---- Songs

Symbol SongSortNode::GetToken() const { return mRecord.GetSong(); }
String SongSortNode::GetAlbumArtPath() const { return mRecord.AlbumArtPath(); }

DataNode SongSortNode::Unanswered(DataArray* message, bool warn) {
    const DataNode answer = const_cast<SongRecord&>(mRecord).Offer(message);
    return answer.Type() != kDataUnhandled ? answer : SortNode::Unanswered(message, warn);
}

static bool InSongSelectMode(const char* mode) { return TheSongSortMgr->InSongSelectMode(mode); }

bool SongSortNode::UseQuickplayPerformer() const { return !InSongSelectMode("song_select_leaderboards"); }

// A song is in a set once, but is practised as often as one likes.
bool SongSortNode::IsActive() const {
    return InSongSelectMode("song_select_practice") || TheSongSortMgr->IsForLeaderboards() ||
           !MetaPerformer::Current()->SongInSet(GetToken());
}

static bool HasLeaderboard(const SongRecord& song, ScoreType type) {
    if (type == kScoreRovu) return true;
    if (type == kScoreHarmony) return song.GetNumVocalParts() > 1;
    return song.GetRank(TrackTypeToSym(ScoreTypeToTrackType(type))) != 0;
}

bool SongSortNode::IsEnabled() const {
    if (TheSongSortMgr->IsForLeaderboards()) return HasLeaderboard(mRecord, TheLeaderboards.GetScoreType());
    return mRecord.IsShared() && !mRecord.IsUnplayable() && IsActive();
}

void SongSortNode::OnHighlight() {
    if (TheUI->GetTransitionState() == UIManager::kTransitionTo) return; // the screen is on its way out
    TheSongPreview.RestartGate();
    TheSongPreview.Start(GetToken());
}

Symbol SongSortNode::Select() {
    if (!IsActive()) return "inactive";
    if (TheSongSortMgr->IsForLeaderboards()) {
        if (!IsEnabled()) return "lb_missing_part_screen";
        TheLeaderboards.SetHighlight(GetToken());
        return Symbol();
    }
    if (!mRecord.IsVersionOk()) return "invalid_version_screen";
    if (!mRecord.IsShared()) return "invalid_selection_screen";
    if (TheSongMgr->IsSongUnplayable(GetToken(), MissingPartRule(), *TheRovuUserMgr))
        return "missing_parts_screen";
    if (!UseQuickplayPerformer()) return Symbol();
    MetaPerformer& set = *MetaPerformer::Current();
    set.SelectSong(set.NextAnyIndex() >= 0 ? set.NextAnyIndex() : set.NumSongs(), GetToken());
    return Symbol();
}

// A single choice takes the place of whatever was there. While a setlist is made, the player stays.
Symbol SongSortNode::OnSelect() {
    const bool makesSetlist = TheSongSortMgr->GetSetlistMode();
    if (UseQuickplayPerformer() && !makesSetlist) MetaPerformer::Current()->ResetSongs();
    const Symbol refusal = Select();
    if (!refusal.Null()) {
        ShowRefusal(refusal);
        return Symbol();
    }
    if (!makesSetlist || MetaPerformer::Current()->NextAnyIndex() < 0) return TheSongSortMgr->MoveOn();
    TheSongSortMgr->OnSetlistChanged();
    return Symbol();
}

void SongSortNode::OnContentMounted(const char* pack) {
    const char* const own = TheSongMgr->ContentName(GetToken());
    if (own && Symbol(own) == pack && !TheContentMgr->RefreshInProgress())
        TheUI->Offer(Message("song_data_mounted", DataNode(GetToken())));
}

ScoreType SongSortNode::ScoreTypeToShow() const {
    ScoreType type = TheSongSortMgr->ScoreTypeOfPlayers();
    if (type == kScoreGuitar && mRecord.GetRank("guitar") == 0) return kScoreBass;
    if (type == kScoreBass && mRecord.GetRank("bass") == 0) return kScoreGuitar;
    if (type == kScoreHarmony && mRecord.GetNumVocalParts() < 2) return kScoreVocals;
    return type;
}

// The story has its own, which its rows show.
static bool ShowsResults() {
    return !InSongSelectMode("song_select_practice") && !InSongSelectMode("song_select_jukebox") &&
           !TheSongSortMgr->IsForLeaderboards() && !TheGameMode->InMode("story");
}

int SongSortNode::GetBestScore() const {
    const Profile* const profile = TheProfileMgr.GetProfile();
    return profile ? profile->GetSongHighScore(mRecord.GetID(), ScoreTypeToShow()) : 0;
}

int SongSortNode::GetBestStars() const {
    const Profile* const profile = TheProfileMgr.GetProfile();
    return profile ? profile->GetSongStatusMgr().GetStars(mRecord.GetID(), ScoreTypeToShow()) : 0;
}

void SongSortNode::Text(const UIListLabel& slot, UILabel& label) const {
    if (slot.Matches("song")) return label.SetDisplayText(mRecord.GetName(), true);
    if (slot.Matches("disc") && !mRecord.IsDownload()) return label.SetIcon('c');
    if (slot.Matches("dlc") && mRecord.IsDownload()) return label.SetIcon('e');
    const int best = ShowsResults() ? GetBestScore() : 0;
    if (slot.Matches("score") && best > 0) return label.SetInt(best, true);
    if (slot.Matches("difficulty") && best > 0) {
        const SongStatusMgr& results = TheProfileMgr.GetProfile()->GetSongStatusMgr();
        const Difficulty difficulty = results.GetDifficulty(mRecord.GetID(), ScoreTypeToShow());
        return label.SetTextToken(MakeString("%s_short", DifficultyToSym(difficulty)));
    }
    SortNode::Text(slot, label);
}

RndMat* SongSortNode::Mat(const UIListMesh& slot) const {
    if (slot.Matches("song_bg")) return sMats.mSong;
    return slot.Matches("download") && mRecord.IsDownload() ? sMats.mDownload : nullptr;
}

void SongSortNode::Custom(const UIListCustom& slot, Yrn::Object* object) const {
    auto* const stars = dynamic_cast<StarDisplay*>(object);
    if (!stars || !slot.Matches("stars")) return;
    const bool shown =
        (TheGameMode->InMode("qp_coop") || TheGameMode->InMode("h2h_score_duel")) && GetBestScore() > 0;
    stars->SetShowing(shown);
    if (shown) stars->SetValues(GetBestStars(), 5, GetBestStars()); // and none of another difficulty
}

// ---- Headers

HeaderSortNode::HeaderSortNode(Symbol token, bool localize, std::shared_ptr<const SongSortCmp> cmp,
                               ShortcutNode* shortcut)
    : SortNode(std::move(cmp), shortcut), mToken(token), mLocalize(localize) {
    mShortcut = shortcut;
}

// Among equal songs the later one comes first.
void HeaderSortNode::Insert(std::unique_ptr<SongSortNode> song) {
    song->mParent = this;
    song->SetShortcut(mShortcut);
    ++(song->GetRecord().IsDownload() ? mDownloadCount : mDiscCount);
    const auto place = std::lower_bound(mSongs.begin(), mSongs.end(), song, [](const auto& a, const auto& b) {
        return a->Compare(*b, kNodeSong) < 0;
    });
    mSongs.insert(place, std::move(song));
}

void HeaderSortNode::Renumber(std::vector<SortNode*>& rows) {
    SortNode::Renumber(rows);
    for (const auto& song : mSongs) song->Renumber(rows);
}

void HeaderSortNode::Unlist() {
    SortNode::Unlist();
    for (const auto& song : mSongs) song->Unlist();
}

bool HeaderSortNode::IsEnabled() const {
    return std::any_of(mSongs.begin(), mSongs.end(), [](const auto& song) { return song->IsActive(); });
}
bool HeaderSortNode::IsActive() const { return TheSongSortMgr->HeadersSelectable() && IsEnabled(); }

SortNode* HeaderSortNode::GetFirstActive() {
    for (const auto& song : mSongs)
        if (SortNode* const active = song->GetFirstActive())
            return TheSongSortMgr->HeadersSelectable() ? this : active;
    return nullptr;
}

Symbol HeaderSortNode::OnSelect() {
    const Symbol refusal = Select();
    if (refusal.Null()) return TheSongSortMgr->MoveOn();
    ShowRefusal(refusal);
    return Symbol();
}

bool HeaderSortNode::IsOfAlbums() const { return TheSongSortMgr->GetCurrentSort().SortName() == "by_album"; }

// An album's medley stands for the songs that are in it.
Symbol HeaderSortNode::Select() {
    std::vector<SongSortNode*> taken;
    for (const auto& song : mSongs) taken.push_back(song.get());
    const auto medley = std::find_if(taken.begin(), taken.end(), [](const SongSortNode* song) {
        return TheSongMgr->IsMedley(song->GetToken());
    });
    if (IsOfAlbums() && medley != taken.end())
        std::erase_if(taken, [name = (*medley)->GetToken()](const SongSortNode* song) {
            return TheSongMgr->IsInMedley(song->GetToken(), name);
        });
    return SelectChildren(taken);
}

Symbol HeaderSortNode::SelectChildren(const std::vector<SongSortNode*>& taken) {
    if (taken.size() > MetaPerformer::kMaxSongs) return "fail_add_header_too_big_screen";
    std::size_t added = 0;
    bool anyInvalid = false;
    for (SongSortNode* song : taken) {
        const Symbol refusal = song->Select();
        added += refusal.Null();
        anyInvalid |= refusal == "invalid_selection_screen";
    }
    if (added == 0) return anyInvalid ? "invalid_selection_screen" : "missing_parts_screen";
    return added < taken.size() ? "incomplete_add_header_screen" : Symbol();
}

void HeaderSortNode::Text(const UIListLabel& slot, UILabel& label) const {
    if (slot.Matches("group")) return label.SetDisplayText(GetText().c_str(), true);
    if (slot.Matches("song_count") && GetSongCount() > 0)
        return label.SetTokenFmt(GetSongCount() == 1 ? "song_select_song" : "song_select_songs",
                                 GetSongCount());
    SortNode::Text(slot, label);
}

RndMat* HeaderSortNode::Mat(const UIListMesh& slot) const {
    return slot.Matches("group_bg") ? sMats.mGroup : nullptr;
}

String HeaderSortNode::GetAlbumArtPath() const {
    return IsOfAlbums() && !mSongs.empty() ? mSongs[0]->GetAlbumArtPath()
                                           : String("ui/image/song_select_header_keep.png");
}

// ---- Functions

bool FunctionSortNode::IsActive() const {
    return mToken != "play_setlist" || MetaPerformer::Current()->NextAnyIndex() != 0;
}

// One that is not in the set yet
static Symbol DrawSong() {
    static const std::vector<Symbol> sNone;
    const bool makesSet = TheSongSortMgr->GetSetlistMode();
    return TheSongMgr->GetRandomSong(*TheRovuUserMgr, MissingPartRule(), true, -1, -1,
                                     makesSet ? MetaPerformer::Current()->GetSongs() : sNone);
}

// The list may be made anew on the way, and this row with it.
Symbol FunctionSortNode::OnSelect() {
    const Symbol token = mToken;
    if (token == "make_a_setlist") {
        TheSongSortMgr->SetSetlistMode(true);
        return Symbol();
    }
    if (token == "career") TheLeaderboards.SetHighlight(token);
    if (token == "career" || token == "play_setlist") return TheSongSortMgr->MoveOn();
    const Symbol song = DrawSong();
    SortNode* const row = song.Null() ? nullptr : TheSongSortMgr->GetCurrentSort().GetNode(song, true);
    if (row) return row->OnSelect();
    ShowRefusal("no_valid_songs_screen");
    return Symbol();
}

void FunctionSortNode::Text(const UIListLabel& slot, UILabel& label) const {
    if (slot.Matches("song")) return label.SetTextToken(mToken);
    SortNode::Text(slot, label);
}

RndMat* FunctionSortNode::Mat(const UIListMesh& slot) const {
    return slot.Matches("song_bg") ? sMats.mSong : nullptr;
}

// ---- Shortcuts

void ShortcutNode::Insert(std::unique_ptr<SongSortNode> song) {
    const auto place =
        std::lower_bound(mHeaders.begin(), mHeaders.end(), song,
                         [](const auto& a, const auto& b) { return a->Compare(*b, kNodeHeader) < 0; });
    if (place != mHeaders.end() && (*place)->Compare(*song, kNodeHeader) == 0)
        return (*place)->Insert(std::move(song));
    auto header = std::make_unique<HeaderSortNode>(mToken, mLocalize, song->mCmp, this);
    header->Insert(std::move(song));
    mHeaders.insert(place, std::move(header));
}

void ShortcutNode::Insert(std::unique_ptr<HeaderSortNode> header) {
    const auto place =
        std::lower_bound(mHeaders.begin(), mHeaders.end(), header,
                         [](const auto& a, const auto& b) { return a->Compare(*b, kNodeHeader) < 0; });
    mHeaders.insert(place, std::move(header));
}

bool ShortcutNode::IsActive() const {
    return std::any_of(mHeaders.begin(), mHeaders.end(),
                       [](const auto& header) { return header->IsEnabled(); });
}

SortNode* ShortcutNode::GetFirstActive() const {
    for (const auto& header : mHeaders)
        if (SortNode* const active = header->GetFirstActive()) return active;
    return nullptr;
}

void ShortcutNode::Renumber(std::vector<SortNode*>& rows) const {
    for (const auto& header : mHeaders) {
        header->Unlist();
        header->Renumber(rows);
    }
}
