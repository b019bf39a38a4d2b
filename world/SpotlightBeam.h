#pragma once
// The visible shaft of a spotlight: the numbers that describe it, and the mesh that is made of them. A cone
// runs along y. A flat strip runs along -z and keeps turning its face to the camera.

#include "render/Mesh.h"

#include <memory>

class Record;

struct BeamDef {
    explicit BeamDef(Yrn::Object* spotlight);

    // Anew from the settings; without a length there is none. The spotlight carries it.
    void Generate(RndTransformable& spotlight);
    void OnSetMat();                               // the mesh takes it at once
    void SyncRecord(Record& record, int revision); // the spotlight's

    std::unique_ptr<RndMesh> mMesh;
    ObjPtr<RndMat> mMat;

    bool mIsCone = false;
    float mLength = 100;
    float mTopRadius = 4, mBottomRadius = 30;
    // The soft parts: at the sides, of the radius there, and at the end, of the length.
    float mTopSideBorder = 0.1f, mBottomSideBorder = 0.3f;
    float mBottomBorder = 0.5f;
    float mOffset = 0;                // of the mesh along the beam
    Vector2 mAngleOffset;             // degrees about x and z
    ObjPtrList<RndDrawable> mCutouts; // stand in its light and throw shadows

    // What a drawer with finer beams makes use of.
    float mBrighten = 1, mExpand = 1;
    int mShape = 0, mSections = 0, mSegments = 0;
    ObjPtr<RndTex> mXSection;
};

// A square of one unit in the x-y plane, for lenses and for light on the floor.
std::unique_ptr<RndMesh> BuildBoard();
