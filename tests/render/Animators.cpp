// Animators of one target: what their keys make of it, whose keys they play, and their records.
#include "core/MakeString.h"
#include "core/Trig.h"
#include "render/AnimFilter.h"
#include "render/CamAnim.h"
#include "render/EnvAnim.h"
#include "render/LitAnim.h"
#include "render/MatAnim.h"
#include "render/MeshAnim.h"
#include "render/Morph.h"
#include "render/PartAnim.h"
#include "render/TransAnim.h"
#include "render/TransArray.h"
#include "tests/render/AnimScene.h"

namespace {

using Animators = AnimScene;
using Yrn::Color;

void ExpectColor(const Color& got, const Color& wanted) {
    EXPECT_NEAR(got.r, wanted.r, 1e-5f);
    EXPECT_NEAR(got.g, wanted.g, 1e-5f);
    EXPECT_NEAR(got.b, wanted.b, 1e-5f);
    EXPECT_NEAR(got.a, wanted.a, 1e-5f);
}

// ---- Whose keys

TEST_F(Animators, OneSetOfKeysDrivesSeveralTargets) {
    auto *owner = Add<RndLightAnim>("owner"), *anim = Add<RndLightAnim>("anim");
    auto* light = Add<RndLight>("light");
    owner->ColorKeys().Add({1, 0, 0}, 0, true);
    owner->ColorKeys().Add({0, 0, 1}, 10, true);
    anim->SetTarget(light);
    anim->SetKeysOwner(owner);
    anim->SetFrame(5, 1);
    ExpectColor(light->GetColor(), {0.5f, 0, 0.5f});
    EXPECT_EQ(anim->EndFrame(), 10);

    owner->SetKeysOwner(anim);
    EXPECT_EQ(owner->KeysOwner(), owner) << "nobody follows himself";
    EXPECT_EQ(Reloaded(anim, "read")->KeysOwner(), owner);

    RndLightAnim shared, full;
    shared.Copy(anim, Yrn::Object::kCopyPartial);
    full.Copy(anim, Yrn::Object::kCopyFull);
    EXPECT_EQ(shared.KeysOwner(), owner);
    EXPECT_EQ(full.KeysOwner(), &full);
    EXPECT_EQ(full.ColorKeys().size(), 2u);
    RndEnvAnim envAnim, envOwner, envCopy;
    envAnim.SetKeysOwner(&envOwner);
    envCopy.Copy(&envAnim, Yrn::Object::kCopyPartial);
    EXPECT_EQ(envCopy.KeysOwner(), &envCopy) << "an environment's settings take the keys along";

    auto* next = Add<RndLightAnim>("next");
    next->SetKeysOwner(owner);
    owner->ReplaceRefs(next);
    EXPECT_EQ(anim->KeysOwner(), next);
    EXPECT_EQ(next->KeysOwner(), next);
    delete next;
    EXPECT_EQ(anim->KeysOwner(), anim);
    EXPECT_EQ(anim->EndFrame(), 0);
    delete owner;
}

TEST_F(Animators, LightKeysAreCopiedAtAnotherStrength) {
    auto *from = Add<RndLightAnim>("from"), *to = Add<RndLightAnim>("to");
    from->ColorKeys().Add({1, 0.8f, 0.6f, 1}, 10, true);
    Run("{to copy_keys from 0.5}");
    ASSERT_EQ(to->ColorKeys().size(), 1u);
    ExpectColor(to->ColorKeys()[0].value, {0.5f, 0.4f, 0.3f, 0.5f});
    ExpectColor(from->ColorKeys()[0].value, {1, 0.8f, 0.6f, 1});
}

// What a target shows becomes a key, and the key brings it back. A copy of the keys does so as well.
TEST_F(Animators, AKeyIsWhatTheTargetShowed) {
    auto *mat = Add<RndMat>("mat"), *next = Add<RndMat>("next");
    auto *tex = Add<RndTex>("tex"), *otherTex = Add<RndTex>("other.tex");
    Transform half(Yrn::Matrix3(0, 0.5f, 0, -0.5f, 0, 0, 0, 0, 1), {0.25f, 0, 0});
    mat->mTexXfm = half;
    mat->SetDiffuseTex(tex);
    mat->SetColor({1, 0.5f, 0, 1});
    mat->SetAlpha(0.5f);
    auto* matAnim = Add<RndMatAnim>("mat.anim");
    matAnim->SetTarget(mat);

    auto *thing = Add<RndTransformable>("thing"), *nextThing = Add<RndTransformable>("next thing");
    const Transform placed(Yrn::Matrix3(0, 2, 0, -2, 0, 0, 0, 0, 3), {4, 5, 6});
    thing->SetLocalXfm(placed);
    auto* transAnim = Add<RndTransAnim>("trans.anim");
    transAnim->SetTarget(thing);

    auto *env = Add<RndEnviron>("env"), *nextEnv = Add<RndEnviron>("next env");
    env->FogColor() = {0, 0, 1, 1};
    env->FogStart() = 3;
    env->FogEnd() = 30;
    auto* envAnim = Add<RndEnvAnim>("env.anim");
    envAnim->SetTarget(env);

    auto *sparks = Add<RndParticleSys>("sparks"), *nextSparks = Add<RndParticleSys>("next sparks");
    sparks->mSpeed = {1, 2};
    sparks->mStartSize = {3, 4};
    sparks->mEndColorLow = sparks->mEndColorHigh = {0, 1, 0, 1};
    auto* partAnim = Add<RndParticleSysAnim>("part.anim");
    partAnim->SetTarget(sparks);

    auto *lamp = Add<RndLight>("lamp"), *nextLamp = Add<RndLight>("next lamp");
    lamp->SetColor({2, 1, 0});
    auto* lightAnim = Add<RndLightAnim>("light.anim");
    lightAnim->SetTarget(lamp);

    Run("{foreach $anim (mat.anim trans.anim env.anim part.anim light.anim) {$anim set_key 7}}");
    mat->SetDiffuseTex(otherTex); // a key is a copy
    const auto playOn = [](auto* anim, auto* target) {
        EXPECT_EQ(anim->EndFrame(), 7);
        std::remove_pointer_t<decltype(anim)> copy;
        copy.Copy(anim, Yrn::Object::kCopyFull);
        copy.SetTarget(target);
        copy.SetFrame(7, 1);
    };
    playOn(matAnim, next);
    ExpectNear(next->mTexXfm.m.x, half.m.x);
    ExpectNear(next->mTexXfm.m.y, half.m.y);
    ExpectNear(next->mTexXfm.v, half.v);
    EXPECT_EQ(next->DiffuseTex(), tex);
    ExpectColor(next->GetColor(), {1, 0.5f, 0, 0.5f});
    playOn(transAnim, nextThing);
    ExpectNear(nextThing->LocalXfm().m.x, placed.m.x);
    ExpectNear(nextThing->LocalXfm().m.y, placed.m.y);
    ExpectNear(nextThing->LocalXfm().m.z, placed.m.z);
    ExpectNear(nextThing->LocalXfm().v, placed.v);
    playOn(envAnim, nextEnv);
    ExpectColor(nextEnv->FogColor(), {0, 0, 1, 1});
    EXPECT_EQ(nextEnv->FogStart(), 3);
    EXPECT_EQ(nextEnv->FogEnd(), 30);
    playOn(partAnim, nextSparks);
    EXPECT_EQ(nextSparks->mSpeed, sparks->mSpeed);
    EXPECT_EQ(nextSparks->mStartSize, sparks->mStartSize);
    ExpectColor(nextSparks->mEndColorHigh, {0, 1, 0, 1});
    playOn(lightAnim, nextLamp);
    ExpectColor(nextLamp->GetColor(), {2, 1, 0, 1});
}

// ---- Targets

TEST_F(Animators, CamerasAndEnvironmentsFollowTheirKeys) {
    auto* cam = Add<RndCam>("cam");
    auto* camAnim = Add<RndCamAnim>("cam.anim");
    camAnim->SetTarget(cam);
    camAnim->FovKeys().Add(1, 0, true);
    cam->SetFrustum(1, 100, 0.5f);
    camAnim->SetKey(10);
    camAnim->SetFrame(5, 1);
    EXPECT_FLOAT_EQ(cam->YFov(), 0.75f);
    camAnim->SetFrame(0, 0.5f);
    EXPECT_FLOAT_EQ(cam->YFov(), 0.875f);

    auto* env = Add<RndEnviron>("env");
    auto* envAnim = Add<RndEnvAnim>("env.anim");
    envAnim->SetTarget(env);
    env->AmbientColor() = {0, 0, 0, 1};
    envAnim->AmbientColorKeys().Add({1, 1, 1, 0.2f}, 0, true);
    envAnim->FogColorKeys().Add({1, 1, 1, 0.2f}, 0, true);
    envAnim->FogRangeKeys().Add({10, 100}, 0, true);
    envAnim->FogRangeKeys().Add({20, 200}, 10, true);
    RndEnvAnim* const read = Reloaded(envAnim, "read.anim");
    read->SetFrame(5, 1);
    ExpectColor(env->AmbientColor(), {1, 1, 1, 1});
    ExpectColor(env->FogColor(), {1, 1, 1, 0.2f});
    EXPECT_FLOAT_EQ(env->FogStart(), 15);
    EXPECT_FLOAT_EQ(env->FogEnd(), 150);
    EXPECT_EQ(read->EndFrame(), 0) << "the colours' last key";
}

TEST_F(Animators, MaterialsFollowTheirKeys) {
    auto* mat = Add<RndMat>("mat");
    auto *a = Add<RndTex>("a"), *b = Add<RndTex>("b");
    auto* anim = Add<RndMatAnim>("anim");
    anim->SetTarget(mat);
    mat->mColor = {0, 0, 0, 0.7f};
    anim->ColorKeys().Add({1, 0.5f, 0, 0}, 0, true);
    anim->GetTexKeys().Add(a, 0, true);
    anim->GetTexKeys().Add(b, 10, true);
    anim->ScaleKeys().Add({2, 2, 1}, 0, true);
    anim = Reloaded(anim, "read");
    const struct {
        float mFrame;
        RndTex* mTex;
    } cases[] = {{-5, a}, {9.9f, a}, {10, b}, {20, b}};
    for (const auto& c : cases) {
        anim->SetFrame(c.mFrame, 1);
        EXPECT_EQ(mat->DiffuseTex(), c.mTex) << c.mFrame;
        ExpectNear(mat->mTexXfm.m.x, {2, 0, 0}); // the same, however often it is set
    }
    ExpectColor(mat->GetColor(), {1, 0.5f, 0, 0.7f});
    delete b;
    anim->SetFrame(20, 1);
    EXPECT_EQ(mat->DiffuseTex(), nullptr);
    anim->AlphaKeys().Add(0.25f, 30, true);
    EXPECT_EQ(anim->EndFrame(), 30);
    anim->SetFrame(0, 0.5f);
    EXPECT_FLOAT_EQ(mat->Alpha(), 0.475f);
}

// ---- Places

TEST_F(Animators, ObjectsTravelTurnAndGrow) {
    auto* thing = Add<RndTransformable>("thing");
    auto* anim = Add<RndTransAnim>("anim");
    Run("{do {anim set_trans thing} {anim add_trans_key 0 0 0 0} {anim add_trans_key 10 0 0 10} "
        "{anim add_rot_key 0 0 0 0} {anim add_rot_key 0 0 90 10} "
        "{anim add_scale_key 1 1 1 0} {anim add_scale_key 3 1 1 10}}");
    anim = Reloaded(anim, "read");
    anim->SetFrame(5, 1);
    const float diagonal = std::sqrt(0.5f);
    ExpectNear(thing->LocalXfm().v, {5, 0, 0});
    ExpectNear(thing->LocalXfm().m.x, {2 * diagonal, 2 * diagonal, 0});
    ExpectNear(thing->LocalXfm().m.y, {-diagonal, diagonal, 0});
    anim->SetFrame(0, 0.5f); // half way back
    ExpectNear(thing->LocalXfm().v, {2.5f, 0, 0});
    EXPECT_NEAR(Length(thing->LocalXfm().m.x), 1.5f, 1e-4f);

    anim->GetStyle().mRepeatTrans = true;
    anim->SetFrame(25, 1);
    ExpectNear(thing->LocalXfm().v, {25, 0, 0});
    EXPECT_NEAR(Length(thing->LocalXfm().m.x), 2, 1e-4f) << "turn and scale begin again";

    EXPECT_EQ(Run("{read num_trans_keys}").Int(), 2);
    Run("{read remove_trans_keys 0 10}");
    EXPECT_EQ(anim->TransKeys().FirstFrame(), 10);

    Transform xfm({}, {7, 7, 7});
    RndTransAnim().MakeTransform(0, xfm, false, 1);
    ExpectNear(xfm.v, {7, 7, 7});
    RndTransAnim().MakeTransform(0, xfm, true, 1);
    ExpectNear(xfm.v, {0, 0, 0});
}

TEST_F(Animators, ScaleKeysAloneNeitherAddUpNorLoseTheRotation) {
    auto* thing = Add<RndTransformable>("thing");
    auto* anim = Add<RndTransAnim>("anim");
    anim->SetTarget(thing);
    Yrn::Matrix3 turned;
    MakeRotMatrix(Vector3(0, 0, 1), turned, false);
    thing->SetLocalRot(turned);
    anim->ScaleKeys().Add({0, 0, 0}, 0, true);
    anim->ScaleKeys().Add({2, 2, 2}, 10, true);
    for (float frame : {10, 10, 0, 10}) anim->SetFrame(frame, 1);
    Scale(Vector3(2, 2, 2), turned, turned);
    ExpectNear(thing->LocalXfm().m.x, turned.x);
    ExpectNear(thing->LocalXfm().m.y, turned.y);
}

TEST_F(Animators, ObjectsPointAlongTheirWay) {
    RndTransAnim anim;
    anim.GetStyle().mFollowPath = true;
    const Vector3 stops[] = {{0, 0, 0}, {10, 0, 0}, {10, 0, 0}, {10, 0, 10}};
    for (int i = 0; i < 4; ++i) anim.TransKeys().Add(stops[i], i * 10, true);
    const float standing = 15, upwards = 25;
    Transform xfm;
    anim.MakeTransform(5, xfm, false, 1);
    ExpectNear(xfm.m.y, {1, 0, 0});
    for (float frame : {standing, upwards}) {
        anim.MakeTransform(frame, xfm, false, 1);
        ExpectNear(xfm.m.y, {1, 0, 0});
    }
}

TEST_F(Animators, NewerRecordsAreReadAsFarAsTheyAreKnown) {
    auto* anim = Add<RndCamAnim>("anim");
    anim->FovKeys().Add(0.5f, 7, false);
    MemStream stream(kBigEndian);
    anim->Save(stream);
    stream.Seek(0, BinStream::kSeekBegin);
    stream << 99;
    EXPECT_EQ(Loaded<RndCamAnim>(stream, "read")->EndFrame(), 7);
}

TEST_F(Animators, OldTransformRecords) {
    const auto write = [&](BinStream& stream, int revision) {
        stream << revision;
        WriteAnimRecord(stream);
        stream << 1 << true << 0.0f << Sphere(); // a drawable record that nobody needs
        stream << "thing";
        if (revision < 2) stream << 0 << 0; // no keys of the form that came and went
        stream << "";
        stream << 2;
        for (int i = 0; i < 2; ++i) {
            stream << Vector3(i * 10.0f, 0, 0);
            for (int spare = 0; spare < 9; ++spare) stream << 99.0f;
            stream << i * 10.0f;
        }
        stream << 0 << 0 << 1 << true; // no rotation, a spare, a spline as a number, repeated
        if (revision == 2) stream << 0 << 0 << false;
    };
    auto* thing = Add<RndTransformable>("thing");
    for (int revision : {0, 2}) {
        MemStream stream(kBigEndian);
        write(stream, revision);
        auto* anim = Loaded<RndTransAnim>(stream, "old");
        EXPECT_EQ(anim->GetTarget(), thing);
        EXPECT_EQ(anim->TransKeys().size(), 2u);
        EXPECT_EQ(anim->EndFrame(), 10);
        EXPECT_TRUE(anim->GetStyle().mTransSpline && anim->GetStyle().mRepeatTrans);
        EXPECT_EQ(anim->GetStyle().mFollowPath, revision == 0)
            << "the first ones did when nothing turned them";
    }
}

TEST_F(Animators, OldCameraRecordsHeldHorizontalAngles) {
    for (int revision : {1, 2}) {
        MemStream stream(kBigEndian);
        stream << revision;
        WriteObjectRecord(stream);
        WriteAnimRecord(stream);
        stream << "" << 1 << kPi / 2 << 0.0f << "";
        const float fov = Loaded<RndCamAnim>(stream, "old")->FovKeys()[0].value;
        EXPECT_NEAR(fov, revision == 1 ? 1.2870022f : kPi / 2, 1e-5f);
    }
}

// Their list has moved about in the record: the newest one that holds a key counts.
TEST_F(Animators, OldMaterialColoursAreFoundWhereverTheyStand) {
    struct Case {
        int revision;
        std::vector<int> lists; // how red the only key of each is; 0 for an empty one
        float red;
    };
    const Case cases[] = {{2, {1, 2, 3, 4}, 3}, {2, {1, 2, 0, 4}, 1}, {2, {0, 2, 0, 4}, 2},
                          {3, {1, 3, 4}, 3},    {3, {1, 0, 4}, 1},    {4, {1, 0}, 1}};
    auto* mat = Add<RndMat>("mat");
    for (const Case& c : cases) {
        MemStream stream(kBigEndian);
        stream << c.revision;
        WriteAnimRecord(stream);
        stream << "mat" << 0 << ""; // no stages, its own keys
        for (const int red : c.lists) {
            stream << int(red != 0);
            if (red) stream << Color(float(red), 0, 0, 1) << 0.0f;
        }
        stream << 1 << 0.25f << 0.0f; // alpha
        Loaded<RndMatAnim>(stream, "old")->SetFrame(0, 1);
        ExpectColor(mat->GetColor(), {c.red, 0, 0, 0.25f});
    }
}

TEST_F(Animators, OldMaterialStagesBecomeMaterialsOfTheirOwn) {
    Yrn::Object::Register<RndMat>();
    Yrn::Object::Register<RndMatAnim>();
    MemStream stream(kBigEndian);
    const auto writeStage = [&](float x) {
        stream << 1 << Vector3(x, 0, 0) << 10.0f << 0 << 0; // where it is; neither scale nor turn
        stream << 0;                                        // no textures
    };
    auto* mat = Add<RndMat>("glow.mat");
    stream << 6;
    WriteObjectRecord(stream);
    WriteAnimRecord(stream);
    stream << "glow.mat" << 3;
    for (float x : {1, 2, 3}) writeStage(x);
    stream << "glow.mnm" << 0 << 0; // itself; no colours, no alpha
    auto* anim = Loaded<RndMatAnim>(stream, "glow.mnm");
    anim->SetFrame(0, 1);
    EXPECT_EQ(mat->mTexXfm.v.x, 1);
    auto* last = dir.TryFind<RndMatAnim>("glow_2.mnm");
    ASSERT_TRUE(last);
    last->SetFrame(0, 1);
    EXPECT_EQ(dir.Find<RndMat>("glow_2.mat")->mTexXfm.v.x, 3);
}

TEST_F(Animators, ParticleSystemsFollowTheirKeys) {
    auto* particles = Add<RndParticleSys>("particles");
    particles->mStartColorLow = {0.2f, 0.2f, 0.2f, 1};
    particles->mStartColorHigh = {0.4f, 0.5f, 0.6f, 1};
    particles->mEmitRate = {0, 0};
    auto* anim = Add<RndParticleSysAnim>("anim");
    Run("{anim set_particle_sys particles}");
    anim->StartColorKeys().Add({1, 0, 0, 1}, 0, true);
    anim->EmitRateKeys().Add({10, 20}, 0, true);
    anim->EmitRateKeys().Add({30, 60}, 10, true);
    anim->LifeKeys().Add({5, 5}, 90, true);
    anim = Reloaded(anim, "read");
    EXPECT_EQ(anim->EndFrame(), 90);
    anim->SetFrame(5, 0.5f);
    EXPECT_EQ(particles->mEmitRate, Vector2(10, 20));
    anim->SetFrame(5, 1);
    ExpectColor(particles->mStartColorLow, {1, 0, 0, 1});
    ExpectColor(particles->mStartColorHigh, {1.2f, 0.3f, 0.4f, 1});

    for (int revision : {0, 1}) {
        MemStream stream(kBigEndian);
        stream << revision;
        WriteAnimRecord(stream);
        stream << "" << 0 << 0 << 1 << 8.0f << 10.0f << "";
        if (revision == 1) stream << 2.0f;
        EXPECT_EQ(Loaded<RndParticleSysAnim>(stream, "old")->EmitRateKeys()[0].value,
                  Vector2(8, revision == 1 ? 16 : 8));
    }
}

// ---- Meshes

// Counts what it is told to draw anew.
class CountingMesh : public RndMesh {
public:
    void OnSync(int flags) override { mSynced = flags; }
    int mSynced = 0;
};

TEST_F(Animators, MeshesFollowTheirKeysVertexByVertex) {
    auto *mesh = Add<CountingMesh>("mesh"), *owner = Add<CountingMesh>("owner");
    owner->Verts().resize(2, true);
    mesh->SetGeomOwner(owner);
    auto* anim = Add<RndMeshAnim>("anim");
    anim->SetProperty("mesh", mesh);
    anim->VertColorsKeys().Add({{1, 0.5f, 0, 1}, {1, 1, 1, 1}, {1, 1, 1, 1}}, 35, true);
    anim = Reloaded(anim, "read");
    anim->SetFrame(0, 1);
    EXPECT_EQ(owner->mSynced, 0) << "it may not change";
    owner->SetMutable(RndMesh::kSyncVerts);
    anim->SetFrame(0, 1);
    EXPECT_EQ(owner->mSynced, RndMesh::kSyncColor);
    EXPECT_EQ(owner->Verts(0).color.r, 65535);
    EXPECT_EQ(owner->Verts(0).color.g, 32768);

    anim->VertPointsKeys().Add({{0, 0, 0}, {1, 0, 0}}, 0, true);
    anim->VertPointsKeys().Add({{0, 0, 0}, {3, 0, 0}}, 10, true);
    anim->SetFrame(5, 1);
    EXPECT_EQ(mesh->Verts(1).pos.x, 2);
    anim->SetFrame(10, 0.5f);
    EXPECT_EQ(mesh->Verts(1).pos.x, 2.5f);
    EXPECT_EQ(anim->EndFrame(), 35);
}

TEST_F(Animators, MorphsWeighTheirPoses) {
    auto *target = Add<CountingMesh>("target"), *a = Add<CountingMesh>("a"), *b = Add<CountingMesh>("b");
    for (RndMesh* mesh : {target, a, b}) mesh->Verts().resize(1, true);
    a->Verts(0).pos = Vector3(1, 0, 0);
    b->Verts(0).pos = Vector3(0, 1, 0);
    b->ReleaseVerts(); // drawn, and given back
    auto* morph = Add<RndMorph>("morph");
    Run("{do {morph set_target target} {morph set_num_poses 2} {morph set_pose_mesh 0 a} {morph "
        "set_pose_mesh 1 b}"
        " {morph set_pose_weight 1 0 9} {morph set_pose_weight 1 0 0} {morph set_pose_weight 1 10 1}"
        " {morph set_pose_weight 7 0 1}}");
    morph = Reloaded(morph, "read");
    const struct {
        const char* mSettings;
        float mFrame, mBlend;
        Vector3 mWanted;
    } cases[] = {
        {"intensity 1", 2.5f, 1, {0.75f, 0.25f, 0}},
        {"intensity 2", 7.5f, 1, {-0.5f, 1.5f, 0}},
        {"intensity 1 spline 1", 3, 1, {0.784f, 0.216f, 0}},
        {"spline 0", 10, 1, {0, 1, 0}},
        {"spline 0", 0, 0.5f, {0.5f, 0.5f, 0}},
    };
    for (const auto& c : cases) {
        Run(MakeString("{read set %s}", c.mSettings));
        morph->SetFrame(c.mFrame, c.mBlend);
        ExpectNear(target->Verts(0).pos, c.mWanted);
    }
    delete a;
    morph->SetFrame(2.5f, 1);
    ExpectNear(target->Verts(0).pos, {0, 0.25f, 0});
    EXPECT_EQ(target->mSynced, RndMesh::kSyncPos);
}

// ---- Filters

TEST_F(Animators, FiltersPlayAnotherAnimationDifferently) {
    struct Case {
        const char* mName;
        const char* mSettings;
        float mStart, mEnd; // of the filter
        float mFrame, mMapped;
    } cases[] = {
        {"twice as fast", "scale -2 start 0 end 100", 0, 50, 10, 20},
        {"held at the end", "scale 2 start 0 end 100", 0, 50, 80, 100},
        {"backwards", "start 100 end 0", 0, 100, 30, 70},
        {"in two seconds", "start 0 end 100 period 2", 0, 60, 30, 50},
        {"in a loop", "type 1 start 10 end 20", 10, 20, 25, 15},
        {"in a loop, before it", "type 1 start 10 end 20", 10, 20, 5, 15},
        {"in an empty loop", "type 1 start 10 end 10", 10, 10, 25, 10},
        {"back and forth", "type 2 start 0 end 10", 0, 20, 12, 8},
        {"there again", "type 2 start 0 end 10", 0, 20, 25, 5},
        {"back before the start", "type 2 start 0 end 10", 0, 20, -3, 3},
        {"back and forth later", "type 2 start 10 end 20", 10, 30, 25, 15},
        {"in steps down", "snap 5 start 0 end 100", 0, 100, 12.4f, 10},
        {"in steps up", "snap 5 start 0 end 100", 0, 100, 12.6f, 15},
    };
    auto* anim = Add<RndTransAnim>("anim");
    for (const Case& c : cases) {
        SCOPED_TRACE(c.mName);
        auto* filter = Add<RndAnimFilter>("filter");
        Run(MakeString("{filter set anim anim %s}", c.mSettings));
        filter = Reloaded(filter, "read");
        EXPECT_FLOAT_EQ(filter->StartFrame(), c.mStart);
        EXPECT_FLOAT_EQ(filter->EndFrame(), c.mEnd);
        filter->SetFrame(c.mFrame, 1);
        EXPECT_FLOAT_EQ(anim->GetFrame(), c.mMapped);
    }
    RndAnimFilter a, b;
    a.SetAnim(&b);
    b.SetAnim(&a);
    a.SetFrame(5, 1); // comes to an end
}

// For whoever looks for a fault in a scene. The keys are the animator's own, whomever it follows.
TEST_F(Animators, AreDescribedInTheLog) {
    auto *cam = Add<RndCamAnim>("cam"), *owner = Add<RndCamAnim>("owner");
    cam->SetTarget(Add<RndCam>("a.cam"));
    cam->SetKeysOwner(owner);
    owner->FovKeys().Add(0.5f, 7, true);
    owner->FovKeys().Add(0.75f, 9, true);
    EXPECT_EQ(Printed(cam), "   cam: a.cam\n   keysOwner: owner\n   fovKeys: (size:0)\n");
    EXPECT_EQ(Printed(owner), "   cam: NULL\n   keysOwner: owner\n   fovKeys: (size:2)\n"
                              "0\t(frame:7.00 value:0.50)\n1\t(frame:9.00 value:0.75)\n");

    const auto expectLine = [](Yrn::Object* object, const char* line) {
        EXPECT_NE(Printed(object).find(line), std::string::npos) << Printed(object);
    };
    auto* light = Add<RndLightAnim>("light");
    light->ColorKeys().Add({1, 0, 0}, 2, true);
    expectLine(light, "   colorKeys: (size:1)\n0\t(frame:2.00 value:(r:1.00 g:0.00 b:0.00 a:1.00))\n");
    auto* env = Add<RndEnvAnim>("env");
    env->FogRangeKeys().Add({1, 2}, 3, true);
    expectLine(env, "   fogRangeKeys: (size:1)\n0\t(frame:3.00 value:(x:1.00 y:2.00))\n");
    auto* mat = Add<RndMatAnim>("mat");
    mat->GetTexKeys().Add(Add<RndTex>("a.tex"), 4, true);
    expectLine(mat, "   texKeys: (size:1)\n0\t(frame:4.00 value:a.tex)\n   keysOwner: mat\n");
    auto* mesh = Add<RndMeshAnim>("mesh");
    mesh->VertTexsKeys().Add({{1, 0}, {0, 1}}, 5, true);
    expectLine(mesh, "   vertTexsKeys: (size:1)\n0\t(frame:5.00 value:(x:1.00 y:0.00) (x:0.00 y:1.00) )\n");
    auto* parts = Add<RndParticleSysAnim>("parts");
    parts->LifeKeys().Add({6, 7}, 8, true);
    expectLine(parts, "   lifeKeys: (size:1)\n0\t(frame:8.00 value:(x:6.00 y:7.00))\n");
    auto* trans = Add<RndTransAnim>("trans");
    trans->GetStyle().mRepeatTrans = true;
    expectLine(trans, "   rotSpline: false\n   repeatTrans: true\n   followPath: false\n");
    auto* morph = Add<RndMorph>("morph");
    morph->SetNumPoses(1);
    expectLine(morph, "   poses: (size:1)\n0\tmesh:NULL weightKeys:(size:0)\n   target: NULL\n");
}

// ---- Arrays

TEST_F(Animators, AFrameThatIsNoNumberShowsTheFirstKey) {
    auto* light = Add<RndLight>("light");
    auto* anim = Add<RndLightAnim>("anim");
    anim->SetTarget(light);
    anim->ColorKeys().Add({1, 0, 0, 1}, 0, true);
    anim->ColorKeys().Add({0, 1, 0, 1}, 10, true);
    auto* filter = Add<RndAnimFilter>("filter");
    filter->SetAnim(anim);
    filter->SetProperty("type", RndAnimFilter::kLoop);
    filter->SetFrame(INFINITY, 1); // has no place in a loop
    EXPECT_EQ(light->GetColor(), Yrn::Color(1, 0, 0, 1));
}

TEST_F(Animators, ArraysLayTheirTargetsOut) {
    auto* array = Add<RndTransArray>("array");
    auto* path = Add<RndTransAnim>("path");
    path->TransKeys().Add({0, 0, 0}, 0, true);
    path->TransKeys().Add({8, 0, 0}, 1, true);
    std::vector<RndTransformable*> things;
    for (int i = 0; i < 4; ++i) {
        things.push_back(Add<RndTransformable>(MakeString("thing%d", i)));
        Run(MakeString("{array insert (targets %d) thing%d}", i, i));
    }
    Run("{do {array insert (col_keys 0) 0} {array set (col_keys 0 value) 2.9 (col_keys 0 frame) 10} "
        "{array insert (col_keys 0) 0} {array set rows 2 row_spacing 10 col_spacing 10 radius 50 trans_anim "
        "path}}");
    EXPECT_EQ(array->Property(DataArrayPtr(Symbol("col_keys"), 1, Symbol("frame")))->Float(), 10)
        << "in order of time";
    array = Reloaded(array, "read");

    const DataArrayPtr types(DataReadString("(grid) (ring) (trans_anim)", ScriptTrust::kDisc));
    const Vector3 places[3][4] = {{{-5, -5, 0}, {5, -5, 0}, {-5, 5, 0}, {5, 5, 0}},
                                  {{0, 50, 0}, {50, 0, 0}, {0, -50, 0}, {-50, 0, 0}},
                                  {{0, 0, 0}, {2, 0, 0}, {4, 0, 0}, {6, 0, 0}}};
    array->SetLocalPos({0, 0, 1});
    for (int type = 0; type < 3; ++type) {
        array->SetTypeDef(types->Array(type));
        array->SetFrame(10, 0.5f);
        EXPECT_EQ(array->EndFrame(), type == 0 ? 10 : 0) << "only the grid has keys";
        for (int i = 0; i < 4; ++i) {
            SCOPED_TRACE(MakeString("type %d, target %d", type, i));
            const Vector3& place = places[type][i];
            ExpectNear(things[i]->LocalXfm().v, {place.x, place.y, 1});
        }
    }
    array->SetTypeDef(nullptr);
}

} // namespace
