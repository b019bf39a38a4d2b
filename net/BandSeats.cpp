#include "net/BandSeats.h"

#include "core/Record.h"
#include "game/GameConfig.h"
#include "game/GameMode.h"
#include "game/RovuUserMgr.h"
#include "net/MenuHost.h"
#include "net/NetSession.h"
#include "net/SessionMgr.h"

#include <algorithm>

void BandSeats::Seats::SyncRecord(Record& record) {
    record(mLeader);
    for (UserGuid& user : mUsers) record(user);
    record(mIsJoiningAllowed);
}

BandSeats::Seats BandSeats::Now() {
    Seats seats;
    if (const RovuUser* leader = TheSessionMgr->GetLeaderUser()) seats.mLeader = leader->GetUserGuid();
    for (int slot = 0; slot < RovuUserMgr::kNumSlots; ++slot)
        if (const RovuUser* user = TheRovuUserMgr->GetUserFromSlot(slot))
            seats.mUsers[slot] = user->GetUserGuid();
    seats.mIsJoiningAllowed = TheGameConfig->IsJoiningAllowed();
    return seats;
}

bool BandSeats::HasSyncPermission() const { return mHandingOver || IsLeaderLocal(); }

bool BandSeats::Poll() {
    if (HasSyncPermission() && !TheNetSession->IsLocal()) SeatJoiners();
    LeaveIfCutOff();
    const Seats now = Now();
    if (now == mSeats) return false;
    mSeats = now;
    SetSyncDirty(~0u);
    return true;
}

// The line between two guests can break while both still reach their leader, who keeps both. The one whose
// seat comes later has to go, so that the others are the same band everywhere.
bool BandSeats::IsCutOff() const {
    const std::vector<User*>& here = TheNetSession->Users();
    for (const UserGuid& seated : mLeadersSeats.mUsers) {
        if (seated.IsNull()) continue;
        const auto user = std::ranges::find(here, seated, &User::GetUserGuid);
        if (user == here.end()) return true;
        if ((*user)->IsLocal()) return false;
    }
    return false;
}

// Not before the leader has had time to lose a player who is really gone, and never in the midst of a song.
void BandSeats::LeaveIfCutOff() {
    constexpr float kPatienceMs = 10000;
    if (HasSyncPermission()) mLeadersSeats = {};
    const auto users = TheRovuUserMgr->GetLocalRovuUsersInSession();
    if (std::ranges::any_of(users, &RovuUser::GetPlayer) || !IsCutOff()) return mCutOff.Reset();
    if (!mCutOff.Running()) mCutOff.Start();
    if (mCutOff.SplitMs() < kPatienceMs) return;
    mCutOff.Reset();
    TheMenus->TriggerDisbandEvent(kDisbandLineBroken);
}

void BandSeats::HandOver() {
    mHandingOver = true;
    Poll();
    SynchronizeIfDirty();
    mHandingOver = false;
}

// Whoever has the slot first keeps it. The others get the first free one for their controller, or any.
void BandSeats::SeatJoiners() {
    static constexpr ControllerType kSlots[] = {kControllerGuitar, kControllerDrum, kControllerMic,
                                                kControllerGuitar};
    const bool duel = TheGameMode->InMode("h2h");
    const int slots = duel ? 2 : RovuUserMgr::kNumSlots;
    std::array<bool, RovuUserMgr::kNumSlots> taken = {};
    std::vector<RovuUser*> standing;
    for (User* user : TheNetSession->Users()) {
        RovuUser* member = TheRovuUserMgr->GetRovuUser(user);
        const int slot = member->GetSlot();
        if (slot >= 0 && slot < slots && !taken[slot])
            taken[slot] = true;
        else if (slot != -1 || !member->IsLocal())
            standing.push_back(member);
    }
    for (RovuUser* user : standing) {
        int slot = 0;
        while (slot < slots && (taken[slot] || (!duel && kSlots[slot] != user->GetControllerType()))) ++slot;
        if (slot == slots)
            slot = static_cast<int>(std::find(taken.begin(), taken.begin() + slots, false) - taken.begin());
        if (slot == slots) slot = -1; // the rules let in no more than there is room for
        user->SetSlot(slot);
        if (slot != -1) taken[slot] = true;
    }
}

void BandSeats::SyncSave(BinStream& stream, unsigned) const {
    Record record(stream, Record::kSave);
    Seats(mSeats).SyncRecord(record);
}

void BandSeats::SyncLoad(BinStream& stream, unsigned) {
    Seats seats;
    Record record(stream, Record::kLoad);
    seats.SyncRecord(record);
    if (stream.Fail()) return;
    mLeadersSeats = seats;
    TheSessionMgr->SetLeader(seats.mLeader);
    for (User* user : TheNetSession->Users()) {
        if (TheRovuUserMgr->GetRovuUser(user)->GetPlayer())
            continue; // a song keeps its players where they are
        const auto seat = std::find(seats.mUsers.begin(), seats.mUsers.end(), user->GetUserGuid());
        const bool seated = seat != seats.mUsers.end();
        TheRovuUserMgr->SetSlot(user->GetUserGuid(),
                                seated ? static_cast<int>(seat - seats.mUsers.begin()) : -1);
    }
    TheGameConfig->SetJoiningAllowed(seats.mIsJoiningAllowed);
    mSeats = Now();
    TheMenus->UpdateLobby();
}
