#pragma once
// How the copies of a mirrored object are kept alike (net/Synchronizable.h).

#include "core/Str.h"
#include "net/SessionMessages.h"

class Synchronizable;

// Parts of an object, as they are now.
struct SyncObjMsg : NetMessage {
    NET_MESSAGE(SyncObjMsg);
    SyncObjMsg() = default;
    SyncObjMsg(const Synchronizable& object, unsigned mask);
    void SyncRecord(Record& record) override;
    void Dispatch() override;
    void Print(TextStream& stream) const override;
    bool IsAllowedFrom(unsigned station) const override;

    String mTag;
    unsigned mMask = 0;
    NetBlock mData;
};

// Somebody has joined, whose console needs whole copies.
struct SyncUserMsg : NetMessage {
    NET_MESSAGE(SyncUserMsg);
    SyncUserMsg() = default;
    explicit SyncUserMsg(const User* user);
    void SyncRecord(Record& record) override { record(mUser); }
    void Dispatch() override;

    UserGuid mUser;
};

// For a console that has just joined: everybody needs what it may change.
struct SyncAllMsg : NetMessage {
    NET_MESSAGE(SyncAllMsg);
    void Dispatch() override;
};
