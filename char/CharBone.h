#pragma once
// What a skeleton says about a bone: which channels it has, and in which contexts clips move them. A context
// is a bit, such as the body's or the face's. The bone's own transform is its place at rest.

#include "char/CharBones.h"
#include "core/ObjPtrList.h"
#include "render/Trans.h"

class CharBone : public RndTransformable {
    OBJECT_CLASS(CharBone, "CharBone", RndTransformable);
    OBJECT_RECORD(CharBone, 8, Yrn::Object, RndTransformable);

public:
    struct WeightContext {
        int context = 0;
        float weight = 0;
    };

    // Its channels in these contexts, each with its weight there.
    void StuffBones(std::list<CharBones::Bone>& bones, int context) const;
    float GetWeight(int context) const;
    bool UsedIn(int context) const;
    void ClearContext(int mask);
    bool Used() const { return UsedIn(-1); }
    bool UsedRecurse() const; // whether it, a bone that aims at it or one below it is

    int PositionContext() const { return mPositionContext; }
    int ScaleContext() const { return mScaleContext; }
    int RotationContext() const { return mRotationContext; }
    CharBones::Type Rotation() const { return mRotation; } // its kind; kChannelEnd when it has none
    CharBone* Target() const { return mTarget; }
    void AddPositionContext(int context) { mPositionContext |= context; }
    void AddScaleContext(int context) { mScaleContext |= context; }
    void AddRotation(CharBones::Type rotation, int context);
    void SetTarget(CharBone* target) { mTarget = target; }

private:
    void LoadOldFields(Record& record, int revision);
    DataNode ContextFlags();
    void CheckRotation();

    int mPositionContext = 0;
    int mScaleContext = 0;
    CharBones::Type mRotation = CharBones::kChannelEnd;
    int mRotationContext = 0;
    ObjPtr<CharBone> mTarget{this};
    std::vector<WeightContext> mWeights; // the first that fits counts
};

bool PropSync(CharBone::WeightContext& weight, DataNode& value, DataArray* path, int index, PropOp op);
BinStream& operator<<(BinStream& stream, const CharBone::WeightContext& weight);
BinStream& operator>>(BinStream& stream, CharBone::WeightContext& weight);
