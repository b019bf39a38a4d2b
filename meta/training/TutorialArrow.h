#pragma once
// The arrows with which a lesson points at things: at an object of any scene, or at a note on the player's
// road. All are drawn with the one mesh "arrow.mesh" of the tutorial panel's scene, which points up; each
// comes in, bobs beside its target and leaves again by "arrow.anim". TutorialArrows owns them and draws them
// over the panel.

#include "core/ObjPtr.h"
#include "render/Anim.h"
#include "render/Cam.h"
#include "render/Mesh.h"

#include <memory>
#include <string>
#include <vector>

class GemTrack;
class PanelDir;
class TutorialArrows;

// Where it stands: below its target, to the left, above or to the right. It always points at the target.
enum ArrowDirection : int { kArrowBelow, kArrowLeft, kArrowAbove, kArrowRight, kNumArrowDirections };

class TutorialArrow {
public:
    // The distance is a part of the screen.
    TutorialArrow(PanelDir* scene, ArrowDirection direction, float distance);
    virtual ~TutorialArrow() = default;

    void Draw();
    void Exit(); // it leaves, and is done then
    virtual bool IsDone() const { return mState == kDone; }

protected:
    virtual Transform GetTransform() = 0; // the target's
    virtual RndCam* GetCamera() = 0;      // that shows the target, or null

private:
    enum State { kEntering, kShown, kLeaving, kDone };

    void FindArt(PanelDir* scene);
    void HandleAspect();
    void HandleState();
    void DrawAt(const Vector3& position);

    ArrowDirection mDirection;
    float mDistance;
    float mFactor = 1; // by the screen's shape
    ObjPtr<RndMesh> mMesh{nullptr};
    ObjPtr<RndAnimatable> mAnim{nullptr};
    float mStateStart; // tutorial seconds
    float mBob = 0;
    float mBobPhase = 0; // radians
    State mState = kEntering;
};

class GemTutorialArrow : public TutorialArrow {
public:
    GemTutorialArrow(PanelDir* scene, int gem, int slot, ArrowDirection direction, float distance)
        : TutorialArrow(scene, direction, distance), mGem(gem), mSlot(slot) {}
    int GetGemId() const { return mGem; }
    int GetSlot() const { return mSlot; }

private:
    Transform GetTransform() override;
    RndCam* GetCamera() override; // null also for a note or a lane that the road doesn't have

    int mGem, mSlot;
};

// Drawn among the target's neighbours, this learns with which camera they are seen.
class RndDrawCallback : public RndDrawable {
    OBJECT_MIXIN(RndDrawCallback, "DrawCallback", RndDrawable);

public:
    explicit RndDrawCallback(TutorialArrows& arrows) : mArrows(arrows) {}
    void DrawShowing() override;

private:
    TutorialArrows& mArrows;
};

class TransformTutorialArrow : public TutorialArrow {
public:
    TransformTutorialArrow(PanelDir* scene, RndTransformable* target, ArrowDirection direction,
                           float distance)
        : TutorialArrow(scene, direction, distance), mTarget(nullptr, target) {}
    void SetCamera(RndCam* camera) { mCamera = camera; }
    bool IsDone() const override { return !mTarget || TutorialArrow::IsDone(); }
    const RndTransformable* Target() const { return mTarget; }

private:
    Transform GetTransform() override { return mTarget->WorldXfm(); }
    RndCam* GetCamera() override;

    ObjPtr<RndTransformable> mTarget;
    ObjPtr<RndCam> mCamera{nullptr};
};

class TutorialArrows {
public:
    ~TutorialArrows() { ClearAllArrows(); }

    void PointArrow(PanelDir* scene, ArrowDirection direction, RndTransformable* target, float distance);
    void RemoveArrow(const RndTransformable* target);
    void PointGemArrow(PanelDir* scene, ArrowDirection direction, int gem, int slot, float distance);
    void RemoveGemArrow(int gem, int slot);
    void ClearAllArrows(); // at once

    void Draw();
    void SetCamera(const RndDrawCallback* callback, RndCam* camera);

private:
    // The callback belongs to the arrow, but dies earlier with the target's scene.
    struct ArrowStruct {
        std::unique_ptr<TransformTutorialArrow> mArrow;
        ObjPtr<RndDrawCallback> mCallback;
    };

    int GetLowestCallbackId() const;
    static void DeleteCallback(ArrowStruct& arrow);

    std::vector<ArrowStruct> mArrows;
    std::vector<std::unique_ptr<GemTutorialArrow>> mGemArrows;
};

// The road of the first player who takes part; null when that is no road with notes.
GemTrack* GetTutorialGemTrack();
