#pragma once
// Colour correction: hue, saturation, lightness, contrast, brightness and levels, folded into one matrix and
// offset through which every colour goes: out = in * matrix + offset.

#include "core/Color.h"
#include "core/Geo.h"

class Record;

class RndColorXfm {
public:
    float mHue = 0;                              // degrees
    float mSaturation = 0, mLightness = 0;       // -100 to 100
    float mContrast = 0, mBrightness = 0;        // -100 to 100
    Yrn::Color mInLo{0, 0, 0}, mInHi{1, 1, 1};   // these colours become
    Yrn::Color mOutLo{0, 0, 0}, mOutHi{1, 1, 1}; // these
    Transform mColorXfm;

    void AdjustColorXfm(); // after a setting changed
    bool Neutral() const;  // whether the settings leave every colour alone
    void SyncRecord(Record& record);
    void Interp(const RndColorXfm& a, const RndColorXfm& b, float t);
};
