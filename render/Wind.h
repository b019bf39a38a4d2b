#pragma once
// Wind: a steady part, and gusts that change smoothly with time and place. Hair and cloth ask for it.

#include "core/Geo.h"
#include "core/Object.h"

class RndWind : public virtual Yrn::Object {
    OBJECT_CLASS(RndWind, "Wind");

public:
    OBJECT_COPIES_FIELDS(RndWind, 1, Yrn::Object);

public:
    static void Init(); // makes the gusts, the same ones at every start

    RndWind() { SyncLoops(); }
    void GetWind(const Vector3& position, float time, Vector3& wind) const;
    void Zero();

    void SyncRecord(Record& record) override;

private:
    void SyncFields(Record& record, int revision); // files and copies
    void SyncLoops();

    Vector3 mPrevailing;
    Vector3 mRandom{17, 17, 0}; // how strong the gusts are on each axis
    // After this time, and this far along each axis, the gusts are the same again; 0: they never change.
    float mTimeLoop = 100, mSpaceLoop = 100;
    Vector3 mTimeRate, mSpaceRate;
};
