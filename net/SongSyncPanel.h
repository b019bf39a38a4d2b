#pragma once
// Agrees on the songs that every console of the session can play, while the screen that offers them loads.
// The leader's console collects the lists of the others and sends out what all have in common.

#include "core/Timer.h"
#include "system/UserGuid.h"
#include "ui/UIPanel.h"

#include <vector>

class User;

class SongSyncPanel : public UIPanel {
    OBJECT_CLASS(SongSyncPanel, "SongSyncPanel", UIPanel);

public:
    SongSyncPanel() { sInstance = this; }
    ~SongSyncPanel() override;
    static SongSyncPanel* Instance() { return sInstance; } // null when there is none

    void Load() override;
    void FinishLoad() override;
    void Unload() override;
    bool IsLoaded() override;

    // ---- From other consoles

    void ReadyForSongs();                                    // the leader's asks for this one's songs
    void ProcessedSongs(const std::vector<UserGuid>& users); // theirs are in
    void SyncedSongs();                                      // the list has come

private:
    void Report();
    void CheckForAdvance();
    DataNode OnRemoteUserLeft(Args args);

    static SongSyncPanel* sInstance;
    bool mReported = false; // this console has done its part
    bool mReady = false;    // the leader's console has asked
    bool mDone = false;
    std::vector<User*> mWaitingUsers; // on the leader's console
    Timer mSinceReport;
};
