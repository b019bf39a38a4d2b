#include "net/LockStepMgr.h"

#include "core/Contains.h"
#include "core/Dir.h"
#include "game/RovuUserMgr.h"
#include "net/NetSession.h"

#include <algorithm>
#include <set>

const Messages<LockStepMgr> LockStepMgr::kMessages = {
    {"start_lock", [](LockStepMgr& manager) { manager.StartLock(); }},
    {"in_lock", &LockStepMgr::InLock},
    {"remote_user_left", &LockStepMgr::OnRemoteUserLeft},
};
const Properties<LockStepMgr> LockStepMgr::kProperties;

void LockStepMgr::Init() { TheNetMessageFactory.Register<BasicStartLockMsg, LockResponseMsg, EndLockMsg>(); }

LockStepMgr::LockStepMgr(const char* name, Yrn::Object* owner) : mOwner(this, owner) {
    SetName(name, ObjectDir::sMainDir);
    if (TheNetSession) TheNetSession->AddSink(this, RemoteUserLeftMsg::Type());
}

LockStepMgr::~LockStepMgr() {
    if (TheNetSession) TheNetSession->RemoveSink(this, RemoteUserLeftMsg::Type());
}

void LockStepMgr::Tell(const Message& message) const {
    if (mOwner) mOwner->Offer(message);
}

// ---- The start

void LockStepMgr::StartLock() {
    BasicStartLockMsg message;
    StartLock(message);
}

void LockStepMgr::StartLock(StartLockMsg& message) {
    const std::vector<LocalRovuUser*> locals = TheRovuUserMgr->GetLocalRovuUsersInSession();
    if (locals.empty()) return; // a lock needs an owner
    mAllSucceeded = true;
    mWaitList = TheRovuUserMgr->GetRovuUsersInSession();
    std::set<unsigned> others;
    for (RovuUser* user : mWaitList)
        if (!user->IsLocal()) others.insert(user->StationID());
    for (const unsigned station : others) ++mOwed[station];
    message.SetLockInfo(locals.front(), Name());
    TheNetSession->SendMsgToAll(message, kPacketReliable);
    OnStartLockMsg(locals.front());
}

void LockStepMgr::OnStartLockMsg(RovuUser* owner) {
    if (InLock() && !mLockOwner->IsLocal()) RespondToLock(false); // which nobody waits for any more
    mLockOwner = owner;
    mResponded = false;
    Tell(LockStepStartMsg());
}

bool LockStepMgr::IsLockFrom(unsigned station) const {
    return InLock() && mLockOwner->StationID() == station;
}

// ---- The answers

void LockStepMgr::RespondToLock(bool success) {
    if (!InLock() || mResponded) return;
    mResponded = true;
    mSinceResponse.Restart();
    if (mLockOwner->IsLocal()) {
        // Also for those who have left since the start: nobody else would.
        std::vector<RovuUser*> awaited = mWaitList;
        std::erase_if(awaited, [](RovuUser* user) { return !user->IsLocal(); });
        return OnLockResponseMsg(success, awaited);
    }
    const std::vector<LocalRovuUser*> locals = TheRovuUserMgr->GetLocalRovuUsersInSession();
    TheNetSession->SendMsg(mLockOwner, LockResponseMsg(success, locals, Name()), kPacketReliable);
}

void LockStepMgr::Poll() {
    if (mResponded && !mWaitList.empty())
        TheNetSession->LosePatience(mWaitList.front()->StationID(), mSinceResponse);
}

void LockStepMgr::OnLockResponseMsg(bool success, const std::vector<RovuUser*>& users) {
    const auto remote =
        std::find_if(users.begin(), users.end(), [](RovuUser* user) { return user && !user->IsLocal(); });
    if (remote != users.end()) {
        int& owed = mOwed[(*remote)->StationID()];
        owed = std::max(owed - 1, 0);
        if (owed > 0) return; // that was for a lock before this one
    }
    if (!InLock() || !mLockOwner->IsLocal()) return;
    if (!success) mAllSucceeded = false;
    RemoveFromWaitList(users);
}

// The last one awaited ends the lock, once.
void LockStepMgr::RemoveFromWaitList(const std::vector<RovuUser*>& users) {
    const size_t removed =
        std::erase_if(mWaitList, [&users](const RovuUser* waiting) { return Contains(users, waiting); });
    if (removed == 0 || !mWaitList.empty()) return;
    Tell(ReleasingLockStepMsg(mAllSucceeded));
    TheNetSession->SendMsgToAll(EndLockMsg(Name()), kPacketReliable);
    ReleaseLock();
}

void LockStepMgr::ReleaseLock() {
    if (!InLock()) return;
    mLockOwner = nullptr;
    mResponded = false;
    mWaitList.clear();
    Tell(LockStepCompleteMsg());
}

void LockStepMgr::OnRemoteUserLeft(Args args) {
    RovuUser* user = args.Obj<RovuUser>(0);
    if (!user) return;
    mOwed.erase(user->StationID());
    if (!InLock()) return;
    if (mLockOwner->IsLocal())
        RemoveFromWaitList({user});
    else if (user == mLockOwner)
        ReleaseLock();
}

// ---- Messages

static LockStepMgr* FindManager(const String& name) {
    return ObjectDir::sMainDir->TryFind<LockStepMgr>(name.c_str());
}

void StartLockMsg::SetLockInfo(const RovuUser* owner, const char* manager) {
    mOwner = owner->GetUserGuid();
    mManager = manager;
}

void StartLockMsg::Dispatch() {
    RovuUser* owner = TheRovuUserMgr->TryGetRovuUser(mOwner);
    LockStepMgr* manager = FindManager(mManager);
    if (owner && manager) manager->OnStartLockMsg(owner);
}

LockResponseMsg::LockResponseMsg(bool success, const std::vector<LocalRovuUser*>& users, const char* manager)
    : mSuccess(success), mManager(manager) {
    for (const LocalRovuUser* user : users) mUsers.push_back(user->GetUserGuid());
}

void LockResponseMsg::Dispatch() {
    LockStepMgr* manager = FindManager(mManager);
    if (!manager) return;
    std::vector<RovuUser*> users;
    for (const UserGuid& id : mUsers) users.push_back(TheRovuUserMgr->TryGetRovuUser(id));
    manager->OnLockResponseMsg(mSuccess, users);
}

bool EndLockMsg::IsAllowedFrom(unsigned station) const {
    const LockStepMgr* manager = FindManager(mManager);
    return manager && manager->IsLockFrom(station);
}

void EndLockMsg::Dispatch() { FindManager(mManager)->ReleaseLock(); }
