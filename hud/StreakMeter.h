#pragma once
// The dial beside a player's track: how far the streak has come toward the next multiplier, and the
// multiplier itself. A singer's also has a bar for each of up to three parts, with colours, sparks and a
// flash that rates a finished phrase.
//
// It knows nothing of scoring: callers tell it multipliers and fractions, it chooses what to show.

#include "hud/RovuMeshLauncher.h"
#include "render/Dir.h"
#include "render/EventTrigger.h"
#include "render/Group.h"
#include "render/PropAnim.h"
#include "render/TransAnim.h"
#include "track/TrackScenes.h"
#include "ui/UILabel.h"

#include <array>

class StreakMeter : public RndDir {
    OBJECT_CLASS(StreakMeter, "StreakMeterDir", RndDir);

public:
    static constexpr int kParts = 3;

    // The streak's multiplier and the band's. The label shows the first, or both multiplied.
    bool SetMultiplier(int multiplier); // whether it is something new, and not above the maximum
    void SetRovuMultiplier(int multiplier);
    void SetMaxMultiplier(int max) { mMaxMultiplier = max; }
    void SetShowRovuMultiplier(bool show) { mShowRovuMultiplier = show; }
    int GetMultiplierToShow() const;

    void Reset();
    void SetWipe(float fraction); // toward the next multiplier
    void BreakStreak(bool dropped);
    void GlowBlue() const;
    void Overdrive() const;
    void EndOverdrive() const;
    void SetPitch(float degrees); // leans with the track

    // Singers' parts
    void SetNumParts(int parts);
    int NumActiveParts() const;
    void SetPartColor(int part, VocalHUDColor color);
    void SetPartActive(int part, bool active);
    void SetIsolatedPart(int part); // -1 for none
    void SetPartPct(int part, float fraction, bool sparks);
    void ShowPhraseFeedback(int rating, bool quiet);
    void ForceFadeInactiveParts() const;

    void SyncObjects() override;
    void Save(BinStream& stream) override;
    void PreLoad(BinStream& stream) override;
    void Copy(const Yrn::Object* from, CopyType type) override;

private:
    struct Part {
        explicit Part(Yrn::Object* owner)
            : color(owner), fade(owner), wipe(owner), residue(owner), sparks(owner) {}

        ObjPtr<RndPropAnim> color, fade, wipe, residue; // fade: 0 shows it, 1 hides it
        ObjPtr<RovuMeshLauncher> sparks;
        bool active = false;
        bool launchSparks = false; // with the next phrase's feedback
    };

    void MultiplierChanged();
    void UpdateMultiplierText(int multiplier);
    bool HasParts() const { return mPartBars; }
    bool HasPart(int part) const { return HasParts() && part >= 0 && part < kParts; }
    void SyncParts();
    void SyncVoxPhraseTriggers();
    void SyncFields(Record& record, int revision);

    int mStreakMultiplier = 1;
    int mRovuMultiplier = 1;
    int mMaxMultiplier = 4;
    bool mShowRovuMultiplier = false;
    int mLastShown = 1;

    ObjPtr<EventTrigger> mNewStreak{this}, mEndStreak{this}, mShowBlue{this}, mBreakOverdrive{this};
    ObjPtr<EventTrigger> mStarDeploy{this}, mStarDeployStop{this}, mEndOverdrive{this};
    ObjPtr<EventTrigger> mResetTrig{this}, mHideMultiplier{this};
    ObjPtr<RndTransAnim> mMultiMeter{this}; // kept for the scene's sake
    ObjPtr<UILabel> mLabel{this};
    ObjPtr<RndPropAnim> mWipe{this};

    int mNumParts = 1;
    int mIsolatedPart = -1;
    ObjPtr<RndGroup> mPartBars{this}; // a meter without them is an instrument's
    ObjPtr<RndPropAnim> mNumPartsAnim{this};
    ObjPtr<EventTrigger> mResidueFade{this}, mFlash{this}, mFlashSparks{this};
    std::array<Part, kParts> mParts{Part(this), Part(this), Part(this)};
};
