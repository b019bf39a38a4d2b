#include "net/SessionPanel.h"

#include "net/SessionMgr.h"

static const char* const kReady = "session_ready_complete_msg";

const Messages<SessionPanel> SessionPanel::kMessages = {
    {"wait_for_session_ready", &SessionPanel::WaitForSessionReady},
    {kReady, &SessionPanel::OnSessionReadyComplete},
    {"button_down", [](SessionPanel& panel) { return panel.mWaiting ? DataNode(1) : DataNode::Unhandled(); }},
};
const Properties<SessionPanel> SessionPanel::kProperties;

void SessionPanel::Enter() {
    UIPanel::Enter();
    mWaiting = false;
}

void SessionPanel::Exit() {
    UIPanel::Exit();
    StopListening();
}

void SessionPanel::WaitForSessionReady() {
    mWaiting = true;
    TheSessionMgr->AddSink(this, kReady);
}

void SessionPanel::StopListening() { TheSessionMgr->RemoveSink(this, kReady); }

// The script hears it, too.
DataNode SessionPanel::OnSessionReadyComplete() {
    mWaiting = false;
    StopListening();
    return DataNode::Unhandled();
}
