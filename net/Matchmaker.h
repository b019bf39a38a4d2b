#pragma once
// Finds other players for the band: searches for sessions that match the game mode, joins one after the other
// until one takes the band in, and opens the band's own session to others when there is none. It also keeps
// what the session says about itself in line with the mode and the band. It is the object "matchmaker".

#include "core/Object.h"
#include "core/Timer.h"

#include <optional>

class MatchmakingSettings;

class Matchmaker : public Yrn::Object {
    OBJECT_MIXIN(Matchmaker, "Matchmaker");

public:
    // Ids of custom settings.
    enum Setting {
        kSettingChannel = 0x10000004,
        kSettingNeedDrummer = 0x10000005,
        kSettingNeedVocalist = 0x10000006,
        kSettingNeedGuitarist = 0x10000007,
        kSettingDifficulty = 0x10000008,
        kSettingPublic = 0x10000009,
    };

    Matchmaker();
    ~Matchmaker() override;
    void Poll();

    void FindPlayers(bool publishOnly, bool searchOnly);
    void CancelFind();
    bool IsFinding() const; // searches, or lets itself be found
    void UpdateMatchmakingSettings();

private:
    void StartSearch();
    DataNode OnSearchFinished();
    DataNode OnJoinResult(Args args);
    DataNode OnModeChanged();
    void AddCustomSettings(MatchmakingSettings& settings, bool forSearch) const;
    int CurrentModeFilter() const;
    void UpdateUI() const;
    static bool IsRanked();

    bool mFinding = false;
    bool mMakePublicWhenEmpty = false;
    Timer mTimer; // of the search
    std::optional<float> mNextSearchMs;
    float mSearchingInterval = 5000;
    int mChannel = 0;
};
