#pragma once
// Lets a song start on all consoles at the same moment. It stands last among the panels of the screen that
// plays the song and counts as loaded only when that moment has come. Each console tells the leader's when it
// has the song ready, and that one asks the session to start. Play at one machine goes the same way, with
// nobody to wait for.

#include "core/Timer.h"
#include "net/NetMessage.h"
#include "ui/UIPanel.h"

#include <vector>

class RovuUser;
class User;

class SyncGameStartPanel : public UIPanel {
    OBJECT_CLASS(SyncGameStartPanel, "SyncGameStartPanel", UIPanel);

public:
    SyncGameStartPanel();
    ~SyncGameStartPanel() override;

    void Load() override;
    bool IsLoaded() override;
    bool IsSynced();                                         // asked once a frame
    void SetUsersReady(const std::vector<RovuUser*>& users); // on the leader's console

private:
    enum State { kNotStarted, kLoading, kReady, kReported, kStarting, kSynced };

    static constexpr int kPollsBetweenReports = 60;

    void StartSync(bool externalBlock);
    void Advance();
    void ListWaitingUsers();
    void ReportReady();
    void CheckAllSynced();
    DataNode OnRemoteUserLeft(Args args);

    State mState = kSynced;
    std::vector<User*> mWaitingUsers;
    bool mExternalBlock = false; // a script has this console wait
    int mPollsSinceReport = 0;
    Timer mSinceReady;
};

extern SyncGameStartPanel* TheSyncGameStartPanel; // the latest

struct StartGameReadyMsg : NetMessage {
    NET_MESSAGE(StartGameReadyMsg);
    StartGameReadyMsg() = default;
    explicit StartGameReadyMsg(const std::vector<RovuUser*>& users);
    void SyncRecord(Record& record) override { record(mUsers); }
    void Dispatch() override;
    std::vector<UserGuid> Speakers() const override { return mUsers; }

    std::vector<UserGuid> mUsers;
};
