#include "meta/shell/RovuLabel.h"

#include "core/Locale.h"
#include "core/Record.h"
#include "core/Task.h"
#include "render/Text.h"
#include "ui/UI.h"
#include "ui/UIMsgs.h"

#include <algorithm>

constexpr int kRovuLabelRevision = 17; // 17: the animations

const Messages<RovuLabel> RovuLabel::kMessages = {
    {"start_count", &RovuLabel::Count},
    {"finish_count", &RovuLabel::FinishCount},
};
const Properties<RovuLabel> RovuLabel::kProperties = {};

void RovuLabel::Init() {
    if (TheUI) TheUI->InitResources(StaticClassName());
    Register<RovuLabel>();
}

// ---- Changes of the text

void RovuLabel::SetDisplayText(const char* text, bool clearToken) {
    mPendingText = text;
    mPendingClearsToken = clearToken;
    StartValueChange();
}

void RovuLabel::FinishValueChange() {
    UILabel::SetDisplayText(mPendingText.c_str(), mPendingClearsToken);
    UITransitionHandler::FinishValueChange();
}

void RovuLabel::Poll() {
    UIComponent::Poll();
    PollCount();
    UpdateHandler();
}

// ---- Counting

static double NowMs() { return TheTaskMgr.UISeconds() * 1000.0; }

void RovuLabel::Count(int from, int to, float durationMs, Symbol token) {
    const double now = NowMs();
    mCount = Counting{from, to, now, now + durationMs, token};
}

void RovuLabel::ShowCount(int value, Symbol token) { SetTokenFmt(token, LocalizeSeparatedInt(value)); }

void RovuLabel::FinishCount() {
    if (!mCount) return;
    const Counting count = *mCount;
    mCount.reset();
    ShowCount(count.mTo, count.mToken);
}

void RovuLabel::PollCount() {
    if (!mCount) return;
    const double now = NowMs();
    if (now < mCount->mBegin) { // the interface's clock has started again
        mCount->mEnd -= mCount->mBegin - now;
        mCount->mBegin = now;
    }
    const Counting count = *mCount;
    if (now > count.mEnd) {
        FinishCount();
        TellUI(RovuLabelCountDoneMsg(this));
        return;
    }
    const double length = count.mEnd - count.mBegin;
    const double done = length > 0 ? (now - count.mBegin) / length : 0;
    ShowCount(static_cast<int>(count.mFrom + (double(count.mTo) - count.mFrom) * done), count.mToken);
}

Symbol RovuLabelCountDoneMsg::Type() {
    static const Symbol sType("count_done");
    return sType;
}

RovuLabelCountDoneMsg::RovuLabelCountDoneMsg(RovuLabel* label) : Message(Type(), DataNode(label)) {}

// ---- The record. Until revision 16 it repeated more and more of what is the base's now.

void SkipInts(Record& record, int count) {
    while (count-- > 0) record.Skip<int>();
}

void SkipOldTextComponent(Record& record) {
    int revision = 0, colors = 4;
    record(revision);
    if (revision > 2) return;
    if (revision < 1) SkipInts(record, 4);
    Symbol kind;
    record(kind);
    if (kind != Symbol("custom_colors")) return;
    if (revision == 2) record(colors);
    while (colors-- > 0 && !record.Stream().Fail()) record.Skip<int>();
}

void RovuLabel::SyncRecord(Record& record) {
    const int revision = record.Revision(kRovuLabelRevision);
    if (revision < 11)
        LoadOldest(record, revision);
    else
        UILabel::SyncRecord(record);
    if (revision >= 11 && revision < 15) LoadOld(record, revision);
    if (revision == 15) SkipOldTextComponent(record);
    if (revision >= 17) SyncHandlerData(record);
}

void RovuLabel::LoadOld(Record& record, int revision) {
    bool allCaps = false;
    if (revision < 14) {
        record(mFitType, mWidth, mHeight);
        if (mFitType == kFitWrap) mWidth = mHeight = 0;
    }
    if (revision < 13) record(mLeading, mAlignment);
    SkipInts(record, 4);
    if (revision < 13) {
        record(allCaps, mKerning, mTextSize);
        mCapsMode = allCaps ? RndText::kCapsUpper : RndText::kCapsKeep;
    }
    if (revision < 14) record.Skip<int>();
    record.Skip<Yrn::Color>();
}

void RovuLabel::LoadOldest(Record& record, int revision) {
    Symbol type, token;
    bool fits = false, allCaps = false;
    if (revision <= 6) {
        RndTransformable::SyncRecord(record);
        RndDrawable::SyncRecord(record);
    } else {
        UILabel::SyncRecord(record);
    }
    if (revision <= 5) mFitType = kFitWrap;
    if (revision >= 6 && revision <= 9) {
        record(fits, mWidth, mHeight);
        mFitType = fits ? kFitStretch : kFitWrap;
    }
    if (revision == 10) record(mFitType, mWidth, mHeight);
    if (revision < 8 && mFitType == kFitStretch) DirtyLocalXfm().m = Yrn::Matrix3();
    if (revision >= 5) record(mLeading);
    if (revision >= 4) record(mAlignment);
    if (revision < 2) SkipInts(record, 4);
    if (revision <= 6) {
        record(type);
        SetType(type);
    }
    if (revision >= 1) record(allCaps);
    mCapsMode = allCaps ? RndText::kCapsUpper : RndText::kCapsKeep;
    if (revision <= 6) {
        record(token);
        SetTextToken(token);
    }
    if (revision < 10) record.Skip<int>();
    if (revision >= 9) record.Skip<Yrn::Color>();
    if (revision >= 10) record(mKerning, mTextSize);
}

void RovuLabel::Copy(const Yrn::Object* from, CopyType type) {
    UILabel::Copy(from, type);
    if (const auto* other = dynamic_cast<const RovuLabel*>(from)) CopyHandlerData(other);
}
