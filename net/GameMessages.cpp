#include "net/GameMessages.h"

#include "core/Compress.h"
#include "core/DataArray.h"
#include "core/Dir.h"
#include "core/MemStream.h"
#include "game/Game.h"
#include "game/Player.h"
#include "game/RovuUserMgr.h"
#include "game/SongMgr.h"
#include "net/MenuHost.h"
#include "net/SessionMgr.h"
#include "net/SongSyncPanel.h"
#include "net/SyncGameStartPanel.h"
#include "system/PlatformMgr.h"
#include "ui/UIMsgs.h"

#include <functional>

static void RunScriptFunction(Symbol name) { DataArrayPtr(DataNode(name))->Execute(); }

void RegisterGameMessages() {
    TheNetMessageFactory
        .Register<PlayerGameplayMsg, RestartGameMsg, PlayerStatsMsg, SetUserTrackTypeMsg,
                  SetUserDifficultyMsg, ReassignUserTrackTypeMsg, H2HSetTrackTypesMsg, ReadyForSongsMsg,
                  LocalSongsMsg, SharedSongsMsg, SetUpMicsMsg, StartGameReadyMsg>();
}

// ---- What happens to a player

PlayerGameplayMsg::PlayerGameplayMsg(const User* user, int opcode, int a, int b, int c)
    : mUser(user->GetUserGuid()), mOpcode(static_cast<unsigned char>(opcode)), mA(a), mB(b), mC(c) {}

// A player understands nothing before its track is there, and a machine may be slower to load than others.
static RovuUser* FindPlayingUser(const UserGuid& id) {
    RovuUser* const user = TheRovuUserMgr->TryGetRovuUser(id);
    const bool hasLoaded = TheGame && (!TheGame->IsWaiting() || TheGame->IsReady());
    return hasLoaded && user && user->GetPlayer() ? user : nullptr;
}

void PlayerGameplayMsg::Dispatch() {
    RovuUser* user = FindPlayingUser(mUser);
    auto* delegator = ObjectDir::sMainDir->TryFind<Yrn::Object>("net_gameplay_delegator");
    if (!user || !delegator) return;
    const DataArrayPtr message(new DataArray(7));
    message->Node(1) = DataNode(Symbol("incoming_msg"));
    message->Node(2) = DataNode(mOpcode);
    message->Node(3) = DataNode(static_cast<Yrn::Object*>(user));
    message->Node(4) = DataNode(mA);
    message->Node(5) = DataNode(mB);
    message->Node(6) = DataNode(mC);
    delegator->Send(message);
}

void RestartGameMsg::Dispatch() {
    if (!TheGame) return;
    ThePlatformMgr.SetIsRestarting(true);
    RunScriptFunction("game_restart");
}

PlayerStatsMsg::PlayerStatsMsg(const User* user, int score, const Stats& stats)
    : mUser(user->GetUserGuid()), mScore(score), mStats(stats) {}

void PlayerStatsMsg::SyncRecord(Record& record) {
    record(mUser, mScore);
    if (record.Saving())
        mStats.SaveForEndGame(record.Stream());
    else if (!mStats.LoadForEndGame(record.Stream()))
        record.Stream().SetFail();
}

void PlayerStatsMsg::Dispatch() {
    if (const RovuUser* user = FindPlayingUser(mUser)) user->GetPlayer()->SetStats(mScore, mStats);
}

// ---- Who plays what. That stands while a song is played.

static RovuUser* FindLocalUserToChange(const UserGuid& id) {
    RovuUser* user = TheRovuUserMgr->TryGetRovuUser(id);
    return user && user->IsLocal() && !user->GetPlayer() && TheSession->HasUser(user) ? user : nullptr;
}

SetUserTrackTypeMsg::SetUserTrackTypeMsg(const User* user, Symbol track)
    : mUser(user->GetUserGuid()), mTrack(track) {}

void SetUserTrackTypeMsg::Dispatch() {
    if (RovuUser* user = FindLocalUserToChange(mUser)) user->SetTrackType(mTrack);
}

SetUserDifficultyMsg::SetUserDifficultyMsg(const User* user, Symbol difficulty)
    : mUser(user->GetUserGuid()), mDifficulty(difficulty) {}

void SetUserDifficultyMsg::Dispatch() {
    if (RovuUser* user = FindLocalUserToChange(mUser)) user->SetDifficulty(mDifficulty);
}

ReassignUserTrackTypeMsg::ReassignUserTrackTypeMsg(const User* user, int track)
    : mUser(user->GetUserGuid()), mTrack(track) {}

void ReassignUserTrackTypeMsg::Dispatch() {
    RovuUser* user = FindLocalUserToChange(mUser);
    if (user && mTrack >= 0 && mTrack <= kTrackNone) user->SetTrackType(static_cast<TrackType>(mTrack));
    TheMenus->UpdateMultiFocusScreen();
}

void H2HSetTrackTypesMsg::Dispatch() { RunScriptFunction("h2h_set_track_types"); }

void SetUpMicsMsg::Dispatch() { TellUI(Message("setup_mics", int(mMics[0]), int(mMics[1]), int(mMics[2]))); }

// ---- Songs

static constexpr int kMaxSongBlock = 1 << 20;

static std::vector<int> IdsOf(const std::vector<Symbol>& songs) {
    std::vector<int> ids;
    for (Symbol song : songs) ids.push_back(TheSongMgr->GetSongIDFromShortName(song));
    return ids;
}

// Those that this console knows.
static std::vector<Symbol> NamesOf(const std::vector<int>& ids) {
    std::vector<Symbol> songs;
    for (int id : ids) {
        const Symbol song = TheSongMgr->TryGetShortNameFromSongID(id);
        if (!song.Null()) songs.push_back(song);
    }
    return songs;
}

// A record of its own, deflated: its size before and after, then the bytes.
static void SyncCompressed(Record& record, const std::function<void(Record&)>& sync) {
    BinStream& stream = record.Stream();
    MemStream plain;
    std::vector<char> packed;
    if (record.Saving()) {
        Record inner(plain, Record::kSave);
        sync(inner);
        packed.resize(plain.Size() + plain.Size() / 1000 + 64);
        int size = static_cast<int>(packed.size());
        CompressMem(plain.Buffer(), plain.Size(), packed.data(), size);
        stream << plain.Size() << size;
        return stream.Write(packed.data(), size);
    }
    int plainSize;
    stream >> plainSize;
    packed.resize(stream.ReadCount());
    stream.Read(packed.data(), static_cast<int>(packed.size()));
    if (plainSize < 0 || plainSize > kMaxSongBlock) return stream.SetFail();
    plain.Resize(plainSize);
    int inflated = plainSize;
    if (!DecompressMem(packed.data(), static_cast<int>(packed.size()), plain.Buffer(), inflated) ||
        inflated != plainSize)
        return stream.SetFail();
    Record inner(plain, Record::kLoad);
    sync(inner);
    if (plain.Fail()) stream.SetFail();
}

LocalSongsMsg::LocalSongsMsg(const std::vector<UserGuid>& users, const std::vector<Symbol>& songs)
    : mUsers(users), mSongs(IdsOf(songs)) {}

void LocalSongsMsg::SyncRecord(Record& record) {
    SyncCompressed(record, [this](Record& block) {
        auto count = static_cast<unsigned char>(mUsers.size());
        block(count);
        mUsers.resize(count);
        for (UserGuid& user : mUsers) block(user);
        block(mSongs);
    });
}

void LocalSongsMsg::Dispatch() {
    if (!SongSyncPanel::Instance() || !IsLeaderLocal()) return;
    TheSongMgr->ProcessRemoteSharedSongs(NamesOf(mSongs));
    SongSyncPanel::Instance()->ProcessedSongs(mUsers);
}

SharedSongsMsg::SharedSongsMsg(const std::vector<Symbol>& songs) : mSongs(IdsOf(songs)) {}

void SharedSongsMsg::SyncRecord(Record& record) {
    SyncCompressed(record, [this](Record& block) { block(mSongs); });
}

void SharedSongsMsg::Dispatch() {
    TheSongMgr->SyncSharedSongs(NamesOf(mSongs));
    if (SongSyncPanel::Instance()) SongSyncPanel::Instance()->SyncedSongs();
}

void ReadyForSongsMsg::Dispatch() {
    if (SongSyncPanel::Instance()) SongSyncPanel::Instance()->ReadyForSongs();
}
