#include "render/EventTrigger.h"

#include "core/Config.h"
#include "core/Contains.h"
#include "core/DataFunc.h"
#include "core/DataUtl.h"
#include "core/Rand.h"
#include "render/Visit.h"

#include <unordered_set>

// ---- Script face

const Messages<EventTrigger> EventTrigger::kMessages = {
    {"trigger", &EventTrigger::OnTrigger},
    {"enable", [](EventTrigger& self) { self.mEnabled = true; }},
    {"disable", [](EventTrigger& self) { self.mEnabled = false; }},
    {"wait_for",
     [](EventTrigger& self) {
         if (self.mWaiting) self.Trigger();
     }},
    {"proxy_calls", &EventTrigger::OnProxyCalls},
    {"supported_events",
     [](EventTrigger& self) {
         DataArray* const events = self.SupportedEvents();
         return events ? DataNode(events, kDataArray) : DataNode(DataArrayPtr());
     }},
    {"basic_cleanup", &EventTrigger::BasicReset},
};

const Properties<EventTrigger> EventTrigger::kProperties = {
    {"trigger_events", SyncEvents<&EventTrigger::mTriggerEvents>},
    {"enable_events", SyncEvents<&EventTrigger::mEnableEvents>},
    {"disable_events", SyncEvents<&EventTrigger::mDisableEvents>},
    {"wait_for_events", SyncEvents<&EventTrigger::mWaitForEvents>},
    {"anims", &EventTrigger::mAnims, &EventTrigger::CheckAnims},
    {"proxy_calls", &EventTrigger::mProxyCalls},
    {"sounds", &EventTrigger::mSounds},
    {"shows", &EventTrigger::mShows},
    {"unpause_movies", &EventTrigger::mUnpauseMovies},
    {"hide_delays", &EventTrigger::mHideDelays},
    {"next_link", &EventTrigger::NextLink, &EventTrigger::SetNextLink},
    {"trigger_order", &EventTrigger::mTriggerOrder},
};

namespace {

using Anim = EventTrigger::Anim;
using ProxyCall = EventTrigger::ProxyCall;
using HideDelay = EventTrigger::HideDelay;
using UnpauseMovieInfo = EventTrigger::UnpauseMovieInfo;

const Properties<Anim> kAnimProperties = {
    {"anim", [](Anim& entry) { return entry.mAnim.Ptr(); },
     [](Anim& entry, const DataNode& value) {
         entry.mAnim = dynamic_cast<RndAnimatable*>(value.GetObj());
         EventTrigger::ResetAnim(entry);
     }},
    {"blend", &Anim::mBlend},
    {"wait", &Anim::mWait},
    {"delay", &Anim::mDelay},
    {"enable", &Anim::mEnable},
    {"rate", &Anim::mRate, &Anim::CheckRate},
    {"start", &Anim::mStart},
    {"end", &Anim::mEnd},
    {"scale", &Anim::mScale},
    {"period", &Anim::mPeriod},
    {"type", &Anim::mType},
};

const Properties<ProxyCall> kProxyCallProperties = {
    {"proxy", [](ProxyCall& entry) { return entry.mProxy.Ptr(); },
     [](ProxyCall& entry, const DataNode& value) {
         entry.mProxy = dynamic_cast<ObjectDir*>(value.GetObj());
         entry.mCall = Symbol(); // it was chosen from what the old one handles
     }},
    {"call", &ProxyCall::mCall},
    {"event", &ProxyCall::mEvent},
};

const Properties<HideDelay> kHideDelayProperties = {
    {"hide", &HideDelay::mHide},
    {"delay", &HideDelay::mDelay},
};

const Properties<UnpauseMovieInfo> kUnpauseMovieProperties = {
    {"unpause_delay", &UnpauseMovieInfo::mUnpauseDelay},
    {"movies", &UnpauseMovieInfo::mMovies},
};

MsgSource* EventSource(const Yrn::Object& object) { return dynamic_cast<MsgSource*>(object.Dir()); }

} // namespace

bool PropSync(Anim& entry, DataNode& value, DataArray* path, int index, PropOp op) {
    return kAnimProperties.Sync(entry, value, path, index, op);
}
bool PropSync(ProxyCall& entry, DataNode& value, DataArray* path, int index, PropOp op) {
    return kProxyCallProperties.Sync(entry, value, path, index, op);
}
bool PropSync(HideDelay& entry, DataNode& value, DataArray* path, int index, PropOp op) {
    return kHideDelayProperties.Sync(entry, value, path, index, op);
}
bool PropSync(UnpauseMovieInfo& info, DataNode& value, DataArray* path, int index, PropOp op) {
    return kUnpauseMovieProperties.Sync(info, value, path, index, op);
}

template <EventTrigger::Events EventTrigger::*Field>
bool EventTrigger::SyncEvents(EventTrigger& self, DataNode& value, DataArray* path, int index, PropOp op) {
    const bool writes = op & kPropWrites;
    if (writes) self.UnregisterEvents();
    const bool found = PropSync(self.*Field, value, path, index, op);
    if (writes) self.RegisterEvents();
    return found;
}

void EventTrigger::Init() {
    Yrn::Object::Register<EventTrigger>();
    DataRegisterFunc("cleanup_triggers", Cleanup);
}

// ---- Events

struct EventTrigger::EventHandler {
    Events EventTrigger::*mEvents;
    const char* mHandler;
};

void EventTrigger::RegisterEvents() {
    constexpr EventHandler kHandlers[] = {{&EventTrigger::mTriggerEvents, "trigger"},
                                          {&EventTrigger::mEnableEvents, "enable"},
                                          {&EventTrigger::mDisableEvents, "disable"},
                                          {&EventTrigger::mWaitForEvents, "wait_for"}};
    MsgSource* const source = EventSource(*this);
    if (!source) return;
    for (const EventHandler& handler : kHandlers)
        for (const Symbol event : this->*handler.mEvents) source->AddSink(this, event, handler.mHandler);
    mEnabled = true;
}

void EventTrigger::UnregisterEvents() {
    MsgSource* const source = EventSource(*this);
    if (!source) return;
    for (const Events* events : {&mTriggerEvents, &mEnableEvents, &mDisableEvents, &mWaitForEvents})
        for (const Symbol event : *events) source->RemoveSink(this, event);
}

DataNode EventTrigger::OnTrigger(Args) {
    if (!mEnabled) return 0;
    if (mWaitForEvents.empty())
        Trigger();
    else
        mWaiting = true;
    return 0;
}

// ---- Firing

void EventTrigger::SetNextLink(EventTrigger* next) {
    mNextLink = next;
    if (!next) return;
    const std::vector<EventTrigger*> chain = next->Chain();
    if (Contains(chain, this)) mNextLink = nullptr;
}

// From here on. Files may close a circle, which ends where it began.
std::vector<EventTrigger*> EventTrigger::Chain() {
    std::vector<EventTrigger*> chain;
    std::unordered_set<EventTrigger*> met;
    for (EventTrigger* link = this; link && met.insert(link).second; link = link->mNextLink)
        chain.push_back(link);
    return chain;
}

void EventTrigger::Trigger() {
    mWaiting = false;
    if (!mNextLink) return TriggerSelf();
    const std::vector<EventTrigger*> chain = Chain();
    const int length = static_cast<int>(chain.size());
    Visit::Spend(length);
    mLastIndex = mTriggerOrder == kOrderSequence ? (mLastIndex + 1) % length : RandomInt(0, length);
    chain[mLastIndex]->TriggerSelf();
}

// Whom this calls may fire it again, which is refused, or delete it, which ends it.
void EventTrigger::TriggerSelf() {
    const Visit visit(*this, Visit::kEndCircles);
    if (visit.Refused()) return;
    Visit::Spend(NumEntries());
    const ObjPtr<EventTrigger> self(nullptr, this);
    if (!CallProxies()) return;
    StartAnims();
    for (Sequence* sound : mSounds)
        if (sound) sound->Play(0, 0, 0);
    Show();
    UnpauseMovies();
    Hide();
    if (TypeDef()) HandleType(Message("trigger"));
    if (self) mFired = true;
}

long EventTrigger::NumEntries() const {
    return std::ssize(mProxyCalls) + std::ssize(mAnims) + mSounds.size() + mShows.size() +
           std::ssize(mHideDelays);
}

bool EventTrigger::CallProxies() {
    struct Call {
        ObjPtr<ObjectDir> mProxy;
        Symbol mCall;
        ObjPtr<EventTrigger> mEvent;
    };
    std::vector<Call> calls; // a call may delete whom the next ones are for
    for (const ProxyCall& entry : mProxyCalls)
        if (entry.mProxy)
            calls.push_back(
                {ObjPtr(nullptr, entry.mProxy.Ptr()), entry.mCall, ObjPtr(nullptr, entry.mEvent.Ptr())});

    const ObjPtr<EventTrigger> self(nullptr, this);
    for (const Call& call : calls) {
        // A download may call what authors are offered, the handlers of the directory's type, and no more.
        if (call.mProxy && !call.mCall.Null()) {
            if (mDownloaded)
                call.mProxy->HandleType(Message(call.mCall));
            else
                call.mProxy->Send(Message(call.mCall));
        }
        if (self && call.mProxy && call.mEvent) call.mEvent->Trigger();
        if (!self) return false;
    }
    return true;
}

void EventTrigger::StartAnims() {
    for (const Anim& entry : mAnims) {
        RndAnimatable* const anim = entry.mAnim;
        if (!anim) continue;
        Keep(entry.mEnable ? anim->Animate(entry.mBlend, entry.mWait, entry.mDelay, entry.mRate, entry.mStart,
                                           entry.mEnd, entry.mPeriod, entry.mScale, entry.mType)
                           : anim->Animate(entry.mBlend, entry.mWait, entry.mDelay));
    }
}

void EventTrigger::Show() {
    for (RndDrawable* drawable : mShows) {
        if (!drawable || drawable->Showing()) continue;
        if (!mFired) mShown.push_back(drawable);
        drawable->SetShowing(true);
    }
}

void EventTrigger::UnpauseMovies() {
    const ObjPtrList<TexMovie>& listed = mUnpauseMovies.mMovies;
    if (listed.empty()) return;
    for (ObjDirItr<TexMovie> movie(Dir(), true); movie; ++movie) {
        const bool paused = listed.find(movie) == listed.end();
        SendLater(movie, Message("set_paused", int(paused)), mUnpauseMovies.mUnpauseDelay);
    }
}

void EventTrigger::Hide() {
    for (const HideDelay& entry : mHideDelays) {
        RndDrawable* const drawable = entry.mHide;
        if (!drawable || !drawable->Showing()) continue;
        if (!mFired) mHidden.push_back(drawable);
        if (entry.mDelay != 0)
            SendLater(drawable, Message("set_showing", 0), entry.mDelay);
        else
            drawable->SetShowing(false);
    }
}

void EventTrigger::SendLater(Yrn::Object* target, const Message& message, float delay) {
    auto* const task = new MessageTask(target, message);
    TheTaskMgr.Start(task, kTaskSeconds, delay);
    Keep(task);
}

void EventTrigger::Keep(Task* task) {
    Visit::Spend(32); // a task stays, and the plays of one target look for one another
    mTasks.push_back(task);
}

void EventTrigger::BasicReset() {
    if (mResetting) return;                          // triggers may lead to one another
    const Visit visit(*this, Visit::kFollowCircles); // it may be reset while it fires
    if (visit.Refused()) return;
    Visit::Spend(NumEntries());
    mResetting = true;
    mTasks.DeleteAll();
    for (RndDrawable* drawable : mShown) drawable->SetShowing(false);
    for (RndDrawable* drawable : mHidden) drawable->SetShowing(true);
    StartAnew();
    for (const ProxyCall& entry : mProxyCalls)
        if (entry.mProxy && entry.mEvent) entry.mEvent->BasicReset();
    for (Sequence* sound : mSounds)
        if (sound) sound->Stop(false);
    if (mNextLink) mNextLink->BasicReset();
    mResetting = false;
}

void EventTrigger::StartAnew() {
    mFired = false;
    mHidden.clear();
    mShown.clear();
}

// ---- For authors

void EventTrigger::Anim::CheckRate() {
    if (mRate < 0 || mRate >= RndAnimatable::kRates) mRate = RndAnimatable::kRateSong;
}

void EventTrigger::ResetAnim(Anim& entry) {
    RndAnimatable* const anim = entry.mAnim;
    if (!anim) return;
    entry.mRate = anim->GetRate();
    entry.mStart = anim->StartFrame();
    entry.mEnd = anim->EndFrame();
    entry.mPeriod = 0;
    entry.mScale = 1;
    entry.mType = anim->Loop() ? "loop" : "range";
}

DataArray* EventTrigger::SupportedEvents() {
    static const Symbol kEndgame("endgame_action");
    const DataArray* const events =
        Type() == kEndgame ? SystemConfig("objects", "EventTrigger", "types", kEndgame, "supported_events")
                           : SystemConfig("objects", "EventTrigger", "supported_events");
    return events ? events->Array(1) : nullptr;
}

// The handlers of the type of the directory that is called, for the entry that is being edited: the path to
// its "call" stands in a variable.
DataNode EventTrigger::OnProxyCalls(Args) {
    const DataArrayPtr names{DataNode(Symbol())};
    const DataArray* const edited = DataVariable("tolv_prop_path").Array();
    if (!edited || edited->Size() < 3) return DataNode(names);
    const DataArrayPtr path(edited->Clone(true, false));
    path->Node(2) = DataNode(Symbol("proxy"));
    const DataNode* const value = TryProperty(path);
    const auto* const proxy = value ? dynamic_cast<ObjectDir*>(value->GetObj()) : nullptr;
    const DataArray* const type = proxy ? proxy->TypeDef() : nullptr;
    for (int i = 1; type && i < type->Size(); ++i) {
        const DataArray* const entry = type->Type(i) == kDataArray ? type->LiteralArray(i) : nullptr;
        if (entry && entry->Type(1) == kDataCommand) names->Append(DataNode(entry->ForceSym(0)));
    }
    return DataNode(names);
}

// ---- Other objects come and go

namespace {

// Entries that point at an object follow its replacement, or go with it.
template <class Entries, class T>
void ReplaceIn(Entries& entries, ObjOwnerPtr<T> Entries::value_type::*ref, Yrn::Object* from,
               Yrn::Object* to) {
    for (auto entry = entries.begin(); entry != entries.end();) {
        const auto next = std::next(entry);
        if (((*entry).*ref).Object() == from) {
            if (to)
                (*entry).*ref = dynamic_cast<T*>(to);
            else
                entries.erase(entry);
        }
        entry = next;
    }
}

} // namespace

void EventTrigger::Replace(Yrn::Object* from, Yrn::Object* to) {
    if (!from) return;
    ReplaceIn(mAnims, &Anim::mAnim, from, to);
    ReplaceIn(mHideDelays, &HideDelay::mHide, from, to);
    ReplaceIn(mProxyCalls, &ProxyCall::mEvent, from, to);
    ReplaceIn(mProxyCalls, &ProxyCall::mProxy, from, to);
}
