#pragma once
// A barrier between the consoles of a session. One starts a lock; each answers once for all of its users when
// it is ready; after the last answer the lock ends everywhere. The owner of the manager hears of all that,
// and holds back whatever must wait. On every console the manager has the same name, by which its messages
// find it.
//
// Another lock may replace one that has not ended. Answers don't say which lock they are for, but each
// console answers every one, in order, so its last answer is for the present one.

#include "core/Msg.h"
#include "core/ObjPtr.h"
#include "core/Timer.h"
#include "net/NetMessage.h"

#include <map>
#include <vector>

class LocalRovuUser;
class RovuUser;
class StartLockMsg;
class User;

class LockStepMgr : public Yrn::Object {
    OBJECT_MIXIN(LockStepMgr, "LockStepMgr");

public:
    static void Init(); // registers the messages
    LockStepMgr(const char* name, Yrn::Object* owner);
    ~LockStepMgr() override;

    void StartLock();                      // in place of the present one, if there is one
    void StartLock(StartLockMsg& message); // the same, with a message that says more
    bool InLock() const { return mLockOwner != nullptr; }
    void RespondToLock(bool success);
    void Poll(); // by the owner: a console that never answers has to leave

    // ---- From other consoles

    void OnStartLockMsg(RovuUser* owner);
    void OnLockResponseMsg(bool success, const std::vector<RovuUser*>& users);
    void ReleaseLock();
    bool IsLockFrom(unsigned station) const; // the present one was started there

private:
    void OnRemoteUserLeft(Args args);
    void RemoveFromWaitList(const std::vector<RovuUser*>& users);
    void Tell(const Message& message) const;

    ObjPtr<Yrn::Object> mOwner{this};
    RovuUser* mLockOwner = nullptr;
    // Where the lock was started: who has not answered, and how many answers each other console still owes
    std::vector<RovuUser*> mWaitList;
    std::map<unsigned, int> mOwed;
    bool mResponded = false;
    Timer mSinceResponse;
    bool mAllSucceeded = true;
};

// ---- What the owner hears

struct LockStepStartMsg : Message {
    LockStepStartMsg() : Message(Type()) {}
    static Symbol Type() { return "lock_step_start"; }
};
// Where the lock was started, before it ends: whether everybody succeeded.
struct ReleasingLockStepMsg : Message {
    explicit ReleasingLockStepMsg(bool success) : Message(Type(), int(success)) {}
    static Symbol Type() { return "releasing_lock_step"; }
};
struct LockStepCompleteMsg : Message {
    LockStepCompleteMsg() : Message(Type()) {}
    static Symbol Type() { return "lock_step_complete"; }
};

// ---- What the consoles tell each other

class StartLockMsg : public NetMessage {
public:
    void SetLockInfo(const RovuUser* owner, const char* manager);
    void SyncRecord(Record& record) override { record(mOwner, mManager); }
    void Dispatch() override;
    std::vector<UserGuid> Speakers() const override { return {mOwner}; }

private:
    UserGuid mOwner;
    String mManager;
};

class BasicStartLockMsg : public StartLockMsg {
    NET_MESSAGE(BasicStartLockMsg);
};

class LockResponseMsg : public NetMessage {
    NET_MESSAGE(LockResponseMsg);
    LockResponseMsg() = default;
    LockResponseMsg(bool success, const std::vector<LocalRovuUser*>& users, const char* manager);
    void SyncRecord(Record& record) override { record(mSuccess, mUsers, mManager); }
    void Dispatch() override;
    std::vector<UserGuid> Speakers() const override { return mUsers; }

private:
    bool mSuccess = false;
    std::vector<UserGuid> mUsers;
    String mManager;
};

class EndLockMsg : public NetMessage {
    NET_MESSAGE(EndLockMsg);
    EndLockMsg() = default;
    explicit EndLockMsg(const char* manager) : mManager(manager) {}
    void SyncRecord(Record& record) override { record(mManager); }
    void Dispatch() override;
    bool IsAllowedFrom(unsigned station) const override;

private:
    String mManager;
};
