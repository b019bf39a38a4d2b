#include "char/Char.h"
#include "char/CharMeshHide.h"
#include "char/CompositeCharacter.h"
#include "char/LayerDir.h"
#include "char/OutfitConfig.h"
#include "char/OutfitCoordinator.h"
#include "char/PatchRenderer.h"

void CharOutfitInit() {
    Yrn::Object::Register<OutfitLoader>();
    OutfitCoordinator::Init();
    Yrn::Object::Register<ColorPalette>();
    Yrn::Object::Register<OutfitConfig>();
    Yrn::Object::Register<LayerDir>();
    Yrn::Object::Register<PatchRenderer>();
    Yrn::Object::Register<CompositeCharacter>();
    CharMeshHide::Init();
}
