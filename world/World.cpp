#include "world/World.h"

#include "char/CharEyes.h"
#include "char/CharHair.h"
#include "world/CameraShot.h"
#include "world/Dir.h"

void WorldInit() {
    WorldDir::Init();
    Yrn::Object::Register<CamShot>();
    CharEyes::SetCameraCallback([] { return TheWorld ? TheWorld->Cam() : nullptr; });
    CharHair::SetWorldTest([](ObjectDir* dir) { return dynamic_cast<WorldDir*>(dir) != nullptr; });
}
