#include "meta/shell/HelpBarWidget.h"

#include "core/Contains.h"
#include "core/DataArray.h"
#include "core/Dir.h"
#include "core/MakeString.h"
#include "meta/shell/RovuLabel.h"
#include "render/Text.h"

#include <algorithm>

int HelpBarWidget::gAnimSpeed = 5;
int HelpBarWidget::gSwitchFrames = 100;

static constexpr int kOut = 100, kIn = -5; // frames of the way in; the bar waits a frame before it begins
static constexpr int kHidden = 50, kUpdated = 100; // of the way from one text to the next

HelpBarWidget::HelpBarWidget(Symbol name, int column, bool singleIcon, ObjectDir& scene)
    : mColumn(column), mSingleIcon(singleIcon), mGroup(nullptr),
      mLabel(nullptr), mIcons{ObjPtr<RovuLabel>(nullptr), ObjPtr<RovuLabel>(nullptr),
                              ObjPtr<RovuLabel>(nullptr)},
      mInAnim(nullptr), mUpdateAnim(nullptr) {
    const auto find = [&]<class T>(ObjPtr<T>& object, const char* format) {
        object = scene.TryFind<T>(MakeString(format, name.Str()));
    };
    find(mGroup, "%s.grp");
    find(mLabel, "%s_text.lbl");
    find(mInAnim, "%s_in.tnm");
    find(mUpdateAnim, "%s_update.tnm");
    if (singleIcon) {
        find(mIcons[0], "%s_icon.lbl");
    } else {
        find(mIcons[kFret], "%s_icon_fret.lbl");
        find(mIcons[kDrum], "%s_icon_drum.lbl");
        find(mIcons[kVocal], "%s_icon_vocal.lbl");
    }
    ShowAnim();
}

// ---- Texts

bool HelpBarWidget::IsEmpty(const DataNode& text) {
    const DataType type = text.Type();
    return (type == kDataSymbol || type == kDataString) && *text.LiteralStr() == '\0';
}

// The values that a text and the parts of a format have now.
static DataNode Evaluated(const DataNode& text) {
    const DataNode value = text.Value();
    return value.Type() == kDataArray ? DataNode::Adopt(value.LiteralArray()->Clone(false, true)) : value;
}

static bool IsSameText(const DataNode& a, const DataNode& b) {
    if (a.Type() != b.Type()) return false;
    if (a.Type() != kDataArray) return a == b;
    const DataArray &x = *a.LiteralArray(), &y = *b.LiteralArray();
    return std::equal(x.begin(), x.end(), y.begin(), y.end());
}

void HelpBarWidget::SetText(const DataNode& text) {
    mTextWaits = false;
    if (!mLabel) return;
    if (text.Type() == kDataSymbol) mLabel->SetTextToken(text.LiteralSym());
    if (text.Type() == kDataArray) mLabel->SetTokenFmt(text.LiteralArray());
}

void HelpBarWidget::Update(const DataNode& text, const DataNode& alternate, bool remember, bool immediate) {
    const DataNode next = Evaluated(text);
    mAlternate = Evaluated(alternate);
    mSwitchCountdown = gSwitchFrames;
    mRemembers = remember;
    if (remember) {
        mKeptText = next;
        mKeptAlternate = mAlternate;
    }
    if (IsEmpty(next)) {
        if (mShown) {
            mShown = false;
            mInTarget = kOut;
            if (immediate) {
                mInFrame = kOut;
                SetText(DataNode(Symbol()));
            }
        }
    } else {
        if (mInFrame > 90 || !mShown || immediate) {
            SetText(next);
        } else if (!IsSameText(next, mText)) {
            if (mUpdateFrame > kHidden) mUpdateFrame = kUpdated - mUpdateFrame;
            mUpdating = mTextWaits = true;
        }
        mText = next;
        mShown = true;
        mInTarget = kIn;
    }
    ShowAnim();
}

void HelpBarWidget::Restore() { Update(DataNode(mKeptText), DataNode(mKeptAlternate), false, false); }

// ---- Frames

static int MoveTowards(int frame, int target) {
    const int step = HelpBarWidget::gAnimSpeed;
    return frame < target ? std::min(frame + step, target) : std::max(frame - step, target);
}

bool HelpBarWidget::UpdateAnim() {
    if (!IsEmpty(mAlternate) && --mSwitchCountdown <= 0)
        Update(DataNode(mAlternate), DataNode(mText), mRemembers, false);
    const int inFrame = std::exchange(mInFrame, MoveTowards(mInFrame, mEnabled ? mInTarget : kOut));
    if (inFrame == mInFrame && !mUpdating) return false;

    bool changed = false;
    if (mUpdating) {
        mUpdateFrame += gAnimSpeed;
        if (mTextWaits && mUpdateFrame >= kHidden) {
            SetText(mText);
            changed = true;
        }
        if (mUpdateFrame >= kUpdated) {
            mUpdateFrame = 0;
            mUpdating = false;
        }
    }
    ShowAnim();
    return changed;
}

void HelpBarWidget::ShowAnim() {
    const int frame = std::max(mInFrame, 0);
    if (mInAnim) {
        mInAnim->SetFrame(static_cast<float>(frame), 1);
    } else {
        const float alpha = 1 - std::min(frame, 50) / 50.0f;
        if (mLabel) mLabel->SetAlpha(alpha);
        for (RovuLabel* icon : mIcons)
            if (icon) icon->SetAlpha(alpha);
    }
    if (mUpdateAnim) mUpdateAnim->SetFrame(static_cast<float>(mUpdateFrame), 1);
    if (mGroup) mGroup->SetShowing(mInFrame != kOut);
}

// ---- Icons

float HelpBarWidget::FirstIconX() const { return mIcons[0] ? mIcons[0]->LocalXfm().v.x : 0; }

void HelpBarWidget::PlaceIcon(RovuLabel* icon, bool shown, float x) {
    if (!icon) return;
    icon->SetShowing(shown);
    icon->DirtyLocalXfm().v.x = x;
}

// The icons stand in a row beside the text: before it, or on its outer side when it is centred.
void HelpBarWidget::PlaceIcons(const Icons& icons) {
    const auto& shown = icons.mShown;
    mEnabled = Contains(shown, true);
    if (!mLabel || !mIcons[0]) return;
    const int alignment = mLabel->TextObj()->GetAlignment();
    const bool centred = alignment & RndText::kCenter;
    float direction = alignment & RndText::kRight ? -1 : 1, x = FirstIconX();
    if (centred) {
        direction = mIcons[0]->TextObj()->GetAlignment() == RndText::kMiddleLeft ? 1 : -1;
        x = mLabel->LocalXfm().v.x + direction * (mLabel->TextObj()->MaxLineWidth() / 2 + 3);
    }
    if (mSingleIcon) {
        PlaceIcon(mIcons[0], true, x);
        x += direction * icons.mWidths[kVocal];
    } else {
        for (int family = 0; family < kNumFamilies; ++family) {
            PlaceIcon(mIcons[family], shown[family], x);
            if (shown[family]) x += direction * icons.mWidths[family];
        }
    }
    if (!centred) mLabel->DirtyLocalXfm().v.x = x + direction * icons.mLabelSpace;
}
