#include "char/Character.h"

#include "char/CharDriver.h"
#include "char/CharPollableSorter.h"
#include "char/CharServoBone.h"
#include "char/CharUtl.h"
#include "char/Waypoint.h"
#include "core/Utl.h"
#include "render/Cam.h"
#include "render/Env.h"
#include "render/Mesh.h"
#include "render/ShadowMap.h"

#include <algorithm>
#include <cstring>
#include <strings.h>

const Messages<Character> Character::kMessages = {
    {"teleport", &Character::Teleport},
    {"recenter",
     [](Character& self) {
         if (CharServoBone* const servo = self.BoneServo()) servo->Recenter();
     }},
    {"play_clip",
     [](Character& self, Args args) {
         CharDriver* const driver = self.Driver();
         return driver && driver->Play(args.Value(0), args.Int(1, CharClip::kBlendAtLastNode));
     }},
    {"calc_bounding_sphere", &Character::CalcBoundingSphere},
    {"copy_bounding_sphere",
     [](Character& self, Args args) {
         if (const auto* const other = args.Obj<Character>(0)) self.CopyBoundingSphere(*other);
     }},
};

const Properties<Character> Character::kProperties = {
    {"sphere_base", &Character::SphereBase, &Character::SetSphereBase},
    {"lods", &Character::mLods},
    {"force_lod", &Character::mForceLod},
    {"self_shadow", &Character::mSelfShadow},
    {"bounding", &Character::mBounding},
    {"frozen", &Character::mFrozen},
    {"shadow", &Character::Shadow, &Character::SetShadow},
    {"driver", &Character::Driver},
};

bool PropSync(Character::Lod& lod, DataNode& value, DataArray* path, int index, PropOp op) {
    static const Properties<Character::Lod> sProperties = {
        {"screen_size", &Character::Lod::screenSize},
        {"group", &Character::Lod::group},
        {"trans_group", &Character::Lod::transGroup},
    };
    return sProperties.Sync(lod, value, path, index, op);
}

// A bone of the shadow's own, flattened, that stands for a real one.
class Character::ShadowBone : public RndTransformable {
public:
    explicit ShadowBone(RndTransformable* source) : mSource(this, source) {}
    RndTransformable* Source() const { return mSource; }

private:
    ObjPtr<RndTransformable> mSource;
};

Character::Character() : mDriver(this), mSphereBase(this, this) {}

Character::~Character() { UnhookShadow(); }

// ---- Each frame

void Character::Enter() {
    mPollState = kCharEntered;
    mForceLod = -1;
    mFrozen = false;
    mLastLod = 0;
    mTeleported = true;
    RndDir::Enter();
}

void Character::Exit() {
    mPollState = kCharExited;
    RndDir::Exit();
}

void Character::Poll() {
    if (mFrozen) return;
    RndDir::Poll();
    mTeleported = false;
    mPollState = kCharPolled;
}

void Character::Teleport(Waypoint* waypoint) {
    if (waypoint) {
        Transform place = waypoint->WorldXfm();
        Normalize(place.m, place.m);
        SetLocalXfm(place);
    }
    if (CharServoBone* const servo = BoneServo()) servo->Regulate(waypoint);
    mTeleported = true;
}

// ---- Its modifiers

// A skeleton may come as meshes. A figure inside another file comes without its sphere.
void Character::SyncObjects() {
    mPollState = kCharSynced;
    if (TryFind<RndMesh>("bone_pelvis.mesh")) ConvertBonesToTranses();
    RndDir::SyncObjects();
    SyncShadow();
    SortPolls();
    if (!TopLevel() && GetSphere().radius == 0) UpdateSphere();
}

// Levels and the shadow are drawn by the figure itself.
void Character::SyncDrawables() {
    RndDir::SyncDrawables();
    for (const Lod& lod : mLods) {
        RemoveDraw(lod.group);
        RemoveDraw(lod.transGroup);
    }
    RemoveDraw(mShadow);
}

// What is no modifier comes last.
void Character::SortPolls() {
    std::vector<CharPollable*> modifiers;
    std::vector<RndPollable*> others;
    for (RndPollable* const poll : Polls()) {
        if (auto* const modifier = dynamic_cast<CharPollable*>(poll))
            modifiers.push_back(modifier);
        else if (poll)
            others.push_back(poll);
    }
    CharPollableSorter().Sort(modifiers);
    std::vector<RndPollable*> polls(modifiers.begin(), modifiers.end());
    polls.insert(polls.end(), others.begin(), others.end());
    SetPolls(std::move(polls));
}

void Character::AddedObject(Yrn::Object* object) {
    RndDir::AddedObject(object);
    auto* const driver = dynamic_cast<CharDriver*>(object);
    if (driver && std::strcmp(driver->Name(), "main.drv") == 0) mDriver = driver;
}

void Character::RemovingObject(Yrn::Object* object) {
    if (mDriver.Object() == object) mDriver = nullptr;
    RndDir::RemovingObject(object);
}

CharServoBone* Character::BoneServo() const {
    return mDriver ? dynamic_cast<CharServoBone*>(mDriver->Bones()) : nullptr;
}

// ---- Drawing

int Character::ClampLod(int lod) const {
    return mLods.empty() ? -1 : Clamp(0, static_cast<int>(mLods.size()) - 1, lod);
}

// The first level that the figure is large enough for; the last one when it is too small for any.
int Character::PickLod(float screenSize) const {
    const auto found = std::find_if(mLods.begin(), mLods.end(),
                                    [=](const Lod& lod) { return screenSize >= lod.screenSize; });
    return static_cast<int>(found - mLods.begin());
}

float Character::ComputeScreenSize(RndCam* camera) {
    Sphere sphere;
    MakeWorldSphere(sphere, false);
    if (!camera) return 1;
    if (sphere > camera->WorldFrustum()) return 0;
    Vector3 seen;
    Multiply(sphere.center, camera->ViewXfm(), seen);
    return seen.y == 0 ? 1e30f : std::fabs(camera->YScale() / seen.y);
}

void Character::DrawShowing() {
    const int lod = mForceLod < 0 ? PickLod(ComputeScreenSize(RndCam::sCurrent)) : ClampLod(mForceLod);
    bool shadowed = false;
    if (mSelfShadow && lod <= 1 && mDrawMode & kCharDrawOpaque) {
        const int forced = std::exchange(mForceLod, lod); // the shadow is that of the same level
        shadowed = RndShadowMap::PrepShadow(this, Environ());
        mForceLod = forced;
    }
    DrawLod(lod);
    if (shadowed) RndShadowMap::EndShadow();
}

void Character::DrawLodOrShadow(int lod, bool shadow, DrawMode mode) {
    mPollState = kCharDrawn;
    const RndEnvironTracker lit(Environ(), &WorldXfm().v);
    if (shadow && mShadow) {
        if (mode & kCharDrawOpaque) mShadow->DrawShowing();
        return;
    }
    mLastLod = ClampLod(lod);
    if (mode & kCharDrawOpaque) RndDir::DrawShowing();
    if (mLastLod < 0) return;
    const Lod& level = mLods[mLastLod];
    if (mode & kCharDrawOpaque && level.group) level.group->DrawShowing();
    if (mode & kCharDrawTranslucent && level.transGroup) level.transGroup->DrawShowing();
}

RndDrawable* Character::CollideShowing(const Segment& segment, float& distance, Plane& plane) {
    if (RndDrawable* const hit = RndDir::CollideShowing(segment, distance, plane)) return hit;
    mLastLod = ClampLod(mForceLod);
    RndGroup* const group = mLastLod >= 0 ? mLods[mLastLod].group.Ptr() : nullptr;
    return group ? group->CollideShowing(segment, distance, plane) : nullptr;
}

// ---- Its shadow

void Character::SetShadow(RndGroup* group) {
    if (group == mShadow) return;
    if (mShadow) AddDraw(mShadow);
    mShadow = group;
    RemoveDraw(group);
}

Character::ShadowBone* Character::AddShadowBone(RndTransformable* bone) {
    if (!bone) return nullptr;
    const auto found = std::find_if(mShadowBones.begin(), mShadowBones.end(),
                                    [=](const auto& shadow) { return shadow->Source() == bone; });
    if (found != mShadowBones.end()) return found->get();
    return mShadowBones.emplace_back(std::make_unique<ShadowBone>(bone)).get();
}

void Character::SyncShadow() {
    UnhookShadow();
    if (!mShadow) return;
    for (Yrn::Object* const object : mShadow->Objects()) {
        auto* const mesh = dynamic_cast<RndMesh*>(object);
        if (!mesh) continue;
        for (int i = 0; i < mesh->NumBones(); ++i)
            mesh->SetBone(i, AddShadowBone(mesh->Bones()[i].bone), false);
        if (mesh->NumBones() == 0) mesh->SetTransParent(AddShadowBone(mesh->TransParent()), false);
    }
}

void Character::UnhookShadow() {
    for (const auto& bone : mShadowBones) bone->ReplaceRefs(bone->Source());
    mShadowBones.clear();
}

// Seen from the light, which shines along y, every point moves along y onto the floor.
void Character::DrawShadow(const Transform& light, const Plane& floor) {
    if (!Showing() || !mShadow || !mShadow->Showing()) return;
    Transform toLight, flatten;
    Transpose(light, toLight);
    Plane seen;
    Multiply(floor, toLight, seen);
    if (seen.b == 0) return; // the light shines along the floor
    flatten.m.Set(1, -seen.a / seen.b, 0, 0, 0, 0, 0, -seen.c / seen.b, 1);
    flatten.v.Set(0, -seen.d / seen.b, 0);
    Multiply(toLight, flatten, flatten);
    Multiply(flatten, light, flatten);
    for (const auto& bone : mShadowBones)
        if (bone->Source()) Multiply(bone->Source()->WorldXfm(), flatten, bone->DirtyLocalXfm());
    // They are bent once a frame, unless they have moved since: each light needs them anew.
    for (Yrn::Object* const object : mShadow->Objects())
        if (auto* const mesh = dynamic_cast<RndMesh*>(object)) mesh->SetDirty();
    mShadow->DrawShowing();
}

// ---- Its bounding sphere. The drawable's sphere lies in the space of the base, and so follows it.

void Character::UpdateSphere() {
    Transform fromWorld, base;
    FastInvert(WorldXfm(), fromWorld);
    Multiply(mSphereBase->WorldXfm(), fromWorld, base);
    FastInvert(base, base);
    Sphere sphere;
    Multiply(mBounding, base, sphere);
    SetSphere(sphere);
}

bool Character::MakeWorldSphere(Sphere& sphere, bool total) {
    if (total) {
        Multiply(mBounding, WorldXfm(), sphere);
        return true;
    }
    return PlaceSphere(mSphereBase->WorldXfm(), sphere);
}

void Character::SetSphereBase(RndTransformable* base) {
    if (!base) base = this;
    Sphere sphere;
    MakeWorldSphere(sphere, false);
    const Transform& place = base->WorldXfm();
    Vector3 centre;
    Multiply(place, sphere.center, centre); // back through the base
    SetSphere({centre, sphere.radius});
    mSphereBase = base;
}

void Character::CopyBoundingSphere(const Character& other) {
    SetSphere(other.GetSphere());
    mBounding = other.mBounding;
    mSphereBase = other.mSphereBase;
}

// Measured at the origin: the ends of the body, and the arms held straight up.
void Character::CalcBoundingSphere() {
    const Transform place = LocalXfm();
    SetLocalXfm(Transform());
    mBounding.Zero();
    const auto hold = [this](const Vector3& position, float radius) {
        mBounding.GrowToContain({position, radius});
    };
    for (const char* const name :
         {"bone_head.mesh", "bone_R-ankle.mesh", "bone_L-ankle.mesh", "bone_R-toe.mesh", "bone_L-toe.mesh"})
        if (auto* const bone = TryFind<RndTransformable>(name)) hold(bone->WorldXfm().v, 0.1f);
    for (const auto& [clavicleName, handName] :
         {std::pair("bone_L-clavicle", "bone_L-hand"), std::pair("bone_R-clavicle", "bone_R-hand")}) {
        RndTransformable* const clavicle = CharUtlFindBone(clavicleName, this);
        RndTransformable* const hand = CharUtlFindBone(handName, this);
        if (!clavicle || !hand) continue;
        Vector3 top = clavicle->WorldXfm().v;
        top.z += Distance(top, hand->WorldXfm().v);
        hold(top, 7);
    }
    if (mBounding.radius == 0) MeasureContents();
    UpdateSphere();
    SetLocalXfm(place);
}

// A figure of another build: every bone and every vertex.
void Character::MeasureContents() {
    for (ObjDirItr<RndTransformable> bone(this, true); bone; ++bone)
        if (std::strncmp(bone->Name(), "bone_", 5) == 0 || std::strncmp(bone->Name(), "spot_", 5) == 0)
            mBounding.GrowToContain({bone->WorldXfm().v, 0.1f});
    for (ObjDirItr<RndMesh> mesh(this, true); mesh; ++mesh)
        for (const RndMesh::Vert& vertex : mesh->AllVerts())
            mBounding.GrowToContain({mesh->SkinVertex(vertex, nullptr), 0.001f});
}

// ---- Skeletons that were drawn as meshes

bool Character::ShouldStrip(const Yrn::Object* object) {
    const char* const name = object->Name();
    return strncasecmp(name, "bone_", 5) == 0 || strncasecmp(name, "exo_", 4) == 0 ||
           std::strncmp(name, "spot_", 5) == 0;
}

void Character::ConvertBonesToTranses() {
    std::vector<RndMesh*> bones;
    for (ObjDirItr<RndMesh> mesh(this, false); mesh; ++mesh)
        if (ShouldStrip(mesh)) bones.push_back(mesh);
    for (RndMesh* const bone : bones) ReplaceObject(bone, Yrn::Object::New<RndTransformable>(), true, false);
    for (ObjDirItr<RndTransformable> spot(this, true); spot; ++spot) {
        if (std::strncmp(spot->Name(), "spot_", 5) != 0) continue;
        Yrn::Matrix3& m = spot->DirtyLocalXfm().m;
        Normalize(m, m);
    }
}
