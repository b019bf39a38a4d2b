#pragma once
// Progress towards a goal as a meter that fills, with both numbers if wanted.

#include "meta/shell/RovuLabel.h"
#include "render/PropAnim.h"

#include <memory>

class MeterDisplay : public UIComponent {
    OBJECT_CLASS(MeterDisplay, "MeterDisplay", UIComponent);

public:
    static void Init();
    MeterDisplay() : mLabel(New<RovuLabel>()) {}

    void SetValues(int current, int max);
    void SetShowText(bool show);

    void Enter() override;
    void Update() override;
    void DrawShowing() override;
    void CopyMembers(const UIComponent* from, CopyType type) override;
    void SyncRecord(Record& record) override;

private:
    void UpdateDisplay();

    std::unique_ptr<RovuLabel> mLabel;
    bool mShowText = false;
    int mCurrentValue = 0, mMaxValue = 0;
    RndPropAnim* mMeterAnim = nullptr; // of the look: full at its second unit
};
