#include "char/Char.h"

void CharOutfitInit() {}
