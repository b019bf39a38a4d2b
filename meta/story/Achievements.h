#pragma once
// The console's own achievements, of which this one has none. Scripts, and players who share one, may still
// talk of them to the object "achievements".

#include "core/Object.h"

class LocalRovuUser;

class Achievements : public Yrn::Object {
    OBJECT_MIXIN(Achievements, "Achievements");

public:
    void Init();
    void Submit(LocalRovuUser* /*user*/, Symbol /*achievement*/) {}
    bool IsAllowed() const { return mAllowed; }

private:
    bool mAllowed = true;
};

extern Achievements& TheAchievements;
