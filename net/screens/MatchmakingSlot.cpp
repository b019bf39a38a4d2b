#include "net/screens/MatchmakingSlot.h"

#include "core/Contains.h"
#include "game/GameConfig.h"
#include "game/GameMode.h"
#include "game/RovuUserMgr.h"
#include "meta/shell/InputMgr.h"
#include "meta/songselect/MetaPerformer.h"
#include "net/Matchmaker.h"
#include "net/MenuHost.h"
#include "net/NetSession.h"
#include "net/NetSync.h"
#include "net/SessionMgr.h"
#include "net/UISyncMessages.h"
#include "net/screens/MatchmakingScreen.h"
#include "synth/Synth.h"
#include "system/JoypadMsgs.h"
#include "system/PlatformMgr.h"
#include "ui/UIComponent.h"
#include "ui/UIList.h"
#include "ui/UIMsgs.h"

#include <algorithm>

const Messages<MatchmakingSlot> MatchmakingSlot::kMessages = {
    {"is_ready", &MatchmakingSlot::IsReady},
    {"is_leader", &MatchmakingSlot::IsLeader},
    {"is_local", &MatchmakingSlot::IsLocal},
    {"get_user", &MatchmakingSlot::GetUser},
    {"get_candidate", &MatchmakingSlot::GetCandidate},
    {"remove_player", &MatchmakingSlot::RemovePlayer},
    {"verify_controller_types", &MatchmakingSlot::VerifyControllerTypes},
    {"update", &MatchmakingSlot::Update},
    {"is_user_state",
     [](MatchmakingSlot&, Args args) { return args.Sym(0) == "choose_part" || args.Sym(0) == "ready"; }},
    {"add_local_user_result_msg", &MatchmakingSlot::OnJoined},
    {"button_down", &MatchmakingSlot::OnButtonDown},
    {"component_select", &MatchmakingSlot::OnComponentSelect},
    {"component_focus", &MatchmakingSlot::OnComponentFocus},
    {"net_component_focus", &MatchmakingSlot::OnNetComponentFocus},
};
const Properties<MatchmakingSlot> MatchmakingSlot::kProperties;

MatchmakingSlot::MatchmakingSlot(MatchmakingScreen& screen, int slot, PanelDir* scene)
    : mScreen(screen), mSlot(slot), mScene(this, scene) {}

MatchmakingSlot::~MatchmakingSlot() { ReleaseNames(); }

// What neither the slot nor its script answers is for the components of its scene.
DataNode MatchmakingSlot::Unanswered(DataArray* message, bool) {
    return mScene ? mScene->Offer(message) : DataNode::Unhandled();
}

Symbol MatchmakingSlot::GetOptionSym() const {
    static constexpr const char* kNames[] = {
        "",        "ready",           "choose_part", "remote_only", "no_instrument",
        "sign_in", "guest_not_first", "join",        "waiting"};
    return kNames[mOption];
}

// ---- Who sits here, and who could

RovuUser* MatchmakingSlot::GetUser() const { return TheRovuUserMgr->GetUserFromSlot(mSlot); }
bool MatchmakingSlot::IsLocal() const { return GetUser() && GetUser()->IsLocal(); }
bool MatchmakingSlot::IsLeader() const { return GetUser() && GetUser() == TheSessionMgr->GetLeaderUser(); }
static bool IsOnlineDuel() { return TheGameMode->InMode("h2h") && !TheGameMode->Has("local_network"); }
bool MatchmakingSlot::IsForOpponentElsewhere() const { return mSlot == 1 && IsOnlineDuel(); }
bool MatchmakingSlot::IsFreeHere() const { return !GetUser() && !IsForOpponentElsewhere(); }

static bool LacksPart(const RovuUser* user) {
    return TheGameMode->Has("ranked") && user->GetTrackType() == kTrackNone;
}

bool MatchmakingSlot::IsReady() const { return !GetUser() || !LacksPart(GetUser()); }

ControllerType MatchmakingSlot::GetInstrument() const {
    return SymToControllerType(const_cast<MatchmakingSlot*>(this)->Property("slot")->Sym());
}

// Those whose controller fits. Two places want guitars (two want anything, in a duel), and share them out:
// the first takes the first, third ... of them, while nobody sits at the other.
std::vector<LocalRovuUser*> MatchmakingSlot::GetCandidates() const {
    if (IsForOpponentElsewhere()) return {};
    const ControllerType instrument = GetInstrument();
    const std::vector<LocalRovuUser*> users =
        instrument == kControllerNone ? TheRovuUserMgr->GetLocalNonParticipantsWithAnyController()
                                      : TheRovuUserMgr->GetLocalNonParticipantsWithControllerType(instrument);

    const bool duel = TheGameMode->InMode("h2h");
    if (instrument != kControllerGuitar && !(duel && instrument == kControllerNone)) return users;
    const int partner = mSlot != 0 ? 0 : duel ? 1 : 3;
    if (TheRovuUserMgr->GetUserFromSlot(partner) || IsOnlineDuel()) return users;
    std::vector<LocalRovuUser*> share;
    for (size_t i = mSlot < partner ? 0 : 1; i < users.size(); i += 2) share.push_back(users[i]);
    return share;
}

MatchmakingSlot::JoinState MatchmakingSlot::GetJoinState(const LocalRovuUser* user) {
    if (TheGameMode->Has("online_play_required") && !ThePlatformMgr.UserHasOnlinePrivilege(user))
        return kNeedsOnlinePrivilege;
    const std::vector<LocalRovuUser*> band = TheRovuUserMgr->GetLocalParticipants();
    const bool first = TheGameMode->Has("guest_not_first") && band.empty();
    return first && ThePlatformMgr.IsUserAGuest(user) ? kMustNotBeFirst : kMayJoin;
}

// The one whose name is shown, of several in turn
Yrn::Object* MatchmakingSlot::GetCandidate() const {
    const std::vector<LocalRovuUser*> users = GetCandidates();
    const auto* const names = mScene ? mScene->TryFind<UIList>("user_name.lst") : nullptr;
    const int pad = names ? mNames.PadOf(names->FirstShowing()) : kNoPad;
    const auto shown = std::ranges::find(users, pad, &LocalRovuUser::GetPadNum);
    if (shown != users.end()) return *shown;
    return users.empty() ? nullptr : users.front();
}

bool MatchmakingSlot::CanPadJoin(int pad) const {
    const std::vector<LocalRovuUser*> users = GetCandidates();
    const auto user = std::ranges::find(users, pad, &LocalRovuUser::GetPadNum);
    return user != users.end() && GetJoinState(*user) == kMayJoin;
}

bool MatchmakingSlot::AllowButtonMsg(RovuUser* user) const {
    if (!user || GetUser()) return user && user == GetUser();
    const std::vector<LocalRovuUser*> users = GetCandidates();
    return Contains(users, user);
}

// ---- What the place offers

MatchmakingSlot::Option MatchmakingSlot::FindOption() const {
    if (const RovuUser* user = GetUser()) return LacksPart(user) ? kChoosePart : kReady;
    if (IsForOpponentElsewhere()) return kRemoteOnly;
    return FindOptionWhileEmpty();
}

MatchmakingSlot::Option MatchmakingSlot::FindOptionWhileEmpty() const {
    Option option = kNoInstrument;
    for (const LocalRovuUser* user : GetCandidates()) {
        switch (GetJoinState(user)) {
        case kMayJoin:
            return TheNetSession->IsBusy() && TheSessionMgr->IsPreservingSession() ? kWaiting : kJoin;
        case kNeedsOnlinePrivilege:
            option = kSignIn;
            break;
        case kMustNotBeFirst:
            if (option == kNoInstrument) option = kGuestNotFirst;
            break;
        }
    }
    return option;
}

bool MatchmakingSlot::IsAllowed(JoypadAction action) const {
    const bool finding = TheSessionMgr->GetMatchmaker()->IsFinding();
    if (!GetUser())
        return (action == kActionConfirm || action == kActionCancel) && !finding && !GetCandidates().empty();
    const bool ready = mOption == kReady;
    const bool leads = IsLeaderLocal();
    const bool finds =
        IsLocal() && ready && !TheGameMode->Has("local_network") && !TheGameMode->Has("ranked");
    switch (action) {
    case kActionCancel:
        return IsLocal();
    case kActionConfirm:
        return IsLocal() && !ready;
    case kActionStart:
        return IsLocal() && ready && leads;
    case kActionOption1:
        return finds && leads && !mScreen.IsFull();
    case kActionOption2:
        return finds;
    case kActionViewModify:
        return TheGameMode->InMode("qp_coop") && leads;
    default:
        return false;
    }
}

// ---- Buttons

void MatchmakingSlot::PlayUserSfx(LocalRovuUser* user, const char* sound, bool everywhere) {
    DataArrayPtr(DataNode(Symbol(everywhere ? "play_instr_sfx_force_net" : "play_instr_sfx")), DataNode(user),
                 DataNode(sound))
        ->Execute();
}

// While the session changes, only the search or the whole attempt can be given up.
static DataNode OnButtonWhileBusy(JoypadAction action) {
    const bool goesOn = action == kActionConfirm || action == kActionStart;
    const bool isSearchKey = action == kActionOption1 || (goesOn && IsOnlineDuel());
    if (isSearchKey && TheSessionMgr->GetMatchmaker()->IsFinding()) {
        TheSessionMgr->GetMatchmaker()->CancelFind();
        TheSynth->Play("button_shortcut");
        return DataNode(0);
    }
    if (action == kActionConfirm) TheSynth->Play("button_error");
    if (action == kActionCancel) {
        TheSessionMgr->GetMatchmaker()->CancelFind();
        TheNetSession->Clear();
        TheSynth->Play("button_back");
    }
    return DataNode(0);
}

DataNode MatchmakingSlot::OnButtonDown(Args args) {
    const ButtonDownMsg press(args.Message());
    const JoypadAction action = press.GetAction();
    LocalRovuUser* user = TheRovuUserMgr->GetLocalRovuUser(press.GetUser());
    if (action == kActionExtra || !user) return DataNode(1);
    if (TheNetSession->IsBusy()) return OnButtonWhileBusy(action);
    if (!InputMgr::IsValidButtonForShell(press.GetButton(), user->ConnectedControllerType()))
        return DataNode(1);
    Tell(Message("update_button_pulse"));
    if (!IsAllowed(action)) return DataNode::Unhandled();
    switch (mOption) {
    case kJoin:
    case kSignIn:
    case kGuestNotFirst:
        return OnButtonWhileEmpty(user, action);
    case kChoosePart:
        return action == kActionCancel ? OnCancel(user) : DataNode::Unhandled();
    case kReady:
        return OnButtonWhileReady(user, action);
    case kRemoteOnly:
    case kNoInstrument:
        return DataNode(0);
    default:
        return DataNode::Unhandled();
    }
}

DataNode MatchmakingSlot::OnButtonWhileEmpty(LocalRovuUser* user, JoypadAction action) {
    if (TheSessionMgr->GetMatchmaker()->IsFinding()) return DataNode(0);
    if (action == kActionConfirm) {
        Join(user);
    } else {
        TheMenus->SetInviteAccepted(false);
        PlayUserSfx(user, "button_back");
        mScreen.GoBack();
    }
    return DataNode(0);
}

void MatchmakingSlot::Join(LocalRovuUser* user) {
    const auto tell = [this, user](const char* what) { Tell(Message(what, DataNode(user))); };
    const bool duelHere = TheGameMode->InMode("h2h") && TheGameMode->Has("local_network");
    if (TheGameConfig->IsMissingMic(user, duelHere)) return Tell(Message("on_join_mic_is_missing"));
    const std::vector<LocalRovuUser*> users = GetCandidates();
    if (!Contains(users, user)) return tell("on_join_failed");
    switch (GetJoinState(user)) {
    case kNeedsOnlinePrivilege:
        return tell("on_join_online_required");
    case kMustNotBeFirst:
        return tell("on_join_guest_not_first");
    case kMayJoin:
        tell("on_user_joined"); // which has the session take the user in
        mScreen.UpdateAll();
    }
}

DataNode MatchmakingSlot::OnJoined(Args args) {
    TheSessionMgr->RemoveSink(this, AddLocalUserResultMsg::Type());
    RovuUser* user = args.Obj<RovuUser>(1);
    if (!args.Bool(0) || !user) return DataNode(0);
    user->SetSlot(mSlot);
    if (TheGameMode->InMode("h2h") && TheGameMode->Has("ranked")) {
        const ControllerType controller = user->GetControllerType();
        const bool chooses = controller == kControllerGuitar || controller == kControllerNone;
        user->SetTrackType(chooses ? kTrackNone : ControllerTypeToTrackType(controller));
    }
    TheSessionMgr->UpdateRovuLeader();
    TheGameConfig->SetJoiningAllowed(true);
    mScreen.UpdateAll();
    return DataNode(0);
}

DataNode MatchmakingSlot::OnButtonWhileReady(LocalRovuUser* user, JoypadAction action) {
    switch (action) {
    case kActionCancel:
        return OnCancel(user);
    case kActionStart:
        if (!mScreen.IsEveryoneReady()) return DataNode::Unhandled();
        PlayUserSfx(user, "button_select", true);
        mScreen.Offer(Message("on_start"));
        return DataNode(0);
    case kActionOption1:
        return FindPlayers(user);
    case kActionOption2:
        Tell(Message("on_net_options", DataNode(user)));
        return DataNode(0);
    case kActionViewModify:
        return ToggleNoFail(user);
    default:
        return DataNode::Unhandled();
    }
}

// In a ranked duel a guitarist first gives the part back.
DataNode MatchmakingSlot::OnCancel(LocalRovuUser* user) {
    PlayUserSfx(user, "button_back");
    const TrackType track = user->GetTrackType();
    if (TheGameMode->Has("ranked") && (track == kTrackBass || track == kTrackGuitar)) {
        Matchmaker& matchmaker = *TheSessionMgr->GetMatchmaker(); // looks for an opponent on that part
        if (matchmaker.IsFinding()) matchmaker.CancelFind();
        user->SetTrackType(kTrackNone);
        mScreen.UpdateAll();
    } else if (WarnRemovePlayer()) {
        mScreen.Offer(Message("on_confirm_abandon"));
    } else {
        RemovePlayer();
        Tell(Message("on_player_left"));
    }
    return DataNode(0);
}

DataNode MatchmakingSlot::FindPlayers(LocalRovuUser* user) {
    Matchmaker& matchmaker = *TheSessionMgr->GetMatchmaker();
    PlayUserSfx(user, "button_shortcut");
    if (matchmaker.IsFinding())
        matchmaker.CancelFind();
    else
        matchmaker.FindPlayers(TheGameMode->InMode("story"), false); // a story stays with its band
    return DataNode(0);
}

DataNode MatchmakingSlot::ToggleNoFail(LocalRovuUser* user) {
    MetaPerformer& performer = *MetaPerformer::Current();
    const bool wasOn = performer.IsNoFailActive();
    performer.SetUseNoFail(!wasOn);
    mScreen.Offer(Message(wasOn ? "no_fail_disabled" : "no_fail_enabled", DataNode(user)));
    mScreen.UpdateAll();
    return DataNode::Unhandled();
}

// ---- Leaving

void MatchmakingSlot::RemovePlayer() {
    RovuUser* user = GetUser();
    if (!user || !user->GetLocalRovuUser()) return;
    const bool led = IsLeader();
    TheSessionMgr->RemoveLocalUser(user->GetLocalRovuUser());
    if (led) TheSessionMgr->UpdateRovuLeader();
    user->SetSlot(-1);
    mScreen.UpdateAll();
}

// Whether the band at other consoles would break up.
bool MatchmakingSlot::WarnRemovePlayer() const {
    const RovuUser* user = GetUser();
    const bool holds = user && (IsLeader() || TheNetSession->GetLocalHost() == user->GetLocalUser());
    return holds && TheGameMode->Has("online_play_required") &&
           !TheRovuUserMgr->GetRemoteRovuUsers(RovuUserMgr::kOnlyParticipating).empty();
}

// ---- Components: the part of a ranked duel, and the focus, which every player has apart

DataNode MatchmakingSlot::OnComponentSelect(Args args) {
    const UIComponent* component = args.Obj<UIComponent>(0);
    if (mOption != kChoosePart || !component) return DataNode::Unhandled();
    GetUser()->SetTrackType(Symbol(component->Name()) == "part_bass.btn" ? kTrackBass : kTrackGuitar);
    mScreen.UpdateAll();
    return DataNode(0);
}

DataNode MatchmakingSlot::OnComponentFocus(Args args) {
    if (mSendFocus && GetUser()) TheNetSync->SendNetFocus(GetUser(), args.Obj<UIComponent>(0));
    return DataNode(0);
}

DataNode MatchmakingSlot::OnNetComponentFocus(Args args) {
    UIComponent* component = mScene->FindComponent(args.Str(1));
    mSendFocus = false;
    if (component) mScene->SetFocusComponent(component, Symbol());
    mSendFocus = true;
    return DataNode(0);
}
