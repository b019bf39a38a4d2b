#include "render/Visit.h"

#include "core/Debug.h"
#include "core/MakeString.h"
#include "core/Object.h"

#include <utility>

namespace {

const Visit* sInnermost = nullptr;
int sVisits = 0; // since the outermost began

// Once, since the same happens again in every frame.
void NotifyTangle(const Yrn::Object& holder) {
    static bool sNotified = false;
    if (!std::exchange(sNotified, true))
        TheDebug.Notify(MakeString("%s lies in too many groups and scenes", holder.Name()));
}

} // namespace

Visit::Visit(const Yrn::Object& holder, Circles circles)
    : mHolder(&holder), mCircles(circles), mOuter(sInnermost), mDepth(mOuter ? mOuter->mDepth + 1 : 0) {
    sInnermost = this;
    if (!mOuter) sVisits = 0;
    if (InCircle()) {
        mRefused = true;
    } else if (mDepth >= kMaxDepth || sVisits >= kMaxVisits) {
        mRefused = true;
        NotifyTangle(holder);
    } else {
        ++sVisits;
    }
}

Visit::~Visit() { sInnermost = mOuter; }

bool Visit::InCircle() const {
    if (mCircles == kFollowCircles) return false;
    for (const Visit* outer = mOuter; outer; outer = outer->mOuter)
        if (outer->mHolder == mHolder && outer->mCircles == kEndCircles) return true;
    return false;
}
