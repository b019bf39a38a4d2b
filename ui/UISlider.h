#pragma once
// Holds one of a number of steps. Its look is an animation: frame 0 shows the first step, frame 1 the last.

#include "ui/ScrollSelect.h"

class ButtonDownMsg;

class UISlider : public UIComponent, public ScrollSelect {
    OBJECT_CLASS(UISlider, "UISlider", ScrollSelect, UIComponent);

public:
    static void Init();

    int Current() const { return mCurrent; }
    virtual void SetCurrent(int step); // one that exists
    int NumSteps() const { return mNumSteps; }
    void SetNumSteps(int count);
    float Frame() const { return mNumSteps == 1 ? 0 : mCurrent / (mNumSteps - 1.0f); }
    void SetFrame(float frame);

    void Enter() override;
    void Update() override;
    void DrawShowing() override;
    RndDrawable* CollideShowing(const Segment& segment, float& distance, Plane& plane) override;
    int CollidePlane(const Plane& plane) override;

    void SyncRecord(Record& record) override;
    void Copy(const Yrn::Object* from, CopyType type) override;

private:
    RndDir* SyncSlider(); // the look, which sliders share, as this one wants it
    DataNode OnMsg(const ButtonDownMsg& press);
    bool Navigate(const ButtonDownMsg& press);

    int SelectedAux() const override { return mCurrent; }
    void SetSelectedAux(int value) override { SetCurrent(value); }

    int mCurrent = 0;
    int mNumSteps = 10;
    bool mVertical = false;
};
