// Whether those who have joined still hold what they joined with. Controllers are unplugged and handed on.

#include "game/RovuUserMgr.h"
#include "meta/shell/UIEventMgr.h"
#include "net/NetSession.h"
#include "net/screens/MatchmakingSlot.h"
#include "system/Joypad.h"

static bool IsTiedToUser(const LocalRovuUser* user) {
    const Symbol type = JoypadControllerTypePadNum(user->GetPadNum());
    return type == "wii_kvguitar" || type == "wii_kvdrums";
}

// Who holds what is missing, and didn't join with it.
LocalRovuUser* MatchmakingSlot::FindInstrumentElsewhere(const LocalRovuUser* user,
                                                        ControllerType type) const {
    for (LocalRovuUser* other : TheRovuUserMgr->GetLocalRovuUsers())
        if (other != user && other->ConnectedControllerType() == type && other->GetControllerType() != type &&
            !IsTiedToUser(other))
            return other;
    return nullptr;
}

// The first look only remembers: somebody may be about to swap controllers back.
bool MatchmakingSlot::HasInvalidController() {
    LocalRovuUser* user = GetUser() ? GetUser()->GetLocalRovuUser() : nullptr;
    if (!user || TheNetSession->IsBusy()) return false;
    const ControllerType type = user->GetControllerType();
    if (user->TakeUpInstrument()) {
        user->SetPadLost(false);
        return false;
    }
    if (user->CanBeAnyInstrument()) return false; // it becomes the instrument in the next frame
    const bool maySwap = type != kControllerMic && !user->IsControllerLocked();
    if (!user->IsPadLost()) {
        user->SetPadLost(true);
    } else if (LocalRovuUser* other = maySwap ? FindInstrumentElsewhere(user, type) : nullptr) {
        JoypadSwapUsers(user, other);
        user->SetPadLost(false);
    }
    return user->ConnectedControllerType() != type;
}

void MatchmakingSlot::VerifyControllerTypes() {
    if (!HasInvalidController()) return;
    if (!WarnRemovePlayer())
        RemovePlayer();
    else if (TheUIEventMgr->CurrentEvent() != "matchmaking_pad_lost")
        TheUIEventMgr->TriggerEvent("matchmaking_pad_lost", Message("init", DataNode(GetUser())));
}
