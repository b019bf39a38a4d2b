// How a place in the lobby looks.

#include "game/GameMode.h"
#include "game/RovuUserMgr.h"
#include "meta/shell/Utl.h"
#include "net/Matchmaker.h"
#include "net/MenuHost.h"
#include "net/SessionMgr.h"
#include "net/screens/MatchmakingScreen.h"
#include "net/screens/MatchmakingSlot.h"
#include "render/Group.h"
#include "ui/UIList.h"

namespace {

using Option = MatchmakingSlot::Option;

constexpr unsigned On(std::initializer_list<Option> options) {
    unsigned mask = 0;
    for (Option option : options) mask |= 1u << option;
    return mask;
}

// Properties of the slot's type name these groups of its scene. Each is shown with the options beside it.
constexpr struct {
    const char* property;
    unsigned options;
} kGroups[] = {
    {"ui_remote_only", On({Option::kRemoteOnly})},
    {"ui_no_instrument", On({Option::kNoInstrument})},
    {"ui_user_name_list", On({Option::kSignIn, Option::kGuestNotFirst, Option::kJoin, Option::kWaiting})},
    {"ui_sign_in", On({Option::kSignIn})},
    {"ui_guest_not_first", On({Option::kGuestNotFirst})},
    {"ui_join", On({Option::kJoin})},
    {"ui_user_name_joined", On({Option::kReady, Option::kChoosePart})},
    {"ui_bottom_choose_part", On({Option::kChoosePart})},
};

} // namespace

void MatchmakingSlot::Enter() {
    if (GetUser() && TheGameMode->InMode("h2h")) SetProperty("slot", DataNode(GetUser()->GetControllerSym()));
    Tell(Message("enter"));
}

void MatchmakingSlot::Update() {
    const Symbol before = GetOptionSym();
    mOption = FindOption();
    if (GetOptionSym() != before)
        Tell(Message("on_state_changed", DataNode(before), DataNode(GetOptionSym())));
    if (!TheMenus->HasActiveTransitionEvent()) UpdateDisplay();
}

void MatchmakingSlot::ShowGroup(const char* property, bool show) {
    const DataNode* name = TryProperty(property);
    if (auto* group = name ? mScene->TryFind<RndGroup>(name->Str()) : nullptr) group->SetShowing(show);
}

void MatchmakingSlot::UpdateDisplay() {
    mScreen.UpdateH2hSlotNames();
    if (auto* names = mScene->TryFind<UIList>("user_name.lst")) {
        names->SetProvider(&mNames);
        names->AutoScroll();
    }

    RovuUser* user = GetUser();
    const ControllerType instrument = GetInstrument();
    const bool finding = !user && TheSessionMgr->GetMatchmaker()->IsFinding();
    ShowGroup("ui_finding", finding);
    ShowGroup("ui_single_inst", !finding && instrument != kControllerNone);
    ShowGroup("ui_multi_inst", !finding && instrument == kControllerNone);
    for (const auto& [property, options] : kGroups) ShowGroup(property, !finding && (options >> mOption & 1));
    ShowGroup("ui_mic_arrows", IsLocal() && instrument == kControllerMic);

    if (instrument != kControllerNone)
        Tell(Message("update_instrument_icons", DataNode(Symbol(GetInstrumentIcon(instrument))),
                     int(mOption != kNoInstrument)));
    constexpr int kInLobby = 2; // the network state of a user who is looking at this screen
    const int state = user ? user->GetNetUIState() : 0;
    Tell(Message("update_remote_status", int(user && !IsLocal() && state != kInLobby), state));
    if (mOption == kJoin) ShowJoinIcons();
    if (user) {
        const bool scores = !TheGameMode->InMode("h2h") || TheGameMode->Has("online_play_required");
        Tell(Message("update_names", DataNode(user), IsLocal() ? user->GetPad() + 1 : 0,
                     scores ? user->GetCurrentInstrumentCareerScore() : 0));
    }
    Tell(Message("update_online_enabled", 0));
}

const char* MatchmakingSlot::GetInstrumentIcon(ControllerType instrument) const {
    const RovuUser* user = GetUser();
    const int level = user ? user->GetCurrentHardcoreIconLevel() : 0;
    const bool duel = TheGameMode->InMode("h2h");
    if (duel && mSlot == 1 && TheGameMode->Has("ranked")) { // the opponent plays what the first one does
        const std::vector<LocalRovuUser*> band = TheRovuUserMgr->GetLocalParticipants();
        if (!band.empty() && band.front()->GetTrackType() != kTrackNone)
            return GetFontCharFromTrackType(band.front()->GetTrackType(), level);
    }
    if (duel && user && user->GetTrackType() != kTrackNone)
        return GetFontCharFromTrackType(user->GetTrackType(), level);
    if (!duel && instrument == kControllerMic) return GetFontCharForHarmonyMics(3, level);
    return GetFontCharFromControllerType(instrument, level);
}

// The kinds of controllers that those who could join hold.
void MatchmakingSlot::ShowJoinIcons() {
    bool held[kControllerNone + 1] = {};
    for (const LocalRovuUser* user : GetCandidates()) held[user->ConnectedControllerType()] = true;
    Tell(Message("update_join_icons", int(held[kControllerGuitar]), int(held[kControllerDrum]),
                 int(held[kControllerMic])));
}

// The list keeps a plain pointer to its rows.
void MatchmakingSlot::ReleaseNames() {
    auto* names = mScene ? mScene->TryFind<UIList>("user_name.lst") : nullptr;
    if (names) names->SetProvider(names); // rows of its own
}
