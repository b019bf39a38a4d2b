#pragma once
// The panel around the song list. It also has a small leaderboard of the highlighted song; who plays alone
// can switch it to the other one of the instrument, between guitar and bass or one voice and several.

#include "game/HeldButtonPanel.h"

class MiniLeaderboardDisplay;

class SongSelectPanel : public HeldButtonPanel {
    OBJECT_CLASS(SongSelectPanel, "SongSelectPanel", HeldButtonPanel);

public:
    void NewLeaderboardSelection();
    void ToggleLeaderboardScoreType();

private:
    MiniLeaderboardDisplay* FindLeaderboard() const;
};
