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

// The settings as properties of a class that holds them, for its table.
#define COLOR_XFM_PROPERTIES(Class, member)                                                                  \
    COLOR_XFM_PROPERTY(Class, member, "hue", mHue),                                                          \
        COLOR_XFM_PROPERTY(Class, member, "saturation", mSaturation),                                        \
        COLOR_XFM_PROPERTY(Class, member, "lightness", mLightness),                                          \
        COLOR_XFM_PROPERTY(Class, member, "contrast", mContrast),                                            \
        COLOR_XFM_PROPERTY(Class, member, "brightness", mBrightness),                                        \
        COLOR_XFM_PROPERTY(Class, member, "in_lo", mInLo),                                                   \
        COLOR_XFM_PROPERTY(Class, member, "in_hi", mInHi),                                                   \
        COLOR_XFM_PROPERTY(Class, member, "out_lo", mOutLo),                                                 \
        COLOR_XFM_PROPERTY(Class, member, "out_hi", mOutHi)
#define COLOR_XFM_PROPERTY(Class, member, name, field)                                                       \
    {                                                                                                        \
        name, [](Class& self, DataNode& value, DataArray* path, int index, PropOp op) {                      \
            const bool found = PropSync(self.member.field, value, path, index, op);                          \
            if (op == kPropSet) self.member.AdjustColorXfm();                                                \
            return found;                                                                                    \
        }                                                                                                    \
    }
