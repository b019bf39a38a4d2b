#include "world/World.h"

#include "char/CharEyes.h"
#include "char/CharHair.h"
#include "world/Dir.h"
#include "world/EventAnim.h"
#include "world/Instance.h"
#include "world/Reflection.h"
#include "world/SpotlightDrawer.h"
#include "world/Video.h"

void WorldInit() {
    WorldDir::Init();
    Yrn::Object::Register<EventAnim>();
    Yrn::Object::Register<WorldCrowd>();
    Yrn::Object::Register<CamShot>();
    Yrn::Object::Register<WorldReflection>();
    Yrn::Object::Register<VideoScreen>();
    Spotlight::Init();
    Yrn::Object::Register<LightPreset>();
    Yrn::Object::Register<LightHue>();
    SpotlightDrawer::Init();
    Yrn::Object::Register<WorldInstance>();
    CharEyes::SetCameraCallback([] { return TheWorld ? TheWorld->Cam() : nullptr; });
    CharHair::SetWorldTest([](ObjectDir* dir) { return dynamic_cast<WorldDir*>(dir) != nullptr; });
}

void WorldTerminate() {
    SpotlightDrawer::Terminate();
    Spotlight::Terminate();
    WorldCrowd::Terminate();
}
