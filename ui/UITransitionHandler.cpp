#include "ui/UITransitionHandler.h"

#include "core/Record.h"

const Messages<UITransitionHandler> UITransitionHandler::kMessages = {};
const Properties<UITransitionHandler> UITransitionHandler::kProperties = {
    {"in_anim", &UITransitionHandler::mInAnim},
    {"out_anim", &UITransitionHandler::mOutAnim},
};

// One that was deleted or taken away while it played has stopped.
static bool IsPlaying(RndAnimatable* anim) { return anim && anim->IsAnimating(); }

UITransitionHandler::~UITransitionHandler() {
    if (mInAnim) mInAnim->StopAnimation();
    if (mOutAnim) mOutAnim->StopAnimation();
}

void UITransitionHandler::StartValueChange() {
    mChangePending = true;
    switch (mState) {
    case kEmpty:
        return FinishValueChange();
    case kShown:
        if (!mInAnim) return FinishValueChange();
        mInAnim->Animate(0, false, 0);
        mState = kIn;
        break;
    case kOut:
        if (mOutStarted) return FinishValueChange();
        if (mOutAnim)
            mOutAnim->Animate(mOutAnim->GetFrame(), mOutAnim->StartFrame(), mOutAnim->Units(), 0, 0);
        mState = kOutRewound;
        break;
    case kIn:
    case kOutRewound:
        break; // the change is shown when the animation ends
    }
}

bool UITransitionHandler::IsReadyToChange() const {
    switch (mState) {
    case kEmpty:
    case kShown:
        return true;
    case kIn:
        return !IsPlaying(mInAnim);
    case kOutRewound:
        return !IsPlaying(mOutAnim);
    case kOut:
        break;
    }
    return false;
}

void UITransitionHandler::FinishValueChange() {
    if (IsEmptyValue()) {
        mState = kEmpty;
    } else if (mOutAnim) {
        mOutStarted = true;
        mOutAnim->Animate(0, false, 0);
        mState = kOut;
    } else {
        mState = kShown;
    }
    mChangePending = false;
}

void UITransitionHandler::UpdateHandler() {
    mOutStarted = false;
    if (mChangePending && IsReadyToChange()) FinishValueChange();
    if (mState == kOut && !IsPlaying(mOutAnim)) mState = kShown;
}

void UITransitionHandler::SyncHandlerData(Record& record) { record(mInAnim, mOutAnim); }

void UITransitionHandler::CopyHandlerData(const UITransitionHandler* from) {
    mInAnim = from->mInAnim;
    mOutAnim = from->mOutAnim;
}
