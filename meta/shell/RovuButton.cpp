#include "meta/shell/RovuButton.h"

#include "core/Record.h"
#include "meta/shell/RovuLabel.h"
#include "render/Font.h"
#include "render/Text.h"
#include "ui/UI.h"
#include "ui/UILabelDir.h"

#include <algorithm>

constexpr int kRovuButtonRevision = 16;

const Messages<RovuButton> RovuButton::kMessages = {
    {"skip_to_focused", &RovuButton::SkipToFocused},
    {"skip_to_unfocused", &RovuButton::SkipToUnfocused},
};
const Properties<RovuButton> RovuButton::kProperties = {};

void RovuButton::Init() {
    if (TheUI) TheUI->InitResources(StaticClassName());
    Register<RovuButton>();
}

RovuButton::RovuButton() : mNormalFont(this), mAnimTask(this) {}
RovuButton::~RovuButton() = default;

// ---- The look

static const UILabelDir* Look(const UIComponent& button) {
    return dynamic_cast<const UILabelDir*>(button.ResourceDir());
}

// A copy that changes the button's own text; none when the look has no such animation.
static void CopyAnim(std::unique_ptr<RndPropAnim>& own, const RndAnimatable* looks, RndText* looksText,
                     RndText* text) {
    if (!looks) return own.reset();
    if (!own) own = std::make_unique<RndPropAnim>();
    own->Copy(looks, Yrn::Object::kCopyFull);
    if (looksText) own->Replace(looksText, text);
}

void RovuButton::Update() {
    LabelUpdate(false, false);
    mNormalFont = TextObj()->GetFont();
    const UILabelDir* const look = Look(*this);
    if (!look) return;
    CopyAnim(mFocusAnim, look->FocusAnim(), look->TextObj(), TextObj());
    CopyAnim(mPulseAnim, look->PulseAnim(), look->TextObj(), TextObj());
    if (look->FocusFont() && GetState() == kFocused) TakeFont(look->FocusFont(), mNormalFont);
}

void RovuButton::TakeFont(RndFont* font, const RndFont* from) {
    TextObj()->SetFont(font);
    if (!font || !from || !font->GetMat() || !from->GetMat()) return;
    for (RndPropAnim* anim : {mFocusAnim.get(), mPulseAnim.get()})
        if (anim) anim->Replace(from->GetMat(), font->GetMat());
}

// ---- The focus

void RovuButton::SetState(State state) {
    const bool had = GetState() == kFocused, has = state == kFocused;
    if (state == GetState()) return;
    UIButton::SetState(state);
    if (had == has) return;
    const UILabelDir* const look = Look(*this);
    if (RndFont* const font = look ? look->FocusFont() : nullptr; font && mNormalFont) {
        if (has)
            TakeFont(font, mNormalFont);
        else
            TakeFont(mNormalFont, font);
    }
    if (!has && mPulseAnim) mPulseAnim->StopAnimation();
    if (!mFocusAnim) return;
    if (TheUI && TheUI->InTransition()) return has ? SkipToFocused() : SkipToUnfocused();
    AnimateFocus(mFocusAnim->GetFrame(), has ? mFocusAnim->EndFrame() : mFocusAnim->StartFrame(), 0.05f);
}

void RovuButton::AnimateFocus(float from, float to, float blend) {
    mAnimTask = mFocusAnim->Animate(from, to, kTaskUISeconds, 0, blend);
    mAnimStart = TheTaskMgr.UISeconds();
}

void RovuButton::SkipToFocused() {
    if (mFocusAnim) AnimateFocus(mFocusAnim->EndFrame() - 1, mFocusAnim->EndFrame(), 0);
}

void RovuButton::SkipToUnfocused() {
    if (mFocusAnim) AnimateFocus(mFocusAnim->StartFrame() + 1, mFocusAnim->StartFrame(), 0);
}

void RovuButton::StartPulseAnim() {
    static const Symbol sLoop("loop");
    mAnimTask = mPulseAnim->Animate(0.05f, false, 0, RndAnimatable::kRateUI, mPulseAnim->StartFrame(),
                                    mPulseAnim->EndFrame(), 0, 1, sLoop);
    mAnimStart = TheTaskMgr.UISeconds();
}

// ---- Drawing

void RovuButton::DrawShowing() {
    const bool focusing = mFocusAnim && mFocusAnim->IsAnimating();
    if (GetState() != kFocused || (!focusing && !mPulseAnim)) return UIButton::DrawShowing();
    if (!focusing) {
        if (!mPulseAnim->IsAnimating()) StartPulseAnim();
        return UIButton::DrawShowing();
    }
    if (!TextObj()->GetFont()) Update();
    ApplyColor();
    if (mAnimTask) mAnimTask->Poll(std::max(0.0f, TheTaskMgr.UISeconds() - mAnimStart));
    TextObj()->DrawShowing();
    if (sDebugHighlight) Highlight();
}

// ---- The record

void RovuButton::SyncRecord(Record& record) {
    const int revision = record.Revision(kRovuButtonRevision);
    if (revision < 5) {
        RndTransformable::SyncRecord(record);
        RndDrawable::SyncRecord(record);
    } else {
        UIButton::SyncRecord(record);
    }
    if (revision < 14) LoadOld(record, revision);
    if (revision == 14) SkipOldTextComponent(record);
    if (revision >= 13 && revision <= 15) record.Skip<String>(); // a mesh
}

// Before revision 14 the record repeated what is the base's now.
void RovuButton::LoadOld(Record& record, int revision) {
    Symbol type, token;
    bool fits = false, allCaps = false;
    if (revision < 8) {
        if (revision >= 3) SkipInts(record, 4);
        if (revision < 5) {
            record(type);
            SetType(type);
        }
        record(fits);
        mFitType = fits ? kFitStretch : kFitWrap;
        if (revision < 7 && fits) DirtyLocalXfm().m = Yrn::Matrix3();
        if (revision >= 1) record(allCaps);
        record(mWidth, mHeight);
        if (revision < 5) {
            record(token);
            SetTextToken(token);
        }
        if (revision >= 6) record(mAlignment);
    } else if (revision == 8) {
        record(mFitType, mWidth, mHeight, mLeading, mAlignment);
        SkipInts(record, 4);
        record(allCaps);
        record.Skip<Yrn::Color>();
        record(mKerning, mTextSize);
    } else {
        if (revision < 12) {
            record(mFitType, mWidth, mHeight);
            if (mFitType == kFitWrap) mWidth = mHeight = 0;
        }
        if (revision < 11) record(mLeading, mAlignment);
        SkipInts(record, 4);
        if (revision < 11) record(allCaps, mKerning, mTextSize);
    }
    if (revision < 12) record.Skip<int>();
    if (revision < 11) mCapsMode = allCaps ? RndText::kCapsUpper : RndText::kCapsKeep;
}
