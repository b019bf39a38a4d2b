#include "meta/shell/EventDialogPanel.h"

#include "meta/shell/HelpBarPanel.h"
#include "meta/shell/InputMgr.h"
#include "meta/shell/UIEventMgr.h"

const Messages<EventDialogPanel> EventDialogPanel::kMessages = {
    {"event_dialog_start", &EventDialogPanel::OnStart},
    {"event_dialog_dismiss", &EventDialogPanel::OnDismiss},
};
const Properties<EventDialogPanel> EventDialogPanel::kProperties = {};

EventDialogPanel::EventDialogPanel() {
    if (TheUIEventMgr) {
        TheUIEventMgr->AddSink(this, EventDialogStartMsg::Type());
        TheUIEventMgr->AddSink(this, EventDialogDismissMsg::Type());
    }
    if (TheInputMgr) TheInputMgr->AddSink(this, InputLimitChangedMsg::Type());
}

EventDialogPanel::~EventDialogPanel() = default; // listeners that die are forgotten

DataNode EventDialogPanel::OnStart(Args args) {
    const EventDialogStartMsg start(args.Message());
    SetTypeDef(start.Definition());
    HandleType(start.Arguments());
    if (HelpBarPanel::sInstance) HelpBarPanel::sInstance->BlockOnEvent();
    ClearFocusName(); // of the dialog before
    return DataNode(1);
}

DataNode EventDialogPanel::OnDismiss() {
    SetTypeDef(nullptr);
    if (GetState() == kUp) Exit();
    return DataNode(1);
}

void EventDialogPanel::Show() {
    if (GetState() == kUp) return;
    Enter();
    const DataArray* const helpbar = TypeDef() ? TypeDef()->FindArray("helpbar") : nullptr;
    if (HelpBarPanel::sInstance)
        HelpBarPanel::sInstance->SetConfig(helpbar ? helpbar->Array(1) : nullptr, false);
}
