#include "world/World.h"

#include "world/CameraShot.h"
#include "world/Dir.h"

void WorldInit() {
    WorldDir::Init();
    Yrn::Object::Register<CamShot>();
}
