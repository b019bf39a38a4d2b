#include "net/NetSync.h"

#include "core/Answer.h"
#include "core/Dir.h"
#include "game/RovuUserMgr.h"
#include "net/MenuHost.h"
#include "net/NetSession.h"
#include "net/SessionMgr.h"
#include "ui/UI.h"
#include "ui/UIComponent.h"
#include "ui/UIMsgs.h"
#include "ui/UIScreen.h"

#include <utility>

NetSync* TheNetSync = nullptr;

const Messages<NetSync> NetSync::kMessages = {
    {"is_enabled", &NetSync::IsEnabled},
    {"get_ui_state", &NetSync::GetUIState},
    {"set_ui_state", &NetSync::SetUIState},
    {"enable", [](NetSync& sync) { sync.SetUIState(kInStep); }},
    {"disable", &NetSync::Disable},
    {"sync_screen", &NetSync::SyncScreen},
    {"send_net_focus", &NetSync::SendNetFocus},
    {"component_focus", &NetSync::OnComponentFocus},
    {"component_select", &NetSync::OnComponentSelect},
    {"component_scroll", &NetSync::OnComponentScroll},
    {"transition_complete", &NetSync::OnTransitionComplete},
    {"lock_step_start", [](NetSync&) { return 1; }},
    {"lock_step_complete", &NetSync::OnLockStepComplete},
};
const Properties<NetSync> NetSync::kProperties;

namespace {

// Sets a flag for as long as it lives.
class Raise {
public:
    explicit Raise(bool& flag) : mFlag(flag), mBefore(std::exchange(flag, true)) {}
    ~Raise() { mFlag = mBefore; }
    Raise(const Raise&) = delete;
    Raise& operator=(const Raise&) = delete;

private:
    bool& mFlag;
    const bool mBefore;
};

// Null unless a user here leads the session.
RovuUser* LocalLeader() {
    RovuUser* leader = TheSessionMgr ? TheSessionMgr->GetLeaderUser() : nullptr;
    return leader && leader->IsLocal() && TheNetSession->HasUser(leader) ? leader : nullptr;
}

bool HasLeader() { return TheSessionMgr && TheSessionMgr->GetLeaderUser(); }

} // namespace

NetSync::NetSync() : mLock("ui_lock_step", this) {
    TheNetSync = this;
    TheNetMessageFactory.Register<ComponentFocusNetMsg, ComponentSelectNetMsg, ComponentScrollNetMsg,
                                  NetGotoScreenMsg, NetPushScreenMsg, NetPopScreenMsg, NetSyncScreenMsg>();
    SetName("net_sync", ObjectDir::sMainDir);
}

NetSync::~NetSync() { TheNetSync = nullptr; }

// ---- On and off

static std::vector<LocalRovuUser*> UsersHere() {
    if (!TheRovuUserMgr || !TheNetSession) return {};
    return TheRovuUserMgr->GetLocalRovuUsersInSession();
}

int NetSync::GetUIState() const {
    const std::vector<LocalRovuUser*> users = UsersHere();
    return users.empty() ? kOff : users.front()->GetNetUIState();
}

void NetSync::SetUIState(int state) {
    for (LocalRovuUser* user : UsersHere()) user->SetNetUIState(state);
    TheMenus->ExportLimitChangedMsg();
}

// ---- The leader's changes of screens, and what others may do

bool NetSync::IsTransitionAllowed(UIScreen* screen) const {
    if (mAllowAll) return true;
    if (!TheMenus->IsTransitionAllowed(screen)) return false;
    return !IsEnabled() || !HasLeader() || LocalLeader();
}

void NetSync::SendStartTransitionMsg(StartTransitionMsg& message) {
    if (mHoldBroadcast || !TheUI->InTransition() || !IsEnabled() || !LocalLeader()) return;
    TheSyncStore.Poll(); // the others need what has changed before they get there
    mLock.StartLock(message);
}

void NetSync::HandleStartTransitionMsg(const StartTransitionMsg& message) {
    UIScreen* screen = message.GetScreen();
    if (screen && message.SwitchesSyncOn()) SetUIState(kInStep);
    if (!IsEnabled()) return;
    const Raise allow(mAllowAll);
    message.Follow(screen);
}

void NetSync::SyncScreen(UIScreen* screen, int depth) {
    if (!screen || mPendingScreen || !IsTransitionAllowed(screen)) return;
    if (HasLeader() && !LocalLeader() && !mAllowAll) return;
    SetUIState(kInStep);
    AttemptTransition(screen, depth);
    if (!LocalLeader()) return;
    NetSyncScreenMsg message(screen, depth);
    TheSyncStore.Poll();
    mLock.StartLock(message);
}

void NetSync::DisableAndGoto(UIScreen* screen) {
    Disable();
    if (HasLeader() && !TheSessionMgr->GetLeaderUser()->IsLocal()) TheSessionMgr->ClearLeader();
    TheMenus->SetDisbandStatus(0);
    TheNetSession->Disconnect();
    AttemptTransition(screen, 0);
}

bool NetSync::AttemptTransition(UIScreen* screen, int depth) {
    if (!screen) return false;
    if (TheUI->InTransition() || TheUI->InComponentSelect() || TheNetSession->IsBusy() ||
        IsBlockingEvent(TheMenus->CurrentEvent())) {
        mPendingScreen = screen;
        mPendingDepth = depth;
        mPendingState = GetUIState();
        return false;
    }
    TheMenus->FailOutstandingCalls();
    const auto* loading = ObjectDir::sMainDir->TryFind<UIPanel>("meta_loading");
    const bool pushed = depth != 0 && !(loading && loading->GetState() == UIPanel::kUp);
    const bool atBottom = TheUI->CurrentScreen() == TheUI->BottomScreen();
    mPendingScreen = nullptr;
    const Raise allow(mAllowAll), hold(mHoldBroadcast);
    if (atBottom && pushed)
        TheUI->PushScreen(screen);
    else if (atBottom)
        TheUI->GotoScreen(screen, false, false);
    else if (pushed)
        TheUI->UIManager::GotoScreen(screen, false, false); // in place of the one that lies there
    else
        TheUI->PopScreen(screen);
    return true;
}

// ---- The lock that all consoles hold until they can enter the new screen

void NetSync::Poll() {
    mLock.Poll();
    // What a pop leads to only begins to load once it is done.
    if (!TheUI || TheUI->GetTransitionState() == UIManager::kTransitionPop) return;
    if (TheUI->InTransition()) {
        UIScreen* to = TheUI->TransitionScreen();
        UIScreen* from = TheUI->CurrentScreen();
        // While another change is to follow, the lock is about that one.
        if (!mPendingScreen && (!to || to->IsLoaded()) && !(from && from->Exiting()))
            mLock.RespondToLock(true);
    } else if (mPendingScreen) {
        if (GetUIState() != mPendingState) SetUIState(mPendingState); // the song's screen plays alone
        if (TheUI->CurrentScreen()) AttemptTransition(mPendingScreen, mPendingDepth);
    } else {
        mLock.RespondToLock(true); // it changes nothing here
    }
}

DataNode NetSync::OnTransitionComplete() {
    if (IsEnabled() && !mPendingScreen) mLock.RespondToLock(true);
    return DataNode::Unhandled();
}

// What was held back goes on in this very frame.
DataNode NetSync::OnLockStepComplete() {
    if (TheUI && TheUI->InTransition()) TheUI->Poll();
    return DataNode(1);
}

bool NetSync::IsBlockingEvent(Symbol event) const {
    if (event.Null()) return false;
    const Message question("block_event", event);
    const auto blocks = [&question](Yrn::Object* object) { return SaysYes(object->Offer(question)); };
    std::vector<UIPanel*> panels;
    for (ObjDirItr<UIPanel> panel(ObjectDir::sMainDir, true); panel; ++panel)
        if (panel->GetState() == UIPanel::kUp) panels.push_back(panel);
    for (UIPanel* panel : panels)
        if (blocks(panel)) return true;
    return TheUI->CurrentScreen() && blocks(TheUI->CurrentScreen());
}

// ---- What users do with components

void NetSync::SendNetFocus(User* user, UIComponent* component) {
    if (user && component && user->IsLocal() && IsEnabled())
        TheNetSession->SendMsgToAll(ComponentFocusNetMsg(user, component), kPacketReliable);
}

DataNode NetSync::OnComponentFocus(Args args) {
    if (IsEnabled() && !TheMenus->HasActiveDialogEvent() &&
        !TheMenus->IsMultiFocusScreen(TheUI->CurrentScreen()))
        SendNetFocus(LocalLeader(), args.Obj<UIComponent>(0));
    return DataNode::Unhandled();
}

// The selection happens here first, which may be the end of the component.
DataNode NetSync::OnComponentSelect(Args args) {
    if (mSelecting || !IsEnabled() || TheMenus->HasActiveDialogEvent()) return DataNode::Unhandled();
    const ObjPtr<UIComponent> component(this, args.Obj<UIComponent>(0));
    const User* user = args.Obj<User>(1);
    {
        const Raise selecting(mSelecting);
        TheUI->Offer(args.Message());
    }
    if (!component || !user || !user->GetLocalUser() || !TheNetSession->HasUser(user)) return DataNode(1);
    const UIComponent::State state = component->GetState();
    const bool shown = state == UIComponent::kFocused || state == UIComponent::kSelecting;
    TheNetSession->SendMsgToAll(ComponentSelectNetMsg(user, component, shown), kPacketReliable);
    return DataNode(1);
}

DataNode NetSync::OnComponentScroll(Args args) {
    const UIComponent* component = args.Obj<UIComponent>(0);
    const User* user = args.Obj<User>(1);
    if (!IsEnabled() || !component || !user || !user->GetLocalUser() || !TheNetSession->HasUser(user))
        return DataNode::Unhandled();
    UIScreen* screen = TheUI->CurrentScreen();
    if (!screen || !SaysNo(screen->HandleType(Message("net_sync_scroll"))))
        TheNetSession->SendMsgToAll(ComponentScrollNetMsg(user, component), kPacketReliable);
    return DataNode::Unhandled();
}
