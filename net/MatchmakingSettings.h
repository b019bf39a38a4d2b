#pragma once
// What sessions are matched by: the game mode, whether it is ranked, and numbers whose meaning the matchmaker
// knows. The hosted session's own settings are mirrored on every console.

#include "core/Symbol.h"
#include "net/Synchronizable.h"

#include <utility>
#include <vector>

class MatchmakingSettings {
public:
    virtual ~MatchmakingSettings() = default;

    Symbol ModeName() const { return mMode; }
    int ModeID() const { return mModeID; }
    bool IsRanked() const { return mRanked; }
    virtual void SetMode(Symbol mode, int modeID);
    virtual void SetRanked(bool ranked) { mRanked = ranked; }

    virtual void AddCustomSetting(int id, int value) { mCustom.emplace_back(id, value); }
    void ClearCustomSettings() { mCustom.clear(); }
    int NumCustomSettings() const { return static_cast<int>(mCustom.size()); }
    int GetCustomID(int i) const { return mCustom[i].first; }
    int GetCustomValue(int i) const { return mCustom[i].second; }
    int GetCustomValueByID(int id) const; // of the first with that id; -1 for none

    void Save(BinStream& stream) const;
    void Load(BinStream& stream);

protected:
    Symbol mMode;
    int mModeID = -1;
    bool mRanked = false;

private:
    std::vector<std::pair<int, int>> mCustom; // id and value
};

struct SearchSettings : MatchmakingSettings {
    SearchSettings(int modeID, bool ranked, int queryID) : mQueryID(queryID) {
        mModeID = modeID;
        mRanked = ranked;
    }
    int mQueryID;
};

class SessionSettings : public MatchmakingSettings, public Synchronizable {
public:
    SessionSettings() : Synchronizable("sessionsettings") {}
    void Clear(); // keeps the mode's name and the ranked flag

    void SetMode(Symbol mode, int modeID) override;
    void SetRanked(bool ranked) override;
    void AddCustomSetting(int id, int value) override;
    void SetPublic(bool isPublic); // whether searches find the session
    bool IsPublic() const { return mPublic; }

    void SyncSave(BinStream& stream, unsigned mask) const override;
    void SyncLoad(BinStream& stream, unsigned mask) override;
    bool HasSyncPermission() const override;
    bool IsSyncAllowedFrom(unsigned station) const override;
    void OnSynchronizing(unsigned mask) override;
    void OnSynchronized(unsigned mask) override;

private:
    bool mPublic = false;
};
