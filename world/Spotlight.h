#pragma once
// A stage light as the audience sees it: its beam, a lens at its mouth, a flare, the spot on the floor, and a
// housing that is called its can. It turns to its target each frame, and it places the scene's real lights
// that it stands for, its slaves. Light presets drive it (world/LightPreset.h).
//
// While the picture is drawn it only queues itself: the drawer draws all spotlights together after the world
// (world/SpotlightDrawer.h).

#include "core/Rot.h"
#include "render/Env.h"
#include "render/Flare.h"
#include "render/Group.h"
#include "render/Poll.h"
#include "world/SpotlightBeam.h"

class Character;

class Spotlight : public RndDrawable, public RndTransformable, public RndPollable {
    OBJECT_CLASS(Spotlight, "Spotlight", RndDrawable, RndTransformable, RndPollable);

public:
    static void Init();
    static void Terminate();
    static RndMesh* sDiskMesh; // what lenses and floor spots are drawn with

    Spotlight();
    ~Spotlight() override;

    // ---- Its light, which is that of its colour owner

    const Yrn::Color& GetColor() const { return mColorOwner->mColor; }
    float GetIntensity() const { return mColorOwner->mIntensity; }
    void SetColorIntensity(const Yrn::Color& color, float intensity);
    Yrn::Color Light() const; // its colour at its intensity
    bool FlareEnabled() const { return mFlareEnabled; }
    void SetFlareEnabled(bool enabled);
    float BottomRadius() const { return mBeam.mBottomRadius; }
    void SetBottomRadius(float) {} // would make a mesh anew each frame
    // What presets may change.
    bool AnimatesColor() const { return mAnimateColorFromPreset; }
    bool AnimatesPosition() const { return mAnimatePositionFromPreset; }

    // ---- Its aim

    void Poll() override;
    RndTransformable* Target() const { return mTarget; }
    Symbol TargetSubpart() const { return mTargetSubpart; }
    void SetTarget(RndTransformable* target, Symbol subpart);
    // Whether it may aim and be drawn. Once lost, a target is lost for good.
    bool TargetValid() const { return mTargetValid; }
    void LoseTarget() { mTargetValid = false; }
    // The target, or the part of it that is aimed at; null for none.
    static RndTransformable* ResolveTarget(RndTransformable* target, Symbol subpart);
    // For old files, in which figures were aimed at as a whole: the part that is meant.
    static Symbol FigureSubpart(RndTransformable* target, Symbol subpart);
    // Leaves the rotation alone when the target is where the spotlight is.
    void CalculateDirection(RndTransformable* target, Yrn::Matrix3& rotation);
    // A preset's aim, for the next poll.
    const Yrn::Quat& PendingRotation() const { return mPendingRotation; }
    void SetPendingRotation(const Yrn::Quat& rotation) { mPendingRotation = rotation; }
    void UsePendingRotation() { mHasPendingRotation = true; }

    // ---- Its parts, for the drawer

    struct Board { // the lens, or the light on the floor
        RndMat* mMat;
        const Transform& mPlace;
    };
    Board Lens() const { return {mLensMat, mLensXfm}; }
    Board FloorSpot() const { return {mSpotMat, mFloorSpotXfm}; }
    bool DoFloorSpot() const;
    RndMesh* BeamMesh() const { return mBeam.mMesh.get(); }
    RndFlare* Flare() const { return mFlareEnabled && mFlare->GetMat() ? mFlare.get() : nullptr; }
    RndMesh* LightCan() const { return mLightCan; }
    bool LightCanSort() const { return mLightCanSort; }
    const Transform& LightCanXfm() const { return mLightCanXfm; }
    void DrawAdditionalObjects();
    Character* ShadowTarget() const;     // whose shadow it throws; null for none
    void DrawTargetShadow(float height); // above the floor that the figure stands on

    // ---- As a drawable

    void DrawShowing() override;
    void ListDrawChildren(std::list<RndDrawable*>& children) override;
    void Mats(std::list<RndMat*>& mats, bool forShaders) override;
    void UpdateSphere() override;
    bool MakeWorldSphere(Sphere& sphere, bool total) override;
    RndDrawable* CollideShowing(const Segment& segment, float& distance, Plane& plane) override;
    int CollidePlane(const Plane& plane) override;
    void Highlight() override { RndDrawable::Highlight(); }

    void Generate(); // after a change of the beam's shape
    virtual void UpdateBounds();
    void UpdateTransforms();

    void SyncRecord(Record& record) override;
    void Copy(const Yrn::Object* from, CopyType type) override;
    void Replace(Yrn::Object* from, Yrn::Object* to) override;

private:
    template <auto Field>
    static bool SyncBeam(Spotlight& spot, DataNode& value, DataArray* path, int index, PropOp op);
    template <auto Get, auto Set>
    static bool SyncFlareField(Spotlight& spot, DataNode& value, DataArray* path, int index, PropOp op);
    void PropogateToPresets(int mask);
    void SetColorOwner(Spotlight* owner);
    void SetSubpart(RndTransformable* part);
    RndTransformable* GetSubpart();
    void UpdateFlare();

    RndTransformable* CurrentTarget() const;
    void AimAt(RndTransformable& target);
    void Turn(const Yrn::Matrix3& rotation);
    RndTransformable* GetFloorSpotTarget() const { return mSpotTarget ? mSpotTarget.Ptr() : mTarget.Ptr(); }
    void UpdateFloorSpotTransform(const Transform& world);
    void CheckFloorSpotTransform();
    void UpdateSlaves();
    void CloseSlaves();
    void DrawDirectly();
    void DrawBoard(const Board& board);

    void SyncFields(Record& record, int revision); // files and copies
    void LoadOldBeams(Record& record, int revision);
    void SyncLightCan(Record& record, int revision);
    void ConvertGroupToMesh(RndGroup* group);
    void SyncTarget(Record& record);
    void SyncFlare(Record& record, int revision);
    void SyncMat(Record& record, ObjPtr<RndMat>& mat, int revision);

    static RndEnviron* sEnviron; // of those that are drawn directly

    Yrn::Color mColor{1, 1, 1, 1};
    float mIntensity = 1; // 0 stops its aiming too
    ObjOwnerPtr<Spotlight> mColorOwner{this};
    bool mAnimateColorFromPreset = true, mAnimatePositionFromPreset = true;

    BeamDef mBeam{this};
    ObjPtr<RndMat> mLensMat{this};
    float mLensSize = 0, mLensOffset = 0;
    Transform mLensXfm;
    std::unique_ptr<RndFlare> mFlare;
    float mFlareOffset = 0;
    bool mFlareEnabled = true, mFlareVisibilityTest = true;
    ObjPtr<RndMesh> mLightCan{this};
    float mLightCanOffset = 0;
    bool mLightCanSort = false; // drawn with the spotlight, not with the other cans
    Transform mLightCanXfm;
    ObjPtr<RndMat> mSpotMat{this};
    float mSpotScale = 30, mSpotHeight = 0.25f;
    Transform mFloorSpotXfm;
    float mFloorHeight = -1e33f; // for which that was computed
    ObjPtrList<RndDrawable> mAdditionalObjects{this};
    ObjPtrList<RndLight> mSlaves{this};

    ObjPtr<RndTransformable> mTarget{this};
    Symbol mTargetSubpart;
    ObjPtr<RndTransformable> mSpotTarget{this}; // stands on the floor; the target unless set
    bool mTargetValid = true;
    bool mTargetShadow = false;
    float mDampingConstant = 1; // the part of the way that it turns in a second; 1 is at once
    bool mSnapNextAim = true;
    Vector3 mLastTargetPos;
    Yrn::Matrix3 mLastRotation;
    Yrn::Quat mPendingRotation{0, 0, 0, 1};
    bool mHasPendingRotation = false;
};
