#pragma once
// Sung notes as they are drawn: flat tubes in the plane of the vocal track, x for time and z for pitch. A
// NoteTube is a shape through some points; it is drawn into TubePlates, each a mesh that collects many tubes
// one after the other. A plate is open while tubes go into it, then baked and shown, and cleared for the next
// ones once it has left the track.

#include "core/Geo.h"
#include "render/Mesh.h"
#include "track/TrackScenes.h"

#include <memory>
#include <vector>

class RndGroup;

class TubePlate {
public:
    TubePlate();
    ~TubePlate();

    // Filling. An empty plate goes into the group, with its origin at x; one that holds something stays as
    // it is.
    void InitializePlate(RndMat* mat, RndGroup* group, float x);
    // A strip of vertex pairs, each joined to the one before. Positions count from the tube's x.
    void BeginStrip(float tubeX, int pairs);
    void AddPair(const Vector2& upper, const Vector2& lower, float u, float topV, float bottomV);
    void Bake(); // once
    void Reset();

    bool Empty() const { return mVerts == 0; }
    bool Baked() const { return mBaked; }
    void SetShowing(bool showing) { mMesh->SetShowing(showing && mBaked); }
    const char* GetMatName() const;
    const RndMesh& Mesh() const { return *mMesh; }

    // Where it is now, in the world
    float CurrentStartX() const { return mStartX + ParentX(); }
    float CurrentEndX() const { return mEndX + ParentX(); }

    // A stretch in which a singer may deploy energy: it shrinks to nothing while that time runs out.
    void SetDeployTiming(float startMs, float endMs);
    bool Deploying() const { return mDeploying; }
    float DeployEnd() const { return mDeployEnd; }
    void PollDeploy(float ms);

private:
    float ParentX() const;
    void AllocateVerts(int more);
    void AllocateFaces(int more);

    std::unique_ptr<RndMesh> mMesh;
    ObjPtr<RndGroup> mGroup;
    float mStartX, mEndX; // of what it holds
    int mVerts = 0, mFaces = 0;
    float mStripX = 0; // from the mesh to the tube being added
    bool mStripBegun = false;
    bool mBaked = false;

    bool mDeploying = false;
    float mDeployStart, mDeployEnd;
    float mDeployX = 0, mDeployU = 0; // of the last pair, whole
};

class NoteTube {
public:
    enum Shape {
        kSung,    // rounded ends, and bends between notes; the points come in pairs, a note's start and end
        kStrip,   // a straight band with a repeating texture
        kPhoneme, // a short bar with caps
    };
    struct Layer {
        TubePlate* mPlate = nullptr;
        RndMat* mMat = nullptr;
        RndGroup* mGroup = nullptr;
    };

    // A new tube with so many points at 0, in the place of the former one.
    void Start(Shape shape, int points);
    void SetLayer(TubeLayer layer, const Layer& drawn) { mLayers[layer] = drawn; }
    void SetPointPos(int i, float x, float z);
    void SetWidth(float halfWidth) { mWidth = halfWidth; }
    void SetXOffset(float x) { mX = x; } // of the point at 0
    void SetSpotlight(bool spotlight) { mSpotlight = spotlight; }

    void CreateMeshes(float glowWidth); // into the layers that have a plate and a material
    void BakePlates();
    void SetDeployTiming(float startMs, float endMs);

private:
    static constexpr int kLayers = kTubePhoneme + 1;

    void TrimEnds();
    void DrawToPlate(TubeLayer layer, float width);
    void DrawSung(TubePlate& plate, float width) const;
    void DrawStrip(TubePlate& plate, float width) const;
    void DrawPhoneme(TubePlate& plate, float width) const;

    Shape mShape = kSung;
    std::vector<Vector2> mPoints; // x and z
    Layer mLayers[kLayers];
    float mX = 0;
    float mWidth = 0;
    bool mSpotlight = false;
};
