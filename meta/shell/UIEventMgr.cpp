#include "meta/shell/UIEventMgr.h"

#include "core/Answer.h"
#include "core/Config.h"
#include "core/Debug.h"
#include "core/Dir.h"
#include "core/MakeString.h"
#include "net/NetSync.h"
#include "ui/UI.h"
#include "ui/UIScreen.h"

#include <algorithm>

UIEventMgr* TheUIEventMgr = nullptr;

const Messages<UIEventMgr> UIEventMgr::kMessages = {
    {"trigger_event",
     [](UIEventMgr& events, Args args) {
         events.TriggerEvent(args.Sym(0), args.Has(1) ? args.Array(1) : nullptr);
         return 1;
     }},
    {"dismiss_event", &UIEventMgr::DismissEvent},
    {"has_active_transition_event", &UIEventMgr::HasActiveTransitionEvent},
    {"has_active_dialog_event", &UIEventMgr::HasActiveDialogEvent},
    {"current_event", &UIEventMgr::CurrentEvent},
    {"is_transition_event_started", &UIEventMgr::IsTransitionEventStarted},
};
const Properties<UIEventMgr> UIEventMgr::kProperties = {};

void UIEventMgr::Init() {
    TheUIEventMgr = new UIEventMgr;
    TheUIEventMgr->SetName("ui_event_mgr", ObjectDir::sMainDir);
    TheUIEventMgr->SetTypeDef(SystemConfig("ui", "ui_event_mgr"));
}

void UIEventMgr::Terminate() {
    delete TheUIEventMgr;
    TheUIEventMgr = nullptr;
}

// ---- The queue

void UIEventMgr::TriggerEvent(Symbol name, DataArray* args) {
    if (IsRefusedByScreen(name) || !MakeRoom(name)) return;
    const DataArray* const def = TypeDef();
    DataArray* const dialog = def ? def->FindArray("dialog_events", name) : nullptr;
    DataArray* const transition = def && !dialog ? def->FindArray("transition_events", name) : nullptr;
    if (!dialog && !transition)
        return TheDebug.Notify(MakeString("ui_event_mgr: there is no event %s", name.Str()));
    mEvents.push_back({dialog ? kDialog : kTransition, dialog ? dialog : transition,
                       args ? DataArrayPtr(args->Clone(true, false)) : DataArrayPtr(), String()});
    if (mEvents.size() == 1) Activate();
}

bool UIEventMgr::IsRefusedByScreen(Symbol name) const {
    if (!TheUI || TheUI->InTransition() || !TheUI->CurrentScreen()) return false;
    return SaysNo(TheUI->CurrentScreen()->HandleType(Message("allow_event", DataNode(name))));
}

// Older dialogs give way to whatever is new. False when the new event adds nothing to what is shown: the news
// that this player was removed from the game says more than that the connection is gone.
bool UIEventMgr::MakeRoom(Symbol name) {
    while (!mEvents.empty() && mEvents.back().mType == kDialog) {
        const RovuEvent& last = mEvents.back();
        const bool saysMore = last.mDefinition->ForceSym(0) == "error_message" && last.mArgs->Size() == 3 &&
                              last.mArgs->ForceSym(2) == "wii_dwc_game_removed_error";
        if (name == "lost_connection" && saysMore) return false;
        if (last.mActive)
            DismissEvent();
        else
            mEvents.pop_back();
    }
    return true;
}

void UIEventMgr::DismissEvent() {
    if (mEvents.empty()) return;
    const EventType type = mEvents.front().mType;
    mEvents.pop_front();
    if (type == kDialog) Export(EventDialogDismissMsg(), false);
    if (!mEvents.empty() && !mEvents.front().mActive) Activate();
}

void UIEventMgr::Activate() {
    RovuEvent& event = mEvents.front();
    event.mActive = true;
    if (event.mType == kTransition) return StartTransition(event);
    if (event.mArgs->Size() == 0) event.mArgs = Message("init");
    Export(EventDialogStartMsg(event.mDefinition, event.mArgs), false);
}

void UIEventMgr::StartTransition(RovuEvent& event) {
    DataArray* const definition = event.mDefinition;
    const DataArrayPtr args = event.mArgs; // the script may trigger or dismiss events
    const DataArray* const destination = definition->FindArray("destination_screen");
    if (destination) event.mDestination = destination->Str(1);
    if (DataArray* const init = definition->FindArray("init")) init->ExecuteScript(1, this, args, 2);

    const char* const name = definition->FindStr("next_screen");
    auto* const next = ObjectDir::sMainDir->Find<UIScreen>(name);
    if (!next) {
        TheDebug.Notify(MakeString("ui_event_mgr: there is no screen %s", name));
        return DismissIfThere();
    }
    TheNetSync->DisableAndGoto(next);
    // Nothing changes for those who are at their destination already.
    if (!TheUI->InTransition()) DismissIfThere();
}

void UIEventMgr::DismissIfThere() {
    if (HasActiveTransitionEvent() && IsTransitionEventFinished()) DismissEvent();
}

// ---- The current event

Symbol UIEventMgr::CurrentEvent() const {
    return mEvents.empty() ? Symbol() : mEvents.front().mDefinition->ForceSym(0);
}

bool UIEventMgr::HasEvent(Symbol name) const {
    return std::ranges::any_of(
        mEvents, [name](const RovuEvent& event) { return event.mDefinition->ForceSym(0) == name; });
}

static Symbol NameOf(const UIScreen* screen) { return screen ? Symbol(screen->Name()) : Symbol(); }

bool UIEventMgr::IsTransitionEventStarted() const {
    return HasActiveTransitionEvent() && mEvents.front().mDefinition->FindArray("next_screen")->ForceSym(1) ==
                                             NameOf(TheUI->BottomScreen());
}

bool UIEventMgr::IsTransitionEventFinished() const {
    return HasActiveTransitionEvent() &&
           Symbol(mEvents.front().mDestination.c_str()) == NameOf(TheUI->CurrentScreen());
}

bool UIEventMgr::IsTransitionAllowed(const UIScreen* screen) const {
    if (!HasActiveTransitionEvent() || !screen) return true;
    if (TheNetSync && TheNetSync->IsBlockingEvent(CurrentEvent())) return true;
    const RovuEvent& event = mEvents.front();
    const Symbol name = NameOf(screen);
    return name == event.mDefinition->FindArray("next_screen")->ForceSym(1) ||
           name == Symbol(event.mDestination.c_str());
}

EventDialogStartMsg::EventDialogStartMsg(DataArray* definition, DataArray* args)
    : Message(Type(), DataNode(definition, kDataArray), DataNode(args, kDataArray)) {}
