#pragma once
// Makes a figure look about like a person. Its eyes aim at one target. They stay with a look for a while,
// then choose another: what somebody forces on them, the interest that scores best, or a point ahead of where
// the head turns. Meanwhile they dart about it, blink when they jump far, and take the lids along. Blinks
// that the face's clips bring are noticed and often end a look.

#include "char/CharEyeDartRuleset.h"
#include "char/CharFaceServo.h"
#include "char/CharInterest.h"
#include "char/CharLookAt.h"
#include "char/CharWeightSetter.h"

class RndCam;

class CharEyes : public RndHighlightable, public CharWeightable, public CharPollable {
    OBJECT_CLASS(CharEyes, "CharEyes", CharWeightable);
    OBJECT_RECORD(CharEyes, 17, Yrn::Object);

public:
    static constexpr float kMaxEyeAng = 90;

    struct EyeDesc {
        ObjOwnerPtr<CharLookAt> eye;
        ObjPtr<RndTransformable> upperLid, lowerLid;

        explicit EyeDesc(Yrn::Object* owner) : eye(owner), upperLid(owner), lowerLid(owner) {}
    };
    struct CharInterestState {
        ObjOwnerPtr<CharInterest> interest;
        float lastLookTime = -1; // when it was last chosen; below 0: never

        explicit CharInterestState(Yrn::Object* owner) : interest(owner) {}
        CharInterestState(const CharInterestState& other) : interest(other.interest) {}
        CharInterestState& operator=(const CharInterestState& other) {
            interest = other.interest;
            lastLookTime = -1;
            return *this;
        }
    };
    // How lids and target are made to look right on a face. `Pos` is for eyes that look up, `Neg` down.
    struct EyeTuning {
        float upperLidGainPos = 1, upperLidGainNeg = 1; // the lid's turn by the eye's pitch
        float lowerLidGainPosX = 0.75f, lowerLidGainPosY = 0, lowerLidGainNegX = 0.75f, lowerLidGainNegY = 0;
        // For interests of the category kAdjustsEyes: how much higher the eyes look, and less to the side.
        float interestHeightOffset = 0, interestSideCorrection = 0;
        bool scaleHeightWithDistance = false; // the height holds at 75 units
    };
    EyeTuning mTuning;
    float mMinTargetDist = 35; // the eyes' target stays at least so far from the head

    // ---- What it may look at

    void AddInterestObject(CharInterest* interest);
    void ClearAllInterestObjects() { mInterests.clear(); }
    // Overrides the choice until null is given. False when somebody with more right has done so already.
    bool SetFocusInterest(CharInterest* interest, int priority);
    CharInterest* GetCurrentInterest() const { return mFocusInterest ? mFocusInterest : mCurrentInterest; }
    void SetInterestFilterFlags(int flags);
    void ClearInterestFilterFlags() { mInterestFilter = mDefaultCategories; }

    RndTransformable* GetHead() const;
    RndTransformable* GetTarget() const; // what the eyes aim at; they share it

    // The world knows which camera shows the figure; else it is the renderer's.
    static void SetCameraCallback(RndCam* (*camera)()) { sCamera = camera; }

    void Poll() override;
    void Enter() override;
    void Exit() override;
    void ListPollChildren(std::list<RndPollable*>& children) const override;
    void PollDeps(std::list<Yrn::Object*>& changedBy, std::list<Yrn::Object*>& change) override;
    void Highlight() override {}

    void Replace(Yrn::Object* from, Yrn::Object* to) override;

private:
    struct HeadView {
        Transform place;
        Vector3 forward;
    };
    HeadView ViewFromHead() const;

    // Looks
    bool WantsNewLook(const HeadView& head, float targetCos, bool blinked) const;
    void NextLook();
    void LookAhead(const HeadView& head);
    void ChooseInterest(const HeadView& head);
    void TakeInterest(CharInterest* interest);
    bool CanFocus(const HeadView& head) const;
    bool EitherEyeClamped() const;
    bool IsHeadIKWeightIncreasing() const;
    void AimEyes(const HeadView& head, float cameraWeight);
    Vector3 AdjustForInterest(const HeadView& head) const;
    Vector3 EnforceMinimumTargetDistance(const Vector3& from, const Vector3& target);

    // Darts
    void DartUpdate();
    bool EyesOnTarget(float degrees) const;
    Vector3 GenerateDartOffset() const;

    // Blinks and lids
    bool NoticeBlink();
    void BlinkOnJump(const Vector3& head, const Vector3& oldTarget);
    void ProceduralBlinkUpdate();
    void MoveLids();
    void UpdateOverlay();

    void LoadOldLists(Record& record, int revision);
    static bool SyncCategories(CharEyes& eyes, DataNode& value, DataArray* path, int index, PropOp op);

    static inline RndCam* (*sCamera)() = nullptr;

    ObjVector<EyeDesc> mEyes{this};
    ObjVector<CharInterestState> mInterests{this};
    ObjPtr<CharFaceServo> mFaceServo{this};
    ObjPtr<CharWeightSetter> mCameraWeight{this}; // how far the eyes are drawn to the camera
    int mDefaultCategories = 0;
    ObjPtr<RndTransformable> mViewDirection{this}; // in place of the head
    ObjPtr<CharLookAt> mHeadLookAt{this};          // when its weight rises, so may the eyes' interest
    float mMaxExtrapolation =
        0.65f * kMaxEyeAng; // degrees: how far ahead of the head's turning a look may lie

    // The look
    Vector3 mGazeTarget;
    float mLookTimer = 0; // seconds since it began
    ObjPtr<CharInterest> mCurrentInterest{this}, mFocusInterest{this};
    int mFocusPriority = -1;
    bool mFocusChanged = false;
    int mInterestFilter = 0;
    bool mFilterChanged = false;
    Vector3 mPrevHeadForward; // the head's, in the last frame
    bool mLookIsNew = false;  // there is no last cosine to compare with yet
    float mPrevTargetCos = 1; // between the head's forward axis and the way to the target
    float mTargetCosRate = 0; // how that changes from frame to frame, smoothed
    float mLastHeadLookAtWeight = 0;
    bool mTargetClamped = false; // it was too close

    // Darts
    CharEyeDartRuleset::EyeDartRulesetData mDartRules;
    bool mDartSequenceActive = false;
    float mDartTimer = -1;
    int mDartsLeft = -1;
    Vector3 mDartOffset;

    // Blinks. They are counted, so that there are not too many.
    float mPrevBlinkWeight = -1;         // the face's
    bool mBlinkArmed = false;            // the eyes were open since the last one
    bool mProceduralBlinkActive = false; // by themselves
    float mProceduralBlinkStart = -1, mLastBlinkTime = -1;
    int mBlinkCount = 0;
    float mBlinkWindowTimer = -1;
    Vector3 mPendingTarget; // the eyes jump there when they are shut
};
