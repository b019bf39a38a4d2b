#include "world/Spotlight.h"

#include "char/Character.h"
#include "core/Dir.h"
#include "core/Record.h"
#include "render/Cam.h"
#include "render/Rnd.h"
#include "world/LightPreset.h"
#include "world/SpotlightDrawer.h"

RndMesh* Spotlight::sDiskMesh = nullptr;
RndEnviron* Spotlight::sEnviron = nullptr;

// ---- Script face

const Messages<Spotlight> Spotlight::kMessages = {
    {"propogate_targeting_to_presets",
     [](Spotlight& spot) { spot.PropogateToPresets(SpotlightEntry::kTargeting); }},
    {"propogate_coloring_to_presets",
     [](Spotlight& spot) { spot.PropogateToPresets(SpotlightEntry::kColoring); }},
};

// The shape is made anew after a change.
template <auto Field>
bool Spotlight::SyncBeam(Spotlight& spot, DataNode& value, DataArray* path, int index, PropOp op) {
    const bool found = PropSync(spot.mBeam.*Field, value, path, index, op);
    if (op & kPropWrites) spot.Generate();
    return found;
}

template <auto Get, auto Set>
bool Spotlight::SyncFlareField(Spotlight& spot, DataNode& value, DataArray* path, int index, PropOp op) {
    RndFlare& flare = *spot.mFlare;
    Vector2 field = (flare.*Get)();
    const bool found = PropSync(field, value, path, index, op);
    (flare.*Set)(field);
    return found;
}

const Properties<Spotlight> Spotlight::kProperties = {
    {"length", SyncBeam<&BeamDef::mLength>},
    {"top_radius", SyncBeam<&BeamDef::mTopRadius>},
    {"bottom_radius", SyncBeam<&BeamDef::mBottomRadius>},
    {"top_side_border", SyncBeam<&BeamDef::mTopSideBorder>},
    {"bottom_side_border", SyncBeam<&BeamDef::mBottomSideBorder>},
    {"bottom_border", SyncBeam<&BeamDef::mBottomBorder>},
    {"offset", SyncBeam<&BeamDef::mOffset>},
    {"angle_offset", SyncBeam<&BeamDef::mAngleOffset>},
    {"is_cone", SyncBeam<&BeamDef::mIsCone>},
    {"expand", SyncBeam<&BeamDef::mExpand>},
    {"shape", SyncBeam<&BeamDef::mShape>},
    {"sections", SyncBeam<&BeamDef::mSections>},
    {"segments", SyncBeam<&BeamDef::mSegments>},
    {"brighten", [](Spotlight& spot) { return spot.mBeam.mBrighten; },
     [](Spotlight& spot, const DataNode& value) { spot.mBeam.mBrighten = value.Float(); }},
    {"material", [](Spotlight& spot) { return spot.mBeam.mMat.Ptr(); },
     [](Spotlight& spot, const DataNode& value) {
         spot.mBeam.mMat = dynamic_cast<RndMat*>(value.GetObj());
         spot.mBeam.OnSetMat();
     }},
    {"xsection", [](Spotlight& spot) { return spot.mBeam.mXSection.Ptr(); },
     [](Spotlight& spot, const DataNode& value) {
         spot.mBeam.mXSection = dynamic_cast<RndTex*>(value.GetObj());
     }},
    {"cutouts", [](Spotlight& spot, DataNode& value, DataArray* path, int index,
                   PropOp op) { return PropSync(spot.mBeam.mCutouts, value, path, index, op); }},
    {"light_can", &Spotlight::mLightCan, &Spotlight::UpdateBounds},
    {"light_can_offset", &Spotlight::mLightCanOffset, &Spotlight::UpdateBounds},
    {"light_can_sort", &Spotlight::mLightCanSort},
    {"target", &Spotlight::mTarget, &Spotlight::UpdateTransforms},
    {"target_subpart", [](Spotlight& spot) { return spot.GetSubpart(); },
     [](Spotlight& spot, const DataNode& value) {
         spot.SetSubpart(dynamic_cast<RndTransformable*>(value.GetObj()));
     }},
    {"target_shadow", &Spotlight::mTargetShadow},
    {"spot_target", &Spotlight::mSpotTarget, &Spotlight::UpdateBounds},
    {"spot_scale", &Spotlight::mSpotScale, &Spotlight::UpdateBounds},
    {"spot_height", &Spotlight::mSpotHeight, &Spotlight::UpdateBounds},
    {"spot_material", &Spotlight::mSpotMat, &Spotlight::UpdateBounds},
    {"damping_constant", &Spotlight::mDampingConstant},
    {"flare_material", [](Spotlight& spot) { return spot.mFlare->GetMat(); },
     [](Spotlight& spot, const DataNode& value) {
         spot.mFlare->SetMat(dynamic_cast<RndMat*>(value.GetObj()));
     }},
    {"flare_size", SyncFlareField<&RndFlare::Sizes, &RndFlare::SetSizes>},
    {"flare_range", SyncFlareField<&RndFlare::Range, &RndFlare::SetRange>},
    {"flare_steps", [](Spotlight& spot) { return spot.mFlare->Steps(); },
     [](Spotlight& spot, const DataNode& value) { spot.mFlare->SetSteps(value.Int()); }},
    {"flare_offset", &Spotlight::mFlareOffset, &Spotlight::UpdateBounds},
    {"flare_enabled", &Spotlight::mFlareEnabled, &Spotlight::UpdateFlare},
    {"flare_visibility_test", &Spotlight::mFlareVisibilityTest, &Spotlight::UpdateFlare},
    {"lens_size", &Spotlight::mLensSize, &Spotlight::UpdateBounds},
    {"lens_offset", &Spotlight::mLensOffset, &Spotlight::UpdateBounds},
    {"lens_material", &Spotlight::mLensMat, &Spotlight::UpdateBounds},
    {"additional_objects", &Spotlight::mAdditionalObjects},
    {"slaves", &Spotlight::mSlaves},
    {"color", [](Spotlight& spot) { return spot.GetColor().Pack(); },
     [](Spotlight& spot, const DataNode& value) {
         spot.SetColorIntensity(Yrn::Color(value.Int()), spot.GetIntensity());
     }},
    {"intensity", [](Spotlight& spot) { return spot.GetIntensity(); },
     [](Spotlight& spot, const DataNode& value) { spot.SetColorIntensity(spot.GetColor(), value.Float()); }},
    {"color_owner", [](Spotlight& spot) { return spot.mColorOwner.Ptr(); },
     [](Spotlight& spot, const DataNode& value) {
         spot.SetColorOwner(dynamic_cast<Spotlight*>(value.GetObj()));
     }},
    {"animate_color_from_preset", &Spotlight::mAnimateColorFromPreset},
    {"animate_position_from_preset", &Spotlight::mAnimatePositionFromPreset},
};

void Spotlight::Init() {
    Yrn::Object::Register<Spotlight>();
    sEnviron = Yrn::Object::New<RndEnviron>();
    sDiskMesh = BuildBoard().release();
}

void Spotlight::Terminate() {
    delete std::exchange(sEnviron, nullptr);
    delete std::exchange(sDiskMesh, nullptr);
}

Spotlight::Spotlight() : mFlare(Yrn::Object::New<RndFlare>()) {
    mColorOwner = this;
    mFlare->SetTransParent(this, false);
}

Spotlight::~Spotlight() {
    CloseSlaves();
    SpotlightDrawer::ClearLights();
}

// ---- Its light

void Spotlight::SetColorOwner(Spotlight* owner) { mColorOwner = owner ? owner : this; }

void Spotlight::SetColorIntensity(const Yrn::Color& color, float intensity) {
    mColorOwner->mColor = color;
    mColorOwner->mIntensity = intensity;
}

Yrn::Color Spotlight::Light() const {
    Yrn::Color light;
    Multiply(GetColor(), GetIntensity(), light);
    return light;
}

void Spotlight::SetFlareEnabled(bool enabled) {
    mFlareEnabled = enabled;
    UpdateFlare();
}

// One that is enabled shines through everything, unless its "visibility test" is off: then the renderer looks
// whether something stands before it.
void Spotlight::UpdateFlare() {
    const bool tests = mFlareEnabled && !mFlareVisibilityTest;
    mFlare->SetPointTest(tests);
    if (tests) return;
    mFlare->Restart();
    mFlare->mVisible = mFlareEnabled;
}

void Spotlight::PropogateToPresets(int mask) {
    for (ObjDirItr<LightPreset> preset(Dir(), true); preset; ++preset) preset->SetSpotlight(this, mask);
}

// ---- Drawing

void Spotlight::DrawShowing() {
    if (mLightCan && mLightCanSort && mLightCan->GetSphere().radius > 0) {
        mLightCan->SetWorldXfm(mLightCanXfm);
        mLightCan->Draw();
    }
    if (TheRnd->DrawMode() == 0)
        SpotlightDrawer::DrawLight(this);
    else if (mTargetValid)
        DrawDirectly();
}

// In the passes that are no picture, where no drawer comes after the world.
void Spotlight::DrawDirectly() {
    UpdateTransforms();
    sEnviron->AmbientColor() = Light();
    const RndEnvironTracker lit(sEnviron, nullptr);
    DrawAdditionalObjects();
    if (mLensMat) DrawBoard(Lens());
    if (BeamMesh()) BeamMesh()->Draw();
    if (Flare()) Flare()->Draw();
    DrawTargetShadow(3);
    if (DoFloorSpot()) DrawBoard(FloorSpot());
}

void Spotlight::DrawAdditionalObjects() {
    for (RndDrawable* const draw : mAdditionalObjects)
        if (draw && draw != this) draw->Draw();
}

void Spotlight::DrawBoard(const Board& board) {
    sDiskMesh->SetWorldXfm(board.mPlace);
    sDiskMesh->SetMat(board.mMat);
    sDiskMesh->Draw();
}

Character* Spotlight::ShadowTarget() const {
    return mTargetShadow ? dynamic_cast<Character*>(mTarget.Ptr()) : nullptr;
}

void Spotlight::DrawTargetShadow(float height) {
    Character* const figure = ShadowTarget();
    if (!figure) return;
    Vector3 floor = figure->WorldXfm().v;
    floor.z += height;
    figure->DrawShadow(WorldXfm(), Plane(floor, {0, 0, 1}));
}

void Spotlight::ListDrawChildren(std::list<RndDrawable*>& children) {
    if (mLightCan) children.push_back(mLightCan);
    for (RndDrawable* const draw : mAdditionalObjects) children.push_back(draw);
}

// Lenses and cans are drawn as one of many, which the back end prepares a material for. The copy of the
// lens's belongs to the caller.
void Spotlight::Mats(std::list<RndMat*>& mats, bool forShaders) {
    constexpr unsigned kOneOfMany = 12;
    if (mLensMat) {
        mats.push_back(mLensMat);
        if (RndMat* const copy = forShaders ? Yrn::Object::New<RndMat>() : nullptr) {
            copy->Copy(mLensMat, kCopyFull);
            copy->SetShaderOptions({kOneOfMany, true});
            mats.push_back(copy);
        }
    }
    if (mSpotMat) mats.push_back(mSpotMat);
    if (RndMat* const can = mLightCan ? mLightCan->Mat() : nullptr) {
        MatShaderOptions options = can->ShaderOptions();
        options.mFlags = (options.mFlags & ~MatShaderOptions::kKindMask) | kOneOfMany;
        can->SetShaderOptions(options);
        mats.push_back(can);
    }
    if (mBeam.mMat) mats.push_back(mBeam.mMat);
}

// ---- Bounds

void Spotlight::Generate() {
    mBeam.Generate(*this);
    UpdateBounds();
}

void Spotlight::UpdateBounds() {
    UpdateTransforms();
    UpdateSphere();
}

void Spotlight::UpdateSphere() {
    Sphere sphere;
    MakeWorldSphere(sphere, true);
    Transform inverse;
    Invert(WorldXfm(), inverse);
    Multiply(sphere, inverse, sphere);
    SetSphere(sphere);
}

bool Spotlight::MakeWorldSphere(Sphere& sphere, bool total) {
    if (!total) return PlaceSphere(WorldXfm(), sphere);
    sphere.Zero();
    const auto add = [&](RndDrawable* part) {
        Sphere its;
        if (part && part->MakeWorldSphere(its, true)) sphere.GrowToContain(its);
    };
    add(BeamMesh());
    if (DoFloorSpot()) {
        sDiskMesh->SetWorldXfm(mFloorSpotXfm);
        add(sDiskMesh);
    }
    add(mFlare.get());
    if (mLightCan) {
        mLightCan->SetWorldXfm(mLightCanXfm);
        add(mLightCan);
    }
    return true;
}

// ---- Collision: only its can is solid

namespace {

// Standing where the spotlight has it, and there even while it is hidden.
class SolidCan {
public:
    SolidCan(RndMesh& can, const Transform& place) : mCan(can), mShowing(can.Showing()) {
        mCan.SetWorldXfm(place);
        mCan.SetShowing(true);
    }
    ~SolidCan() { mCan.SetShowing(mShowing); }

private:
    RndMesh& mCan;
    const bool mShowing;
};

} // namespace

RndDrawable* Spotlight::CollideShowing(const Segment& segment, float& distance, Plane& plane) {
    if (!mLightCan) return nullptr;
    const SolidCan solid(*mLightCan.Ptr(), mLightCanXfm);
    return mLightCan->Collide(segment, distance, plane) ? this : nullptr;
}

int Spotlight::CollidePlane(const Plane& plane) {
    if (!mLightCan) return -1;
    const SolidCan solid(*mLightCan.Ptr(), mLightCanXfm);
    return mLightCan->CollidePlane(plane);
}

// ---- Records and copies

constexpr int kSpotlightRevision = 32, kOldestRevision = 9;

void Spotlight::SyncRecord(Record& record) {
    const int revision = record.Revision(kSpotlightRevision, kOldestRevision);
    if (record.Stream().Fail()) return;
    Yrn::Object::SyncRecord(record);
    RndDrawable::SyncRecord(record);
    RndTransformable::SyncRecord(record);
    SyncFields(record, revision);
    ObjPtr<Spotlight> owner(this, mColorOwner == this ? nullptr : mColorOwner.Ptr());
    if (revision > 29) record(owner);
    if (record.Saving()) return;
    SetColorOwner(owner);
    mPendingRotation.Set(LocalXfm().m);
    Generate();
}

void Spotlight::SyncFields(Record& record, int revision) {
    record(mSpotScale, mSpotHeight);
    if (revision > 22)
        mBeam.SyncRecord(record, revision);
    else
        LoadOldBeams(record, revision);
    SyncLightCan(record, revision);
    SyncTarget(record);
    if (revision > 28) record(mSpotTarget);
    record(mLightCanOffset);
    if (revision > 30) record(mLightCanSort);
    if (!record.Copying()) { // a copy has the light of the colour owner
        record(mColor);
        mColor.a = 1;
        if (revision > 9) record(mIntensity);
    }
    SyncMat(record, mSpotMat, revision);
    record(mDampingConstant, mTargetSubpart);
    SyncFlare(record, revision);
    if (revision > 11) {
        record(mLensSize, mLensOffset);
        SyncMat(record, mLensMat, revision);
    }
    if (revision > 12) record(mAdditionalObjects);
    if (revision > 27) record(mSlaves);
    if (revision > 15) record(mTargetShadow);
    if (revision > 16) record(mAnimateColorFromPreset);
    if (revision > 25)
        record(mAnimatePositionFromPreset);
    else
        mAnimatePositionFromPreset = mAnimateColorFromPreset;
    if (revision < 20 && mTargetShadow) mTargetSubpart = FigureSubpart(mTarget, mTargetSubpart);
}

// There were several once, of which the first was the one that counts.
void Spotlight::LoadOldBeams(Record& record, int revision) {
    const int count = record.Stream().ReadCount();
    if (count == 0) mBeam.mLength = 0;
    for (int i = 0; i < count && !record.Stream().Fail(); ++i) {
        BeamDef dropped(this);
        (i == 0 ? mBeam : dropped).SyncRecord(record, revision);
    }
}

void Spotlight::SyncLightCan(Record& record, int revision) {
    if (revision > 21) return record(mLightCan);
    ObjPtr<RndGroup> group(this);
    record(group);
    ConvertGroupToMesh(group);
}

void Spotlight::ConvertGroupToMesh(RndGroup* group) {
    if (!group || mLightCan) return;
    for (Yrn::Object* const object : group->Objects())
        if (!mLightCan) mLightCan = dynamic_cast<RndMesh*>(object);
}

void Spotlight::SyncTarget(Record& record) {
    if (record.Saving() || record.Copying()) return record(mTarget);
    if (!mTarget.Load(record.Stream())) mTargetValid = false;
}

// Once a material was stored with the name that it should get where it is missing.
void Spotlight::SyncMat(Record& record, ObjPtr<RndMat>& mat, int revision) {
    record(mat);
    if (revision != 18) return;
    String name;
    record(name);
    if (!mat && !name.empty()) mat = LookupOrCreateMat(name.c_str(), Dir());
}

void Spotlight::SyncFlare(Record& record, int revision) {
    if (revision > 10) {
        ObjPtr<RndMat> mat(this, mFlare->GetMat());
        Vector2 sizes = mFlare->Sizes(), range = mFlare->Range();
        int steps = mFlare->Steps();
        SyncMat(record, mat, revision);
        record(sizes, range, steps, mFlareOffset);
        mFlare->SetMat(mat);
        mFlare->SetSizes(sizes);
        mFlare->SetRange(range);
        mFlare->SetSteps(steps);
    }
    if (revision > 13) record(mFlareEnabled);
    if (revision > 14) record(mFlareVisibilityTest);
    if (record.Loading()) UpdateFlare();
}

void Spotlight::Copy(const Yrn::Object* from, CopyType type) {
    Yrn::Object::Copy(from, type);
    RndDrawable::Copy(from, type);
    RndTransformable::Copy(from, type);
    const auto* const other = dynamic_cast<const Spotlight*>(from);
    if (!other || type == kCopyPartial) return;
    mFlare->Copy(other->mFlare.get(), type);
    mFlare->SetTransParent(this, false);
    Record::CopyFields(*other, *this,
                       [](Spotlight& each, Record& record) { each.SyncFields(record, kSpotlightRevision); });
    SetColorIntensity(other->GetColor(), other->GetIntensity());
    Generate();
}

void Spotlight::Replace(Yrn::Object* from, Yrn::Object* to) {
    if (from == mColorOwner.Object()) return SetColorOwner(dynamic_cast<Spotlight*>(to));
    RndTransformable::Replace(from, to);
}
