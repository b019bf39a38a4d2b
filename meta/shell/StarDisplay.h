#pragma once
// A rating in stars: a row of up to six, which may also show the stars earned on another difficulty; or,
// where more are to be had, a count with a star.

#include "core/Str.h"
#include "meta/shell/RovuLabel.h"

#include <memory>

class StarDisplay : public UIComponent {
    OBJECT_CLASS(StarDisplay, "StarDisplay", UIComponent);

public:
    static void Init();
    StarDisplay();

    void SetValues(int stars, int total);
    void SetValues(int stars, int total, int otherDifficultyStars);

    void Enter() override;
    void Update() override;
    void DrawShowing() override;
    void CopyMembers(const UIComponent* from, CopyType type) override;
    void SyncRecord(Record& record) override;
    void LookLoaded() override;

private:
    bool InFractionMode() const { return mTotalStars > 5 || mForceFractionMode; }
    void UpdateDisplay();
    String StarRow() const;
    float FloatStars() const { return static_cast<float>(mStars); }
    void SetFloatStars(float stars) { SetValues(static_cast<int>(stars), mTotalStars); }

    std::unique_ptr<RovuLabel> mIconLabel, mStarsLabel, mFractionLabel;
    bool mForceFractionMode = false;
    bool mShowOtherDifficultyStars = false;
    int mStars = 5, mOtherDifficultyStars = 5, mTotalStars = 5;
    String mStarsChar = "-", mOtherDifficultyChar = "-", mEmptyChar = "-";
};

Symbol GetSymbolForStarCount(int stars); // "stars_0" to "stars_6"
