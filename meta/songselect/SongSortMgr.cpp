#include "meta/songselect/SongSortMgr.h"

#include "core/DataArray.h"
#include "core/DataFile.h"
#include "core/Dir.h"
#include "game/GameMode.h"
#include "game/RovuUserMgr.h"
#include "game/SongMgr.h"
#include "meta/shell/InputMgr.h"
#include "meta/songselect/MetaPerformer.h"
#include "meta/songselect/SongPreview.h"
#include "meta/songselect/SongRecord.h"
#include "meta/story/TitleManager.h"
#include "net/NetSession.h"
#include "net/SessionMgr.h"
#include "online/LeaderboardsMgr.h"
#include "ui/UI.h"

#include <algorithm>

SongSortMgr* TheSongSortMgr = nullptr;

static std::unique_ptr<SongSortMgr> sManager;

const Messages<SongSortMgr> SongSortMgr::kMessages = {
    // Coming and going
    {"enter", &SongSortMgr::OnEnter},
    {"exit", &SongSortMgr::OnExit},
    {"unload", &SongSortMgr::OnUnload},
    {"move_on", &SongSortMgr::MoveOn},
    {"move_back", &SongSortMgr::MoveBack},
    {"on_cancel", &SongSortMgr::OnCancel},

    // Rows
    {"num_data", &SongSortMgr::NumData},
    {"data_index", [](SongSortMgr& self, Args args) { return self.DataIndex(args.Sym(0)); }},
    {"is_active", &SongSortMgr::IsActive},
    {"is_disabled", &SongSortMgr::IsEnabled}, // 1 for one that can be chosen, as scripts expect it

    // The highlighted row
    {"on_select",
     [](SongSortMgr& self) {
         return self.GetHighlightItem() ? self.GetHighlightItem()->OnSelect() : Symbol();
     }},
    {"set_highlighted_ix",
     [](SongSortMgr& self, Args args) { self.GetCurrentSort().SetHighlightedIx(args.Int(0)); }},
    {"get_highlight_item", &SongSortMgr::GetHighlightItem},
    {"clear_saved_highlight", [](SongSortMgr& self) { self.mSavedHighlight.clear(); }},
    {"selection_is", &SongSortMgr::SelectionIs},

    // The sort
    {"get_current_sort", [](SongSortMgr& self) { return &self.GetCurrentSort(); }},
    {"set_sort", [](SongSortMgr& self, Args args) { self.SetSort(args.Sym(0)); }},
    {"next_sort", &SongSortMgr::NextSort},
    {"set_selectable_sort", &SongSortMgr::SetSelectableSort},

    // The setlist
    {"get_setlist_mode", &SongSortMgr::GetSetlistMode},
    {"set_setlist_mode", &SongSortMgr::SetSetlistMode},
    {"are_headers_selectable", &SongSortMgr::HeadersSelectable},
};
const Properties<SongSortMgr> SongSortMgr::kProperties = {
    {"is_leaderboards", &SongSortMgr::mForLeaderboards},
    {"setlist_provider", [](SongSortMgr& self) { return &self.mSetlistProvider; }},
};

void SongSortMgr::Init() {
    sManager = TheTitleManager.CreateSongSortMgr();
    TheSongSortMgr = sManager.get();
    TheNetMessageFactory.Register<SyncSortMsg, SyncHighlightMsg, SyncSetlistModeMsg>();
}

void SongSortMgr::Terminate() {
    TheSongSortMgr = nullptr;
    sManager.reset();
}

SongSortMgr::SongSortMgr() : mSorts(MakeSongSorts()) {
    SetName("song_offer_provider", ObjectDir::sMainDir);
    TheContentMgr->RegisterCallback(this);
}

SongSortMgr::~SongSortMgr() {
    if (TheContentMgr) TheContentMgr->UnregisterCallback(this);
}

static void Tell(const char* message) { TheUI->Offer(Message(message)); }

bool SongSortMgr::InSongSelectMode(const char* mode) const {
    return TheGameMode->GetSymbol("song_select_mode") == mode;
}

// ---- Coming and going

void SongSortMgr::OnEnter() {
    mEntered = true;
    if (!mForLeaderboards && IsUserLocal()) TheNetSession->SendMsgToAll(SyncSortMsg(), kPacketReliable);
    if (!InSongSelectMode("song_select_story")) MetaPerformer::Current()->ResetSongs();
    BuildRecords();
    for (const auto& sort : mSorts) sort->BuildTree();
    GetCurrentSort().BuildSongList();
    OnSetlistModeChanged();
    // A song may stand under another header by now, as when another part's difficulty counts.
    if (!mSavedHighlight.empty() && !GetCurrentSort().SetHighlightID(mSavedHighlight))
        GetCurrentSort().SetHighlightItem(GetCurrentSort().GetNode(mSavedHighlight.back(), false));
    mSavedHighlight.clear();
    GetCurrentSort().UpdateHighlight();
}

void SongSortMgr::BuildRecords() {
    for (const auto& sort : mSorts) sort->DeleteTree();
    mRecords.clear();
    std::list<Symbol> songs;
    TheSongMgr->GetRankedSongs(songs, true, nullptr);
    for (Symbol song : songs)
        mRecords.try_emplace(song, std::make_unique<SongRecord>(TheSongMgr->Data(song)));
}

void SongSortMgr::OnExit() {
    if (const SortNode* const row = GetHighlightItem()) mSavedHighlight = row->GetID();
    MetaPerformer::Current()->SetSongSelectSync(false);
    if (!mForLeaderboards && TheInputMgr) TheInputMgr->SetUser(nullptr);
    TheSongPreview.Start(Symbol());
}

void SongSortMgr::OnUnload() {
    mEntered = false;
    for (const auto& sort : mSorts) sort->DeleteTree();
}

// Whoever may choose the songs plays here.
bool SongSortMgr::IsUserLocal() const {
    RovuUser* const chooser = MetaPerformer::Current()->SongSelectUser();
    return TheNetSession && (chooser ? chooser->IsLocal() : IsLeaderLocal());
}

// ---- The sort

void SongSortMgr::SetSort(int index) {
    if (index == mCurrentSort) return;
    const SortNode* const highlight = GetHighlightItem();
    mCurrentSort = index;
    if (IsUserLocal()) TheNetSession->SendMsgToAll(SyncSortMsg(), kPacketReliable);
    GetCurrentSort().BuildSongList();
    GetCurrentSort().SetHighlightItem(highlight);
    GetCurrentSort().UpdateHighlight();
}

void SongSortMgr::ReplaceSort(std::unique_ptr<SongSort> sort) {
    for (auto& old : mSorts)
        if (old->SortName() == sort->SortName()) return void(old = std::move(sort));
}

void SongSortMgr::SetSort(Symbol name) {
    const auto found = std::find_if(mSorts.begin(), mSorts.end(),
                                    [&](const auto& sort) { return sort->SortName() == name; });
    if (found != mSorts.end()) SetSort(static_cast<int>(found - mSorts.begin()));
}

void SongSortMgr::NextSort() {
    const int start = std::min(mCurrentSort, kNumSelectableSorts - 1);
    for (int i = 1; i <= kNumSelectableSorts; ++i) {
        const int index = (start + i) % kNumSelectableSorts;
        if (mSorts[index]->NumData() != 1) return SetSort(index);
    }
}

void SongSortMgr::SetSelectableSort() {
    if (mCurrentSort >= kNumSelectableSorts || GetCurrentSort().NumData() == 1) NextSort();
}

Symbol SongSortMgr::FindRelevantPart() const {
    const Symbol band = ScoreTypeToSym(kScoreRovu);
    if (mForLeaderboards) {
        const ScoreType type = TheLeaderboards.GetScoreType();
        return type == kScoreRovu ? band : TrackTypeToSym(ScoreTypeToTrackType(type));
    }
    const std::vector<RovuUser*> players = TheRovuUserMgr->GetParticipatingRovuUsers();
    if (players.size() > 1 && TheGameMode->InMode("qp_coop")) return band;
    const RovuUser* const leader = TheSessionMgr ? TheSessionMgr->GetLeaderUser() : nullptr;
    const bool known = leader && leader->GetControllerType() != kControllerNone;
    return known ? TrackTypeToSym(ControllerTypeToTrackType(leader->GetControllerType())) : band;
}

// Whoever plays alone scores for the instrument.
ScoreType SongSortMgr::ScoreTypeOfPlayers() const {
    if (!TheGameMode->InMode("h2h") && TheRovuUserMgr->IsMultiplayerGame()) return kScoreRovu;
    const std::vector<LocalRovuUser*> players = TheRovuUserMgr->GetLocalParticipants();
    if (players.empty()) return kScoreRovu;
    const TrackType track = ControllerTypeToTrackType(players[0]->GetControllerType());
    if (track == kTrackGuitar && mPreferBass) return kScoreBass;
    if (track == kTrackVocals && mPreferHarmony) return kScoreHarmony;
    return TrackTypeToScoreType(track);
}

// ---- The highlighted row

bool SongSortMgr::SelectionIs(Symbol kind) const {
    const SortNode* const row = GetHighlightItem();
    return row && ((kind == "song" && row->GetType() == kNodeSong) ||
                   (kind == "header" && row->GetType() == kNodeHeader));
}

void SongSortMgr::OnHighlightChanged() {
    SortNode* const row = GetHighlightItem();
    if (!row) return;
    row->OnHighlight();
    if (!TheUI->InTransition()) Tell("refresh_selected_song");
    if (!mForLeaderboards && IsUserLocal())
        TheNetSession->SendMsgToAll(SyncHighlightMsg(*row), kPacketReliable);
}

void SongSortMgr::ContentMounted(const char* pack, const char*) {
    if (mEntered && GetHighlightItem()) GetHighlightItem()->OnContentMounted(pack);
}

// ---- The setlist

bool SongSortMgr::GetSetlistMode() const {
    return !mForLeaderboards && MetaPerformer::Current()->NumSongs() > 0;
}

bool SongSortMgr::HeadersSelectable() const {
    return !InSongSelectMode("song_select_story") && !InSongSelectMode("song_select_practice") &&
           TheGameMode->Value("player_arrangement") != 1 && !mForLeaderboards &&
           MetaPerformer::Current()->NumSongs() == 0;
}

// A new setlist has a place for every song that can be played.
void SongSortMgr::SetSetlistMode(bool on) {
    MetaPerformer& set = *MetaPerformer::Current();
    if (on) {
        std::list<Symbol> valid;
        const MissingPartType rule = MissingPartRule();
        TheSongMgr->GetValidSongs(*TheRovuUserMgr, rule, true, valid, -1, -1);
        const int places = std::min<int>(MetaPerformer::kMaxSongs, std::ssize(valid));
        for (int i = 0; i < places; ++i) set.SelectSong(i, "any");
    } else {
        set.ResetSongs();
    }
    TheSyncStore.Poll();
    OnSetlistModeChanged();
}

void SongSortMgr::OnSetlistModeChanged() {
    GetCurrentSort().BuildSongList();
    GetCurrentSort().UpdateHighlight();
    Tell("on_change_setlist_mode");
    Tell("update_held_buttons");
    if (IsUserLocal()) TheNetSession->SendMsgToAll(SyncSetlistModeMsg(), kPacketReliable);
}

void SongSortMgr::OnSetlistChanged() {
    GetCurrentSort().BuildSongList();
    GetCurrentSort().UpdateHighlight();
    Tell("refresh_setlist");
}

void SongSortMgr::OnSonglistChanged() { Tell("refresh_songlist"); }

// ---- Onwards

// Another console leads: its song-select panel is told. False when this one leads.
bool SongSortMgr::TellLeader(const char* message) const {
    if (IsLeaderLocal()) return false;
    if (TheInputMgr) TheInputMgr->SetUser(nullptr);
    TheSyncStore.Poll();
    const DataArrayPtr command(DataNode(Symbol("song_select_panel")), DataNode(Symbol(message)));
    TheNetSession->SendMsg(TheSessionMgr->GetLeaderUser(), DataArrayMsg(command), kPacketReliable);
    return true;
}

Symbol SongSortMgr::MoveOn() {
    MetaPerformer& set = *MetaPerformer::Current();
    if (mForLeaderboards) return "leaderboards_screen";
    if (set.NumSongs() > 0) set.OnFinalizeSetlist();
    if (InSongSelectMode("song_select_quickplay")) {
        constexpr char kMoveOn[] = "move_on_quickplay";
        Yrn::Object* const panel = ObjectDir::sMainDir->FindObject("song_select_panel");
        if (!TellLeader(kMoveOn) && panel) panel->HandleType(Message(kMoveOn));
        return Symbol();
    }
    if (InSongSelectMode("song_select_leaderboards")) return Symbol();
    return TheGameMode->GetSymbol("ready_screen");
}

void SongSortMgr::MoveBack() { TellLeader("move_back_quickplay"); }

DataNode SongSortMgr::OnCancel() {
    MetaPerformer& set = *MetaPerformer::Current();
    if (!GetSetlistMode()) return DataNode::Unhandled();
    if (set.PreviousSongSelection() < 0) {
        if (InSongSelectMode("song_select_story")) return DataNode::Unhandled();
        SetSetlistMode(false);
        return 0;
    }
    set.RevertSongSelection();
    if (set.NextAnyIndex() == 0) set.ClearVenue();
    OnSetlistChanged();
    return 0;
}

// ---- Rows

SortNode* SongSortMgr::GetRow(int data) const {
    return data >= 0 && data < NumData() ? GetCurrentSort().GetSongList()[data] : nullptr;
}

int SongSortMgr::NumData() const { return static_cast<int>(GetCurrentSort().GetSongList().size()); }
Symbol SongSortMgr::DataSymbol(int data) const { return GetRow(data) ? GetRow(data)->GetToken() : Symbol(); }
bool SongSortMgr::IsActive(int data) const { return GetRow(data) && GetRow(data)->IsActive(); }
bool SongSortMgr::IsEnabled(int data) const { return GetRow(data) && GetRow(data)->IsEnabled(); }

void SongSortMgr::Text(int, int data, UIListLabel* slot, UILabel* label) const {
    if (const SortNode* row = GetRow(data)) row->Text(*slot, *label);
}
RndMat* SongSortMgr::Mat(int, int data, UIListMesh* slot) const {
    const SortNode* const row = GetRow(data);
    return row ? row->Mat(*slot) : nullptr;
}
void SongSortMgr::Custom(int, int data, UIListCustom* slot, Yrn::Object* object) const {
    if (const SortNode* row = GetRow(data)) row->Custom(*slot, object);
}

// What has just been chosen cannot be chosen again, but is read on its lit sign until the next screen comes.
UIListWidgetState SongSortMgr::ElementStateOverride(int, int data, UIListWidgetState state) const {
    const SortNode* const row = GetRow(data);
    return row && row == GetHighlightItem() ? kUIListWidgetHighlight : state;
}
UIComponent::State SongSortMgr::ComponentStateOverride(int, int data, UIComponent::State state) const {
    return IsEnabled(data) ? state : UIComponent::kDisabled;
}

// ---- To the other consoles

bool SongSelectMsg::IsAllowedFrom(unsigned station) const {
    if (!TheSongSortMgr || !TheSongSortMgr->IsEntered()) return false;
    const MetaPerformer& set = *MetaPerformer::Current();
    const RovuUser* const chooser = set.SongSelectUser();
    return chooser ? chooser->StationID() == station : set.IsSyncAllowedFrom(station);
}

SyncSortMsg::SyncSortMsg() {
    if (TheSongSortMgr) mSort = TheSongSortMgr->GetCurrentSort().SortName();
}
void SyncSortMsg::Dispatch() { TheSongSortMgr->SetSort(mSort); }

// (shortcut header song), (shortcut header) or (function)
SyncHighlightMsg::SyncHighlightMsg(const SortNode& row)
    : mID([&row](BinStream& stream) {
          const std::vector<Symbol> id = row.GetID();
          const DataArrayPtr array(new DataArray(static_cast<int>(id.size())));
          for (int i = 0; i < array->Size(); ++i) array->Node(i) = DataNode(id[i]);
          stream << array.Get();
      }) {}

void SyncHighlightMsg::Dispatch() {
    constexpr int kLongest = 4;
    NetBlock::Reader stream(mID);
    const DataArrayPtr array(DataReadRecord(stream, ScriptTrust::kOutside));
    if (array->Size() > kLongest) return;
    std::vector<Symbol> id;
    for (int i = 0; i < array->Size(); ++i)
        if (array->Type(i) == kDataSymbol) id.push_back(array->LiteralSym(i));
    if (std::ssize(id) == array->Size() && TheSongSortMgr->GetCurrentSort().SetHighlightID(id))
        TheSongSortMgr->OnHighlightChanged();
}

void SyncSetlistModeMsg::Dispatch() { TheSongSortMgr->OnSetlistModeChanged(); }
