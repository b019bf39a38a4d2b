#pragma once
// A mirror in the scene, such as a wet floor: draws things once more as they appear in its x-y plane. Its
// place in the drawing order decides what the image covers.

#include "core/ObjPtrList.h"
#include "render/Cam.h"
#include "render/Draw.h"

#include <memory>

class WorldReflection : public RndDrawable, public RndTransformable {
    OBJECT_CLASS(WorldReflection, "WorldReflection", RndTransformable, RndDrawable);
    OBJECT_RECORD(WorldReflection, 1, Yrn::Object, RndTransformable, RndDrawable);

public:
    WorldReflection();
    ~WorldReflection() override;

    // A figure hears "start_reflect" and "end_reflect" around its image.
    void DrawShowing() override;
    void Highlight() override { RndDrawable::Highlight(); }

private:
    void PlaceMirroredCam(RndCam& viewer);

    ObjPtrList<RndDrawable> mDraws{this};
    float mVerticalStretch = 1; // of the image, away from the plane; 0 has none
    std::unique_ptr<RndCam> mCam;
};
