#include "net/UISyncMessages.h"

#include "core/Dir.h"
#include "net/MenuHost.h"
#include "net/NetSync.h"
#include "system/UserMgr.h"
#include "ui/PanelDir.h"
#include "ui/UI.h"
#include "ui/UIList.h"
#include "ui/UIMsgs.h"
#include "ui/UIScreen.h"
#include "ui/UISlider.h"

// ---- Components

// Null if it isn't the user's to move: only one console leads.
static UIComponent* FindShownComponent(const User* user, const String& name) {
    UIPanel* panel = TheUI && TheMenus->IsLedFromConsoleOf(user) ? TheUI->FocusPanel() : nullptr;
    PanelDir* scene = panel ? panel->LoadedDir() : nullptr;
    return scene ? scene->FindComponent(name.c_str()) : nullptr;
}

static bool IsAnsweredByScript(const Message& message) { return TellUI(message).Type() != kDataUnhandled; }

ComponentNetMsg::ComponentNetMsg(const User* user, const UIComponent* component)
    : mUser(user->GetUserGuid()), mComponent(component->Name()) {}

void ComponentNetMsg::Dispatch() {
    User* user = TheUserMgr->TryGetUser(mUser);
    if (user && TheNetSync && TheNetSync->IsEnabled()) Show(user);
}

void ComponentFocusNetMsg::Show(User* user) {
    if (IsAnsweredByScript(NetComponentFocusMsg(user, mComponent.c_str()))) return;
    if (UIComponent* component = FindShownComponent(user, mComponent))
        TheUI->FocusPanel()->SetFocusComponent(component);
}

ComponentSelectNetMsg::ComponentSelectNetMsg(const User* user, const UIComponent* component, bool mockSelect)
    : ComponentNetMsg(user, component), mMockSelect(mockSelect) {}

void ComponentSelectNetMsg::SyncRecord(Record& record) {
    ComponentNetMsg::SyncRecord(record);
    record(mMockSelect);
}

void ComponentSelectNetMsg::Show(User* user) {
    if (IsAnsweredByScript(NetComponentSelectMsg(user, mComponent.c_str())) || !mMockSelect) return;
    if (UIComponent* component = FindShownComponent(user, mComponent)) component->MockSelect();
}

ComponentScrollNetMsg::ComponentScrollNetMsg(const User* user, const UIComponent* listOrSlider)
    : ComponentNetMsg(user, listOrSlider) {
    if (const auto* list = dynamic_cast<const UIList*>(listOrSlider)) {
        mSelected = list->Selected();
        mFirstShowing = list->FirstShowing();
    } else if (const auto* slider = dynamic_cast<const UISlider*>(listOrSlider)) {
        mSelected = slider->Current();
    }
}

void ComponentScrollNetMsg::SyncRecord(Record& record) {
    ComponentNetMsg::SyncRecord(record);
    record(mSelected, mFirstShowing);
}

void ComponentScrollNetMsg::Show(User* user) {
    const char* name = mComponent.c_str();
    if (!IsAnsweredByScript(NetComponentScrollMsg(user, name, mSelected, mFirstShowing))) {
        UIComponent* component = FindShownComponent(user, mComponent);
        if (auto* list = dynamic_cast<UIList*>(component))
            list->SetSelected(mSelected, mFirstShowing);
        else if (auto* slider = dynamic_cast<UISlider*>(component))
            slider->SetCurrent(mSelected);
    }
    TellUI(NetComponentPostScrollMsg(user, name, mSelected, mFirstShowing));
}

// ---- Changes of screens

StartTransitionMsg::StartTransitionMsg(const UIScreen* screen) : mScreen(screen ? screen->Name() : "") {}

void StartTransitionMsg::SyncRecord(Record& record) {
    StartLockMsg::SyncRecord(record);
    record(mScreen);
}

void StartTransitionMsg::Dispatch() {
    StartLockMsg::Dispatch();
    if (TheNetSync) TheNetSync->HandleStartTransitionMsg(*this);
}

UIScreen* StartTransitionMsg::GetScreen() const {
    auto* screen = ObjectDir::sMainDir->TryFind<UIScreen>(mScreen.c_str());
    const DataNode* mirrored = screen ? screen->TryProperty("net_sync") : nullptr;
    return mirrored && mirrored->Int() ? screen : nullptr;
}

void NetGotoScreenMsg::SyncRecord(Record& record) {
    StartTransitionMsg::SyncRecord(record);
    record(mForce, mBack);
}

void NetGotoScreenMsg::Follow(UIScreen* screen) const {
    if (screen) TheUI->GotoScreen(screen, mForce, mBack);
}

void NetPushScreenMsg::Follow(UIScreen* screen) const {
    if (screen) TheUI->PushScreen(screen);
}

void NetPopScreenMsg::Follow(UIScreen* screen) const {
    if (screen || !NamesScreen()) TheUI->PopScreen(screen);
}

void NetSyncScreenMsg::SyncRecord(Record& record) {
    StartTransitionMsg::SyncRecord(record);
    record(mPushed);
}

void NetSyncScreenMsg::Follow(UIScreen* screen) const {
    if (screen) TheNetSync->SyncScreen(screen, mPushed);
}
