#pragma once
// With how many players a score was made, and at which difficulty: for the rows of leaderboards.

#include "ui/UIListCustom.h"

#include <vector>

class RndMat;
class RndMesh;
class RovuLabel;

class PlayerDiffIcon : public UIComponent, public UIListCustomTemplate {
    OBJECT_CLASS(PlayerDiffIcon, "PlayerDiffIcon", UIComponent);

public:
    static void Init();

    void SetNumPlayersDiff(int numPlayers, int diff);
    void SetPlayerCountShowing(bool showing);
    void SetAlphaColor(float alpha, UIColor* color) override;
    void GrowBoundingBox(Box& /*box*/) const override {}

    void Update() override;
    void DrawShowing() override;
    RndDrawable* CollideShowing(const Segment& segment, float& distance, Plane& plane) override;
    int CollidePlane(const Plane& plane) override;
    void CopyMembers(const UIComponent* from, CopyType type) override;
    void SyncRecord(Record& record) override;

private:
    void ApplyAlphaColor(RndDir& look);

    int mNumPlayers = 1;
    int mDiff = 0; // which label is shown
    float mAlpha = 1;
    Yrn::Color mColor{1, 1, 1};

    // Of the look
    std::vector<RndMesh*> mPlayerMeshes;
    RndMat *mPlayerMat = nullptr, *mNoPlayerMat = nullptr;
    std::vector<RovuLabel*> mDiffLabels;
};
