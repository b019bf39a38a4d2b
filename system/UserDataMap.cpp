#include "system/UserDataMap.h"

void UserDataMapImpl::Set(const UserGuid& user, void* data) {
    for (auto& [guid, value] : mEntries) {
        if (guid == user) {
            value = data;
            return;
        }
    }
    mEntries.emplace_back(user, data);
}

void* UserDataMapImpl::Get(const UserGuid& user) const {
    for (const auto& [guid, value] : mEntries) {
        if (guid == user) return value;
    }
    return nullptr;
}

const UserGuid& UserDataMapImpl::GetUserGuid(const void* data) const {
    for (const auto& [guid, value] : mEntries) {
        if (value == data) return guid;
    }
    return gNullUserGuid;
}
