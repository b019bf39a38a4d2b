#pragma once
// Lays objects out around itself: on a grid, on a ring or along a transform animation, as its type says. What
// the layout is made of can be keyed. The objects are placed when its frame is set.

#include "core/ObjPtrList.h"
#include "render/Draw.h"
#include "render/TransAnim.h"

// Where the objects stand, as seen from the array.
class TransLayout {
public:
    virtual ~TransLayout() = default;

    void Update(float frame, const Transform& base, const ObjPtrList<RndTransformable>& targets);
    virtual void SetFrame(float frame) = 0; // takes what is keyed from the keys
    virtual float EndFrame() const = 0;
    virtual void MakeTransform(int index, int count, Transform& slot) = 0;
};

// In rows from the lowest x and y, about the middle.
struct GridLayout : TransLayout {
    void SetFrame(float frame) override;
    float EndFrame() const override;
    void MakeTransform(int index, int count, Transform& slot) override;

    int mRows = 5, mCols = 5;
    float mRowSpacing = 50, mColSpacing = 50;
    Keys<float, float> mRowKeys, mColKeys, mRowSpacingKeys, mColSpacingKeys;
};

// From +y towards +x.
struct RingLayout : TransLayout {
    void SetFrame(float frame) override;
    float EndFrame() const override;
    void MakeTransform(int index, int count, Transform& slot) override;

    float mRadius = 50;
    bool mRotate = false; // turns each object by as much as it stands round the ring
    bool mInvertOrder = false;
    Keys<float, float> mRadiusKeys;
};

// At frames from the start up to the end, all moved on by the offset.
struct TnmLayout : TransLayout {
    explicit TnmLayout(Yrn::Object* owner) : mTransAnim(owner) {}

    void SetFrame(float frame) override;
    float EndFrame() const override;
    void MakeTransform(int index, int count, Transform& slot) override;

    ObjPtr<RndTransAnim> mTransAnim;
    float mStart = 0, mEnd = 1, mOffset = 0;
    Keys<float, float> mOffsetKeys;
};

class RndTransArray : public RndAnimatable, public RndTransformable, public virtual RndHighlightable {
    OBJECT_CLASS(RndTransArray, "TransArray", RndAnimatable, RndTransformable);

public:
    void SetFrame(float frame, float blend) override;
    float EndFrame() override { return mLayout ? mLayout->EndFrame() : 0; }
    void UpdateLayout();
    GridLayout& Grid() { return mGrid; }
    RingLayout& Ring() { return mRing; }
    TnmLayout& Tnm() { return mTnm; }

    void SetTypeDef(DataArray* def) override;
    void SyncRecord(Record& record) override;
    void Copy(const Yrn::Object* from, CopyType type) override;

private:
    template <auto Layout, auto Field>
    static bool SyncIn(RndTransArray& self, DataNode& value, DataArray* path, int index, PropOp op);

    ObjPtrList<RndTransformable> mTargets{this};
    TransLayout* mLayout = nullptr; // one of these, or none
    GridLayout mGrid;
    RingLayout mRing;
    TnmLayout mTnm{this};
};
