#pragma once
// The panel of the screen that a song is played on. It loads the setlist's present song, starts it when the
// screen enters, lets it run, and says how it ended: see game/PlayScreen.h. The tracks are a panel of their
// own on the same screen.

#include "game/GameHost.h"
#include "game/HeldButtonPanel.h"
#include "game/PlayScreen.h"
#include "game/RovuUserMgr.h"
#include "game/TrackDisplay.h"

class GamePanel : public HeldButtonPanel {
    OBJECT_CLASS(GamePanel, "GamePanel", HeldButtonPanel);

public:
    GamePanel();
    ~GamePanel() override;

    PlayScreen& GetPlay() { return mPlay; }

    void Load() override;
    bool IsLoaded() override;
    void Unload() override;
    void Enter() override;
    void Poll() override;
    void SetPaused(bool paused) override;

private:
    struct Play : PlayScreen {
        explicit Play(GamePanel& panel) : mPanel(panel) {}
        Yrn::Object* GetPanel() const override { return &mPanel; }
        bool HasFocus() const override; // or the mode's main panel, where a teacher has it

        GamePanel& mPanel;
    };

    Yrn::Object* UserFromSlot(int slot) const;
    void LoadSongOnceMounted();
    bool LacksController(LocalRovuUser* user) const;
    // Who cannot play on, or null. A controller that has come back is the instrument again.
    LocalRovuUser* CheckInstruments();
    void GiveBack(LocalRovuUser* spare) const;
    // The pad of somebody who doesn't play takes the place of one that was lost. False when none was.
    bool StandIn(LocalRovuUser* spare);
    DataNode OnGameEnded(Args args);

    Play mPlay{*this};
    int mMountTriesLeft = 0; // while the song waits for its download
    int mNumMics = 0;        // that the singers began with
    bool mPadsThere[kNumPads] = {};

    // By slot
    PadSource mSources[RovuUserMgr::kNumSlots] = {}; // of the controllers that the players began with
    bool mHandsFree[RovuUserMgr::kNumSlots] = {}; // a singer who began without a controller, and misses none
    TrackDisplay mNoTracks[RovuUserMgr::kNumSlots]; // for players whose tracks nobody shows
};

extern GamePanel* TheGamePanel; // null while there is none
