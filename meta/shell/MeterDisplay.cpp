#include "meta/shell/MeterDisplay.h"

#include "core/Locale.h"
#include "core/Record.h"
#include "meta/shell/Look.h"
#include "ui/UI.h"

#include <algorithm>
#include <string>

constexpr int kMeterDisplayRevision = 1; // 1: the values

const Messages<MeterDisplay> MeterDisplay::kMessages = {};
const Properties<MeterDisplay> MeterDisplay::kProperties = {
    {"show_text", &MeterDisplay::mShowText, &MeterDisplay::UpdateDisplay},
    {"current_value", &MeterDisplay::mCurrentValue, &MeterDisplay::UpdateDisplay},
    {"max_value", &MeterDisplay::mMaxValue, &MeterDisplay::UpdateDisplay},
};

void MeterDisplay::Init() {
    Register<MeterDisplay>();
    if (TheUI) TheUI->InitResources(StaticClassName());
}

void MeterDisplay::SetValues(int current, int max) {
    mCurrentValue = std::max(current, 0);
    mMaxValue = max;
    UpdateDisplay();
}

void MeterDisplay::SetShowText(bool show) {
    mShowText = show;
    UpdateDisplay();
}

void MeterDisplay::UpdateDisplay() {
    const std::string current = LocalizeSeparatedInt(mCurrentValue);
    mLabel->SetTokenFmt("meter_progress", current.c_str(), LocalizeSeparatedInt(mMaxValue));
    mLabel->SetShowing(true);
}

void MeterDisplay::Enter() {
    UIComponent::Enter();
    UpdateDisplay();
}

void MeterDisplay::Update() {
    UIComponent::Update();
    mMeterAnim = FromLook<RndPropAnim>(*this, "meter_anim");
    TakeLabelFromLook(*this, "meter_label", *mLabel);
    UpdateDisplay();
}

void MeterDisplay::DrawShowing() {
    const float part =
        mMaxValue > 0 ? std::min(static_cast<float>(mCurrentValue) / static_cast<float>(mMaxValue), 1.0f) : 0;
    if (mMeterAnim) mMeterAnim->SetFrame(part * mMeterAnim->FramesPerUnit(), 1);
    DrawLook(*this);
    if (mShowText) DrawOwn(*this, *mLabel);
}

// ---- Copies and the record

void MeterDisplay::CopyMembers(const UIComponent* from, CopyType type) {
    UIComponent::CopyMembers(from, type);
    const auto* other = dynamic_cast<const MeterDisplay*>(from);
    if (!other) return;
    mShowText = other->mShowText;
    mCurrentValue = other->mCurrentValue;
    mMaxValue = other->mMaxValue;
}

void MeterDisplay::SyncRecord(Record& record) {
    const int revision = record.Revision(kMeterDisplayRevision);
    record(mShowText);
    if (revision >= 1) record(mCurrentValue, mMaxValue);
    UIComponent::SyncRecord(record);
}
