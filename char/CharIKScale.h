#pragma once
// Fits clips made for one body to another one of different height. Whoever reshapes a figure has the height
// of a bone taken before and after; each frame the height that clips give it is stretched as much.

#include "char/CharPollable.h"
#include "char/CharWeightable.h"
#include "core/ObjPtrList.h"
#include "render/Trans.h"

class CharIKScale : public CharWeightable, public CharPollable {
    OBJECT_CLASS(CharIKScale, "CharIKScale", CharWeightable);
    OBJECT_RECORD(CharIKScale, 3, Yrn::Object, CharWeightable);

public:
    void CaptureBefore();
    void CaptureAfter();

    void Poll() override;
    void PollDeps(std::list<Yrn::Object*>& changedBy, std::list<Yrn::Object*>& change) override;

    void Replace(Yrn::Object* from, Yrn::Object* to) override { CharWeightable::Replace(from, to); }

private:
    float FindWeight() const;
    Vector3 Stretched(float weight) const;

    ObjPtr<RndTransformable> mDest{this};
    float mScale = 1;                                     // between the captures, the height before
    ObjPtrList<RndTransformable> mSecondaryTargets{this}; // moved by what the weight holds back
    // By itself the weight goes from 0 at the lower of these heights to 1 at the other.
    bool mAutoWeight = false;
    float mBottomHeight = 0, mTopHeight = 0;
};
