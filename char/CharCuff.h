#pragma once
// Keeps a loose sleeve or trouser leg out of the glove or boot that is worn over it: a tapering tube on a
// bone, into which the vertices of one outfit category are drawn, once, when a figure is put together. The
// mesh ends where the tube begins; what is past its far end stays as it is.
//
// The tube runs along the cuff's z. Of several cuffs on a bone the largest works alone.

#include "core/ObjPtrList.h"
#include "render/MeshDeform.h"

class CharCuff : public RndHighlightable, public RndTransformable {
    OBJECT_CLASS(CharCuff, "CharCuff", RndTransformable);
    OBJECT_RECORD(CharCuff, 8, Yrn::Object, RndTransformable);

public:
    static void DeformAll(ObjectDir* dir, SyncMeshCB* callback);
    void Deform(SyncMeshCB* callback);

    // How far a vertex of the oval lies out, for its direction, as a part of the x axis.
    float Eccentricity(const Vector2& direction) const;
    void Highlight() override;

private:
    // A place on the tube.
    struct Ring {
        float offset, radius;
    };
    class Tube;

    bool YieldsTo(const CharCuff& other) const;
    bool Claims(const RndTransformable* bone) const;
    void DeformMesh(RndMesh& mesh, SyncMeshCB* callback);
    bool PlaceIn(RndMesh& mesh, Transform& place);
    template <int ring, auto Field>
    static bool SyncRing(CharCuff& cuff, DataNode& value, DataArray* path, int index, PropOp op);

    Ring mRings[3] = {{-2.9f, 1.9f}, {0, 2.6f}, {2, 3.5f}}; // the start, the middle and the far end
    float mOuterRadius = 3.1f;                              // for which cuff is the largest
    bool mOpenEnd = false;                                  // what lies before the start stays too
    ObjPtrList<RndMesh> mIgnore{this};                      // what a larger cuff must leave alone
    ObjPtr<RndTransformable> mBone{this};
    float mEccentricity = 1; // the oval's y axis to its x axis
    Symbol mCategory;
};
