#pragma once
// Sets off a list of things in a scene: calls into other directories, animations, sounds, films, and what is
// shown and hidden. Game code fires one by name; it also listens to events that its directory sends out.
// BasicReset takes back what it did.
//
// Triggers can be linked into a chain: firing the first one then picks one of them.

#include "core/Dir.h"
#include "core/Msg.h"
#include "core/ObjPtrList.h"
#include "core/Task.h"
#include "render/Anim.h"
#include "render/Draw.h"
#include "render/TexMovie.h"
#include "synth/Sequence.h"

#include <list>

class EventTrigger : public virtual Yrn::Object {
    OBJECT_CLASS(EventTrigger, "EventTrigger");

public:
    static constexpr int kTriggerRevision = 14;
    OBJECT_COPIES_FIELDS(EventTrigger, kTriggerRevision, Yrn::Object);

public:
    // An animation to start.
    struct Anim {
        explicit Anim(Yrn::Object* owner) : mAnim(owner) {}
        void CheckRate(); // files and scripts may say anything

        ObjOwnerPtr<RndAnimatable> mAnim;
        float mBlend = 0, mDelay = 0;
        bool mWait = false;
        bool mEnable = false; // play it as below, not as the animation says itself
        RndAnimatable::Rate mRate = RndAnimatable::kRateSong;
        float mStart = 0, mEnd = 0, mPeriod = 0, mScale = 1;
        Symbol mType{"range"};
    };
    // A message to another directory, and a trigger to fire in there.
    struct ProxyCall {
        explicit ProxyCall(Yrn::Object* owner) : mProxy(owner), mEvent(owner) {}

        ObjOwnerPtr<ObjectDir> mProxy;
        Symbol mCall;
        ObjOwnerPtr<EventTrigger> mEvent;
    };
    struct HideDelay {
        explicit HideDelay(Yrn::Object* owner) : mHide(owner) {}

        ObjOwnerPtr<RndDrawable> mHide;
        float mDelay = 0; // seconds
    };
    // Films that go on while all others of the scene pause.
    struct UnpauseMovieInfo {
        explicit UnpauseMovieInfo(Yrn::Object* owner) : mMovies(owner) {}

        float mUnpauseDelay = 0; // seconds
        ObjPtrList<TexMovie> mMovies;
    };
    enum TriggerOrder : uint8_t { kOrderRandom, kOrderSequence };

    static void Init();

    virtual void Trigger(); // this one, or one of its chain
    void TriggerSelf();
    virtual void BasicReset();

    EventTrigger* NextLink() const { return mNextLink; }
    void SetNextLink(EventTrigger* next); // none when that would lead back here

    // The names that authors are offered.
    virtual DataArray* SupportedEvents();
    // Takes the play's settings from the animation.
    static void ResetAnim(Anim& entry);

    void SyncRecord(Record& record) override;
    void Replace(Yrn::Object* from, Yrn::Object* to) override;

    // Whether its directory's events fire it.
    bool HasTriggerEvents() const { return !mTriggerEvents.empty(); }

protected:
    virtual void CheckAnims() {} // they were changed by an author
    void RegisterEvents();
    void UnregisterEvents();
    DataNode OnTrigger(Args args);
    DataNode OnProxyCalls(Args args);

    ObjList<Anim> mAnims{this};
    ObjPtrList<Task> mTasks{this}; // that are still to end
    ObjList<ProxyCall> mProxyCalls{this};
    ObjPtrList<Sequence> mSounds{this};
    ObjPtrList<RndDrawable> mShows{this};
    UnpauseMovieInfo mUnpauseMovies{this};
    ObjList<HideDelay> mHideDelays{this};

private:
    using Events = std::list<Symbol>;
    struct EventHandler;
    template <Events EventTrigger::*Field>
    static bool SyncEvents(EventTrigger& self, DataNode& value, DataArray* path, int index, PropOp op);

    std::vector<EventTrigger*> Chain();
    long NumEntries() const; // of all the lists that it goes through
    bool CallProxies();      // false when that was the end of this trigger
    void StartAnims();
    void Show();
    void UnpauseMovies();
    void Hide();
    void SendLater(Yrn::Object* target, const Message& message, float delay);
    void Keep(Task* task); // for a reset to end
    void StartAnew();

    void SyncFields(Record& record, int revision); // files and copies
    void SyncAnim(Record& record, Anim& entry, int revision);
    void SyncProxyCall(Record& record, ProxyCall& entry, int revision);
    void LoadOldHides(Record& record);
    std::vector<EventTrigger*> LoadOldEvents(BinStream& stream, int revision);
    void LoadOldEvent(BinStream& stream, int revision, Yrn::Object* sender, const char* base);
    void LoadOldAnim(BinStream& stream, RndAnimatable* anim);

    // Makes a directory's triggers tidy, for authors: {cleanup_triggers directory}.
    static DataNode Cleanup(DataArray* command);
    void NormalizeEvents();
    void FoldFilters();
    bool ListensAs(const EventTrigger& other) const;
    void Merge(EventTrigger& other);

    Events mTriggerEvents, mEnableEvents, mDisableEvents, mWaitForEvents;
    ObjPtr<EventTrigger> mNextLink{this};
    TriggerOrder mTriggerOrder = kOrderRandom;
    int mLastIndex = -1; // in the chain

    bool mEnabled = true;
    bool mWaiting = false; // fires with the next of the events it waits for
    bool mFired = false;   // since the last reset; what it hid and showed before that is what a reset undoes
    ObjPtrList<RndDrawable> mHidden{this}, mShown{this};
    bool mResetting = false;
    bool mDownloaded = false;
};

bool PropSync(EventTrigger::Anim& entry, DataNode& value, DataArray* path, int index, PropOp op);
bool PropSync(EventTrigger::ProxyCall& entry, DataNode& value, DataArray* path, int index, PropOp op);
bool PropSync(EventTrigger::HideDelay& entry, DataNode& value, DataArray* path, int index, PropOp op);
bool PropSync(EventTrigger::UnpauseMovieInfo& info, DataNode& value, DataArray* path, int index, PropOp op);
