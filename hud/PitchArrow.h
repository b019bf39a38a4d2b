#pragma once
// A singer's arrow on the now line, at the height of what is sung. The vocal track tells it every frame how
// well that fits, how loud it is and so on; its scene has an animation for each of these, whose frame is the
// value.

#include "hud/Cues.h"
#include "render/Group.h"
#include "render/PropAnim.h"
#include "track/TrackScenes.h"

class PitchArrow : public SingerArrow {
    OBJECT_CLASS(PitchArrow, "PitchArrowDir", RndDir);

public:
    // Each frame
    void SetFrameScore(float score, VocalHUDColor color, float harmony) override;
    void SetVolume(float volume) override; // falls slowly
    void SetTiltDegrees(float degrees) override;
    void SetPitched(bool pitched) override; // of a silent singer it stays as it was
    void SetSpotlight(bool on) override;
    void SetDeploying(bool on) override;
    void SetSplit(bool on) override;
    void SetGhostFade(float fade) override;
    void Poll() override;

    // Shows everything as it is stored. The effects of all arrows are drawn by one group, so that they can be
    // sorted; null leaves them in the arrow's own.
    void Reset(RndGroup* effects);
    void Clear(); // nobody sings
    void ClearParticles();
    static bool NeedSort(const PitchArrow* arrow) { return arrow && arrow->mResortEffects; }

    void SyncObjects() override;
    void Save(BinStream& stream) override;
    void PreLoad(BinStream& stream) override;
    void Copy(const Yrn::Object* from, CopyType type) override;

private:
    // Stored by its own class in front of the directory's record.
    struct Look {
        bool mPitched = true;
        bool mSpotlight = false;
        bool mDeploying = false;
        float mScore = 0, mHarmony = 0, mVolume = 1;
        float mTilt = 0;      // degrees
        float mColorFade = 0; // 1 hides the colour
    };
    // The helix around a deploying arrow
    struct Spin {
        float mSpeed = 0; // frames a poll
        float mBeginFrame = 0, mEndFrame = 0, mRestFrame = 0;
    };

    template <auto Part, auto Field>
    static bool SyncPart(PitchArrow& arrow, DataNode& value, DataArray* path, int index, PropOp op);

    void SetColor(VocalHUDColor color);
    void SetColorFade(float target);
    void SetState(bool& state, bool on, EventTrigger* start, EventTrigger* end);
    void ShowTilt();
    void ShowTestColor();
    void SetupFx(RndGroup* effects);
    void PollHelix();
    void SyncFields(Record& record);

    Look mLook;
    Spin mSpin;
    VocalHUDColor mColor = kVocalNoColor;
    Symbol mTestColor{"white"}; // for the editor
    bool mResortEffects = false;

    ObjPtr<RndPropAnim> mScoreAnim{this}, mHarmonyAnim{this}, mVolumeAnim{this}, mTiltAnim{this};
    ObjPtr<RndPropAnim> mColorAnim{this}, mColorFadeAnim{this}, mSplitAnim{this}, mGhostFadeAnim{this};
    ObjPtr<RndPropAnim> mSpinAnim{this};
    ObjPtr<EventTrigger> mPitchedTrig{this}, mUnpitchedTrig{this};
    ObjPtr<EventTrigger> mSpotlightStart{this}, mSpotlightEnd{this};
    ObjPtr<EventTrigger> mDeployStart{this}, mDeployEnd{this};
    ObjPtr<RndGroup> mGhost{this}, mEffects{this};
};
