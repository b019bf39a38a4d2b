#include "track/NoteTube.h"

#include "render/Group.h"

#include <cmath>
#include <limits>

namespace {

constexpr float kMax = std::numeric_limits<float>::max();
constexpr int kGrowth = 256; // vertices and faces that an open plate gains at a time

// Strips: long quads would distort the texture, and its coordinates must stay small.
constexpr float kMaxQuadSize = 5;
constexpr int kQuadsAWrap = 40;

} // namespace

// ---- Plates

TubePlate::TubePlate() : mMesh(Yrn::Object::New<RndMesh>()), mGroup(mMesh.get()) { Reset(); }
TubePlate::~TubePlate() = default;

float TubePlate::ParentX() const {
    RndTransformable* const parent = mMesh->TransParent();
    return parent ? parent->WorldXfm().v.x : 0;
}

void TubePlate::InitializePlate(RndMat* mat, RndGroup* group, float x) {
    if (!Empty()) return;
    mMesh->SetMutable(RndMesh::kSyncAll);
    mMesh->SetGeomOwner(mMesh.get());
    mGroup = group;
    if (group) group->AddObject(mMesh.get());
    mMesh->SetMat(mat);
    mMesh->SetTransParent(group, false);
    mMesh->SetShowing(false);
    mMesh->SetLocalXfm(Transform({}, {x, 0, 0}));
}

const char* TubePlate::GetMatName() const { return mMesh->Mat() ? mMesh->Mat()->Name() : "<no mat>"; }

void TubePlate::AllocateVerts(int more) {
    if (mMesh->NumVerts() < mVerts + more) mMesh->Verts().resize(mVerts + std::max(more, kGrowth), true);
}

void TubePlate::AllocateFaces(int more) {
    if (mMesh->NumFaces() < mFaces + more) mMesh->Faces().resize(mFaces + std::max(more, kGrowth));
}

void TubePlate::BeginStrip(float tubeX, int pairs) {
    AllocateVerts(2 * pairs);
    AllocateFaces(2 * (pairs - 1));
    mStripX = tubeX - mMesh->LocalXfm().v.x;
    mStripBegun = false;
    mStartX = std::min(mStartX, tubeX);
}

void TubePlate::AddPair(const Vector2& upper, const Vector2& lower, float u, float topV, float bottomV) {
    const auto write = [&](int i, const Vector2& p, float v) {
        RndMesh::Vert& vert = mMesh->Verts(i);
        vert.pos = Vector3(mStripX + p.x, 0, p.y);
        vert.uv = {u, v};
        mEndX = std::max(mEndX, mMesh->LocalXfm().v.x + vert.pos.x);
    };
    write(mVerts, upper, topV);
    write(mVerts + 1, lower, bottomV);
    if (mStripBegun) {
        const int before = mVerts - 2;
        mMesh->Faces(mFaces++).Set(before, before + 1, before + 2);
        mMesh->Faces(mFaces++).Set(before + 3, before + 2, before + 1);
    }
    mVerts += 2;
    mStripBegun = true;
}

void TubePlate::Bake() {
    if (mBaked || Empty()) return;
    mMesh->Verts().resize(mVerts, true);
    mMesh->Faces().resize(mFaces);
    if (mDeploying) {
        mDeployX = mMesh->Verts(mVerts - 2).pos.x;
        mDeployU = mMesh->Verts(mVerts - 2).uv.x;
    } else {
        mMesh->SetMutable(0);
    }
    mMesh->Sync(RndMesh::kSyncAll | RndMesh::kSyncKeepPatches);
    mMesh->SetShowing(true);
    mBaked = true;
}

void TubePlate::Reset() {
    mMesh->SetShowing(false);
    if (mGroup) mGroup->RemoveObject(mMesh.get());
    mGroup = nullptr;
    mMesh->SetMutable(RndMesh::kSyncAll);
    mMesh->Verts().resize(0, true);
    mMesh->Faces().clear();
    mVerts = mFaces = 0;
    mBaked = mDeploying = false;
    mStartX = mDeployStart = mDeployEnd = kMax;
    mEndX = -kMax;
}

void TubePlate::SetDeployTiming(float startMs, float endMs) {
    mDeployStart = startMs;
    mDeployEnd = endMs;
    mDeploying = true;
}

void TubePlate::PollDeploy(float ms) {
    if (!mBaked || ms <= mDeployStart || ms >= mDeployEnd) return;
    const float rest = (mDeployEnd - ms) / (mDeployEnd - mDeployStart);
    for (int i = mVerts - 2; i < mVerts; ++i) {
        mMesh->Verts(i).pos.x = mDeployX * rest;
        mMesh->Verts(i).uv.x = mDeployU * rest;
    }
    mMesh->Sync(RndMesh::kSyncVerts);
}

// ---- Tubes

void NoteTube::Start(Shape shape, int points) {
    mShape = shape;
    mPoints.assign(points, Vector2());
    for (Layer& layer : mLayers) layer = {};
    mSpotlight = false;
}

void NoteTube::SetPointPos(int i, float x, float z) {
    if (i >= 0 && i < static_cast<int>(mPoints.size())) mPoints[i].Set(x, z);
}

void NoteTube::CreateMeshes(float glowWidth) {
    if (mPoints.size() < 2) return;
    if (mShape == kSung) TrimEnds();
    DrawToPlate(kTubeFront, mWidth);
    DrawToPlate(kTubeBack, mWidth);
    DrawToPlate(kTubePhoneme, mWidth);
    DrawToPlate(mSpotlight ? kTubeSpotlight : kTubeGlow, glowWidth);
}

void NoteTube::BakePlates() {
    for (const Layer& layer : mLayers)
        if (layer.mPlate) layer.mPlate->Bake();
}

void NoteTube::SetDeployTiming(float startMs, float endMs) {
    for (TubeLayer layer : {kTubeBack, kTubeFront})
        if (mLayers[layer].mPlate) mLayers[layer].mPlate->SetDeployTiming(startMs, endMs);
}

// The caps stand around the ends of the notes, as far as these are long enough.
void NoteTube::TrimEnds() {
    Vector2 &first = mPoints[0], &last = mPoints.back();
    const bool trimFirst = mPoints[1].x - first.x > 2 * mWidth;
    const bool trimLast = last.x - mPoints[mPoints.size() - 2].x > 2 * mWidth;
    if (trimFirst) first.x += mWidth;
    if (trimLast) last.x -= mWidth;
}

void NoteTube::DrawToPlate(TubeLayer layer, float width) {
    const Layer& drawn = mLayers[layer];
    if (!drawn.mPlate || !drawn.mMat) return;
    drawn.mPlate->InitializePlate(drawn.mMat, drawn.mGroup, mX);
    switch (mShape) {
    case kSung:
        return DrawSung(*drawn.mPlate, width);
    case kStrip:
        return DrawStrip(*drawn.mPlate, width);
    case kPhoneme:
        return DrawPhoneme(*drawn.mPlate, width);
    }
}

// The texture's left half is the cap at the start, its right half the one at the end, and the column between
// them is stretched. A slide leads from an odd point to the next one; slanting the edge by the same amount at
// both of its ends keeps the band as thick as elsewhere.
void NoteTube::DrawSung(TubePlate& plate, float width) const {
    constexpr float kTopV = 0.25f, kBottomV = 0.75f;
    const int count = static_cast<int>(mPoints.size());
    const auto add = [&](const Vector2& point, float shift, float slant, float u) {
        plate.AddPair({point.x + shift - slant, point.y + width}, {point.x + shift + slant, point.y - width},
                      u, kTopV, kBottomV);
    };
    plate.BeginStrip(mX, count + 2);
    add(mPoints[0], -2 * width, 0, 0);
    float slant = 0;
    for (int i = 0; i < count; ++i) {
        if (i % 2 == 1) {
            slant = 0;
            if (i < count - 1) {
                const float rise = mPoints[i + 1].y - mPoints[i].y, run = mPoints[i + 1].x - mPoints[i].x;
                slant = width * std::tan(0.5f * std::atan2(rise, std::max(run, 0.0f)));
            }
        }
        add(mPoints[i], 0, slant, 0.5f);
    }
    add(mPoints[count - 1], 2 * width, 0, 1);
}

void NoteTube::DrawStrip(TubePlate& plate, float width) const {
    const Vector2 &start = mPoints[0], &end = mPoints[1];
    const float length = end.x - start.x, uPerX = 1 / (16 * width);
    const int quads = std::max(1, static_cast<int>(std::ceil(length / kMaxQuadSize)));
    const auto add = [&](float x, float z, float u) {
        plate.AddPair({x, z + width}, {x, z - width}, u, 0, 1);
    };
    plate.BeginStrip(mX, quads + 1 + (quads - 1) / kQuadsAWrap);
    float u = 0;
    add(start.x, start.y, u);
    for (int i = 1; i < quads; ++i) {
        const float x = start.x + kMaxQuadSize * i;
        u += kMaxQuadSize * uPerX;
        add(x, start.y, u);
        if (i % kQuadsAWrap != 0) continue;
        u -= std::floor(u);
        add(x, start.y, u);
    }
    add(end.x, end.y, u + (length - kMaxQuadSize * (quads - 1)) * uPerX);
}

void NoteTube::DrawPhoneme(TubePlate& plate, float width) const {
    constexpr float kCap = 0.05f, kCapU = 1.0f / 64;
    const auto add = [&](const Vector2& point, float shift, float u) {
        plate.AddPair({point.x + shift, point.y + width}, {point.x + shift, point.y - width}, u, 0, 1);
    };
    plate.BeginStrip(mX, 4);
    add(mPoints[0], -kCap, 0);
    add(mPoints[0], kCap, kCapU);
    add(mPoints[1], -kCap, 1 - kCapU);
    add(mPoints[1], kCap, 1);
}
