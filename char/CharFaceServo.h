#pragma once
// A figure's face: what is sung, expressions and blinks are added up here as clips, and each frame the result
// poses the face on top of its pose at rest, the clip "Base". Lids that the clips shut already need no blink
// of the eyes' own (char/CharEyes.h).

#include "char/CharBonesMeshes.h"
#include "char/CharClip.h"
#include "char/CharClipSet.h"
#include "char/CharPollable.h"

class CharFaceServo : public CharPollable, public CharBonesMeshes {
    OBJECT_CLASS(CharFaceServo, "CharFaceServo", CharBonesMeshes);
    OBJECT_RECORD(CharFaceServo, 3, Yrn::Object);

public:
    void SetClips(CharClipSet* clips);
    CharClipSet* GetClips() const { return mClips; }

    // Counts how far clips that blink shut the eyes.
    using CharBonesMeshes::ScaleAdd;
    void ScaleAdd(CharClip* clip, float weight, float beat, float deltaBeat) override;

    // How far clips shut the left eye since the last frame's end, 0 to 1.
    float BlinkWeightLeft() const { return mBlinkWeightLeft; }
    // The eyes' own blink, 0 to 1. Whoever plays the clips adds it when all of them are there.
    void SetProceduralBlinkWeight(float weight) { mProceduralBlinkWeight = weight; }
    float ProceduralBlinkWeight() const { return mProceduralBlinkWeight; }
    bool ProceduralBlinkEnabled() const { return mProceduralBlinkEnabled; }
    void SetProceduralBlinkEnabled(bool enabled) { mProceduralBlinkEnabled = enabled; }
    void ApplyProceduralWeights();

    void Poll() override;
    void Enter() override;
    void PollDeps(std::list<Yrn::Object*>& changedBy, std::list<Yrn::Object*>& change) override;

protected:
    void ReallocateInternal() override;

private:
    using ClipPtr = ObjPtr<CharClip>;

    void Reset();
    void StartBlinkSums();

    ObjPtr<CharClipSet> mClips{this};
    ClipPtr mBaseClip{this};
    // A second clip of a side is counted, and never used for blinks.
    ClipPtr mBlinkClipLeft{this}, mBlinkClipLeft2{this};
    ClipPtr mBlinkClipRight{this}, mBlinkClipRight2{this};
    float mBlinkWeightLeft = 0, mBlinkWeightRight = 0;
    bool mClearBlinkSums = false; // they tell of the frame that was posed
    float mProceduralBlinkWeight = 0;
    bool mProceduralBlinkEnabled = true;
};
