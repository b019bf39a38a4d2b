#include "meta/songselect/MetaPerformer.h"

#include "core/Config.h"
#include "core/Contains.h"
#include "core/DataArray.h"
#include "core/DataUtl.h"
#include "core/Dir.h"
#include "core/Rand.h"
#include "game/GameMode.h"
#include "game/RovuUserMgr.h"
#include "game/SongMgr.h"
#include "meta/profile/ProfileMgr.h"
#include "meta/story/Story.h"
#include "meta/story/StoryPerformer.h"
#include "net/MenuHost.h"
#include "net/NetSession.h"
#include "net/SessionMgr.h"
#include "online/Vessary.h"
#include "synth/Synth.h"

#include <algorithm>

// ---- The one in force

namespace {

// Scripts and the game reach whichever performer is the present one through this.
class MetaPerformerHook : public Yrn::Object, public SetlistHost {
    OBJECT_MIXIN(MetaPerformerHook, "MetaPerformerHook");

public:
    MetaPerformerHook() : mQuickplay(*TheSongMgr) {
        SetName("meta_performer", ObjectDir::sMainDir);
        TheSetlist.Provide(this);
    }
    ~MetaPerformerHook() override { TheSetlist.Provide(nullptr); }

    MetaPerformer& Get() {
        MetaPerformer* const story = TheStory ? TheStory->GetPerformer() : nullptr;
        return story && TheGameMode->InMode("story") ? *story : mQuickplay;
    }
    const MetaPerformer& Get() const { return const_cast<MetaPerformerHook*>(this)->Get(); }

    Symbol Song() const override { return Get().Song(); }
    bool SongEndsWithEndgameSequence() const override { return Get().SongEndsWithEndgameSequence(); }
    WinMetric GetWinMetric() const override { return Get().GetWinMetric(); }
    bool GetNoOverdrive() const override { return Get().GetNoOverdrive(); }
    bool GetNoCrowdMeter() const override { return Get().GetNoCrowdMeter(); }
    bool GetNoBackFromBrink() const override { return Get().GetNoBackFromBrink(); }
    bool IsNoFailActive() const override { return Get().IsNoFailActive(); }
    PersistentGameData* GetPersistentGameData() override { return Get().GetPersistentGameData(); }
    bool IsNowUsingVocalHarmony() const override { return Get().IsNowUsingVocalHarmony(); }
    void OnSongStarts() override { Get().OnSongStarts(); }
    void SetPlayerFailed() override { Get().SetPlayerFailed(); }
    void SetAttemptedChapter() override { Get().SetAttemptedChapter(); }

protected:
    DataNode Unanswered(DataArray* message, bool warn) override {
        const DataNode answer = Get().Offer(message);
        return answer.Type() != kDataUnhandled ? answer : Yrn::Object::Unanswered(message, warn);
    }

private:
    QuickplayPerformer mQuickplay;
};

const Messages<MetaPerformerHook> MetaPerformerHook::kMessages = {
    {"current", [](MetaPerformerHook& self) { return &self.Get(); }},
};
const Properties<MetaPerformerHook> MetaPerformerHook::kProperties;

std::unique_ptr<MetaPerformerHook> sScriptHook;

// The songs of a set that are known: neither left open nor to chance.
bool IsConcrete(Symbol song) { return !song.Null() && song != "any" && song != "random"; }

} // namespace

void MetaPerformer::Init() { sScriptHook = std::make_unique<MetaPerformerHook>(); }
void MetaPerformer::Terminate() { sScriptHook.reset(); }
MetaPerformer* MetaPerformer::Current() { return sScriptHook ? &sScriptHook->Get() : nullptr; }

// ---- The script's face

const Messages<MetaPerformer> MetaPerformer::kMessages = {
    // The songs
    {"num_songs", &MetaPerformer::NumSongs},
    {"num_completed", &MetaPerformer::NumCompleted},
    {"song", &MetaPerformer::Song},
    {"indexed_song", &MetaPerformer::GetSong},
    {"song_artist", [](MetaPerformer& self) { return self.mCatalogue.SongArtist(self.Song()); }},
    {"get_completed_song", &MetaPerformer::GetCompletedSong},
    {"is_first_song", &MetaPerformer::IsFirstSong},
    {"is_last_song", &MetaPerformer::IsLastSong},
    {"is_set_complete", &MetaPerformer::IsSetComplete},
    {"next_any_index", &MetaPerformer::NextAnyIndex},
    {"set_any_song", &MetaPerformer::SetAnySong},
    {"previous_song_selection", &MetaPerformer::PreviousSongSelection},
    {"revert_song_selection", &MetaPerformer::RevertSongSelection},
    {"finalize_setlist", &MetaPerformer::OnFinalizeSetlist},
    {"reset_songs", &MetaPerformer::ResetSongs},

    // The venue
    {"get_venue", &MetaPerformer::GetVenue},
    {"set_venue", &MetaPerformer::SetVenue},
    {"choose_venue_for_next_song", &MetaPerformer::ChooseVenueForNextSong},
    {"is_next_song_in_different_venue", &MetaPerformer::IsNextSongInDifferentVenue},
    {"use_bonus_outfit",
     [](MetaPerformer& self) {
         return self.mUseBonusOutfit || DataVariable("cheat.use_bonus_outfit").NotNull();
     }},

    // Who can play it
    {"part_plays_in_set", &MetaPerformer::PartPlaysInSet},
    {"part_plays_in_song", &MetaPerformer::PartPlaysInSong},
    {"is_set_playable_with_parts", &MetaPerformer::IsSetPlayableWithParts},
    {"disband_if_bad_configuration", &MetaPerformer::DisbandIfBadConfiguration},
    {"set_has_vocal_harmony", &MetaPerformer::SetHasVocalHarmony},
    {"set_harmony_override", [](MetaPerformer& self, Args args) { self.mHarmonyOverride = args.Bool(0); }},
    {"is_now_using_vocal_harmony", &MetaPerformer::IsNowUsingVocalHarmony},

    // Rules
    {"is_no_fail_active", &MetaPerformer::IsNoFailActive},
    {"use_no_fail", &MetaPerformer::SetUseNoFail},
    {"is_possible_to_fail", &MetaPerformer::IsPossibleToFail},
    {"win_metric", &MetaPerformer::GetWinMetric},
    {"is_winning", &MetaPerformer::IsWinning},
    {"min_difficulty_select", &MetaPerformer::MinDifficultySelect},
    {"is_using_persistent_data", [](MetaPerformer& self) { return self.GetPersistentGameData() != nullptr; }},

    // Playing it
    {"trigger_song_completion", &MetaPerformer::TriggerSongCompletion},
    {"advance_song", &MetaPerformer::AdvanceSong},
    {"get_total_stars_capped", &MetaPerformer::GetTotalStarsCapped},
    {"clear_star_info", [](MetaPerformer& self) { self.mCompleted.clear(); }},
    {"has_poltiva_data", [](MetaPerformer& self) { return self.GetPoltiva() != nullptr; }},
    {"get_poltiva",
     [](MetaPerformer& self) { return self.GetPoltiva() ? self.GetPoltiva()->Str() : String(); }},

    // Whose turn it is
    {"has_sync_permission", [](MetaPerformer& self) { return self.HasSyncPermission(); }},
    {"song_select_user", &MetaPerformer::SongSelectUser},
    {"advance_song_select_user", &MetaPerformer::AdvanceSongSelectUser},
    {"set_song_select_sync", &MetaPerformer::SetSongSelectSync},

    {"vessary_op_complete_msg",
     [](MetaPerformer& self, Args args) {
         self.OnScoreSent(args.Int(0) != 0);
         return 1;
     }},
    {"mode_changed",
     [](MetaPerformer& self) {
         self.OnModeChanged();
         return 1;
     }},
};
const Properties<MetaPerformer> MetaPerformer::kProperties;

const Messages<QuickplayPerformer> QuickplayPerformer::kMessages = {
    // {meta_performer set_song lanterns 2}; without a place the song is the whole set
    {"set_song",
     [](QuickplayPerformer& self, Args args) {
         if (args.Size() < 2) self.ResetSongs();
         self.SelectSong(args.Int(1, 0), args.Sym(0));
     }},
    {"set_songs",
     [](QuickplayPerformer& self, Args args) {
         const DataArray* list = args.Array(0);
         std::vector<Symbol> songs;
         for (int i = 0; list && i < list->Size(); ++i) songs.push_back(list->Sym(i));
         self.SetSongs(songs);
     }},
    {"restart", &QuickplayPerformer::Restart},
    {"sync_now", [](QuickplayPerformer&) { TheSyncStore.Poll(); }},
    {"get_venue_select_type", [](QuickplayPerformer& self) { return self.mVenueSelectType; }},
    {"set_venue_select_type",
     [](QuickplayPerformer& self, Args args) { self.mVenueSelectType = args.Int(0); }},
};
const Properties<QuickplayPerformer> QuickplayPerformer::kProperties;

MetaPerformer::MetaPerformer(const SongMgr& catalogue, const char* tag)
    : Synchronizable(tag), mCatalogue(catalogue) {
    if (TheGameMode) TheGameMode->AddSink(this, "mode_changed");
}

MetaPerformer::~MetaPerformer() {
    Vessary.CancelOutstandingCalls(this);
    if (TheGameMode) TheGameMode->RemoveSink(this, "mode_changed");
}

void MetaPerformer::OnModeChanged() {
    if (TheSynth)
        TheSynth->GetMicClientMapper()->SetNumberOfPlayers(TheGameMode->Value("local_vocalist_player_count"));
}

// ---- The songs

bool MetaPerformer::SongInSet(Symbol song) const { return Contains(mSongs, song); }

int MetaPerformer::NextAnyIndex() const {
    const auto open = std::find(mSongs.begin(), mSongs.end(), Symbol("any"));
    return open == mSongs.end() ? -1 : static_cast<int>(open - mSongs.begin());
}

void MetaPerformer::ResetSongs() {
    mSongs.clear();
    mCompleted.clear();
    mPoltiva.reset();
    MakeDirty();
}

// A leader at another machine may have had it another way.
void MetaPerformer::Clear() {
    SetUseNoFail(mWantsNoFail);
    MetaPerformer::ClearVenue();
    ResetSongs();
}

void MetaPerformer::AdvanceSong(int stars) { mCompleted.push_back(stars); }

int MetaPerformer::GetTotalStarsCapped() const {
    int total = 0;
    for (int stars : mCompleted) total += std::min(stars, 5);
    return total;
}

// ---- The venue

void MetaPerformer::SetVenue(Symbol venue) {
    mVenue = venue;
    if (!IsFirstSong()) return;
    mUseBonusOutfit = ShouldUseBonusOutfit(venue);
    MakeDirty();
}

void MetaPerformer::ClearVenue() {
    mVenue = Symbol();
    MakeDirty();
}

// Nobody has chosen it, so that it does not stay for later sets.
void MetaPerformer::ChooseVenueForNextSong() { MetaPerformer::SetVenue(mCatalogue.Venue(Song())); }

// The first player who has earned the outfit decides, with a toss of a coin.
bool MetaPerformer::ShouldUseBonusOutfit(Symbol venue) {
    const std::vector<LocalRovuUser*> users = TheRovuUserMgr->GetLocalParticipants();
    const bool earned = std::any_of(users.begin(), users.end(), [&](const LocalRovuUser* user) {
        const Profile* profile = TheProfileMgr.GetSaveData(user, false);
        return profile && profile->IsBonusOutfitUnlocked(venue);
    });
    return earned && RandomInt(0, 2) != 0;
}

// Whether the way to the present song, or to the one behind it, leads to another place.
bool MetaPerformer::IsNextSongInDifferentVenue(bool current) const {
    if (mVenue == "dreamscape") return true;
    if (const DataArray* songs = SystemConfig("song_mgr", "always_do_venue_transition_songs")) {
        if (songs->Size() == 2 && songs->Type(1) == kDataArray) songs = songs->Array(1);
        for (Symbol song : {Song(), GetCompletedSong()})
            if (!song.Null() && songs->Contains(song)) return true;
    }
    const Symbol next = GetSong(NumCompleted() + (current ? 0 : 1));
    return !next.Null() && mCatalogue.Venue(next) != mVenue;
}

// ---- Who can play it

bool MetaPerformer::PartPlaysInSong(Symbol part) const { return mCatalogue.PartPlaysInSong(Song(), part); }

// A song that is not known yet may have any part.
bool MetaPerformer::PartPlaysInSet(Symbol part) const {
    return std::any_of(mSongs.begin(), mSongs.end(), [&](Symbol song) {
        return !IsConcrete(song) || mCatalogue.SongPartRank(song, part) != 0;
    });
}

bool MetaPerformer::IsSetPlayableWithParts(bool drum, bool vocals, bool guitar, bool bass) const {
    const std::pair<bool, const char*> parts[] = {
        {drum, "drum"}, {vocals, "vocals"}, {guitar, "guitar"}, {bass, "bass"}};
    return std::all_of(mSongs.begin(), mSongs.end(), [&](Symbol song) {
        return !IsConcrete(song) || std::any_of(std::begin(parts), std::end(parts), [&](const auto& part) {
            return part.first && mCatalogue.SongPartRank(song, part.second) != 0;
        });
    });
}

// Who holds a guitar may yet choose the bass. With two of them both parts are there; with one, either.
// Drummers and singers have no choice.
bool MetaPerformer::DisbandIfBadConfiguration() const {
    const std::vector<RovuUser*> users = TheRovuUserMgr->GetRovuUsersInSession();
    bool plays[kNumPlayedTracks] = {};
    int undecided = 0;
    for (RovuUser* user : users) {
        TrackType track = user->GetTrackType();
        const ControllerType controller = user->GetControllerType();
        if (track == kTrackNone && (controller == kControllerDrum || controller == kControllerMic))
            track = ControllerTypeToTrackType(controller);
        if (track == kTrackNone)
            ++undecided;
        else
            plays[track] = true;
    }
    const auto playable = [&](bool guitar, bool bass) {
        return IsSetPlayableWithParts(plays[kTrackDrum], plays[kTrackVocals], guitar, bass);
    };
    const bool guitar = plays[kTrackGuitar], bass = plays[kTrackBass];
    const bool good = undecided == 2   ? playable(true, true)
                      : undecided == 1 ? playable(true, bass) || playable(guitar, true)
                                       : playable(guitar, bass);
    if (!good) TheMenus->TriggerDisbandEvent(kDisbandUnplayableSet);
    return !good;
}

bool MetaPerformer::SetHasVocalHarmony() const {
    return std::any_of(mSongs.begin(), mSongs.end(),
                       [&](Symbol song) { return IsConcrete(song) && mCatalogue.HasVocalHarmony(song); });
}

bool MetaPerformer::IsNowUsingVocalHarmony() const {
    if (!mCatalogue.HasVocalHarmony(Song()) || !TheGameMode->Has("allow_vocal_harmony")) return false;
    if (mHarmonyOverride) return true;
    const std::vector<RovuUser*> users = TheRovuUserMgr->GetParticipatingRovuUsers();
    const auto singer = std::find_if(users.begin(), users.end(), [](const RovuUser* user) {
        return user->GetTrackType() == kTrackVocals;
    });
    return singer != users.end() && (*singer)->GetPreferredScoreType() == kScoreHarmony;
}

// ---- Rules

bool MetaPerformer::GetNoCrowdMeter() const { return TheGameMode->Has("no_crowd_meter"); }
bool MetaPerformer::IsNoFailActive() const { return mNoFail && TheGameMode->InMode("qp_coop"); }

void MetaPerformer::SetUseNoFail(bool noFail) {
    mWantsNoFail = noFail;
    if (noFail == mNoFail) return;
    mNoFail = noFail;
    MakeDirty();
}

// Nobody fails on the easiest difficulty.
bool MetaPerformer::IsPossibleToFail() const {
    if (IsNoFailActive()) return false;
    const std::vector<RovuUser*> users = TheRovuUserMgr->GetParticipatingRovuUsers();
    return std::any_of(users.begin(), users.end(), [](const RovuUser* user) {
        return user->GetDifficulty() > kDifficultyEasy || !TheSession->HasUser(user);
    });
}

// ---- The copies

void MetaPerformer::SyncSave(BinStream& stream, unsigned) const {
    stream << mVenue << mSongs << mCompleted << mNoFail << mUseBonusOutfit;
}

bool MetaPerformer::LoadState(BinStream& stream, State& state) {
    stream >> state.mVenue >> state.mSongs >> state.mCompleted >> state.mNoFail >> state.mUseBonusOutfit;
    if (state.mCompleted.size() > state.mSongs.size()) stream.SetFail();
    // A venue's name leads to its files.
    const DataArray* const venues = SystemConfig("venues");
    if (!venues || !venues->Contains(state.mVenue)) state.mVenue = Symbol();
    return !stream.Fail();
}

void MetaPerformer::SyncLoad(BinStream& stream, unsigned) {
    State state;
    if (LoadState(stream, state)) Assign(std::move(state));
}

void MetaPerformer::Assign(State state) {
    mVenue = state.mVenue;
    mSongs = std::move(state.mSongs);
    mCompleted = std::move(state.mCompleted);
    mUseBonusOutfit = state.mUseBonusOutfit;
    if (state.mNoFail == mNoFail) return;
    mNoFail = state.mNoFail;
    Export(Message("update_no_fail"), false);
}

void MetaPerformer::OnSynchronized(unsigned) {
    static const DataArrayPtr kCommand(DataNode(Symbol("update_meta_performer")));
    kCommand->Execute();
}

// ---- Quick play

void QuickplayPerformer::SetSongs(const std::vector<Symbol>& songs) {
    ResetSongs();
    mSongs = songs;
    MakeDirty();
}

void QuickplayPerformer::SelectSong(int index, Symbol song) {
    if (index < 0 || index > NumSongs()) return;
    if (index == NumSongs())
        mSongs.push_back(song);
    else
        mSongs[index] = song;
    ChooseVenue();
    MakeDirty();
}

int QuickplayPerformer::PreviousSongSelection() const {
    int i = NumSongs() - 1;
    while (i >= 0 && mSongs[i] == "any") --i;
    return i;
}

void QuickplayPerformer::RevertSongSelection() {
    const int last = PreviousSongSelection();
    if (last < 0) return;
    mSongs[last] = "any";
    MakeDirty();
    TheSyncStore.Poll();
}

void QuickplayPerformer::OnFinalizeSetlist() {
    if (NextAnyIndex() >= 0) mSongs.resize(NextAnyIndex());
    MakeDirty();
}

void QuickplayPerformer::ResetSongs() {
    MetaPerformer::ResetSongs();
    if (mVenueSelectType != kVenueChosen) ClearVenue();
}

void QuickplayPerformer::Clear() {
    MetaPerformer::Clear();
    mSongSelectSlot = 0;
    mVenueSelectType = kVenueOfFirstSong;
}

void QuickplayPerformer::SetVenue(Symbol venue) {
    mVenueSelectType = kVenueChosen;
    MetaPerformer::SetVenue(venue);
}

void QuickplayPerformer::ChooseVenue() {
    if (!mVenue.Null()) return;
    const Symbol first = GetSong(0);
    const bool fromSong = mVenueSelectType == kVenueOfFirstSong && first != "any";
    MetaPerformer::SetVenue(fromSong ? mCatalogue.Venue(first) : Symbol());
}

void QuickplayPerformer::AdvanceSong(int stars) {
    MetaPerformer::AdvanceSong(stars);
    MakeDirty();
}

void QuickplayPerformer::Restart() {
    mCompleted.clear();
    ForgetPoltiva();
    MakeDirty();
    TheSyncStore.Poll();
}

// ---- Quick play: whose turn it is to choose

RovuUser* QuickplayPerformer::SongSelectUser() const {
    if (!TheNetSession || TheNetSession->IsLocal() || TheNetSession->IsDisabled()) return nullptr;
    for (int i = 0; i < RovuUserMgr::kNumSlots; ++i)
        if (RovuUser* user = TheRovuUserMgr->GetUserFromSlot((mSongSelectSlot + i) % RovuUserMgr::kNumSlots))
            return user;
    return nullptr;
}

void QuickplayPerformer::AdvanceSongSelectUser() {
    if (const RovuUser* user = SongSelectUser())
        mSongSelectSlot = (user->GetSlot() + 1) % RovuUserMgr::kNumSlots;
    MakeDirty();
}

bool QuickplayPerformer::HasSyncPermission() const {
    RovuUser* const chooser = mSongSelectSync ? SongSelectUser() : nullptr;
    return chooser ? chooser->IsLocal() : IsLeaderLocal();
}

// The turn may pass on while a change is still on its way.
bool QuickplayPerformer::IsSyncAllowedFrom(unsigned station) const {
    const RovuUser* const chooser = SongSelectUser();
    return (chooser && chooser->StationID() == station) || MetaPerformer::IsSyncAllowedFrom(station);
}

void QuickplayPerformer::SyncSave(BinStream& stream, unsigned mask) const {
    MetaPerformer::SyncSave(stream, mask);
    stream << mSongSelectSlot;
}

void QuickplayPerformer::SyncLoad(BinStream& stream, unsigned) {
    State state;
    int slot;
    LoadState(stream, state);
    stream >> slot;
    if (slot < 0 || slot >= RovuUserMgr::kNumSlots) stream.SetFail();
    if (stream.Fail()) return;
    mSongSelectSlot = slot;
    Assign(std::move(state));
}
