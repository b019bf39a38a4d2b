#include "render/console/Mesh.h"

#include "platform/GX.h"
#include "render/Striper.h"
#include "render/console/Cam.h"
#include "render/console/Convert.h"
#include "render/console/Env.h"
#include "render/console/GPUQueue.h"
#include "render/console/Mat.h"
#include "render/console/Stats.h"

#include <algorithm>

// ---- Taking over the geometry

void WiiMesh::OnSync(int flags) {
    if (!OwnsGeometry()) {
        ReleaseVerts();
        ReleaseFaces();
        return;
    }
    // Faces that may change are drawn one by one, so nobody asks for their patches.
    RndMesh::OnSync(Mutable() & kSyncFaces ? flags | kSyncKeepPatches : flags);
    const bool keep = flags & kSyncKeepMeshData;
    if (flags & kSyncVerts) SyncVerts();
    if (flags & kSyncFaces) SyncFaces(keep);
    // Strips are made of vertices too, so these go last.
    if (flags & kSyncVerts && !keep && !(Mutable() & kSyncVerts)) ReleaseVerts();
}

void WiiMesh::ReleaseBuffers() {
    mPositions = {};
    mLooks = {};
    mVertCount = 0;
}

void WiiMesh::CreateBuffers(int count) {
    ReleaseBuffers(); // the new ones may need their room
    mVertCount = count;
    const char* const heap = Mutable() ? "fast" : "main";
    mPositions = GraphicsMemory(count * sizeof(VPosNrm), heap);
    mLooks = GraphicsMemory(count * sizeof(Look), heap);
}

void WiiMesh::SyncVerts() {
    const int bones = std::min(NumBones(), kMaxBones);
    if (int(mVerts.size()) != mVertCount) CreateBuffers(mVerts.size());
    mWeights.clear();
    auto* position = reinterpret_cast<VPosNrm*>(mPositions.Data());
    auto* look = reinterpret_cast<Look*>(mLooks.Data());
    // Repeating textures may count on coordinates that wrap.
    const auto coordinate = [](float value) { return int16_t(Truncate(512 * (value + 0.001f))); };
    for (const Vert& vert : mVerts) {
        *position++ = {{vert.pos.x, vert.pos.y, vert.pos.z}, {vert.norm.x, vert.norm.y, vert.norm.z, 0}};
        const Color4u16& color = vert.color;
        *look = {{255, 255, 255, 255}, {coordinate(vert.uv.x), coordinate(vert.uv.y)}};
        if (bones == 0) {
            const uint16_t channels[4] = {color.r, color.g, color.b, color.a};
            for (int i = 0; i < 4; ++i) look->mColor[i] = uint8_t(channels[i] >> 8);
        } else if (bones > 1) {
            mWeights.insert(mWeights.end(), &color.r, &color.r + bones);
        }
        ++look;
    }
    mLooks.Store();
    // What is bent anew each frame is read from there.
    if (bones <= 1) mPositions.Store();
    mSkinnedFrame = -1;
}

void WiiMesh::SyncFaces(bool keep) {
    mFaceCount = int(mFaces.size());
    if (mFaces.empty()) return mList.Clear();
    mList.Begin(mVerts.empty() ? mVertCount : mVerts.size());
    if (Mutable() & kSyncFaces || Patches().empty()) {
        mList.Triangles({&mFaces[0].v1, mFaces.size() * 3});
        return mList.End();
    }
    static Striper sStriper;
    STRIPERRESULT strips;
    int first = 0;
    for (const uint8_t faces : Patches()) {
        CreateStrip(first, faces, sStriper, strips, true);
        first += faces;
        size_t start = 0;
        for (const uint32_t end : strips.mStripLengths) {
            mList.Strip(std::span(strips.mStripRuns).subspan(start, end - start));
            start = end;
        }
    }
    mList.End();
    if (!keep) ReleaseFaces();
}

// ---- Drawing

void WiiMesh::SetVertexDesc() const {
    GXClearVtxDesc();
    for (const GXAttr attribute : {GX_VA_POS, GX_VA_NRM, GX_VA_CLR0, GX_VA_TEX0})
        GXSetVtxDesc(attribute, mList.WideIndices() ? GX_INDEX16 : GX_INDEX8);
}

void WiiMesh::SetVertexBuffers(const VPosNrm* skinned) const {
    const auto* const positions = skinned ? skinned : reinterpret_cast<const VPosNrm*>(mPositions.Data());
    const auto* const looks = reinterpret_cast<const Look*>(mLooks.Data());
    GXSetArray(GX_VA_POS, positions->mPosition, sizeof(VPosNrm));
    GXSetArray(GX_VA_NRM, positions->mNormal, sizeof(VPosNrm));
    GXSetArray(GX_VA_CLR0, looks->mColor, sizeof(Look));
    GXSetArray(GX_VA_TEX0, looks->mCoord, sizeof(Look));
}

void WiiMesh::DrawFaces() {
    Owner()->mList.Draw();
    TheNgStats->mFaces += Owner()->mFaceCount;
}

static Vector3 MiddleOf(const VPosNrm* verts, int count) {
    Vector3 sum;
    for (const VPosNrm* at = verts; at < verts + count; ++at)
        sum += Vector3(at->mPosition[0], at->mPosition[1], at->mPosition[2]);
    return sum *= 1.0f / count;
}

void WiiMesh::DrawShowing() {
    const WiiMesh* const owner = Owner();
    if (!owner->HasGeometry() || WiiMat::OrDefault(Mat()).IsInvisible()) return;
    Transform model;
    const VPosNrm* const skinned = SetTransforms(model);
    WiiMat& mat = WiiMat::OrDefault(Mat());

    // A point light's highlight depends on where the mesh is.
    WiiEnviron* const env = mat.IsSpecular() ? WiiEnviron::Current() : nullptr;
    if (env && !env->DirLights()) {
        Sphere sphere;
        if (!MakeWorldSphere(sphere, false))
            sphere.center = skinned ? MiddleOf(skinned, owner->mVertCount) : model.v;
        env->SetSpecularTarget(sphere);
    }

    owner->SetVertexDesc();
    owner->SetVertexBuffers(skinned);
    mat.ForPasses([&](WiiMat& pass) {
        if (env) env->CommitChanges();
        DrawFaces();
        if (pass.mFur) DrawFur(pass, model, skinned ? MiddleOf(skinned, owner->mVertCount) : model.v);
    });
    WiiMat::SetCurrentModelTransform(nullptr);
    ++(owner->Mutable() ? TheNgStats->mMutableMeshes : TheNgStats->mRegularMeshes);
    TheNgStats->mBones += NumBones();
}

// Answers the bent vertices, which are in the world already; `model` places all others.
const VPosNrm* WiiMesh::SetTransforms(Transform& model) {
    const Transform& view = WiiCam::CurrentView();
    Transform toView = view;
    const VPosNrm* const skinned = NumBones() > 1 ? Skin() : nullptr;
    if (!skinned) {
        model = NumBones() == 1 ? Bones()[0].Skin() : WorldXfm();
        Multiply(model, view, toView);
    }
    WiiMat::SetCurrentModelTransform(skinned ? nullptr : &model);
    LoadModelView(toView);
    return skinned;
}

// Null when the frame's memory is used up: it is drawn unbent then.
const VPosNrm* WiiMesh::Skin() {
    const WiiMesh& owner = *Owner();
    const int bones = std::min(NumBones(), kMaxBones);
    if (owner.mWeights.size() != size_t(owner.mVertCount) * bones) return nullptr;
    if (mSkinnedFrame == GPUQueue::msFrame && !IsDirty()) return mSkinned;
    WorldXfm(); // is clean from here on
    mSkinned = static_cast<VPosNrm*>(GPUMem->Acquire(owner.mVertCount * int(sizeof(VPosNrm))));
    mSkinnedFrame = GPUQueue::msFrame;
    if (!mSkinned) return nullptr;
    Transform skins[kMaxBones];
    for (int i = 0; i < bones; ++i) skins[i] = Bones()[i].Skin();
    SkinVertices(reinterpret_cast<const VPosNrm*>(owner.mPositions.Data()), owner.mVertCount,
                 owner.mWeights.data(), skins, bones, mSkinned);
    return mSkinned;
}

// Each layer is the mesh again, a little larger about its middle, with fewer hairs reaching so far. The mesh
// itself is the first.
void WiiMesh::DrawFur(WiiMat& mat, const Transform& model, const Vector3& middle) {
    const int layers = std::min(10, mat.mFur->mLayers);
    if (layers < 2) return;
    const float growth = 1 + 0.01f * mat.mFur->mThickness / layers;
    const RndMat::Blend blend = mat.mBlend;
    const bool cut = mat.mAlphaCut;
    mat.SetBlend(RndMat::kBlendSrcAlpha);
    mat.mAlphaCut = true;
    mat.MarkColor();
    mat.Select();

    Transform layer = model;
    for (int i = 1; i < layers; ++i) {
        Scale({growth, growth, growth}, layer.m, layer.m);
        Interp(middle, layer.v, growth, layer.v);
        Transform toView;
        Multiply(layer, WiiCam::CurrentView(), toView);
        LoadModelView(toView);
        GXSetAlphaCompare(GX_GREATER, uint8_t(130 + i * (60 / layers)));
        DrawFaces();
    }
    mat.SetBlend(blend);
    mat.mAlphaCut = cut;
    mat.MarkColor();
    WiiMat::Forget();
}
