// Scenes with an object of every class there is, written back after they were read.
#include "char/Char.h"
#include "core/DataUtl.h"
#include "hud/Hud.h"
#include "meta/shell/RovuInit.h"
#include "stage/Stage.h"
#include "synth/Synth.h"
#include "tests/fuzz/driver/Driver.h"
#include "tests/fuzz/driver/Scenes.h"
#include "tests/render/console/Stage.h"
#include "track/Track.h"
#include "ui/UI.h"
#include "world/World.h"

static void Start() {
    Stage::Start();
    Synth::RegisterClasses();
    UIManager::RegisterClasses();
    TrackInit();
    RegisterHudClasses();
    CharRegister();
    WorldInit();
    StageInit();
    DataSetMacro("INIT_ROVU", DataArrayPtr());
    RovuInit();
}

std::vector<std::string> FuzzSeeds() {
    Start();
    std::vector<std::string> seeds;
    for (Symbol name : Yrn::Object::RegisteredClasses()) {
        ObjectDir scene;
        scene.SetName("scene", &scene);
        Yrn::Object::NewObject(name)->SetName("object", &scene);
        seeds.push_back(SaveScene(scene));
        scene.DeleteObjects();
    }
    return seeds;
}

void FuzzRead(const std::string& input) {
    ObjectDir* const scene = LoadScene(input);
    if (!scene) return;
    SaveScene(*scene);
    delete scene;
}
