#include "net/screens/HeldInstrument.h"

#include "game/RovuUser.h"
#include "platform/PadSources.h"

bool CanBeAnyInstrument(const LocalRovuUser* user) {
    return PadsSource(user->GetPadNum()) != PadSource::Instrument;
}

void TakeInstrument(const LocalRovuUser* user, ControllerType instrument) {
    constexpr PadKind kKinds[] = {PadKind::Drums, PadKind::Guitar, PadKind::Plain};
    PadsSetKind(user->GetPadNum(), kKinds[instrument]);
}
