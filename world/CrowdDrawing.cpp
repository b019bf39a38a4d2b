// How a crowd is drawn: its figures into the cells of one texture, and squares with these pictures wherever
// one of them stands.
#include "core/Config.h"
#include "render/Cam.h"
#include "render/Rnd.h"
#include "render/console/Mat.h"
#include "world/Crowd.h"
#include "world/Dir.h"

#include <algorithm>
#include <cmath>

namespace {

constexpr int kCells = 4, kCellSize = 128; // in a row
constexpr int kMaxDrawCrowds = 3;

// A square around its origin that shows a part of the texture and faces the camera.
std::unique_ptr<RndMesh> BuildBillboard(const Yrn::Rect& part, float height, RndMat* mat, RndCam* cam) {
    std::unique_ptr<RndMesh> mesh(Yrn::Object::New<RndMesh>());
    mesh->Verts().resize(4, false);
    const float half = 0.5f * height;
    int i = 0;
    for (const float x : {0.0f, 1.0f}) {
        for (const float y : {0.0f, 1.0f}) {
            RndMesh::Vert& vert = mesh->Verts(i++);
            vert.pos = Vector3((2 * x - 1) * half, 0, (1 - 2 * y) * half);
            vert.uv = {part.x + x * part.w, part.y + y * part.h};
        }
    }
    mesh->Faces() = {{0, 1, 2}, {1, 3, 2}};
    mesh->SetMat(mat);
    mesh->UpdateSphere();
    mesh->Sync(RndMesh::kSyncAll);
    mesh->SetTransConstraint(RndTransformable::kConstraintFastBillboardXYZ, cam, false);
    return mesh;
}

} // namespace

// What all crowds share.
struct WorldCrowd::Imposters {
    Imposters();

    std::unique_ptr<RndCam> mCam{Yrn::Object::New<RndCam>()};
    std::unique_ptr<RndTex> mTex{Yrn::Object::New<RndTex>()};
    std::unique_ptr<RndMat> mMat{Yrn::Object::New<RndMat>()};
    std::unique_ptr<RndMesh> mBillboards[kCells];
};

std::vector<WorldCrowd*> WorldCrowd::sDrawCrowds;
int WorldCrowd::sNumCrowds = 0;
std::unique_ptr<WorldCrowd::Imposters> WorldCrowd::sImposters;

WorldCrowd::Imposters::Imposters() {
    float height = 90;
    if (DataArray* const rnd = SystemConfig() ? SystemConfig()->FindArray("rnd") : nullptr)
        rnd->FindData("crowd_height", height);
    mCam->SetAspect(1);
    mTex->SetBitmap(kCells * kCellSize, kCellSize, 16, RndTex::kRendered, true, nullptr);
    mMat->mUseEnviron = mMat->mPrelit = false;
    mMat->mAlphaCut = true;
    mMat->mAlphaThreshold = 0;
    mMat->mPointLights = true;
    mMat->SetBlend(RndMat::kBlendSrc);
    mMat->SetTexWrap(RndMat::kTexWrapClamp);
    mMat->SetDiffuseTex(mTex.get());
    for (int i = 0; i < kCells; ++i)
        mBillboards[i] =
            BuildBillboard({float(i) / kCells, 0, 1.0f / kCells, 1}, height, mMat.get(), mCam.get());
}

void WorldCrowd::Terminate() { sImposters.reset(); }

WorldCrowd::~WorldCrowd() {
    Destroy();
    UpdateGlobalCrowdArrayMembership(false);
}

void WorldCrowd::Create() {
    Destroy();
    if (sNumCrowds++ == 0) sImposters = std::make_unique<Imposters>();
    mFullness = mFullness3D = 1;
    for (CharData& data : mCharacters) {
        if (!data.mCharacter) continue;
        data.mMulti.reset(Yrn::Object::New<RndMultiMesh>());
        if (data.mMulti) data.mMulti->SetMesh(sImposters->mBillboards[0].get());
    }
    mCreated = true;
    if (Showing()) UpdateGlobalCrowdArrayMembership(true);
}

void WorldCrowd::Destroy() {
    if (!mCreated) return;
    mCreated = false;
    mFirstCell = -1;
    UpdateGlobalCrowdArrayMembership(false);
    for (CharData& data : mCharacters) {
        data.mMulti.reset();
        data.mParked.clear();
        data.mPlaces3D.clear();
        data.mNumShown3D = 0;
    }
    if (--sNumCrowds == 0) sImposters.reset();
}

// ---- Who gets cells

void WorldCrowd::SetShowing(bool showing) {
    RndDrawable::SetShowing(showing);
    UpdateGlobalCrowdArrayMembership(showing);
}

void WorldCrowd::UpdateGlobalCrowdArrayMembership(bool add) {
    const auto at = std::find(sDrawCrowds.begin(), sDrawCrowds.end(), this);
    if (add && at == sDrawCrowds.end() && sDrawCrowds.size() < kMaxDrawCrowds) sDrawCrowds.push_back(this);
    if (add || at == sDrawCrowds.end()) return;
    std::swap(*at, sDrawCrowds.back());
    sDrawCrowds.pop_back();
}

// ---- The pictures

// Upright on the placement mesh, and turned as the crowd's shot wants it.
Yrn::Matrix3 WorldCrowd::TurnFor(const Transform& camera) const {
    const Yrn::Matrix3& placement = mPlacementMesh->WorldXfm().m;
    if (mRotation == kAsPlaced) return placement;
    const Vector3& up = placement.z;
    Vector3 side = Normalized(Cross(camera.m.y, up));
    if (mRotation == kToCamera) side = -side;
    const Vector3 forward = Cross(up, side);
    return {side, forward, up};
}

void WorldCrowd::GenerateImposters() {
    if (!TheWorld || sDrawCrowds.empty() || !sImposters || TheRnd->Suppression() != 0) return;
    RndCam *const former = RndCam::sCurrent, *const viewer = TheWorld->Cam() ? TheWorld->Cam() : former;
    if (!viewer) return;

    // Around the figures the cells are empty. What they are drawn with makes sure that no part of a figure
    // is.
    Imposters& shared = *sImposters;
    const Yrn::Color background = TheRnd->ClearColor();
    const bool greenMask = std::exchange(WiiMat::sDrawWithGreenMask, true);
    TheRnd->SetClearColor({0, 0, 0, 0});
    shared.mCam->SetTargetTex(shared.mTex.get());
    shared.mTex->FinishDrawTarget();

    int cell = 0;
    for (WorldCrowd* const crowd : sDrawCrowds) {
        crowd->mFirstCell = cell < kCells ? cell : -1;
        for (CharData& data : crowd->mCharacters)
            if (cell < kCells) crowd->GenerateImposter(cell++, data, *viewer);
    }
    WiiMat::sDrawWithGreenMask = greenMask;
    TheRnd->SetClearColor(background);
    RndCam* const next = former ? former : TheRnd->DefaultCam();
    if (RndCam::sCurrent == shared.mCam.get() && next) next->Select(); // which finishes the texture
}

// As the viewer would see the figure, if the crowd's middle were where it stands.
void WorldCrowd::GenerateImposter(int cell, CharData& data, RndCam& viewer) {
    if (!data.mCharacter || !mPlacementMesh) return;
    const float half = 0.5f * data.mHeight;
    const Transform& view = viewer.WorldXfm();
    Vector3 way = view.v - mPlacementMesh->WorldXfm().v;
    way.z -= half;
    const float distance = std::max(Length(way), half + viewer.NearPlane());

    RndCam& cam = *sImposters->mCam;
    Transform place(view.m, {});
    Multiply(Vector3(0, -distance, 0), view.m, place.v);
    place.v.z += half;
    cam.SetLocalXfm(place);
    cam.SetFrustum(viewer.NearPlane(), viewer.FarPlane(), 2 * std::atan(half / distance));
    cam.SetScreenRect({float(cell) / kCells, 0, 1.0f / kCells, 1});
    cam.Select();
    data.mCharacter->SetWorldXfm({TurnFor(view), {}});
    data.mCharacter->SetShowing(true);
    data.mCharacter->Draw();
}

// ---- In the picture

void WorldCrowd::DrawShowing() {
    if (!mCreated) return;
    if (mPlacementMesh && RndCam::sCurrent) Draw3DChars();
    if (!mShow3DOnly && mFirstCell >= 0) DrawBillboards();
}

void WorldCrowd::Draw3DChars() {
    RndEnviron* const environ = mEnviron3D ? mEnviron3D : mEnviron;
    const Yrn::Matrix3 turn = TurnFor(RndCam::sCurrent->WorldXfm());
    for (CharData& data : mCharacters) {
        if (!data.mCharacter || data.mNumShown3D == 0) continue;
        RndEnviron* const own = data.mCharacter->Environ();
        data.mCharacter->SetEnviron(environ);
        for (int i = 0; i < data.mNumShown3D; ++i) {
            Vector3 feet = data.mPlaces3D[i].mInstance.xfm.v; // which is the middle of a square
            feet.z -= 0.5f * data.mHeight;
            data.mCharacter->SetWorldXfm({turn, feet});
            data.mCharacter->Draw();
        }
        data.mCharacter->SetEnviron(own);
    }
}

void WorldCrowd::DrawBillboards() {
    constexpr Vector3 kOrigin;
    const RndEnvironTracker lit(mEnviron, &kOrigin);
    RndMat& mat = *sImposters->mMat;
    if (mat.mUseEnviron != (mEnviron != nullptr)) {
        mat.mUseEnviron = mEnviron != nullptr;
        mat.MarkColor();
    }
    int cell = mFirstCell;
    for (CharData& data : mCharacters) {
        if (cell >= kCells) return;
        RndMesh* const billboard = sImposters->mBillboards[cell++].get();
        if (!data.mMulti) continue;
        data.mMulti->SetMesh(billboard);
        data.mMulti->DrawShowing();
    }
}

void WorldCrowd::Mats(std::list<RndMat*>& mats, bool forShaders) {
    if (forShaders && sImposters) mats.push_back(sImposters->mMat.get());
}
