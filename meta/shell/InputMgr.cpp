#include "meta/shell/InputMgr.h"

#include "core/Answer.h"
#include "core/Config.h"
#include "core/Contains.h"
#include "core/Dir.h"
#include "game/RovuUserMgr.h"
#include "meta/shell/NetworkBusyPanel.h"
#include "meta/shell/UIEventMgr.h"
#include "net/NetSession.h"
#include "net/NetSync.h"
#include "net/SessionMgr.h"
#include "platform/Pads.h"
#include "ui/UI.h"

#include <algorithm>
#include <optional>

InputMgr* TheInputMgr = nullptr;

const Messages<InputMgr> InputMgr::kMessages = {
    {"button_down", &InputMgr::OnButtonDown},
    {"button_up", &InputMgr::OnButtonUp},
    {"joypad_connect", &InputMgr::OnConnection},
    {"session_busy", &InputMgr::OnSessionBusy},

    {"set_limit", &InputMgr::SetLimit},
    {"get_limit", &InputMgr::GetLimit},
    {"set_user", [](InputMgr& input, Args args) { input.SetUser(args.Obj<RovuUser>(0)); }},
    {"clear_user", [](InputMgr& input) { input.SetUser(nullptr); }},
    {"has_user", [](InputMgr& input) { return input.mUser != nullptr; }},
    {"get_user", &InputMgr::GetUser},
    {"reset", &InputMgr::Reset},

    {"network_busy", &InputMgr::IsNetworkBusy},
    {"allow_remote_exit", &InputMgr::AllowRemoteExit},
    {"check_controllers", &InputMgr::CheckControllers},
    {"get_user_with_invalid_controller", &InputMgr::GetUserWithInvalidController},
    {"is_valid_button_for_shell",
     [](InputMgr&, Args args) {
         const int button = args.Int(0), type = std::clamp<int>(args.Int(1), 0, kControllerNone);
         return button >= 0 && button < kPadNumButtons &&
                IsValidButtonForShell(JoypadButton(button), ControllerType(type));
     }},
};
const Properties<InputMgr> InputMgr::kProperties = {};

void InputMgr::Init() {
    TheInputMgr = new InputMgr;
    TheInputMgr->SetName("input_mgr", ObjectDir::sMainDir);
}

void InputMgr::Terminate() {
    delete TheInputMgr;
    TheInputMgr = nullptr;
}

InputMgr::InputMgr() {
    mStrumTimer.Restart();
    if (TheNetSession) TheNetSession->AddSink(this, SessionBusyMsg::Type());
}

InputMgr::~InputMgr() {
    if (TheNetSession) TheNetSession->RemoveSink(this, SessionBusyMsg::Type());
}

void InputMgr::ExportLimitChangedMsg() { Export(InputLimitChangedMsg(), false); }
void InputMgr::ExportStatusChangedMsg() { Export(InputStatusChangedMsg(), false); }

// ---- Whose buttons count

void InputMgr::SetLimit(InputLimitType limit) {
    mLimit = limit;
    CheckControllers();
    ExportStatusChangedMsg();
}

void InputMgr::SetUser(RovuUser* user) {
    mUser = user;
    if (!user && mLimit == kLimitUsers) mLimit = kLimitLeaders;
    CheckControllers();
    ExportStatusChangedMsg();
}

void InputMgr::Reset() {
    mLimit = kLimitNone;
    mUser = nullptr;
    ExportStatusChangedMsg();
}

// Somebody who has come by waits for no song.
static bool IsInBand(const RovuUser* user) {
    return user && (user->IsParticipating() ||
                    (user->IsSittingOutFromMissingPart() && TheNetSession && TheNetSession->HasUser(user)));
}

bool InputMgr::AllowInput(RovuUser* user) const {
    if (TheNetSync && TheNetSync->IsBlockingTransition()) return false;
    if (TheUIEventMgr && !TheUIEventMgr->CurrentEvent().Null()) return true; // everybody may answer it
    if (mUser) return mLimit == kLimitUsers ? mUser->IsLocal() && IsInBand(user) : user == mUser;
    return mLimit == kLimitNone || AllowInSession(user);
}

bool InputMgr::AllowInSession(const RovuUser* user) const {
    if (!IsInBand(user) || !user->GetLocalUser()) return false;
    const RovuUser* const leader = TheSessionMgr ? TheSessionMgr->GetLeaderUser() : nullptr;
    return mLimit == kLimitParticipants || (mLimit == kLimitLeaders && (!leader || leader->GetLocalUser()));
}

const RovuUser* InputMgr::GetLeader() const {
    return mUser || !TheSessionMgr ? mUser : TheSessionMgr->GetLeaderUser();
}

// A band whose menus somebody at another console leads can be left at any time.
bool InputMgr::AllowRemoteExit() const {
    constexpr int kElsewhere = 6; // the users' state while they wait for another console
    if (!TheNetSync || (TheUIEventMgr && !TheUIEventMgr->CurrentEvent().Null())) return false;
    const bool elsewhere = TheNetSync->GetUIState() == kElsewhere;
    if (!TheNetSync->IsEnabled() && !elsewhere) return false;
    if (mUser) return !mUser->IsLocal();
    return (elsewhere && !TheNetSession->IsLocal()) || (mLimit == kLimitLeaders && !IsLeaderLocal());
}

// ---- Presses and releases

static DataNode AskUI(const char* question) {
    return TheUI ? TheUI->Offer(Message(question)) : DataNode::Unhandled();
}

bool InputMgr::IsNetworkBusy() const {
    const NetworkBusyPanel* const notice = NetworkBusyPanel::sInstance;
    return mNetworkBusy || (notice && notice->GetState() == UIPanel::kUp);
}

bool InputMgr::AllowWhileNetworkBusy() const { return SaysYes(AskUI("allow_input_while_network_busy")); }

bool InputMgr::AllowFromNonLeader(const RovuUser* user, JoypadAction action) const {
    const bool option = action == kActionOption || action == kActionOptionAlt;
    return option && mLimit == kLimitLeaders && !TheUI->InTransition() && TheNetSession->HasUser(user) &&
           SaysYes(AskUI("allow_non_leader_option_button_down"));
}

// The first player's Escape does, too (config/ui.dta).
static bool GoesBack(const RovuUser* user, JoypadAction action) {
    const LocalUser* const local = user ? user->GetLocalUser() : nullptr;
    return action == kActionCancel ||
           (action == kActionStart && local && PadsKeyboardPlayer(local->GetPadNum()) == 0);
}

bool InputMgr::TriggerRemoteExit(const RovuUser* user, JoypadAction action) const {
    static const Symbol sRemoteExit("remote_exit");
    if (!GoesBack(user, action) || TheUIEventMgr->HasActiveDialogEvent() || TheUI->InTransition() ||
        TheUI->InComponentSelect() || !AllowRemoteExit() || !TheNetSession->HasUser(user))
        return false;
    TheUIEventMgr->TriggerEvent(sRemoteExit);
    return true;
}

// Answers with 0 what is swallowed, and leaves the rest to the framework.
DataNode InputMgr::OnButtonDown(Args args) {
    const ButtonDownMsg press(args.Message());
    LocalRovuUser* const user = TheRovuUserMgr->GetLocalRovuUser(press.GetUser());
    const JoypadAction action = press.GetAction();
    if (IsNetworkBusy() && !AllowWhileNetworkBusy()) return DataNode(0);
    if (TriggerRemoteExit(user, action)) return DataNode(0);
    if (!AllowInput(user)) return AllowFromNonLeader(user, action) ? DataNode::Unhandled() : DataNode(0);

    const JoypadAction meant = mRemapping ? action : FilterAction(user, action);
    if (meant != action) {
        mRemapping = true;
        TheUI->Offer(ButtonDownMsg(press.GetUser(), press.GetButton(), meant, press.GetPadNum()));
        mRemapping = false;
        return DataNode(0);
    }
    return IsDoubleStrum(press.GetPadNum(), press.GetButton()) ? DataNode(1) : DataNode::Unhandled();
}

DataNode InputMgr::OnButtonUp(Args args) {
    const ButtonUpMsg release(args.Message());
    LocalRovuUser* const user = TheRovuUserMgr->GetLocalRovuUser(release.GetUser());
    if (IsNetworkBusy() || !AllowInput(user)) return DataNode(0);
    const JoypadAction meant = mRemapping ? release.GetAction() : FilterAction(user, release.GetAction());
    if (meant == release.GetAction()) return DataNode::Unhandled();
    mRemapping = true;
    TheUI->Offer(ButtonUpMsg(release.GetUser(), release.GetButton(), meant, release.GetPadNum()));
    mRemapping = false;
    return DataNode(0);
}

// A guitar that is held the other way round points the other way. Keys stay where they are.
JoypadAction InputMgr::FilterAction(const LocalRovuUser* user, JoypadAction action) const {
    if (!user || !user->GetGameplayOptions()->GetLefty()) return action;
    const JoypadData* const pad = JoypadGetPadData(user->GetPadNum());
    if (!pad || !pad->mConnected || pad->mType == kJoypadKeyboard ||
        !JoypadTypeHasLeftyFlip(JoypadControllerTypePadNum(user->GetPadNum())))
        return action;
    switch (action) {
    case kActionUp:
        return kActionDown;
    case kActionDown:
        return kActionUp;
    case kActionRight:
        return kActionLeft;
    case kActionLeft:
        return kActionRight;
    default:
        return action;
    }
}

bool InputMgr::IsDoubleStrum(int pad, JoypadButton button) {
    constexpr float kBounceMs = 50;
    if ((button != kPadUp && button != kPadDown) || pad < 0 || pad >= kNumPads) return false;
    mStrumTimer.Split();
    const float now = mStrumTimer.Ms();
    return now - std::exchange(mLastStrums[pad], now) < kBounceMs;
}

bool InputMgr::IsValidButtonForShell(JoypadButton button, ControllerType type) {
    constexpr JoypadButton kNotOnInstruments[] = {kPadR1,          kPadR3,         kPadRStickUp,
                                                  kPadRStickRight, kPadRStickDown, kPadRStickLeft};
    if (button < 0 || button >= kPadNumButtons) return false;
    const bool instrument = type == kControllerDrum || type == kControllerGuitar;
    return !instrument || !Contains(kNotOnInstruments, button);
}

// ---- The session

DataNode InputMgr::OnSessionBusy() {
    mNetworkBusy = TheNetSession->IsBusy();
    return DataNode(1);
}

// ---- Instruments

DataNode InputMgr::OnConnection() {
    ExportStatusChangedMsg();
    CheckControllers();
    return DataNode::Unhandled();
}

bool InputMgr::IsActiveAndConnected(ControllerType type) const {
    return std::ranges::any_of(TheRovuUserMgr->GetLocalRovuUsers(), [&](LocalRovuUser* user) {
        return HasValidController(user, type, false) &&
               (AllowInput(user) || (AllowRemoteExit() && TheNetSession->HasUser(user)));
    });
}

namespace {

// The instrument that a pad stands for, whoever has it; kControllerNone for one that is never given away.
ControllerType FreeInstrument(int pad) {
    const Symbol type = JoypadControllerTypePadNum(pad);
    if (!JoypadIsConnectedPadNum(pad) || type == "wii_kvguitar" || type == "wii_kvdrums")
        return kControllerNone;
    int instrument = kControllerNone;
    if (const DataArray* const mapping = SystemConfig("joypad", "instrument_mapping"))
        mapping->FindData(type, instrument);
    return static_cast<ControllerType>(instrument);
}

// A keyboard or a gamepad becomes whatever its user chose, in a moment.
bool TakesUpInstrument(LocalRovuUser* user) {
    return user->TakeUpInstrument() || user->CanBeAnyInstrument();
}

// Somebody else may hold what this user chose without having chosen it, or it lies there unused.
void FindInstrument(LocalRovuUser* user) {
    const ControllerType wanted = user->GetControllerType();
    bool othersDiffer = false;
    for (LocalRovuUser* other : TheRovuUserMgr->GetLocalRovuUsers()) {
        if (other == user) continue;
        const bool holds = other->ConnectedControllerType() == wanted;
        othersDiffer = othersDiffer || !holds;
        if (holds && other->GetControllerType() == wanted) continue;
        if (FreeInstrument(other->GetPadNum()) == wanted) return JoypadSwapUsers(user, other);
    }
    for (int pad = 0; othersDiffer && pad < kNumPads; ++pad) {
        const JoypadData* const data = JoypadGetPadData(pad);
        if (data && !data->mUser && FreeInstrument(pad) == wanted)
            return JoypadSwapPads(user->GetPadNum(), pad);
    }
}

} // namespace

bool InputMgr::HasValidController(LocalRovuUser* user, ControllerType type, bool fix) const {
    const ControllerType chosen = user->GetControllerType();
    const auto holds = [&](ControllerType wanted) {
        return wanted == kControllerNone || user->ConnectedControllerType() == wanted;
    };
    if (fix && type == chosen && TakesUpInstrument(user)) return true;
    if (fix && type == chosen && !holds(chosen) && user->IsParticipating() && !user->IsControllerLocked() &&
        chosen != kControllerMic)
        FindInstrument(user);
    if (!user->IsJoypadConnected()) return false;
    const bool limited =
        (mLimit != kLimitNone || mUser) && (!TheUIEventMgr || TheUIEventMgr->CurrentEvent().Null());
    return holds(type) && (!limited || chosen == kControllerNone || chosen == type);
}

RovuUser* InputMgr::GetUserWithInvalidController(bool fix) const {
    constexpr int kLooksElsewhere = 2; // this user's state while busy on a screen of their own
    if (mLimit == kLimitNone && !mUser) return nullptr;
    for (LocalRovuUser* user : TheRovuUserMgr->GetLocalRovuUsers()) {
        const bool counts = TheNetSession->HasUser(user) || user == mUser;
        if (!counts || HasValidController(user, user->GetControllerType(), fix)) continue;
        return user->GetNetUIState() == kLooksElsewhere ? nullptr : user;
    }
    return nullptr;
}

bool InputMgr::CheckControllers() {
    static const Symbol sPadLost("pad_lost");
    RovuUser* const user = GetUserWithInvalidController(true);
    if (user && TheUIEventMgr && TheUIEventMgr->CurrentEvent() != sPadLost &&
        !TheUIEventMgr->HasActiveTransitionEvent())
        TheUIEventMgr->TriggerEvent(sPadLost, Message("init", DataNode(static_cast<Yrn::Object*>(user))));
    return !user;
}
