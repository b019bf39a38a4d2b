#pragma once
// Short notices that take no input: who joined or left, what was earned. The panel is one of the overlays; it
// shows one message after another, a few seconds each. PassiveMessenger makes the messages from what it hears
// of the session, and from what the rest of the game tells it, which finds it as ThePassiveMessenger.
//
// A message is a format with what goes into it, as labels take it: (token value ...).

#include "core/Timer.h"
#include "ui/UIPanel.h"

#include <deque>

class User;

class PassiveMessenger : public Yrn::Object {
    OBJECT_MIXIN(PassiveMessenger, "PassiveMessenger");

public:
    PassiveMessenger();
    ~PassiveMessenger() override;

    // ---- Who comes and goes
    void TriggerNewRemoteUserMsg(const char* name);
    void TriggerRemoteUserLeftMsg(const char* name);
    void TriggerAutoJoinFailedMsg(const char* name, bool instrument);
    void TriggerGameInviteReceivedMsg(const char* name);
    void TriggerVoiceChatDisabledMsg();

    // ---- What was earned
    void TriggerEarnedIconMsg(const char* profileName, Symbol icon);
    void TriggerAccomplishmentNotificationMsg(Symbol accomplishment);

    void Poll();

private:
    // Nothing where a screen shows people at other consoles anyway.
    void ProcessNewRemoteUserMsg(User* user);
    void ProcessRemoteUserLeftMsg(User* user);
    DataNode OnVoiceChatDisabled();
};

extern PassiveMessenger* ThePassiveMessenger; // null while there is no panel

class PassiveMessagesPanel : public UIPanel {
    OBJECT_CLASS(PassiveMessagesPanel, "PassiveMessagesPanel", UIPanel);

public:
    // A few may wait; more are dropped.
    void QueueMessage(DataArray* message);

    void Poll() override;
    void SetTypeDef(DataArray* def) override;

protected:
    DataNode Unanswered(DataArray* message, bool warn) override;

private:
    void SetupMessage(const DataArray* message);
    void PlaceMessage();
    DataNode OnQueueMessage(Args args);

    std::deque<DataArrayPtr> mQueue;
    Timer mTimer;         // runs while a message is shown
    int mMsgDuration = 0; // milliseconds
    bool mAllowed = true; // otherwise the queue waits
    PassiveMessenger mMessenger;
};
