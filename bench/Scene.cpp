// A frame of a stage: 300 meshes with 50,000 triangles, 20 of them figures that bones bend, 8 lights, 2,000
// particles and the usual effects. Things are round and fill the picture, before a wall. The same frame with
// an OpenGL that does nothing tells the program's own share, which may take 4 milliseconds.
#include "tests/render/console/Stage.h"

#include "core/MakeString.h"
#include "core/Rot.h"
#include "render/Part.h"
#include "render/PostProc.h"
#include "render/console/Stats.h"

#include <benchmark/benchmark.h>
#include <epoxy/gl.h>

#include <cmath>
#include <functional>
#include <vector>

namespace {

constexpr int kFigures = 20, kMeshes = 280, kMats = 60, kLights = 8, kParticles = 2000;

class StageScene : public Stage {
public:
    static StageScene& Get() {
        static StageScene sScene;
        return sScene;
    }

    void DrawFrame() {
        TheTaskMgr.SetUISeconds(float(++mFrame) / 60, false);
        for (int i = 0; i < int(mBones.size()); ++i) {
            Transform& bone = mBones[i]->DirtyLocalXfm();
            MakeRotMatrixX(0.2f * std::sin(0.1f * float(mFrame) + float(i)), bone.m);
        }
        TheRnd->BeginDrawing();
        mCam->Select();
        mEnv->Select(nullptr);
        for (RndDrawable* drawable : mDrawables) drawable->Draw();
        mSparks->Poll();
        mSparks->Draw();
        TheRnd->EndDrawing();
        VIWaitForRetrace();
    }

    ~StageScene() {
        dir.DeleteObjects();
        End();
    }

private:
    StageScene() {
        Start();
        mCam = Add<RndCam>("cam");
        mCam->SetFrustum(1, 200, 0.7f);
        mCam->SetLocalXfm({{}, {0, -20, 2}});
        mEnv = Add<RndEnviron>("env");
        for (int i = 0; i < kLights; ++i) {
            auto* light = Add<RndLight>(MakeString("light%d", i));
            light->SetLocalPos({float(3 * i - 11), -5, 8});
            light->SetRange(20);
            mEnv->AddLight(light);
        }
        for (int i = 0; i < kMats; ++i) mMats.push_back(AddMat(i));
        for (int i = 0; i < kFigures; ++i) AddColumn({1.2f * (float(i) - 9.5f), -3, -4}, 10, 12, true);
        for (int i = 1; i < kMeshes; ++i)
            AddColumn({1.5f * (float(i % 20) - 9.5f), float(i / 20 % 5), float(i / 20) - 6}, 9, 9, false);
        mDrawables.push_back(AddSquare("wall", 50, {0, 10, 0}, mMats[1]));
        AddSparks();
        auto* effects = Add<RndPostProc>("effects");
        effects->mBloomIntensity = 0.5f;
        effects->mVignetteIntensity = 1;
        effects->mColorXfm.mContrast = 10;
        effects->Select();
    }

    RndMat* AddMat(int i) {
        auto* tex = Add<RndTex>(MakeString("tex%d", i));
        tex->SetBitmap(64, 64, 32, RndTex::kRegular, false, nullptr);
        RndBitmap view;
        tex->LockBitmap(view, RndTex::kLockWrite);
        for (int y = 0; y < 64; ++y)
            for (int x = 0; x < 64; ++x)
                view.SetPixelColor(x, y, uint8_t(4 * x), uint8_t(4 * y), uint8_t(4 * i), 255);
        tex->UnlockBitmap();
        auto* mat = Add<RndMat>(MakeString("mat%d", i));
        mat->SetDiffuseTex(tex);
        if (i % 4 == 0) mat->mSpecularRGB = {1, 1, 1, 30};
        if (i % 5 == 0) mat->SetBlend(RndMat::kBlendSrcAlpha);
        return mat;
    }

    // A figure is one that hangs on four bones, one above the other.
    void AddColumn(const Vector3& place, int columns, int rows, bool figure) {
        const int number = int(mDrawables.size());
        auto* mesh = Add<RndMesh>(MakeString("mesh%d", number));
        mesh->SetMutable(RndMesh::kSyncAll);
        mesh->SetLocalPos(place);
        if (figure) AddBones(*mesh);
        mesh->SetNumVerts((columns + 1) * (rows + 1));
        mesh->SetNumFaces(2 * columns * rows);
        for (int i = 0; i < mesh->NumVerts(); ++i) {
            const float u = float(i % (columns + 1)) / float(columns),
                        v = float(i / (columns + 1)) / float(rows);
            RndMesh::Vert& vert = mesh->Verts(i);
            const Vector3 out(std::cos(2 * kPi * u), std::sin(2 * kPi * u), 0);
            vert.pos = Vector3(0.5f * out.x, 0.5f * out.y, 2 * v);
            vert.norm = out;
            vert.uv = {u, v};
            const float along = 3 * v, part = along - std::floor(along);
            float weights[5] = {};
            weights[int(along)] = 1 - part;
            weights[int(along) + 1] = part;
            if (figure) vert.color = Yrn::Color(weights[0], weights[1], weights[2], weights[3]);
        }
        for (int i = 0; i < columns * rows; ++i) {
            const int corner = i / columns * (columns + 1) + i % columns, above = corner + columns + 1;
            mesh->Faces(2 * i).Set(corner, corner + 1, above + 1);
            mesh->Faces(2 * i + 1).Set(corner, above + 1, above);
        }
        mesh->SetMutable(0);
        mesh->Sync(RndMesh::kSyncAll);
        mesh->SetMat(mMats[number % kMats]);
        mesh->UpdateSphere();
        mDrawables.push_back(mesh);
    }

    void AddBones(RndMesh& mesh) {
        mesh.Bones().resize(RndMesh::kMaxBones);
        RndTransformable* parent = nullptr;
        for (int i = 0; i < RndMesh::kMaxBones; ++i) {
            auto* bone = Add<RndTransformable>(MakeString("%s_bone%d", mesh.Name(), i));
            bone->SetTransParent(parent, false);
            bone->SetLocalPos(parent ? Vector3(0, 0, 0.6f) : mesh.LocalXfm().v);
            mesh.SetBone(i, bone, true);
            mBones.push_back(bone);
            parent = bone;
        }
    }

    void AddSparks() {
        mSparks = Add<RndParticleSys>("sparks");
        mSparks->SetPool(kParticles, RndParticleSys::kPlain);
        mSparks->mEmitRate = {float(kParticles) / 50, float(kParticles) / 50};
        mSparks->mLife = {1e6f, 1e6f};
        mSparks->mSpeed = {0.01f, 0.02f};
        mSparks->mYaw = {-3, 3};
        mSparks->mStartSize = {0.1f, 0.2f};
        mSparks->mBoxExtent1 = {-10, -6, -3};
        mSparks->mBoxExtent2 = {10, -4, 7};
        mSparks->mMat = AddMat(kMats);
        mSparks->mMat->SetBlend(RndMat::kBlendSrcAlphaAdd);
        mSparks->mMat->SetZMode(RndMat::kZModeTransparent);
        mSparks->mMat->mUseEnviron = false;
        mSparks->ExplicitParticles(kParticles, true);
    }

    RndCam* mCam;
    RndEnviron* mEnv;
    RndParticleSys* mSparks;
    std::vector<RndMat*> mMats;
    std::vector<RndTransformable*> mBones;
    std::vector<RndDrawable*> mDrawables;
    int mFrame = 0;
};

// ---- An OpenGL that does nothing

uint64_t Nothing() { return 0; }
void* MapNothing(GLenum, GLintptr, GLsizeiptr, GLbitfield) {
    static std::vector<char> sMemory(8 << 20);
    return sMemory.data();
}

class SilentGL {
public:
    SilentGL() {
        Silence(epoxy_glActiveTexture, epoxy_glBindBuffer, epoxy_glBindFramebuffer, epoxy_glBindSampler,
                epoxy_glBindTexture, epoxy_glBindVertexArray, epoxy_glBlendEquationSeparate,
                epoxy_glBlendFuncSeparate, epoxy_glBlitFramebuffer, epoxy_glBufferData, epoxy_glClear,
                epoxy_glClearColor, epoxy_glClearDepth, epoxy_glColorMask, epoxy_glCullFace,
                epoxy_glDepthFunc, epoxy_glDepthMask, epoxy_glDepthRange, epoxy_glDisable,
                epoxy_glDisableVertexAttribArray, epoxy_glDrawArrays, epoxy_glDrawElements,
                epoxy_glDrawElementsBaseVertex, epoxy_glEnable, epoxy_glEnableVertexAttribArray,
                epoxy_glFinish, epoxy_glFramebufferTexture2D, epoxy_glScissor, epoxy_glUniform1f,
                epoxy_glUniform4f, epoxy_glUniform4fv, epoxy_glUnmapBuffer, epoxy_glUseProgram,
                epoxy_glVertexAttribPointer, epoxy_glViewport);
        mRestore.push_back([map = epoxy_glMapBufferRange] { epoxy_glMapBufferRange = map; });
        epoxy_glMapBufferRange = MapNothing;
    }
    ~SilentGL() {
        for (const auto& restore : mRestore) restore();
    }

private:
    template <class... F> void Silence(F&... functions) { (SilenceOne(functions), ...); }
    template <class F> void SilenceOne(F& function) {
        mRestore.push_back([&function, former = function] { function = former; });
        function = reinterpret_cast<F>(reinterpret_cast<void*>(Nothing));
    }
    std::vector<std::function<void()>> mRestore;
};

void Frame(benchmark::State& state) {
    StageScene& scene = StageScene::Get();
    for (int i = 0; i < 10; ++i) scene.DrawFrame();
    for (auto _ : state) {
        scene.DrawFrame();
        GXDrawDone();
    }
    state.counters["triangles"] = gNgStats[0].mFaces;
    state.counters["particles"] = gNgStats[0].mParts;
}
BENCHMARK(Frame)->Unit(benchmark::kMillisecond)->UseRealTime();

void FrameWithoutOpenGL(benchmark::State& state) {
    StageScene& scene = StageScene::Get();
    for (int i = 0; i < 10; ++i) scene.DrawFrame();
    const SilentGL silent;
    for (auto _ : state) scene.DrawFrame();
}
BENCHMARK(FrameWithoutOpenGL)->Unit(benchmark::kMillisecond);

} // namespace
