#include "net/Synchronizable.h"

#include "core/Debug.h"
#include "core/MakeString.h"
#include "core/TextStream.h"
#include "net/NetSession.h"
#include "net/SyncMessages.h"
#include "system/UserMgr.h"

#include <algorithm>

SyncStore TheSyncStore;

static constexpr unsigned kWhole = ~0u;

// ---- An object

Synchronizable::Synchronizable(const char* tag) {
    if (*tag) Publish(tag);
}

Synchronizable::~Synchronizable() {
    if (!mTag.empty()) Unpublish();
}

void Synchronizable::Publish(const char* tag) {
    mTag = tag;
    TheSyncStore.AddSyncObj(this);
}

void Synchronizable::Unpublish() {
    TheSyncStore.RemoveSyncObj(this);
    mTag = "";
}

bool Synchronizable::IsSyncAllowedFrom(unsigned station) const {
    return TheNetSession->IsLeaderStation(station);
}

void Synchronizable::SetSyncDirty(unsigned mask) {
    if (HasSyncPermission()) mDirtyMask |= mask;
}

// Whoever gets a copy of their own gets what doesn't go to everybody anyway.
void Synchronizable::SendWhole(const UserGuid& id) {
    const User* user = TheUserMgr->TryGetUser(id);
    if (mDirtyMask == kWhole || !HasSyncPermission() || !TheNetSession || !TheNetSession->HasUser(user))
        return;
    TheNetSession->SendMsg(user, SyncObjMsg(*this, ~mDirtyMask), kPacketReliable);
}

void Synchronizable::SynchronizeIfDirty() {
    for (; !mDirtyUsers.empty(); mDirtyUsers.pop_back()) SendWhole(UserGuid(mDirtyUsers.back()));
    const unsigned mask = std::exchange(mDirtyMask, 0);
    if (mask == 0 || !HasSyncPermission() || !TheNetSession) return;
    TheNetSession->SendMsgToAll(SyncObjMsg(*this, mask), kPacketReliable);
    OnSynchronizing(mask);
}

// ---- The store

void SyncStore::Init() { TheNetMessageFactory.Register<SyncObjMsg, SyncUserMsg, SyncAllMsg>(); }

void SyncStore::RemoveSyncObj(const Synchronizable* object) { std::erase(mObjects, object); }

Synchronizable* SyncStore::GetSyncObj(const String& tag) const {
    const auto found = std::find_if(mObjects.begin(), mObjects.end(), [&tag](const Synchronizable* object) {
        return object->GetUniqueTag() == tag;
    });
    return found != mObjects.end() ? *found : nullptr;
}

void SyncStore::SyncUser(const User* user) {
    for (Synchronizable* object : mObjects)
        if (object->HasSyncPermission()) object->AddDirtyUser(user->GetUserGuid());
}

void SyncStore::SyncAllUsers() {
    for (Synchronizable* object : mObjects) object->SetSyncDirty(kWhole);
}

void SyncStore::Poll() {
    for (size_t i = 0; i < mObjects.size(); ++i)
        mObjects[i]->SynchronizeIfDirty(); // which may publish others
}

// ---- Messages

SyncObjMsg::SyncObjMsg(const Synchronizable& object, unsigned mask)
    : mTag(object.GetUniqueTag()), mMask(mask),
      mData([&](BinStream& stream) { object.SyncSave(stream, mask); }) {}

void SyncObjMsg::SyncRecord(Record& record) {
    record(mTag, mMask);
    mData.SyncRecord(record);
}

bool SyncObjMsg::IsAllowedFrom(unsigned station) const {
    const Synchronizable* object = TheSyncStore.GetSyncObj(mTag);
    return object && object->IsSyncAllowedFrom(station);
}

void SyncObjMsg::Dispatch() {
    Synchronizable* object = TheSyncStore.GetSyncObj(mTag);
    if (!object) return;
    NetBlock::Reader data(mData);
    object->SyncLoad(data, mMask);
    object->OnSynchronized(mMask);
}

void SyncObjMsg::Print(TextStream& stream) const {
    stream << MakeString("SyncObj tag = %s, dirtyMask = %x\n", mTag, mMask);
}

SyncUserMsg::SyncUserMsg(const User* user) : mUser(user->GetUserGuid()) {}

void SyncUserMsg::Dispatch() {
    if (const User* user = TheUserMgr->TryGetUser(mUser)) TheSyncStore.SyncUser(user);
}

void SyncAllMsg::Dispatch() { TheSyncStore.SyncAllUsers(); }
