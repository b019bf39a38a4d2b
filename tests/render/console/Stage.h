#pragma once
// A renderer without a window, and objects to draw with it.
#include "core/Config.h"
#include "core/DataArray.h"
#include "core/DataFile.h"
#include "core/DataFunc.h"
#include "core/Dir.h"
#include "core/HostFolder.h"
#include "core/Task.h"
#include "core/Trig.h"
#include "platform/Clock.h"
#include "platform/GX.h"
#include "platform/VI.h"
#include "render/Cam.h"
#include "render/Env.h"
#include "render/Mesh.h"
#include "render/console/Rnd.h"

#include <cmath>
#include <cstdlib>

class Stage {
public:
    static void Start() {
        setenv("FALWEN_VIDEO", "offscreen", 1);
        ClockSetStepped(true);
        DataInitFuncs();
        const DataArrayPtr config(
            DataReadString("(math (sin_table_size 1024)) (rnd (gpu_queue 1048576) (movie_readahead 4))",
                           ScriptTrust::kDisc));
        SetSystemConfig(config);
        sMain = new ObjectDir;
        ObjectDir::sMainDir = sMain;
        sMain->SetName("main", sMain);
        TrigTableInit();
        TheTaskMgr.Init();
        const HostFolder pictures(FALWEN_BINARY_DIR "/workshop/products", false); // the renderer's own
        WiiRnd::WiiPreInit();
        TheRnd->Init();
    }
    static void End() {
        TheRnd->Terminate();
        TheTaskMgr.Terminate();
        sMain->DeleteObjects();
        ObjectDir::sMainDir = nullptr;
        delete sMain;
        SetSystemConfig(nullptr);
    }
    ~Stage() { dir.DeleteObjects(); }

    template <class T> T* Add(const char* name) {
        T* object = Yrn::Object::New<T>();
        object->SetName(name, &dir);
        return object;
    }

    // A flat square of that size in the x-z plane, facing the viewer.
    RndMesh* AddSquare(const char* name, float size, const Vector3& place, RndMat* mat) {
        auto* mesh = Add<RndMesh>(name);
        mesh->SetMutable(RndMesh::kSyncAll);
        mesh->SetNumVerts(4);
        mesh->SetNumFaces(2);
        constexpr float kCorners[4][2] = {{0, 1}, {1, 1}, {1, 0}, {0, 0}};
        for (int i = 0; i < 4; ++i) {
            RndMesh::Vert& vert = mesh->Verts(i);
            vert.pos = Vector3((kCorners[i][0] - 0.5f) * size, 0, (kCorners[i][1] - 0.5f) * size);
            vert.norm = Vector3(0, -1, 0);
            vert.uv = {kCorners[i][0], 1 - kCorners[i][1]};
        }
        mesh->Faces(0).Set(0, 3, 2);
        mesh->Faces(1).Set(0, 2, 1);
        mesh->Sync(RndMesh::kSyncAll);
        mesh->SetLocalPos(place);
        mesh->SetMat(mat);
        return mesh;
    }
    // Sees 10 units at distance 10: a unit is 34 pixels wide and 46 high on a wide screen.
    RndCam* AddCam() {
        auto* cam = Add<RndCam>("cam");
        cam->SetFrustum(1, 100, 2 * std::atan(0.5f));
        cam->SetLocalPos({0, -10, 0});
        return cam;
    }

    ObjectDir dir;
    static inline ObjectDir* sMain;
};
