#pragma once
// Marks the component that has the focus in its panel: it slides from one to the next, and an edge of its
// look keeps to the width of the component's text. While another panel has the focus it looks disabled.

#include "render/Trans.h"
#include "ui/UIComponent.h"

class PanelDir;
class RndMat;
class RovuLabel;

class RovuHighlight : public UIComponent {
    OBJECT_CLASS(RovuHighlight, "RovuHighlight", UIComponent);

public:
    static void Init();

    void Enter() override;
    void Exit() override;
    void Poll() override;
    void Update() override;
    void DrawShowing() override;
    RndDrawable* CollideShowing(const Segment& segment, float& distance, Plane& plane) override;
    int CollidePlane(const Plane& plane) override;
    void SyncRecord(Record& record) override;

private:
    struct Slide {
        Vector3 mFrom, mTo;
        Vector3 At(float part) const;
    };

    void OnRegisterFocus(); // as often as it is taken back
    void OnUnregisterFocus();
    DataNode OnFocusChange(Args args);
    void SetTarget(UIComponent* target, bool immediate);
    void UpdateTargetEdge(RndTransformable* target);
    PanelDir* Panel() const;

    int mRegisterCount = 0;
    Slide mSlide;                            // about the target
    float mStartTime = 0, mAnimDuration = 0; // seconds
    RovuLabel* mHelpLabel = nullptr;         // these three are of the look
    RndTransformable* mTextEdge = nullptr;
    std::vector<RndMat*> mMirrorMats;
    Slide mEdgeSlide;
};
