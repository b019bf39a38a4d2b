#pragma once
// The game's button. With the focus it takes another font, plays the focus animation of its look and then the
// pulse; without it goes the same way back. The look's animations change the look's text and its font's
// material, which all buttons share: each button has copies of its own that change its text, and applies them
// when it is drawn.

#include "render/PropAnim.h"
#include "ui/UIButton.h"

class RndFont;

class RovuButton : public UIButton {
    OBJECT_CLASS(RovuButton, "RovuButton", UIButton);

public:
    static void Init();
    RovuButton();
    ~RovuButton() override;

    void SetState(State state) override;
    void SkipToFocused();
    void SkipToUnfocused();
    void Update() override;
    void DrawShowing() override;
    void SyncRecord(Record& record) override;

private:
    void TakeFont(RndFont* font, const RndFont* from);
    void AnimateFocus(float from, float to, float blend);
    void StartPulseAnim();
    void LoadOld(Record& record, int revision);

    ObjPtr<RndFont> mNormalFont;
    std::unique_ptr<RndPropAnim> mFocusAnim, mPulseAnim;
    ObjPtr<AnimTask> mAnimTask; // the latest play of either
    float mAnimStart = 0;       // its time, on the interface's clock
};
