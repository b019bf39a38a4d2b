#include "char/Char.h"

void CharMotionInit() {}
