#pragma once
// The small leaderboard beside the song list, for the song and the kind of scores that are being looked at:
// among all players, among friends, or of this console, as the options say. It asks the online service once a
// song has been looked at for a second. Scenes know it as MiniLeaderboardDisplay, whose place it takes.

#include "meta/shell/MiniLeaderboardDisplay.h"
#include "online/LeaderboardResults.h"
#include "online/LeaderboardsMgr.h"
#include "ui/UIListProvider.h"

class EventTrigger;
class UIList;

class MiniLeaderboardProvider : public UIListProvider {
public:
    void Text(int showing, int data, UIListLabel* slot, UILabel* label) const override;
    void Custom(int showing, int data, UIListCustom* slot, Yrn::Object* object) const override;
    int NumData() const override { return static_cast<int>(mRows.size()); }
    // The player's own row is lit.
    UIComponent::State ComponentStateOverride(int showing, int data, UIComponent::State state) const override;

    PlayerResultList mRows;
    bool mShowsPlayerCount = false;
};

class V6MiniLeaderboardDisplay : public MiniLeaderboardDisplay {
public:
    static Yrn::Object* NewObject() { return new V6MiniLeaderboardDisplay; }
    static void Init(); // takes MiniLeaderboardDisplay's place, after that has registered
    ~V6MiniLeaderboardDisplay() override;

    void UpdateLeaderboard(Symbol song, ScoreType type) override;
    void HideLeaderboard() override;

    void Update() override;
    void Exit() override;
    void Poll() override;
    void DrawShowing() override;

protected:
    bool AnswerMessage(Args args, Symbol name, DataNode& result) override;

private:
    enum LeaderboardStatus { kWaiting, kRequesting, kReady, kFailed };

    static const Messages<V6MiniLeaderboardDisplay> kOwnMessages;

    bool HasPart(Symbol song, ScoreType type) const;
    void UpdateLeaderboardOnline();
    int OnComplete(Args args);
    void HandleLeaderboardDataReady();
    bool HasLook() const;
    void TakeLook();
    void UpdateTitle();
    void Trigger(Symbol key);

    LeaderboardStatus mStatus = kWaiting;
    LeaderboardsMgr::Filter mFilter = LeaderboardsMgr::kAllPlayers;
    ScoreType mScoreType = kScoreGuitar;
    Symbol mSong;              // empty: nothing is shown
    float mLastRequest = 0;    // UI seconds; when the song was chosen
    PlayerResultList mResults; // on their way
    MiniLeaderboardProvider mProvider;
};
