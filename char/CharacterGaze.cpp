// What a figure's eyes may look at. Without eyes there is nothing to tell.
#include "char/Character.h"

bool Character::SetFocusInterest(CharInterest*, int) { return false; }
void Character::SetInterestFilterFlags(int) {}
void Character::ClearInterestFilterFlags() {}
