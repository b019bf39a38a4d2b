#include "render/ShadowMap.h"

#include "render/Rnd.h"

void RndShadowMap::EndShadow() { TheRnd->SetShadowMap(nullptr, nullptr, nullptr); }
