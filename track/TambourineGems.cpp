#include "track/TambourineGems.h"

#include "beatmatch/TimeConversion.h"
#include "render/MultiMesh.h"
#include "render/PropAnim.h"

#include <algorithm>

namespace {

// Writes a list of instances anew in the places of the former ones.
class InstanceWriter {
public:
    InstanceWriter(VocalTrackScene& scene, const char* name) : mMultiMesh(scene.Find<RndMultiMesh>(name)) {
        if (mMultiMesh) mNext = mMultiMesh->Instances().begin();
    }
    ~InstanceWriter() {
        if (mMultiMesh) mMultiMesh->Instances().erase(mNext, mMultiMesh->Instances().end());
    }
    void Add(const Transform& xfm) {
        if (!mMultiMesh) return;
        if (mNext == mMultiMesh->Instances().end())
            mMultiMesh->Instances().emplace_back(xfm);
        else
            mNext++->xfm = xfm;
    }

private:
    RndMultiMesh* mMultiMesh;
    RndMultiMesh::InstanceList::iterator mNext;
};

} // namespace

void TambourineGems::Poll(const VocalView& view) {
    const std::vector<int>& ticks = view.player.TambourineGems();
    if (view.songMs < mLastMs) ForgetHitsFrom(ticks, view.songMs); // played again after a jump
    mLastMs = view.songMs;
    while (!mGems.empty() && mGems.front().mMs < view.pastMs) mGems.pop_front();
    const int endTick = static_cast<int>(MsToTick(view.endMs));
    for (; mNext < static_cast<int>(ticks.size()) && ticks[mNext] < endTick; ++mNext) {
        const bool hit = std::find(mHits.begin(), mHits.end(), mNext) != mHits.end();
        mGems.push_back({TickToMs(ticks[mNext]), mNext, hit ? kHit : kPending});
    }
}

void TambourineGems::Draw(const VocalView& view) const {
    InstanceWriter pending(view.scene, "tambourine_gems.mm"), missed(view.scene, "tambourine_missed.mm");
    if (mGems.empty())
        if (auto* preview = view.scene.Find<RndPropAnim>("tambourine_preview.anim")) preview->SetFrame(0, 1);
    auto* const scroller = view.scene.Find<RndTransformable>("scroller.trans");
    RndDir* const smasher = view.scene.TambourineSmasher();
    if (!scroller || !smasher) return;
    for (const Gem& gem : mGems) {
        Transform xfm = smasher->WorldXfm();
        xfm.v.x = view.X(gem.mMs) + scroller->WorldXfm().v.x;
        if (gem.mState == kPending) pending.Add(xfm);
        if (gem.mState == kMissed) missed.Add(xfm);
    }
}

void TambourineGems::Hide(VocalTrackScene& scene) const {
    InstanceWriter(scene, "tambourine_gems.mm");
    InstanceWriter(scene, "tambourine_missed.mm");
}

void TambourineGems::SetState(int number, State state) {
    for (Gem& gem : mGems)
        if (gem.mNumber == number) gem.mState = state;
}

void TambourineGems::Hit(int gem) {
    mHits.push_back(gem);
    SetState(gem, kHit);
}

void TambourineGems::Miss(int gem) { SetState(gem, kMissed); }

void TambourineGems::ForgetHitsFrom(const std::vector<int>& ticks, float ms) {
    std::erase_if(
        mHits, [&](int gem) { return gem >= static_cast<int>(ticks.size()) || TickToMs(ticks[gem]) >= ms; });
}
