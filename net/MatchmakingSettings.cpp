#include "net/MatchmakingSettings.h"

#include "core/BinStream.h"
#include "net/NetSession.h"

#include <algorithm>

void MatchmakingSettings::SetMode(Symbol mode, int modeID) {
    mMode = mode;
    mModeID = modeID;
}

int MatchmakingSettings::GetCustomValueByID(int id) const {
    const auto found = std::find_if(mCustom.begin(), mCustom.end(),
                                    [id](const auto& setting) { return setting.first == id; });
    return found != mCustom.end() ? found->second : -1;
}

void MatchmakingSettings::Save(BinStream& stream) const {
    const auto count = static_cast<unsigned char>(std::min<size_t>(mCustom.size(), 255));
    stream << mMode << mModeID << mRanked << count;
    for (int i = 0; i < count; ++i) stream << mCustom[i];
}

void MatchmakingSettings::Load(BinStream& stream) {
    unsigned char count;
    stream >> mMode >> mModeID >> mRanked >> count;
    mCustom.resize(count);
    for (auto& setting : mCustom) stream >> setting;
}

// ---- The hosted session's

static constexpr unsigned kAll = ~0u;

void SessionSettings::Clear() {
    mModeID = -1;
    mPublic = false;
    ClearCustomSettings();
}

void SessionSettings::SetMode(Symbol mode, int modeID) {
    const bool changed = mode != mMode;
    MatchmakingSettings::SetMode(mode, modeID);
    if (changed) SetSyncDirty(kAll);
}

void SessionSettings::SetRanked(bool ranked) {
    if (std::exchange(mRanked, ranked) != ranked) SetSyncDirty(kAll);
}

void SessionSettings::AddCustomSetting(int id, int value) {
    MatchmakingSettings::AddCustomSetting(id, value);
    SetSyncDirty(kAll);
}

void SessionSettings::SetPublic(bool isPublic) {
    if (std::exchange(mPublic, isPublic) != isPublic) SetSyncDirty(kAll);
    TheNetSession->OnSetPublic(isPublic);
}

void SessionSettings::SyncSave(BinStream& stream, unsigned) const {
    Save(stream);
    stream << mPublic;
}

void SessionSettings::SyncLoad(BinStream& stream, unsigned) {
    MatchmakingSettings received;
    bool isPublic;
    received.Load(stream);
    stream >> isPublic;
    if (stream.Fail()) return;
    static_cast<MatchmakingSettings&>(*this) = received;
    mPublic = isPublic;
}

bool SessionSettings::HasSyncPermission() const {
    return TheNetSession && (TheNetSession->IsLocal() || TheNetSession->IsHost());
}

bool SessionSettings::IsSyncAllowedFrom(unsigned station) const {
    return TheNetSession->IsHostStation(station);
}

void SessionSettings::OnSynchronizing(unsigned) {
    if (!TheNetSession->IsDisabled()) TheNetSession->UpdateSettings();
}

void SessionSettings::OnSynchronized(unsigned) { TheNetSession->Export(SettingsChangedMsg(), true); }
