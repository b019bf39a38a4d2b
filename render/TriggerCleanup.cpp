// Tidies the triggers of a directory for authors: event names in one spelling, filters that only one trigger
// uses folded into it, and triggers for the same events merged into one.
#include "core/Contains.h"
#include "core/FileUtil.h"
#include "render/AnimFilter.h"
#include "render/EventTrigger.h"

#include <algorithm>

void EventTrigger::NormalizeEvents() {
    UnregisterEvents();
    for (Symbol& event : mTriggerEvents) {
        std::string name(event.Str());
        FileNormalizePath(name.data());
        event = Symbol(name.c_str());
    }
    RegisterEvents();
}

void EventTrigger::FoldFilters() {
    std::vector<RndAnimFilter*> folded;
    for (Anim& entry : mAnims) {
        auto* const filter = dynamic_cast<RndAnimFilter*>(entry.mAnim.Ptr());
        if (!filter || filter->GetType() == RndAnimFilter::kShuttle) continue;
        const bool shared = std::ranges::any_of(
            filter->Refs(), [this](ObjRef* ref) { return ref->RefOwner() && ref->RefOwner() != this; });
        if (shared) continue;
        entry.mAnim = filter->GetAnim();
        entry.mEnable = true;
        entry.mRate = filter->GetRate();
        entry.mStart = filter->Start();
        entry.mEnd = filter->End();
        entry.mPeriod = filter->Period();
        entry.mScale = filter->Speed();
        entry.mType = filter->GetType() == RndAnimFilter::kLoop ? "loop" : "range";
        if (!Contains(folded, filter)) folded.push_back(filter);
    }
    for (const RndAnimFilter* filter : folded) delete filter;
}

bool EventTrigger::ListensAs(const EventTrigger& other) const {
    return mTriggerEvents == other.mTriggerEvents && mEnableEvents == other.mEnableEvents &&
           mDisableEvents == other.mDisableEvents && mWaitForEvents == other.mWaitForEvents;
}

// The other's entries come behind, the last one first; whoever referred to it refers to this one.
void EventTrigger::Merge(EventTrigger& other) {
    const auto append = [](auto& to, auto& from) {
        for (; !from.empty(); from.pop_back()) to.push_back(from.back());
    };
    append(mAnims, other.mAnims);
    append(mSounds, other.mSounds);
    append(mShows, other.mShows);
    mUnpauseMovies.mUnpauseDelay = other.mUnpauseMovies.mUnpauseDelay;
    append(mUnpauseMovies.mMovies, other.mUnpauseMovies.mMovies);
    append(mHideDelays, other.mHideDelays);
    append(mProxyCalls, other.mProxyCalls);
    other.UnregisterEvents(); // this one listens already
    other.ReplaceRefs(this);
    if (mNextLink == this) mNextLink = nullptr;
}

DataNode EventTrigger::Cleanup(DataArray* command) {
    std::vector<EventTrigger*> triggers;
    for (ObjDirItr<EventTrigger> trigger(dynamic_cast<ObjectDir*>(command->GetObj(1)), true); trigger;
         ++trigger)
        triggers.push_back(trigger);
    for (EventTrigger* trigger : triggers) {
        trigger->NormalizeEvents();
        trigger->FoldFilters();
    }
    for (std::size_t a = 0; a < triggers.size(); ++a) {
        for (std::size_t b = a + 1; b < triggers.size();) {
            EventTrigger* const other = triggers[b];
            if (!triggers[a]->ListensAs(*other)) {
                ++b;
                continue;
            }
            triggers[a]->Merge(*other);
            triggers.erase(triggers.begin() + b);
            delete other;
        }
    }
    return 0;
}
