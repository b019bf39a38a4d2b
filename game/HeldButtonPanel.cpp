#include "game/HeldButtonPanel.h"

#include "core/Task.h"
#include "game/RovuUserMgr.h"
#include "system/PlatformMgr.h"
#include "ui/UI.h"

#include <algorithm>

const Messages<HeldButtonPanel> HeldButtonPanel::kMessages = {
    {"button_down", &HeldButtonPanel::OnButtonDown},
    {"update_held_buttons", &HeldButtonPanel::UpdateHeldButtons},
};
const Properties<HeldButtonPanel> HeldButtonPanel::kProperties = {};

void HeldButtonPanel::Enter() {
    mActions.clear();
    UpdateHeldButtons();
    UIPanel::Enter();
}

void HeldButtonPanel::Exit() {
    mActions.clear();
    UIPanel::Exit();
}

// What is pressed already stays pressed.
void HeldButtonPanel::UpdateHeldButtons() {
    const std::vector<ActionRec> before = std::exchange(mActions, {});
    const DataArray* const held = TypeDef() ? TypeDef()->FindArray("held_buttons") : nullptr;
    for (int i = 1; held && i < held->Size(); ++i) {
        const DataArray* const entry = held->Array(i);
        if (!entry || entry->Float(1) <= 0) continue;
        const auto action = JoypadAction(entry->Int(0));
        const auto old = std::ranges::find(before, action, &ActionRec::mAction);
        mActions.push_back({action, entry->Float(1), {}});
        if (old != before.end()) mActions.back().mPresses = old->mPresses;
    }
}

HeldButtonPanel::ActionRec* HeldButtonPanel::FindAction(JoypadAction action) {
    const auto found = std::ranges::find(mActions, action, &ActionRec::mAction);
    return found != mActions.end() ? &*found : nullptr;
}

DataNode HeldButtonPanel::OnButtonDown(Args args) {
    const ButtonDownMsg press(args.Message());
    const int pad = press.GetPadNum();
    if (ThePlatformMgr.IsControllerOverflow()) return DataNode(1);
    ActionRec* const record = FindAction(press.GetAction());
    if (record && pad >= 0 && pad < kNumPads) {
        record->mPresses[pad] = {kPending, press.GetButton(), TheTaskMgr.UISeconds()};
        return DataNode(1);
    }
    const bool pending = std::ranges::any_of(mActions, [](const ActionRec& action) {
        for (int i = 0; i < kNumPads; ++i)
            if (action.mPresses[i].mState == kPending && JoypadIsConnectedPadNum(i)) return true;
        return false;
    });
    return pending ? DataNode(1) : DataNode::Unhandled();
}

void HeldButtonPanel::Poll() {
    if (TheUI->FocusPanel() == this) {
        for (LocalRovuUser* user : TheRovuUserMgr->GetLocalRovuUsers(RovuUserMgr::kOnlyWithController))
            PollPad(user->GetPadNum(), user);
    }
    UIPanel::Poll();
}

// The handlers may change the list.
void HeldButtonPanel::PollPad(int pad, LocalUser* user) {
    const JoypadData* const data = JoypadGetPadData(pad);
    if (!data) return;
    std::vector<JoypadAction> actions;
    for (const ActionRec& record : mActions) actions.push_back(record.mAction);
    for (const JoypadAction action : actions) {
        ActionRec* const record = FindAction(action);
        if (!record) continue;
        PressRec& press = record->mPresses[pad];
        const PressRec was = press;
        press.mTime = std::min(press.mTime, TheTaskMgr.UISeconds()); // the clock may have started again
        if (!data->IsHeld(JoypadActionToButton(pad, action))) {
            press.mState = kIdle;
            if (was.mState == kPending) Tell("button_down", user, was, action, pad);
        } else if (was.mState == kPending && TheTaskMgr.UISeconds() - press.mTime >= record->mHoldTime) {
            press.mState = kFired;
            Tell("on_button_held", user, was, action, pad);
        }
    }
}

void HeldButtonPanel::Tell(const char* message, LocalUser* user, const PressRec& press, JoypadAction action,
                           int pad) {
    HandleType(Message(message, DataNode(static_cast<Yrn::Object*>(user)), DataNode(int(press.mButton)),
                       DataNode(int(action)), DataNode(pad)));
}
