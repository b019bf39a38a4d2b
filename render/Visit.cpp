#include "render/Visit.h"

#include "core/Debug.h"
#include "core/MakeString.h"
#include "core/Object.h"

#include <utility>

namespace {

const Visit* sInnermost = nullptr;
// Since the outermost began:
int sVisits = 0;
long sSteps = 0;

// Once, since the same happens again in every frame.
void NotifyTangle(const Yrn::Object& holder) {
    static bool sNotified = false;
    if (!std::exchange(sNotified, true))
        TheDebug.Notify(MakeString("%s is reached along too many ways", holder.Name()));
}

} // namespace

Visit::Visit(const Yrn::Object& holder, Circles circles)
    : mHolder(&holder), mCircles(circles), mOuter(sInnermost), mDepth(mOuter ? mOuter->mDepth + 1 : 0) {
    sInnermost = this;
    if (!mOuter) sSteps = sVisits = 0;
    if (InCircle()) {
        mRefused = true;
    } else if (mDepth >= kMaxDepth || sVisits >= kMaxVisits || sSteps >= kMaxSteps) {
        mRefused = true;
        NotifyTangle(holder);
    } else {
        ++sVisits;
    }
}

Visit::~Visit() { sInnermost = mOuter; }

void Visit::Spend(long steps) { sSteps += steps; }

bool Visit::InCircle() const {
    if (mCircles == kFollowCircles) return false;
    for (const Visit* outer = mOuter; outer; outer = outer->mOuter)
        if (outer->mHolder == mHolder && outer->mCircles == kEndCircles) return true;
    return false;
}
