#pragma once
// A panel whose script adds players where there is no lobby: once it sends "wait_for_session_ready", no press
// gets through until the session is ready, which the script hears as "session_ready_complete_msg".

#include "ui/UIPanel.h"

class SessionPanel : public UIPanel {
    OBJECT_CLASS(SessionPanel, "SessionPanel", UIPanel);

public:
    void Enter() override;
    void Exit() override;
    void WaitForSessionReady();

private:
    void StopListening();
    DataNode OnSessionReadyComplete();

    bool mWaiting = false;
};
