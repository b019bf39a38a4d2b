// Scenes with an object of every class there is, written back after they were read.
#include "core/DirLoader.h"
#include "core/MemStream.h"
#include "hud/Hud.h"
#include "synth/Synth.h"
#include "tests/console/Stage.h"
#include "tests/fuzz/Driver.h"
#include "track/Track.h"
#include "ui/UI.h"

static void Start() {
    if (ObjectDir::sMainDir) return;
    Stage::Start();
    Synth::RegisterClasses();
    UIManager::RegisterClasses();
    TrackInit();
    RegisterHudClasses();
}

static std::string Save(ObjectDir& scene) {
    MemStream stream;
    DirLoader::SaveObjects(stream, &scene);
    return {stream.Buffer(), size_t(stream.Size())};
}

std::vector<std::string> FuzzSeeds() {
    Start();
    std::vector<std::string> seeds;
    for (Symbol name : Yrn::Object::RegisteredClasses()) {
        ObjectDir scene;
        scene.SetName("scene", &scene);
        Yrn::Object::NewObject(name)->SetName("object", &scene);
        seeds.push_back(Save(scene));
        scene.DeleteObjects();
    }
    return seeds;
}

int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    Start();
    MemStream stream;
    stream.Write(data, int(size));
    stream.Seek(0, BinStream::kSeekBegin);
    ObjectDir* const scene = DirLoader::LoadObjects(FilePath("scene.tolv"), nullptr, &stream);
    if (!scene) return 0;
    Save(*scene);
    delete scene;
    return 0;
}
