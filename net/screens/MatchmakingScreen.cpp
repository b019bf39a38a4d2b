#include "net/screens/MatchmakingScreen.h"

#include "core/Answer.h"
#include "core/Contains.h"
#include "core/Dir.h"
#include "game/GameConfig.h"
#include "game/GameHost.h"
#include "game/GameMode.h"
#include "game/RovuUserMgr.h"
#include "meta/shell/HelpBarPanel.h"
#include "meta/shell/InputMgr.h"
#include "meta/shell/KeyNames.h"
#include "meta/shell/PassiveMessagesPanel.h"
#include "meta/shell/RovuUI.h"
#include "meta/shell/UIEventMgr.h"
#include "net/Matchmaker.h"
#include "net/NetSession.h"
#include "net/SessionMgr.h"
#include "platform/Pads.h"
#include "synth/Synth.h"
#include "system/JoypadMsgs.h"
#include "system/PlatformMgr.h"
#include "ui/PanelDir.h"
#include "ui/UIComponent.h"

#include <algorithm>

const Messages<MatchmakingScreen> MatchmakingScreen::kMessages = {
    {"button_down", &MatchmakingScreen::OnButtonDown},
    {"component_scroll", &MatchmakingScreen::OnComponentMsg},
    {"component_select", &MatchmakingScreen::OnComponentMsg},
    {"component_select_done", &MatchmakingScreen::OnComponentMsg},
    {"component_focus", &MatchmakingScreen::OnComponentFocus},
    {"net_component_focus", &MatchmakingScreen::OnNetComponentMsg},
    {"net_component_select", &MatchmakingScreen::OnNetComponentMsg},
    {"net_component_scroll", &MatchmakingScreen::OnNetComponentMsg},

    {"update_all", &MatchmakingScreen::UpdateAll},
    {"all_ready", &MatchmakingScreen::IsEveryoneReady},
    {"is_full", &MatchmakingScreen::IsFull},
    {"joining_keys", &MatchmakingScreen::JoiningKeys},
    {"lacks_opponent", &MatchmakingScreen::LacksOpponent},
    {"get_panel_from_slot_num",
     [](MatchmakingScreen& screen, Args args) -> Yrn::Object* { return screen.FindSlot(args.Int(0)); }},
    {"export_all", [](MatchmakingScreen& screen, Args args) { screen.TellAll(args.Sym(0)); }},
    {"get_user_with_invalid_controller", &MatchmakingScreen::GetUserWithInvalidController},

    {"transition_complete", &MatchmakingScreen::OnTransitionComplete},
    {"add_local_user_result_msg", &MatchmakingScreen::OnAddLocalUserResult},
    {"session_busy", &MatchmakingScreen::OnSessionBusy},
    {"joypad_connect", &MatchmakingScreen::OnConnection},
    {"remote_user_left", &MatchmakingScreen::OnRemoteUserLeft},
    {"remote_user_updated",
     [](MatchmakingScreen& screen) {
         screen.UpdateAll();
         return DataNode::Unhandled();
     }},
    {"signin_changed", &MatchmakingScreen::OnSigninChanged},
    {"abandon_session", &MatchmakingScreen::AbandonSession},
    {"event_dialog_dismiss",
     [](MatchmakingScreen& screen) {
         screen.UpdateHelpbar();
         return DataNode::Unhandled();
     }},

    {"start_continue_lock", [](MatchmakingScreen& screen) { screen.mLock.StartLock(); }},
    {"lock_step_start", &MatchmakingScreen::OnLockStepStart},
    {"releasing_lock_step",
     [](MatchmakingScreen&, Args args) {
         if (!args.Bool(0)) TheGameConfig->SetJoiningAllowed(true); // the band stays here
         return DataNode::Unhandled();
     }},
    {"lock_step_complete", &MatchmakingScreen::OnLockStepComplete},
};
const Properties<MatchmakingScreen> MatchmakingScreen::kProperties;

MatchmakingScreen::MatchmakingScreen() = default;
MatchmakingScreen::~MatchmakingScreen() = default;

void MatchmakingScreen::SetTypeDef(DataArray* def) {
    mPanels.SetTypeDef(def);
    AutoloadScreen::SetTypeDef(def);
}

// ---- While it is up

static bool IsPlayers(int pad) {
    const std::vector<LocalRovuUser*> band = TheRovuUserMgr->GetLocalParticipants();
    return std::ranges::find(band, pad, &LocalRovuUser::GetPadNum) != band.end();
}

static std::vector<int> ConnectedPads() {
    std::vector<int> pads;
    for (int pad = 0; pad < kNumPads; ++pad)
        if (JoypadIsConnectedPadNum(pad)) pads.push_back(pad);
    return pads;
}

// Null once they have gone.
static LocalRovuUser* LastToPress() {
    HelpBarPanel* const bar = TheRovuUI->GetHelpBar(); // which follows them
    const DataNode* const property = bar ? bar->TryProperty("user") : nullptr;
    auto* const user = property ? dynamic_cast<LocalRovuUser*>(property->GetObj()) : nullptr;
    return user && user->IsJoypadConnected() ? user : nullptr;
}

void MatchmakingScreen::Enter(UIScreen* from) {
    MakeSlots();
    GiveBackInstruments();
    if (TheNetSession->NumUsers() == 0) mKnownPads = ConnectedPads(); // else some came while the band was away
    mHost = LastToPress();
    TheNetSession->AddSink(this);
    TheSessionMgr->AddSink(this);
    TheGameConfig->SetJoiningAllowed(true);
    TheRovuUI->SetDisbandStatus(2); // who is thrown out of the band comes back to the main menu
    AutoloadScreen::Enter(from);
    UpdateAll();
}

void MatchmakingScreen::MakeSlots() {
    mSlots.clear();
    mPanels.ReadSlots();
    for (int i = 0; i < mPanels.NumSlots(); ++i) {
        PanelDir* scene = mPanels.FindScene(i);
        if (!scene) continue;
        mSlots.push_back(std::make_unique<MatchmakingSlot>(*this, i, scene));
        MatchmakingSlot& slot = *mSlots.back();
        slot.SetTypeDef(mPanels.SlotType());
        slot.SetProperty("slot_num", DataNode(i));
        slot.SetProperty("slot", DataNode(mPanels.SlotSymbol(i)));
        slot.Enter();
    }
}

void MatchmakingScreen::Poll() {
    AutoloadScreen::Poll();
    mLock.Poll();
    TellAll("poll");
}

void MatchmakingScreen::Exit(UIScreen* to) {
    // Elsewhere nobody sees that the band still searches, and a song would end when it finds somebody.
    Matchmaker& matchmaker = *TheSessionMgr->GetMatchmaker();
    if (matchmaker.IsFinding()) matchmaker.CancelFind();
    TheNetSession->RemoveSink(this);
    TheSessionMgr->RemoveSink(this);
    TheSessionMgr->ClearPossibleAutoJoinPads();
    mAutoJoinPads.clear();
    // A player's pad may be somebody else's by the time the band comes back.
    std::erase_if(mKnownPads, [](int pad) { return IsPlayers(pad); });
    TellAll("exit");
    if (TheUIEventMgr->CurrentEvent() == "matchmaking_pad_lost") TheUIEventMgr->DismissEvent();
    AutoloadScreen::Exit(to);
}

void MatchmakingScreen::UnloadPanels() {
    mSlots.clear();
    AutoloadScreen::UnloadPanels();
}

bool MatchmakingScreen::IsHere() const { return TheUI->CurrentScreen() == this && !TheUI->InTransition(); }

// ---- The places

MatchmakingSlot* MatchmakingScreen::FindSlot(int number) const {
    const auto slot = std::ranges::find(mSlots, number, [](const auto& own) { return own->GetSlotNum(); });
    return slot != mSlots.end() ? slot->get() : nullptr;
}

MatchmakingSlot* MatchmakingScreen::FindSlot(const User* user) const {
    const auto slot =
        std::ranges::find(mSlots, user, [](const auto& own) -> const User* { return own->GetUser(); });
    return user && slot != mSlots.end() ? slot->get() : nullptr;
}

// The handlers for what the place offers now, then the place itself.
DataNode MatchmakingScreen::OptionHandle(MatchmakingSlot* slot, DataArray* message) {
    const DataNode answer = mPanels.Run(slot->GetOptionSym(), slot, message);
    return answer.Type() != kDataUnhandled ? answer : slot->Offer(message);
}

// Only for scripts: the scenes are polled and left with their panel.
void MatchmakingScreen::TellAll(Symbol name) {
    const Message message(name);
    for (const auto& slot : mSlots)
        if (mPanels.Run(slot->GetOptionSym(), slot.get(), message).Type() == kDataUnhandled)
            slot->HandleType(message);
}

bool MatchmakingScreen::IsEveryLocalSlotReady() const {
    return std::ranges::all_of(mSlots, [](const auto& slot) {
        return !slot->IsLocal() || slot->GetOption() == MatchmakingSlot::kReady;
    });
}

bool MatchmakingScreen::IsEveryoneReady() {
    if (TheGameMode->InMode("story") && !IsEveryLocalSlotReady()) return false;
    const Message question("is_ready");
    for (const auto& slot : mSlots)
        if (SaysNo(OptionHandle(slot.get(), question))) return false;
    return !SaysNo(HandleType(question));
}

bool MatchmakingScreen::IsFull() const {
    return TheRovuUserMgr->GetNumParticipants() == (TheGameMode->InMode("h2h") ? 2 : RovuUserMgr::kNumSlots);
}

bool MatchmakingScreen::LacksOpponent() const {
    return TheGameMode->InMode("h2h") && TheGameMode->Has("online_play_required") &&
           TheRovuUserMgr->GetNumParticipants() == 1;
}

void MatchmakingScreen::UpdateAll() {
    Matchmaker& matchmaker = *TheSessionMgr->GetMatchmaker();
    if (matchmaker.IsFinding() && IsFull()) matchmaker.CancelFind();
    if (IsHere() && !TheNetSession->IsBusy()) TakeFittingInstruments();
    for (const auto& slot : mSlots) slot->Update();
    UpdateHelpbar();
    HandleType(Message("update"));
}

void MatchmakingScreen::UpdateH2hSlotNames() {
    if (!TheGameMode->InMode("h2h")) return;
    const RovuUser* first = TheRovuUserMgr->GetParticipantByIndex(0);
    const Symbol instrument = ControllerTypeToSym(first ? first->GetControllerType() : kControllerNone);
    for (const auto& slot : mSlots) slot->SetProperty("slot", DataNode(instrument));
}

// ---- Buttons and components: everybody's go to their own place

// Two frets stand for the lobby's own actions, but where somebody chooses a part with them.
JoypadAction MatchmakingScreen::ActionFor(JoypadButton button, const RovuUser* user) const {
    const MatchmakingSlot* slot = FindSlot(user);
    if (slot && !slot->UseButtonExtendedOptions()) return kActionNone;
    if (button == kPadNorth) return kActionOption1;
    return button == kPadWest ? kActionOption2 : kActionNone;
}

static constexpr ControllerType kOrder[] = {kControllerGuitar, kControllerDrum, kControllerMic};

// A press can outlast its controller.
static bool MayChooseInstrument(const LocalRovuUser* user) {
    return !user->IsParticipating() && user->CanBeAnyInstrument();
}

bool MatchmakingScreen::HasPlaceFor(ControllerType instrument) const {
    return std::ranges::any_of(mSlots, [instrument](const auto& slot) {
        return slot->IsFreeHere() &&
               (slot->GetInstrument() == kControllerNone || slot->GetInstrument() == instrument);
    });
}

bool MatchmakingScreen::CanSomebodyChooseInstrument() const {
    if (std::ranges::count_if(kOrder, [this](auto instrument) { return HasPlaceFor(instrument); }) < 2)
        return false;
    const std::vector<LocalRovuUser*> users = TheRovuUserMgr->GetLocalNonParticipantsWithAnyController();
    return std::ranges::any_of(users, MayChooseInstrument);
}

// Whoever holds a keyboard or a plain controller says with up and down what it is to be, before joining.
bool MatchmakingScreen::ChooseInstrument(const LocalRovuUser* user, JoypadAction action) {
    const int step = action == kActionDown ? 1 : action == kActionUp ? -1 : 0;
    if (step == 0 || !MayChooseInstrument(user)) return false;
    const int count = static_cast<int>(std::size(kOrder));
    auto next = std::ranges::find(kOrder, user->ConnectedControllerType()) - std::begin(kOrder);
    for (int others = count - 1; others > 0; --others) {
        next = (next + count + step) % count;
        if (!HasPlaceFor(kOrder[next])) continue;
        user->TakeInstrument(kOrder[next]);
        mOwnInstruments.erase(user);
        break;
    }
    return true;
}

// The places that this user could take now, if need be with another instrument.
std::vector<const MatchmakingSlot*> MatchmakingScreen::PlacesFor(const LocalRovuUser* user) const {
    std::vector<const MatchmakingSlot*> places;
    for (const auto& slot : mSlots) {
        const ControllerType instrument = slot->GetInstrument();
        const bool fits = instrument == kControllerNone || instrument == user->ConnectedControllerType() ||
                          MayChooseInstrument(user);
        const bool lacksMic = instrument == kControllerMic && TheSynth->NumConnectedMics() == 0;
        if (slot->IsFreeHere() && fits && !lacksMic) places.push_back(slot.get());
    }
    return places;
}

// What is written on the keys that bring another player in: of those with a controller, and of the keyboard's
// free corners.
DataNode MatchmakingScreen::JoiningKeys() const {
    const DataArrayPtr keys;
    const auto* const names = ObjectDir::sMainDir->Find<KeyNames>("key_names");
    for (LocalRovuUser* user : TheRovuUserMgr->GetLocalNonParticipantsWithAnyController())
        if (!PlacesFor(user).empty()) keys->InsertNodes(keys->Size(), names->Keys(user, "confirm"));
    const bool isOpen = std::ranges::any_of(mSlots, [](const auto& slot) {
        return slot->IsFreeHere() &&
               (slot->GetInstrument() != kControllerMic || TheSynth->NumConnectedMics());
    });
    if (isOpen) keys->InsertNodes(keys->Size(), names->FreeCorners());
    return DataNode(keys);
}

DataNode MatchmakingScreen::OnButtonDown(Args args) {
    ButtonDownMsg press(args.Message());
    LocalRovuUser* user = TheRovuUserMgr->GetLocalRovuUser(press.GetUser());
    if (ThePlatformMgr.IsControllerOverflow()) return DataNode(1);
    if (!user || TheUIEventMgr->HasActiveDialogEvent() || !IsHere()) return DataNode::Unhandled();
    UpdateHelpbar(); // which follows them
    if (!TheNetSession->IsBusy() && ChooseInstrument(user, press.GetAction())) return DataNode(1);

    MatchmakingSlot* target = FindSlot(user);
    for (size_t i = 0; !target && i < mSlots.size(); ++i)
        if (mSlots[i]->AllowButtonMsg(user)) target = mSlots[i].get();
    const bool waits = target && !target->GetUser() && TheSessionMgr->GetMatchmaker()->IsFinding();
    if (!target || waits) return OnButtonWithoutPlace(user, press.GetAction());
    const UIComponent* focus = target->GetPanelDir()->FocusComponent();
    if (focus && focus->GetState() == UIComponent::kSelecting) return DataNode(0);
    const JoypadAction renamed = ActionFor(press.GetButton(), user);
    if (renamed == kActionNone) return OptionHandle(target, press);
    return OptionHandle(target,
                        ButtonDownMsg(press.GetUser(), press.GetButton(), renamed, press.GetPadNum()));
}

// Of somebody for whom no place is left, or none while the band looks for others. The way back is
// everybody's.
DataNode MatchmakingScreen::OnButtonWithoutPlace(LocalRovuUser* user, JoypadAction action) {
    if (TheNetSession->IsBusy()) return DataNode(1);
    if (action == kActionCancel) {
        TheSynth->Play("button_back");
        GoBack();
    } else if (action == kActionConfirm || action == kActionStart) {
        TheSynth->Play("button_error");
        const bool finding = TheSessionMgr->GetMatchmaker()->IsFinding();
        if (ThePassiveMessenger) ThePassiveMessenger->TriggerAutoJoinFailedMsg(user->UserName(), !finding);
    }
    return DataNode(1);
}

// Of components in the place of the user whom the message names.
DataNode MatchmakingScreen::OnComponentMsg(Args args) {
    if (TheUIEventMgr->HasActiveDialogEvent()) return DataNode::Unhandled();
    if (TheUI->InTransition()) return DataNode(0);
    MatchmakingSlot* slot = FindSlot(args.Obj<User>(1));
    return slot ? OptionHandle(slot, args.Message()) : DataNode::Unhandled();
}

DataNode MatchmakingScreen::OnComponentFocus(Args args) {
    if (TheUIEventMgr->HasActiveDialogEvent()) return DataNode::Unhandled();
    const auto* scene = args.Obj<PanelDir>(2);
    for (const auto& slot : mSlots)
        if (slot->GetPanelDir() == scene) return OptionHandle(slot.get(), args.Message());
    return DataNode(0);
}

// At another console. The focus never moves on the screen as a whole.
DataNode MatchmakingScreen::OnNetComponentMsg(Args args) {
    MatchmakingSlot* slot = FindSlot(args.Obj<User>(0));
    if (args.Name() == "net_component_focus") {
        if (slot && !TheUI->InTransition()) OptionHandle(slot, args.Message());
        return DataNode(1);
    }
    PanelDir* scene = slot ? slot->GetPanelDir() : nullptr;
    if (args.Name() == "net_component_select") return MirrorSelect(scene, args.Str(1));
    return MirrorScroll(scene, args.Str(1), args.Int(2), args.Int(3));
}

// ---- Some join by themselves, one after the other: those who pressed a button on the screen before, and
// whoever comes to the keyboard, whose key for that is all that they have to press.

DataNode MatchmakingScreen::OnConnection() {
    UpdateAll();
    NoticeNewPads();
    AutoJoinProcessNext();
    return DataNode::Unhandled();
}

void MatchmakingScreen::NoticeNewPads() {
    for (int pad : ConnectedPads()) {
        const bool isNew = !Contains(mKnownPads, pad);
        if (isNew && PadsKeyboardPlayer(pad) > 0) mAutoJoinPads.push_back(pad);
    }
    mKnownPads = ConnectedPads();
}

void MatchmakingScreen::AutoJoinProcessNext() {
    if (mAutoJoinSlot != kNoSlot || !IsHere() || TheNetSession->IsBusy()) return;
    const bool finding = TheSessionMgr->GetMatchmaker()->IsFinding();
    while (!mAutoJoinPads.empty()) {
        const int pad = mAutoJoinPads.front();
        LocalRovuUser* user = TheRovuUserMgr->GetLocalRovuUser(TheUserMgr->GetLocalUserFromPadNum(pad));
        if (user && !finding && TakeHostsInstrument(user)) return; // and joins with that
        const MatchmakingSlot* const kept = KeptPlace();
        const auto slot = std::ranges::find_if(mSlots, [pad, kept](const auto& own) {
            return own.get() != kept && own->GetOption() == MatchmakingSlot::kJoin && own->CanPadJoin(pad);
        });
        if (user && !finding && slot == mSlots.end() && TakeOpenInstrument(user))
            return; // and joins with that
        mAutoJoinPads.pop_front();
        if (!user || user->IsParticipating()) continue;
        if (!finding && slot != mSlots.end()) {
            mAutoJoinSlot = (*slot)->GetSlotNum();
            return TheSessionMgr->AddLocalUser(user);
        }
        if (ThePassiveMessenger) ThePassiveMessenger->TriggerAutoJoinFailedMsg(user->UserName(), !finding);
    }
}

// A duel and the drum trainer have no choice of instruments: whoever gets another one there has their own again
// in the next band.
void MatchmakingScreen::GiveInstrument(const LocalRovuUser* user, ControllerType instrument) {
    if (mSlots.size() < RovuUserMgr::kNumSlots)
        mOwnInstruments.try_emplace(user, user->ConnectedControllerType());
    user->TakeInstrument(instrument);
}

void MatchmakingScreen::GiveBackInstruments() {
    std::erase_if(mOwnInstruments, [this](const auto& own) {
        const auto& [user, instrument] = own;
        const bool fits = HasPlaceFor(instrument) && MayChooseInstrument(user);
        if (fits) user->TakeInstrument(instrument);
        return fits;
    });
}

// The first to join a duel decides its instrument for both. Whoever waits there has chosen theirs already.
bool MatchmakingScreen::TakeHostsInstrument(const LocalRovuUser* user) {
    if (!TheGameMode->InMode("h2h") || !mHost || mHost == user || TheRovuUserMgr->GetNumParticipants() > 0)
        return false;
    const ControllerType instrument = mHost->ConnectedControllerType();
    const bool lacksMic = instrument == kControllerMic && TheSynth->NumConnectedMics() < 2;
    if (lacksMic || instrument == kControllerNone || instrument == user->ConnectedControllerType() ||
        !MayChooseInstrument(user))
        return false;
    GiveInstrument(user, instrument);
    return true;
}

// Whoever led the way here finds a place, however many come to the keyboard before.
const MatchmakingSlot* MatchmakingScreen::KeptPlace() const {
    if (!mHost || mHost->IsParticipating() || !mHost->IsJoypadConnected()) return nullptr;
    const std::vector<const MatchmakingSlot*> places = PlacesFor(mHost);
    return places.size() == 1 ? places.front() : nullptr;
}

// Whoever can be anything becomes what the band still lacks.
void MatchmakingScreen::TakeFittingInstruments() {
    const std::vector<LocalRovuUser*> users = TheRovuUserMgr->GetLocalNonParticipantsWithAnyController();
    for (const LocalRovuUser* user : users)
        if (!HasPlaceFor(user->ConnectedControllerType())) TakeOpenInstrument(user);
}

// From the next frame on
bool MatchmakingScreen::TakeOpenInstrument(const LocalRovuUser* user) {
    if (!MayChooseInstrument(user)) return false;
    const MatchmakingSlot* const kept = mHost == user ? nullptr : KeptPlace();
    for (const MatchmakingSlot* place : PlacesFor(user)) {
        const ControllerType instrument = place->GetInstrument();
        if (place == kept || instrument == kControllerNone || instrument == user->ConnectedControllerType())
            continue;
        GiveInstrument(user, instrument);
        return true;
    }
    return false;
}

DataNode MatchmakingScreen::OnAddLocalUserResult(Args args) {
    if (MatchmakingSlot* slot = FindSlot(std::exchange(mAutoJoinSlot, kNoSlot))) slot->OnJoined(args);
    AutoJoinProcessNext();
    return DataNode(0);
}

DataNode MatchmakingScreen::OnTransitionComplete() {
    for (const auto& slot : mSlots) slot->VerifyControllerTypes();
    UpdateAll();
    std::vector<int> pads;
    TheSessionMgr->GetPossibleAutoJoinPads(pads);
    TheSessionMgr->ClearPossibleAutoJoinPads();
    if (!pads.empty()) mAutoJoinPads.assign(pads.begin(), pads.end());
    NoticeNewPads(); // who came while another screen was up
    AutoJoinProcessNext();
    return DataNode::Unhandled();
}

// ---- Leaving

void MatchmakingScreen::GoBack() {
    const std::vector<LocalRovuUser*> band = TheRovuUserMgr->GetLocalParticipants();
    if (!band.empty())
        Send(Message("on_confirm_back"));
    else if (const DataNode* back = TryProperty("back"))
        TheUI->GotoScreen(ObjectDir::sMainDir->Find<UIScreen>(back->Str()), false, true);
}

// The one who holds the session goes last: the others would only get a new one to leave.
void MatchmakingScreen::RemovePlayers(std::vector<LocalRovuUser*> users) {
    std::ranges::stable_partition(
        users, [](const LocalRovuUser* user) { return TheNetSession->GetLocalHost() != user; });
    for (const LocalRovuUser* user : users)
        if (MatchmakingSlot* slot = FindSlot(user)) slot->RemovePlayer();
}

void MatchmakingScreen::AbandonSession() {
    mAbandonPending = TheNetSession->IsBusy();
    if (mAbandonPending) return;
    RemovePlayers(TheRovuUserMgr->GetLocalParticipants());
    UpdateAll();
    const Symbol event = TheUIEventMgr->CurrentEvent();
    if (event == "matchmaking_pad_lost" || event == "disband") TheUIEventMgr->DismissEvent();
}

DataNode MatchmakingScreen::OnSessionBusy() {
    if (mAbandonPending) AbandonSession();
    if (TheNetSession->IsBusy()) return DataNode::Unhandled();
    for (const auto& slot : mSlots) slot->VerifyControllerTypes();
    UpdateAll();
    AutoJoinProcessNext();
    return DataNode::Unhandled();
}

DataNode MatchmakingScreen::OnRemoteUserLeft(Args args) {
    if (!TheNetSession->IsDisabled() && args.Obj<RovuUser>(0) == TheSessionMgr->GetLeaderUser()) {
        TheNetSession->Clear();
        TheSessionMgr->GetMatchmaker()->CancelFind();
        TheMenus->TriggerDisbandEvent(TheGameMode->InMode("h2h") ? kDisbandOpponentLeft : kDisbandLeaderLeft);
    }
    UpdateAll();
    return DataNode::Unhandled();
}

DataNode MatchmakingScreen::OnSigninChanged() {
    std::vector<LocalRovuUser*> users = TheRovuUserMgr->GetLocalParticipants();
    std::erase_if(users, [](const LocalRovuUser* user) { return ThePlatformMgr.IsUserSignedIn(user); });
    RemovePlayers(std::move(users));
    return DataNode::Unhandled();
}

Yrn::Object* MatchmakingScreen::GetUserWithInvalidController() {
    for (const auto& slot : mSlots)
        if (slot->HasInvalidController()) return slot->GetUser();
    return nullptr;
}

// ---- Going on: every console answers for its own players, and nobody presses anything meanwhile

DataNode MatchmakingScreen::OnLockStepStart() {
    UIScreen* screen = TheUI->CurrentScreen();
    bool agrees = false;
    if (screen && !TheUI->InTransition() && !TheUIEventMgr->HasActiveDialogEvent()) {
        agrees = SaysYes(screen->Offer(Message("allow_leader_to_continue"))) && IsEveryoneReady();
    }
    TheGameConfig->SetJoiningAllowed(!agrees);
    TheInputMgr->SetNetworkBusy(true);
    mLock.RespondToLock(agrees);
    return DataNode(1);
}

DataNode MatchmakingScreen::OnLockStepComplete() {
    TheInputMgr->SetNetworkBusy(false);
    return DataNode::Unhandled(); // the type may have something to do as well
}

// ---- The help bar

void MatchmakingScreen::UpdateHelpbar() {
    if (!IsHere() || !TheRovuUI->GetHelpBar()) return;
    LocalRovuUser* const reader = LastToPress(); // whose keys the bar names
    std::vector<const MatchmakingSlot*> places;
    for (const auto& slot : mSlots)
        if (!reader || slot->AllowButtonMsg(reader)) places.push_back(slot.get());

    const char* const find = TheSessionMgr->GetMatchmaker()->IsFinding() ? "mm_hb_fmp_cancel" : "mm_hb_fmp";
    const bool lacksOpponent = LacksOpponent(), lacksSecond = TheGameMode->InMode("h2h") && !IsFull();
    const struct {
        JoypadAction action;
        const char *widget, *text;
    } kEntries[] = {
        {kActionConfirm, "confirm", "key_join"},
        {kActionStart, "confirm", lacksOpponent ? find : "key_go_on"},
        {kActionCancel, "cancel", "helpbar_back"},
        {kActionOption1, "option1", find},
        {kActionOption2, "option2", "mm_hb_net_options"},
        {kActionViewModify, "view_modify",
         TheSetlist->IsNoFailActive() ? "toggle_no_fail_off" : "toggle_no_fail_on"},
    };
    const DataArrayPtr config;
    const auto add = [&config](const char* widget, const DataNode& text) {
        config->Append(DataNode(DataArrayPtr(DataNode(Symbol(widget)), text)));
    };
    if ((!reader || MayChooseInstrument(reader)) && CanSomebodyChooseInstrument())
        add("move", DataNode(Symbol("key_instrument")));
    for (const auto& [action, widget, text] : kEntries) {
        const bool allowed =
            std::ranges::any_of(places, [action](const auto* place) { return place->IsAllowed(action); });
        const bool isTwice = lacksOpponent && action == kActionOption1;
        const bool isTooSoon = action == kActionStart && !lacksOpponent && lacksSecond;
        if (allowed && !isTwice && !isTooSoon) add(widget, DataNode(Symbol(text)));
    }
    const RovuUser* leader = TheSessionMgr->GetLeaderUser();
    if (leader && !IsLeaderLocal() && IsEveryoneReady()) {
        add("waiting",
            DataNode(DataArrayPtr(DataNode(Symbol("helpbar_waiting_for")), DataNode(leader->UserName()))));
    }
    TheRovuUI->GetHelpBar()->SetConfig(config, true);
}
