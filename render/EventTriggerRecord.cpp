// The records of event triggers, from the first, which held several events in one object.
#include "core/FilePath.h"
#include "core/FileUtil.h"
#include "core/MakeString.h"
#include "core/Record.h"
#include "core/Utl.h"
#include "render/EventTrigger.h"

namespace {

constexpr int kMaxOldEvents = 256; // each becomes an object, for which a free name has to be found

void RemoveNullEvents(std::list<Symbol>& events) { events.remove(Symbol()); }

// Every entry by a function of its own.
template <class T, class Sync> void SyncList(Record& record, ObjList<T>& entries, Sync sync) {
    if (record.Copying()) return record.CopyWhole(entries);
    BinStream& stream = record.Stream();
    if (record.Saving()) {
        stream << static_cast<int>(entries.size());
        for (T& entry : entries) sync(entry);
        return;
    }
    entries.clear();
    for (int count = stream.ReadCount(); count > 0 && !stream.Fail(); --count) {
        entries.push_back();
        sync(entries.back());
    }
}

// A byte of a 32-bit number: the rates and orders that there are.
template <class T> void SyncByte(Record& record, T& value, int count) {
    int number = value;
    record(number);
    number &= 0xFF;
    value = static_cast<T>(number < count ? number : 0);
}

} // namespace

void EventTrigger::SyncRecord(Record& record) {
    const int revision = SyncAnimRevision(record, kTriggerRevision);
    Yrn::Object::SyncRecord(record);
    SyncFields(record, revision);
}

void EventTrigger::SyncFields(Record& record, int revision) {
    if (record.Loading()) UnregisterEvents();

    if (revision > 9) {
        record(mTriggerEvents);
    } else if (revision > 6) {
        Symbol event;
        record(event);
        mTriggerEvents.clear();
        if (!event.Null()) mTriggerEvents.push_back(event);
    }
    if (revision > 6) {
        SyncList(record, mAnims, [&](Anim& entry) { SyncAnim(record, entry, revision); });
        record(mSounds, mShows);
    }
    if (revision > 12) record(mUnpauseMovies.mUnpauseDelay, mUnpauseMovies.mMovies);
    std::vector<EventTrigger*> others; // that came out of this record
    if (revision > 8)
        SyncList(record, mHideDelays, [&](HideDelay& entry) { record(entry.mHide, entry.mDelay); });
    else if (revision > 6)
        LoadOldHides(record);
    else
        others = LoadOldEvents(record.Stream(), revision);

    if (revision > 2) record(mEnableEvents, mDisableEvents);
    if (revision > 5) record(mWaitForEvents);
    if (revision > 6) record(mNextLink);
    if (revision < 10)
        for (Events* events : {&mEnableEvents, &mDisableEvents, &mWaitForEvents}) RemoveNullEvents(*events);
    for (EventTrigger* other : others) {
        other->mEnableEvents = mEnableEvents;
        other->mDisableEvents = mDisableEvents;
        other->mWaitForEvents = mWaitForEvents;
        other->RegisterEvents();
    }
    if (revision > 7)
        SyncList(record, mProxyCalls, [&](ProxyCall& entry) { SyncProxyCall(record, entry, revision); });
    if (revision > 11) SyncByte(record, mTriggerOrder, kOrderSequence + 1);

    if (record.Copying())
        record(mDownloaded);
    else if (record.Loading())
        mDownloaded = FileIsDownloaded(FilePath::sRoot.c_str());
    if (record.Saving()) return;
    RegisterEvents();
    StartAnew();
}

void EventTrigger::SyncAnim(Record& record, Anim& entry, int revision) {
    record(entry.mAnim, entry.mBlend, entry.mWait, entry.mDelay);
    if (revision < 10) return ResetAnim(entry);
    record(entry.mEnable);
    SyncByte(record, entry.mRate, RndAnimatable::kRates);
    record(entry.mStart, entry.mEnd, entry.mPeriod, entry.mType, entry.mScale);
}

// The trigger to fire lives in the directory that is called.
void EventTrigger::SyncProxyCall(Record& record, ProxyCall& entry, int revision) {
    record(entry.mProxy, entry.mCall);
    if (revision < 11) return;
    if (record.Saving()) return record(entry.mEvent);
    ObjPtr<EventTrigger> event(this);
    event.Load(record.Stream(), true, entry.mProxy);
    entry.mEvent = event;
}

void EventTrigger::LoadOldHides(Record& record) {
    ObjPtrList<RndDrawable> hides(this);
    record(hides);
    mHideDelays.clear();
    for (RndDrawable* drawable : hides) {
        mHideDelays.push_back();
        mHideDelays.back().mHide = drawable;
    }
}

// ---- Several events in one record: each becomes a trigger of its own

std::vector<EventTrigger*> EventTrigger::LoadOldEvents(BinStream& stream, int revision) {
    std::vector<EventTrigger*> others;
    bool found;
    Yrn::Object* const sender = ReadObjectName(stream, this, nullptr, found);
    const int count = stream.ReadCount();
    if (!Dir() || count > kMaxOldEvents) { // they have to go somewhere
        stream.SetFail();
        return others;
    }
    const String base = FileGetBase(Name());
    ObjectDir* const dir = Dir();
    for (int i = 0; i < count && !stream.Fail(); ++i) {
        EventTrigger* trigger = this;
        if (i > 0) {
            trigger = New<EventTrigger>();
            trigger->SetName(NextName(Name(), dir), dir);
            others.push_back(trigger);
        }
        trigger->LoadOldEvent(stream, revision, sender, count > 1 ? base.c_str() : nullptr);
    }
    return others;
}

void EventTrigger::LoadOldEvent(BinStream& stream, int revision, Yrn::Object* sender, const char* base) {
    ObjectDir* const dir = Dir();
    Symbol event;
    stream >> event;
    mTriggerEvents.clear();
    if (!event.Null()) mTriggerEvents.push_back(event);
    if (base) SetName(NextName(MakeString("%s_%s.trig", base, event), dir), dir);

    // Several animations were alternatives: a chain, of which one is picked.
    auto* const anim = dynamic_cast<RndAnimatable*>(sender);
    int count = 0;
    if (revision < 5) {
        bool valid;
        stream >> valid;
        LoadOldAnim(stream, valid ? anim : nullptr);
    } else {
        count = stream.ReadCount();
    }
    const String name = FileGetBase(Name());
    EventTrigger* link = this;
    for (int left = count; left > 0 && !stream.Fail(); --left) {
        if (left < count) {
            EventTrigger* const next = New<EventTrigger>();
            next->SetName(MakeString("%s_%d.trig", name, left), dir);
            link->mNextLink = next;
            link = next;
        }
        link->LoadOldAnim(stream, anim);
    }

    enum { kShowSender = 1, kHideSender = 2 };
    int showMode = 0;
    stream >> showMode;
    auto* const drawable = dynamic_cast<RndDrawable*>(sender);
    if (drawable && showMode == kShowSender) mShows.push_back(drawable);
    if (drawable && showMode == kHideSender) {
        mHideDelays.push_back();
        mHideDelays.back().mHide = drawable;
    }
    float delay = 0;
    if (revision > 1) stream >> delay;
    for (Anim& entry : mAnims)
        if (entry.mAnim && entry.mAnim->Units() == kTaskSeconds) entry.mDelay += delay;
    String text;
    if (revision > 3) stream >> text;
}

void EventTrigger::LoadOldAnim(BinStream& stream, RndAnimatable* anim) {
    Record record(stream, Record::kLoad);
    Anim entry(this);
    int mode = 0;
    bool toDestination = false;
    SyncByte(record, entry.mRate, RndAnimatable::kRates);
    record(mode, entry.mStart, entry.mEnd, entry.mPeriod, entry.mBlend, toDestination, entry.mDelay);
    if (!anim) return;
    entry.mType = mode == 0 ? "range" : toDestination ? "dest" : "loop";
    entry.mAnim = anim;
    mAnims.push_back(entry);
}
