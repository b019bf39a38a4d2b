#pragma once
// For components whose value changes with an animation. "in" plays before the change and hides the old value,
// "out" plays after it and shows the new one. The owner calls StartValueChange when it gets a value, shows it
// in FinishValueChange, and calls UpdateHandler in each poll.

#include "core/Face.h"
#include "core/ObjPtr.h"
#include "render/Anim.h"

class UITransitionHandler {
public:
    // Both animations, as properties of the owner.
    using ScriptFace = FaceOf<UITransitionHandler>;
    static const Messages<UITransitionHandler> kMessages;
    static const Properties<UITransitionHandler> kProperties;

    explicit UITransitionHandler(Yrn::Object* owner) : mInAnim(owner), mOutAnim(owner) {}
    virtual ~UITransitionHandler();

    RndAnimatable* GetInAnim() const { return mInAnim; }
    RndAnimatable* GetOutAnim() const { return mOutAnim; }
    void SetInAnim(RndAnimatable* anim) { mInAnim = anim; }
    void SetOutAnim(RndAnimatable* anim) { mOutAnim = anim; }
    bool HasTransitions() const { return mInAnim || mOutAnim; }

    // The change may show now. The owner applies its value and then calls this one.
    virtual void FinishValueChange();
    virtual void StartValueChange();
    void UpdateHandler();
    bool IsReadyToChange() const;
    bool ChangePending() const { return mChangePending; }

    void SyncHandlerData(Record& record);
    void CopyHandlerData(const UITransitionHandler* from);

protected:
    virtual bool IsEmptyValue() const = 0; // whether the new value shows nothing

private:
    enum State {
        kEmpty,     // nothing shows
        kShown,     // the value stands
        kIn,        // the old value goes
        kOut,       // the new value comes
        kOutRewound // it goes again, for the next one
    };

    ObjPtr<RndAnimatable> mInAnim;
    ObjPtr<RndAnimatable> mOutAnim;
    State mState = kEmpty;
    bool mChangePending = false;
    bool mOutStarted = false; // since the last UpdateHandler
};
