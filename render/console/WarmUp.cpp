#include "render/console/WarmUp.h"

#include "platform/GX.h"
#include "render/Cam.h"
#include "render/Dir.h"
#include "render/Env.h"
#include "render/Flare.h"
#include "render/Lit.h"
#include "render/Rnd.h"
#include "render/console/Mat.h"
#include "render/console/Mesh.h"
#include "render/console/Part.h"

#include <list>
#include <set>

namespace {

class Warmer {
public:
    Warmer() {
        mPoint.SetMutable(RndMesh::kSyncAll);
        mPoint.SetNumVerts(3);
        mPoint.SetNumFaces(1);
        mPoint.Faces(0).Set(0, 1, 2);
        mPoint.Sync(RndMesh::kSyncAll);
    }

    // A material's shader depends on the environment, and on what kind of thing is drawn with it.
    void Warm(ObjectDir& scene) {
        if (!mScenes.insert(&scene).second) return;
        const auto* const drawn = dynamic_cast<RndDir*>(&scene);
        RndEnviron* const environ = drawn ? drawn->Environ() : nullptr;
        const RndEnvironTracker lit(environ, nullptr);
        WarmMats(scene);
        if (environ) WarmSwitched(scene, *environ);
        for (ObjDirItr<RndMesh> mesh(&scene, true); mesh; ++mesh) WarmBent(*mesh);
        for (ObjDirItr<WiiParticleSys> particles(&scene, true); particles; ++particles)
            particles->DrawNothing();
        for (ObjDirItr<RndFlare> flare(&scene, true); flare; ++flare) WarmRect(*flare);
        for (ObjDirItr<ObjectDir> inner(&scene, true); inner; ++inner)
            if (!inner->ProxyFile().empty()) Warm(*inner);
    }

private:
    void WarmMats(ObjectDir& scene) {
        for (ObjDirItr<RndMat> mat(&scene, true); mat; ++mat) {
            mPoint.SetMat(mat);
            mPoint.DrawShowing();
        }
    }

    // Each number of lights has shaders of its own, and a song switches the last, which is a musician's spot.
    void WarmSwitched(ObjectDir& scene, RndEnviron& environ) {
        if (environ.Lights().empty()) return;
        RndLight& last = *environ.Lights().back();
        const bool on = last.IsOn();
        last.SetOn(!on);
        environ.Select(nullptr);
        WarmMats(scene);
        last.SetOn(on);
        environ.Select(nullptr);
    }

    // Bent vertices lie elsewhere at every draw. After a few a driver notices, and makes a shader for that.
    static void WarmBent(RndMesh& mesh) {
        constexpr int kDraws = 8;
        if (mesh.NumBones() < 2 || !mesh.Mat()) return;
        for (int i = 0; i < kDraws; ++i) mesh.DrawShowing();
    }

    static void WarmRect(RndDrawable& drawable) {
        std::list<RndMat*> mats;
        drawable.Mats(mats, true);
        for (RndMat* mat : mats) TheRnd->DrawRect({0, 0, 0, 0}, {1, 1, 1}, mat, nullptr, nullptr);
    }

    WiiMesh mPoint; // a triangle without area
    std::set<const ObjectDir*> mScenes;
};

} // namespace

void WarmUp(ObjectDir& scene) {
    if (!RndCam::sCurrent) TheRnd->DefaultCam()->Select(); // what shines at its rim does so for a camera
    GXSetScissor(0, 0, 0, 0);
    Warmer().Warm(scene);
    RndCam::sCurrent->Select();
}
