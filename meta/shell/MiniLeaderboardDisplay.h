#pragma once
// The place of a small leaderboard beside the song list. The online service's display derives from it and
// fills its look with rows; without that the look stays as it is.

#include "game/TrackType.h"
#include "ui/UIComponent.h"

class MiniLeaderboardDisplay : public UIComponent {
    OBJECT_CLASS(MiniLeaderboardDisplay, "MiniLeaderboardDisplay", UIComponent);

public:
    static void Init();

    virtual void UpdateLeaderboard(Symbol /*song*/, ScoreType /*type*/) {}
    virtual void HideLeaderboard() { SetShowing(false); }

    void Update() override {}
    void DrawShowing() override;
    void CopyMembers(const UIComponent* from, CopyType type) override;
    void SyncRecord(Record& record) override;

protected:
    bool mAllowSoloScores = true;
};
