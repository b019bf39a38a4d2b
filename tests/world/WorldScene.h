#pragma once
// A world with a camera, for tests of what runs in it.
#include "render/Flare.h"
#include "render/MultiMesh.h"
#include "render/PostProc.h"
#include "render/Rnd.h"
#include "tests/render/AnimScene.h"
#include "world/Dir.h"

class WorldScene : public AnimScene {
protected:
    void SetUp() override {
        AnimScene::SetUp();
        Yrn::Object::Register<RndCam>();
        Yrn::Object::Register<RndEnviron>();
        Yrn::Object::Register<RndFlare>();
        Yrn::Object::Register<RndMat>();
        Yrn::Object::Register<RndMesh>();
        Yrn::Object::Register<RndMultiMesh>();
        Yrn::Object::Register<RndPostProc>();
        Yrn::Object::Register<RndTex>();
        world = std::make_unique<WorldDir>();
        world->SetName("world", world.get());
        cam = AddTo<RndCam>("world.cam");
        cam->SetFrustum(1, 1000, 1);
        world->SetCam(cam);
        world->SyncObjects();
    }
    void TearDown() override {
        world.reset();
        AnimScene::TearDown();
    }

    template <class T> T* AddTo(const char* name) {
        T* const object = new T;
        object->SetName(name, world.get());
        return object;
    }
    void Type(Yrn::Object* object, const char* type) {
        const DataArrayPtr def(DataReadString(type, ScriptTrust::kDisc));
        object->SetTypeDef(def->Array(0));
    }
    void FrameAt(float seconds) {
        TheTaskMgr.SetSecondsAndBeat(seconds, 2 * seconds, false);
        world->Poll();
    }

    std::unique_ptr<WorldDir> world;
    RndCam* cam = nullptr;
};
