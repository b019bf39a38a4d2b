#include "render/TransArray.h"

#include "core/Record.h"
#include "core/Trig.h"

#include <algorithm>
#include <cmath>

namespace {

constexpr int kTransArrayRevision = 0;

void SetByKeys(const Keys<float, float>& keys, float frame, float& value) { keys.AtFrame(frame, value); }
void SetByKeys(const Keys<float, float>& keys, float frame, int& value) {
    if (keys.empty()) return;
    float keyed = 0;
    keys.AtFrame(frame, keyed);
    value = Truncate(keyed);
}

// The place of one of several positions about 0.
float AxisPos(int index, int count, float spacing) { return (index - (count - 1.0f) * 0.5f) * spacing; }

} // namespace

// ---- Layouts

void TransLayout::Update(float frame, const Transform& base, const ObjPtrList<RndTransformable>& targets) {
    SetFrame(frame);
    int index = 0;
    for (RndTransformable* target : targets) {
        Transform slot;
        MakeTransform(index++, targets.size(), slot);
        Multiply(slot, base, slot);
        if (target) target->SetLocalXfm(slot);
    }
}

void GridLayout::SetFrame(float frame) {
    SetByKeys(mRowKeys, frame, mRows);
    SetByKeys(mColKeys, frame, mCols);
    SetByKeys(mRowSpacingKeys, frame, mRowSpacing);
    SetByKeys(mColSpacingKeys, frame, mColSpacing);
}

float GridLayout::EndFrame() const {
    return std::max({mRowKeys.LastFrame(), mColKeys.LastFrame(), mRowSpacingKeys.LastFrame(),
                     mColSpacingKeys.LastFrame()});
}

void GridLayout::MakeTransform(int index, int, Transform& slot) {
    slot.Reset();
    if (mRows == 0 || mCols == 0) return;
    slot.v.x = AxisPos(index % mCols, mCols, mColSpacing);
    slot.v.y = AxisPos(index / mCols, mRows, mRowSpacing);
}

void RingLayout::SetFrame(float frame) { SetByKeys(mRadiusKeys, frame, mRadius); }
float RingLayout::EndFrame() const { return mRadiusKeys.LastFrame(); }

void RingLayout::MakeTransform(int index, int count, Transform& slot) {
    const int place = mInvertOrder ? count - 1 - index : index;
    const float angle = 2 * kPi * place / count;
    slot.Reset();
    slot.v = {mRadius * std::sin(angle), mRadius * std::cos(angle), 0};
    if (!mRotate) return;
    const float s = Sine(angle), c = Cosine(angle);
    slot.m.Set(c, s, 0, -s, c, 0, 0, 0, 1);
}

void TnmLayout::SetFrame(float frame) { SetByKeys(mOffsetKeys, frame, mOffset); }
float TnmLayout::EndFrame() const { return mOffsetKeys.LastFrame(); }

void TnmLayout::MakeTransform(int index, int count, Transform& slot) {
    slot.Reset();
    if (!mTransAnim) return;
    const float part = static_cast<float>(index) / count;
    mTransAnim->MakeTransform(mOffset + mStart + part * (mEnd - mStart), slot, true, 1);
}

// ---- Script face

static bool PropSync(Key<float>& key, DataNode& value, DataArray* path, int index, PropOp op) {
    static const Properties<Key<float>> sProperties = {{"frame", &Key<float>::frame},
                                                       {"value", &Key<float>::value}};
    return sProperties.Sync(key, value, path, index, op);
}

// A key that is new or moved goes to its place in time.
static bool PropSync(Keys<float, float>& keys, DataNode& value, DataArray* path, int index, PropOp op) {
    std::vector<Key<float>>& list = keys;
    const bool found = PropSync(list, value, path, index, op);
    std::ranges::stable_sort(list, {}, &Key<float>::frame);
    return found;
}

template <auto Layout, auto Field>
bool RndTransArray::SyncIn(RndTransArray& self, DataNode& value, DataArray* path, int index, PropOp op) {
    return PropSync(self.*Layout.*Field, value, path, index, op);
}

const Messages<RndTransArray> RndTransArray::kMessages = {};

const Properties<RndTransArray> RndTransArray::kProperties = {
    {"targets", &RndTransArray::mTargets},
    {"rows", SyncIn<&RndTransArray::mGrid, &GridLayout::mRows>},
    {"cols", SyncIn<&RndTransArray::mGrid, &GridLayout::mCols>},
    {"row_spacing", SyncIn<&RndTransArray::mGrid, &GridLayout::mRowSpacing>},
    {"col_spacing", SyncIn<&RndTransArray::mGrid, &GridLayout::mColSpacing>},
    {"row_keys", SyncIn<&RndTransArray::mGrid, &GridLayout::mRowKeys>},
    {"col_keys", SyncIn<&RndTransArray::mGrid, &GridLayout::mColKeys>},
    {"row_spacing_keys", SyncIn<&RndTransArray::mGrid, &GridLayout::mRowSpacingKeys>},
    {"col_spacing_keys", SyncIn<&RndTransArray::mGrid, &GridLayout::mColSpacingKeys>},
    {"radius", SyncIn<&RndTransArray::mRing, &RingLayout::mRadius>},
    {"rotate", SyncIn<&RndTransArray::mRing, &RingLayout::mRotate>},
    {"invert_order", SyncIn<&RndTransArray::mRing, &RingLayout::mInvertOrder>},
    {"radius_keys", SyncIn<&RndTransArray::mRing, &RingLayout::mRadiusKeys>},
    {"trans_anim", SyncIn<&RndTransArray::mTnm, &TnmLayout::mTransAnim>},
    {"start", SyncIn<&RndTransArray::mTnm, &TnmLayout::mStart>},
    {"end", SyncIn<&RndTransArray::mTnm, &TnmLayout::mEnd>},
    {"offset", SyncIn<&RndTransArray::mTnm, &TnmLayout::mOffset>},
    {"offset_keys", SyncIn<&RndTransArray::mTnm, &TnmLayout::mOffsetKeys>},
};

// ---- The array

void RndTransArray::SetTypeDef(DataArray* def) {
    static const Symbol kGrid("grid"), kRing("ring"), kTransAnim("trans_anim");
    Yrn::Object::SetTypeDef(def);
    const Symbol type = Type();
    mLayout = nullptr;
    if (type == kGrid) mLayout = &mGrid;
    if (type == kRing) mLayout = &mRing;
    if (type == kTransAnim) mLayout = &mTnm;
}

void RndTransArray::SetFrame(float frame, float blend) {
    RndAnimatable::SetFrame(frame, blend);
    UpdateLayout();
}

void RndTransArray::UpdateLayout() {
    if (mLayout) mLayout->Update(GetFrame(), WorldXfm(), mTargets);
}

void RndTransArray::SyncRecord(Record& record) {
    SyncAnimRevision(record, kTransArrayRevision);
    Yrn::Object::SyncRecord(record);
    RndAnimatable::SyncRecord(record);
    RndTransformable::SyncRecord(record);
    record(mTargets);
    record(mGrid.mRows, mGrid.mCols, mGrid.mRowSpacing, mGrid.mColSpacing);
    record(mGrid.mRowKeys, mGrid.mColKeys, mGrid.mRowSpacingKeys, mGrid.mColSpacingKeys);
    record(mRing.mRadius, mRing.mRotate, mRing.mInvertOrder, mRing.mRadiusKeys);
    record(mTnm.mTransAnim, mTnm.mStart, mTnm.mEnd, mTnm.mOffset, mTnm.mOffsetKeys);
}

void RndTransArray::Copy(const Yrn::Object* from, CopyType type) {
    Yrn::Object::Copy(from, type);
    RndAnimatable::Copy(from, type);
    RndTransformable::Copy(from, type);
    const auto* other = dynamic_cast<const RndTransArray*>(from);
    if (!other) return;
    mTargets = other->mTargets;
    mGrid = other->mGrid;
    mRing = other->mRing;
    mTnm = other->mTnm;
}
