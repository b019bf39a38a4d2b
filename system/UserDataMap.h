#pragma once
// What another part of the program keeps for each user, found by the user's id.

#include "system/UserGuid.h"

#include <utility>
#include <vector>

class UserDataMapImpl {
public:
    void SetSize(int size) { mEntries.reserve(size); }
    void Set(const UserGuid& user, void* data); // adds the user or replaces its data
    void* Get(const UserGuid& user) const;      // null for a user without data
    const UserGuid& GetUserGuid(const void* data) const;
    void ClearMap() { mEntries.clear(); }

private:
    std::vector<std::pair<UserGuid, void*>> mEntries;
};

template <class T> class UserDataMap {
public:
    void SetSize(int size) { mMap.SetSize(size); }
    void Set(const UserGuid& user, T* data) { mMap.Set(user, data); }
    T* Get(const UserGuid& user) const { return static_cast<T*>(mMap.Get(user)); }
    const UserGuid& GetUserGuid(const T* data) const { return mMap.GetUserGuid(data); }
    void ClearMap() { mMap.ClearMap(); }

private:
    UserDataMapImpl mMap;
};
