#pragma once
// What a level of the tutorials is made of. A lesson says which song and which timeline it needs, and how
// long its challenge may take; a challenge says whether it still runs and whether it is passed. Both are all
// script: the tutorial panel asks anew whenever it wants to know.

#include "core/Object.h"

class TutorialLesson : public virtual Yrn::Object {
    OBJECT_CLASS(TutorialLesson, "TutorialLesson");

public:
    // The empty symbol for none
    Symbol GetSong();
    Symbol GetTimeline();
    // Seconds
    float GetChallengeTimeout();
    float GetChallengeFinishTime(); // from the first success until it counts
};

class TutorialChallenge : public virtual Yrn::Object {
    OBJECT_CLASS(TutorialChallenge, "TutorialChallenge");

public:
    bool IsRunning();
    bool Success();
};
