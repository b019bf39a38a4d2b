#pragma once
// A figure: a scene directory that holds its bones, meshes and modifiers. It draws the level of detail that
// suits its size on the screen and can cast a flat shadow. Its modifiers run in the order of what they read
// from one another (char/CharPollable.h).

#include "char/CharacterTest.h"
#include "core/EnumFrom.h"
#include "render/Dir.h"
#include "render/Group.h"

#include <memory>

class CharDriver;
class CharInterest;
class CharServoBone;
class RndCam;
class Waypoint;

class Character : public RndDir {
    OBJECT_CLASS(Character, "Character", RndDir);

public:
    // Which of its operations ran last. Who keeps a state of his own between frames starts it anew by these.
    enum PollState : int {
        kCharCreated,
        kCharSynced,
        kCharEntered,
        kCharPolled,
        kCharExited,
        kCharDrawn,
    };
    // A crowd or a band is drawn in two passes.
    enum DrawMode : int { kCharDrawOpaque = 1, kCharDrawTranslucent = 2, kCharDrawAll = 3 };

    struct Lod {
        float screenSize = 0; // the smallest at which it is drawn
        ObjPtr<RndGroup> group;
        ObjPtr<RndGroup> transGroup; // what is translucent

        explicit Lod(Yrn::Object* owner) : group(owner), transGroup(owner) {}
    };

    Character();
    ~Character() override;

    // ---- Each frame

    void Enter() override;
    void Exit() override;
    void Poll() override;
    PollState GetPollState() const { return mPollState; }
    // Whether it jumped since the last poll.
    bool Teleported() const { return mTeleported; }
    void SetTeleported() { mTeleported = true; }
    bool Frozen() const { return mFrozen; }
    void SetFrozen(bool frozen) { mFrozen = frozen; }

    // ---- Its modifiers

    void SyncObjects() override;
    void SyncDrawables() override;
    void SortPolls(); // after one of them came to read or change other things
    void AddedObject(Yrn::Object* object) override;
    void RemovingObject(Yrn::Object* object) override;
    CharDriver* Driver() const { return mDriver; } // "main.drv"; may be null
    CharServoBone* BoneServo() const;              // what that one plays on, if it moves the figure

    // ---- Its place. Null leaves it where it is, and free of its waypoint.

    virtual void Teleport(Waypoint* waypoint);

    // ---- Drawing

    void DrawShowing() override;
    virtual void DrawLodOrShadow(int lod, bool shadow, DrawMode mode);
    RndDrawable* CollideShowing(const Segment& segment, float& distance, Plane& plane) override;
    // How high a unit's length at its distance appears, in heights of the screen; 0 where the camera doesn't
    // see the figure.
    virtual float ComputeScreenSize(RndCam* camera);
    const ObjVector<Lod>& Lods() const { return mLods; }
    void SetForceLod(int lod) { mForceLod = lod; } // -1 for what suits the size
    DrawMode GetDrawMode() const { return mDrawMode; }
    void SetDrawMode(DrawMode mode) { mDrawMode = mode; }

    // ---- Its flat shadow: the meshes of a group, pressed onto the floor away from a light. They follow
    // bones of their own.

    RndGroup* Shadow() const { return mShadow; }
    void SetShadow(RndGroup* group);
    void DrawShadow(const Transform& light, const Plane& floor);

    // ---- Its bounding sphere, which follows one of its bones

    const Sphere& Bounding() const { return mBounding; } // in the figure's space
    RndTransformable* SphereBase() const { return mSphereBase; }
    void SetSphereBase(RndTransformable* base); // null for the figure itself
    virtual void CalcBoundingSphere();
    void UpdateSphere() override;
    bool MakeWorldSphere(Sphere& sphere, bool total) override;

    // ---- What its eyes may look at. Without "CharEyes.eyes" none of this does anything.

    void FindInterestObjects(ObjectDir* dir);
    void SetInterestObjects(const ObjPtrList<CharInterest>& interests, ObjectDir* dir);
    void AddInterestObjects(const ObjPtrList<CharInterest>& interests, ObjectDir* dir);
    virtual bool ValidateInterest(CharInterest* /*interest*/, ObjectDir* /*dir*/) { return true; }
    virtual bool SetFocusInterest(CharInterest* interest, int priority);
    virtual void SetInterestFilterFlags(int flags);
    virtual void ClearInterestFilterFlags();

    // A skeleton that was drawn as meshes: its bones need only their places.
    static bool ShouldStrip(const Yrn::Object* object);
    void ConvertBonesToTranses();

    // ---- Records and copies

    void Save(BinStream& stream) override;
    void PreLoad(BinStream& stream) override;
    void PostLoad(BinStream& stream) override;
    void PreSave(BinStream& stream) override;
    void PostSave(BinStream& stream) override;
    void Copy(const Yrn::Object* from, CopyType type) override;
    void Replace(Yrn::Object* from, Yrn::Object* to) override;

private:
    class ShadowBone;

    int PickLod(float screenSize) const;
    int ClampLod(int lod) const;
    void DrawLod(int lod) { DrawLodOrShadow(lod, false, mDrawMode); }

    void SyncShadow();
    void UnhookShadow();
    ShadowBone* AddShadowBone(RndTransformable* bone);

    void MeasureContents();
    void CopyBoundingSphere(const Character& other);

    void SyncFigure(Record& record, int revision);
    void LoadLods(BinStream& stream, int revision, bool oldest);
    void GatherOldLod(BinStream& stream, Lod& lod, int number);
    void LoadOldest(BinStream& stream);

    ObjVector<Lod> mLods{this}; // the most detailed first
    int mLastLod = 0;           // the one drawn last; -1 when there is none
    int mForceLod = 0;
    bool mSelfShadow = false;
    DrawMode mDrawMode = kCharDrawAll;

    ObjPtr<RndGroup> mShadow{this};
    std::vector<std::unique_ptr<ShadowBone>> mShadowBones;

    ObjPtr<CharDriver> mDriver;
    ObjOwnerPtr<RndTransformable> mSphereBase; // never null
    Sphere mBounding;

    PollState mPollState = kCharCreated;
    bool mFrozen = false;
    bool mTeleported = true;
    CharacterTest mTest{this};
};

bool PropSync(Character::Lod& lod, DataNode& value, DataArray* path, int index, PropOp op);
