#pragma once
// A piece of the game's state that every console of a session holds a copy of, and one of them may change.
// Its setters mark what changed with bits of a mask; once a frame the store sends that to everybody else. The
// copies find each other by their tag.

#include "core/Str.h"
#include "system/UserGuid.h"

#include <vector>

class BinStream;
class User;

class Synchronizable {
public:
    explicit Synchronizable(const char* tag); // an empty tag: published later
    virtual ~Synchronizable();
    Synchronizable(const Synchronizable&) = delete;
    Synchronizable& operator=(const Synchronizable&) = delete;

    // Write and read the parts that the mask names, in the same order. What is read may be damaged.
    virtual void SyncSave(BinStream& stream, unsigned mask) const = 0;
    virtual void SyncLoad(BinStream& stream, unsigned mask) = 0;
    // Whether this console may change the object, and whether another one's changes are believed: those of
    // the leader's console unless the object knows better.
    virtual bool HasSyncPermission() const = 0;
    virtual bool IsSyncAllowedFrom(unsigned station) const;
    virtual void OnSynchronizing(unsigned /*mask*/) {} // after the parts went to everybody
    virtual void OnSynchronized(unsigned /*mask*/) {}  // after the parts of another console were read

    void Publish(const char* tag);
    void Unpublish();
    const String& GetUniqueTag() const { return mTag; }

    void SetSyncDirty(unsigned mask); // nothing without permission
    void AddDirtyUser(const UserGuid& user) { mDirtyUsers.push_back(user); }
    void SynchronizeIfDirty();

private:
    void SendWhole(const UserGuid& user);

    unsigned mDirtyMask = 0;
    std::vector<UserGuid> mDirtyUsers; // whose consoles get a whole copy next
    String mTag;
};

// All published objects, in the order in which they came.
class SyncStore {
public:
    static void Init(); // registers the messages

    void AddSyncObj(Synchronizable* object) { mObjects.push_back(object); }
    void RemoveSyncObj(const Synchronizable* object);
    Synchronizable* GetSyncObj(const String& tag) const; // null for an unknown one

    void SyncUser(const User* user); // sends that user's console all that this one may change
    void SyncAllUsers();
    void Poll(); // sends what changed. Also called before a message that relies on it.

private:
    std::vector<Synchronizable*> mObjects;
};

extern SyncStore TheSyncStore;
