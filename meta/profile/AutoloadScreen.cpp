#include "meta/profile/AutoloadScreen.h"

#include "core/Dir.h"
#include "meta/profile/MemcardMgr.h"
#include "meta/profile/ProfileMgr.h"
#include "meta/profile/SaveScreen.h"
#include "meta/shell/UIEventMgr.h"
#include "net/NetSession.h"
#include "system/PlatformMgr.h"
#include "ui/UI.h"
#include "ui/UIMsgs.h"

const Messages<AutoloadScreen> AutoloadScreen::kMessages = {
    {"register_user_confirm",
     [](AutoloadScreen& self, Args args) {
         self.RegisterButtonPress(args.Obj<LocalRovuUser>(0), kPadSouth, kActionConfirm);
     }},
    {"clear_button_press", [](AutoloadScreen& self) { self.mPress.reset(); }},
    {"signin_changed",
     [](AutoloadScreen& self) {
         self.AttemptToAutoload();
         return 1;
     }},
    {"event_dialog_dismiss",
     [](AutoloadScreen& self) {
         self.AttemptToAutoload();
         return 1;
     }},
    {"transition_complete", &AutoloadScreen::OnTransitionComplete},
    {"save_load_all_complete_msg", &AutoloadScreen::OnSaveLoadAllComplete},
};
const Properties<AutoloadScreen> AutoloadScreen::kProperties;

void AutoloadScreen::Enter(UIScreen* from) {
    ThePlatformMgr.AddSink(this, SigninChangedMsg::Type());
    TheUIEventMgr->AddSink(this, EventDialogDismissMsg::Type());
    RovuScreen::Enter(from);
}

void AutoloadScreen::Exit(UIScreen* to) {
    ThePlatformMgr.RemoveSink(this, SigninChangedMsg::Type());
    TheUIEventMgr->RemoveSink(this, EventDialogDismissMsg::Type());
    mPress.reset();
    RovuScreen::Exit(to);
}

void AutoloadScreen::RegisterButtonPress(LocalRovuUser* user, JoypadButton button, JoypadAction action) {
    if (user && !mPress) mPress = Press{ObjectId(user), button, action};
}

// The screen is there, and nothing else is going on.
bool AutoloadScreen::CanAct() const {
    return !TheUIEventMgr->HasActiveTransitionEvent() && !TheUI->InTransition() &&
           TheUI->CurrentScreen() == this && !(TheNetSession && TheNetSession->IsBusy());
}

void AutoloadScreen::AttemptToAutoload() {
    if (!CanAct()) return;
    TheProfileMgr.PurgeOldData();
    auto* const save = ObjectDir::sMainDir->TryFind<SaveScreen>("save_screen");
    const DataNode* const active = save ? save->TryProperty("is_active") : nullptr;
    if (active && active->NotNull()) return;
    if (!save || !save->IsReasonToAutoload()) return AttemptToProcessButtonMessage();
    TheMemcardMgr.AddSink(this, SaveLoadAllCompleteMsg::Type());
    save->Offer(Message("saveload_init", DataNode(0), DataNode(0)));
    save->SetProperty("mode", DataNode(0));
    TheUI->PushScreen(save);
}

void AutoloadScreen::AttemptToProcessButtonMessage() {
    if (!mPress || !CanAct()) return;
    const Press press = *std::exchange(mPress, {});
    if (auto* const user = dynamic_cast<LocalRovuUser*>(press.mUser.Get()))
        Offer(ButtonDownMsg(user, press.mButton, press.mAction, user->GetPadNum()));
}

DataNode AutoloadScreen::OnTransitionComplete() {
    if (!TheUIEventMgr->HasActiveDialogEvent()) AttemptToAutoload();
    return DataNode::Unhandled(); // the type may have something to do as well
}

DataNode AutoloadScreen::OnSaveLoadAllComplete() {
    TheMemcardMgr.RemoveSink(this, SaveLoadAllCompleteMsg::Type());
    AttemptToProcessButtonMessage();
    return 1;
}
