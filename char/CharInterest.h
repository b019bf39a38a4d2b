#pragma once
// Something in the scene that eyes may look at, if it lies within their view and belongs to what they care
// for (char/CharEyes.h). Figures have one on their heads, cameras too.

#include "char/CharEyeDartRuleset.h"
#include "render/Draw.h"
#include "render/Trans.h"

class CharInterest : public RndHighlightable, public RndTransformable {
    OBJECT_CLASS(CharInterest, "CharInterest", RndTransformable);
    OBJECT_RECORD(CharInterest, 6, Yrn::Object, RndTransformable);

public:
    static constexpr int kAdjustsEyes =
        1; // the category that eyes look above and beside (CharEyes::EyeTuning)

    CharInterest() { SyncMaxViewAngle(); }

    // `direction` has length 1.
    bool IsWithinViewCone(const Vector3& from, const Vector3& direction);
    // Whether the mask has all of its categories. Without any it never matches.
    bool IsMatchingFilterFlags(int mask) const {
        return mCategoryFlags && (mCategoryFlags & mask) == mCategoryFlags;
    }
    // How much eyes would like to look here: the more the closer it is, and if it lies ahead of the head or
    // of where that turns. Below 0 they don't. `invMaxDistSq` belongs to the farthest of all.
    float ComputeScore(const Vector3& forward, const Vector3& from, const Vector3& lookDirection,
                       float invMaxDistSq, int mask, bool acceptUncategorised);

    float MinLookTime() const { return mMinLookTime; }
    float MaxLookTime() const { return mMaxLookTime; }
    float RefractoryPeriod() const { return mRefractoryPeriod; }
    float CosMaxViewAngle() const { return mCosMaxViewAngle; }
    int CategoryFlags() const { return mCategoryFlags; }
    const CharEyeDartRuleset* GetDartRulesetOverride() const { return mDartRules; }
    float MinTargetDist(float usual) const { return mOverridesMinTargetDist ? mMinTargetDist : usual; }

    void Highlight() override;

private:
    void SyncMaxViewAngle();
    static bool SyncFlags(CharInterest& interest, DataNode& value, DataArray* path, int index, PropOp op);

    float mMaxViewAngle = 20; // degrees to each side
    float mCosMaxViewAngle;
    float mPriority = 1;
    float mMinLookTime = 1, mMaxLookTime = 3; // seconds
    float mRefractoryPeriod = 6.1f;           // seconds from a look's start in which there isn't another
    ObjPtr<CharEyeDartRuleset> mDartRules{this};
    int mCategoryFlags = 0;
    bool mOverridesMinTargetDist = false;
    float mMinTargetDist = 35;
};

// Categories as a property: a number, and behind it a single one, by its bit or as BIT_ with the name of a
// macro.
bool SyncInterestCategories(int& flags, DataNode& value, DataArray* path, int index, PropOp op);
