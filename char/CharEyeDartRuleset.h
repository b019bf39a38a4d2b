#pragma once
// How eyes dart about the thing that they look at: in sequences of small quick jumps, with pauses. The eyes
// take the numbers over when they choose that thing (char/CharEyes.h).

#include "core/Object.h"

class CharEyeDartRuleset : public virtual Yrn::Object {
    OBJECT_CLASS(CharEyeDartRuleset, "CharEyeDartRuleset");
    OBJECT_RECORD(CharEyeDartRuleset, 1, Yrn::Object);

public:
    struct EyeDartRulesetData {
        float minRadius = 0.5f, maxRadius = 3; // of a dart on each axis
        float onTargetAngle = 5;               // degrees: only eyes so close to the target begin a sequence
        int minDarts = 2, maxDarts = 5;        // of a sequence, which has one more than is drawn from these
        float minDartPause = 0.25f, maxDartPause = 0.65f; // seconds
        float minSequencePause = 1, maxSequencePause = 2;
        bool scaleWithDistance = true;
        float referenceDistance = 70; // at which the radii hold
    };
    EyeDartRulesetData mData;
};
