#pragma once
// A weight that follows what a driver plays, or another weight, at a limited speed. Modifiers that have it as
// their weight owner fade with it.

#include "char/CharDriver.h"

class CharWeightSetter : public CharWeightable, public CharPollable {
    OBJECT_CLASS(CharWeightSetter, "CharWeightSetter", CharWeightable);
    OBJECT_COPIES_FIELDS(CharWeightSetter, 7, Yrn::Object, CharWeightable);

public:
    // At once, and until a source says otherwise.
    void SetWeight(float weight) override { mWeight = mBaseWeight = weight; }

    void Poll() override;
    void PollDeps(std::list<Yrn::Object*>& changedBy, std::list<Yrn::Object*>& change) override;

    void SyncRecord(Record& record) override;

private:
    void SyncFields(Record& record, int revision);
    void LoadOldFollowers(BinStream& stream);

    ObjPtr<CharWeightable> mBase{this};        // the source where there is no driver
    ObjPtr<CharDriver> mDriver{this};          // how much it shows of clips with one of the flags
    ObjPtr<CharWeightSetter> mMinWeight{this}; // the weight is never above this one's
    int mFlags = 0;
    float mOffset = 0, mScale = 1; // the source's weight times the scale, plus the offset
    float mBaseWeight = 0;         // where the weight is going
    float mBeatsPerWeight = 0;     // the time for a way from 0 to 1; 0 for none
};
