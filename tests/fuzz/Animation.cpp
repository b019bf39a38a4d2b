// Scenes that move: every animator with keys, and a trigger. What is read is played as well.
#include "core/DataFunc.h"
#include "render/AnimFilter.h"
#include "render/CamAnim.h"
#include "render/Dir.h"
#include "render/EnvAnim.h"
#include "render/EventTrigger.h"
#include "render/LitAnim.h"
#include "render/MatAnim.h"
#include "render/MeshAnim.h"
#include "render/Morph.h"
#include "render/PartAnim.h"
#include "render/PropAnim.h"
#include "render/Rnd.h"
#include "render/TransArray.h"
#include "tests/fuzz/driver/Driver.h"
#include "tests/fuzz/driver/Scenes.h"

static ObjectDir sMain;

static void SetUp() {
    DataInitFuncs();
    ObjectDir::sMainDir = &sMain;
    sMain.SetName("main", &sMain);
    static Rnd renderer;
    renderer.PreInit();
    TheTaskMgr.Init();
}

std::vector<std::string> FuzzSeeds() {
    SetUp();
    RndDir scene;
    scene.SetName("scene", &scene);
    // The keys of everything that the animators drive, as it stands.
    const auto drive = [&](auto* anim, auto* target) {
        anim->SetTarget(target);
        for (float frame : {0, 10, 30}) anim->SetKey(frame);
    };
    auto* const mesh = Add<RndMesh>(scene, "mesh");
    drive(Add<RndTransAnim>(scene, "trans"), static_cast<RndTransformable*>(mesh));
    drive(Add<RndParticleSysAnim>(scene, "part"), Add<RndParticleSys>(scene, "particles"));
    drive(Add<RndCamAnim>(scene, "zoom"), Add<RndCam>(scene, "cam"));
    drive(Add<RndLightAnim>(scene, "glow"), Add<RndLight>(scene, "light"));
    drive(Add<RndEnvAnim>(scene, "fog"), Add<RndEnviron>(scene, "env"));
    drive(Add<RndMatAnim>(scene, "scroll"), Add<RndMat>(scene, "mat"));
    auto* const meshAnim = Add<RndMeshAnim>(scene, "vertices");
    meshAnim->SetTarget(mesh);
    meshAnim->VertPointsKeys().Add({{1, 2, 3}, {4, 5, 6}}, 5, true);
    auto* const morph = Add<RndMorph>(scene, "morph");
    morph->SetNumPoses(2);
    morph->SetPoseMesh(0, mesh);
    morph->SetPoseWeight(1, 0, 1);
    Add<RndAnimFilter>(scene, "filter")->SetAnim(morph);
    Add<RndTransArray>(scene, "array")->Grid().mRowKeys.Add(3, 10, true);
    auto* const props = Add<RndPropAnim>(scene, "props");
    for (const char* path : {"position", "rotation", "showing", "sphere"}) {
        const DataArrayPtr prop{DataNode(Symbol(path))};
        props->AddKeys(mesh, prop, PropKeys::AnimKeysType(path[1] % PropKeys::kNumTypes))->SetKey(4);
    }
    auto* const trigger = Add<EventTrigger>(scene, "trigger");
    const DataArrayPtr anims(Symbol("anims"), 0), anim(Symbol("anims"), 0, Symbol("anim"));
    trigger->InsertProperty(anims, 0);
    trigger->SetProperty(anim, props);
    const std::string seed = SaveScene(scene);
    scene.DeleteObjects();
    return {seed};
}

void FuzzRead(const std::string& input) {
    ObjectDir* const scene = LoadScene(input);
    if (!scene) return;
    for (ObjDirItr<RndPollable> pollable(scene, false); pollable; ++pollable) pollable->Enter();
    for (ObjDirItr<RndAnimatable> anim(scene, false); anim; ++anim)
        for (float frame : {-5, 4, 10, 1000}) anim->SetFrame(frame, 0.5f);
    for (ObjDirItr<EventTrigger> trigger(scene, false); trigger; ++trigger) trigger->Trigger();
    TheTaskMgr.Poll();
    TheTaskMgr.ClearTasks();
    delete scene;
}
