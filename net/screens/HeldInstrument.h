#pragma once
// A keyboard or a plain controller is whatever its player wants. Instruments are what they are.

#include "game/TrackType.h"

class LocalRovuUser;

bool CanBeAnyInstrument(const LocalRovuUser* user);
void TakeInstrument(const LocalRovuUser* user, ControllerType instrument); // from the next frame on
