#include "char/Char.h"
#include "char/OutfitConfig.h"
#include "char/OutfitCoordinator.h"

void CharOutfitInit() {
    Yrn::Object::Register<OutfitLoader>();
    OutfitCoordinator::Init();
    Yrn::Object::Register<ColorPalette>();
    Yrn::Object::Register<OutfitConfig>();
}
