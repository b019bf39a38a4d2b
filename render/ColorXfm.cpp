#include "render/ColorXfm.h"

#include "core/Record.h"
#include "core/Trig.h"

#include <cmath>

namespace {

// How bright each channel looks.
constexpr Vector3 kLuminance(0.3086f, 0.6094f, 0.082f);

Yrn::Matrix3 Scaled(const Vector3& s) { return {s.x, 0, 0, 0, s.y, 0, 0, 0, s.z}; }

// A turn about the grey axis, where red, green and blue are equal.
Yrn::Matrix3 HueTurn(float degrees) {
    const float angle = degrees * kRadiansPerDegree, c = std::cos(angle),
                s = std::sin(angle) / std::sqrt(3.0f);
    const float same = c + (1 - c) / 3, next = (1 - c) / 3 + s, last = (1 - c) / 3 - s;
    return {same, next, last, last, same, next, next, last, same};
}

// Between the grey of the same brightness (0) and the colour (1), and beyond.
Yrn::Matrix3 Saturation(float amount) {
    const Vector3 grey = {kLuminance.x * (1 - amount), kLuminance.y * (1 - amount),
                          kLuminance.z * (1 - amount)};
    return {grey.x + amount, grey.x, grey.x, grey.y,         grey.y + amount,
            grey.y,          grey.z, grey.z, grey.z + amount};
}

Transform ScaleAndOffset(float scale, float offset) {
    return {Scaled({scale, scale, scale}), {offset, offset, offset}};
}

float LevelScale(float inLo, float inHi, float outLo, float outHi) {
    return inHi == inLo ? 0 : (outHi - outLo) / (inHi - inLo);
}

} // namespace

bool RndColorXfm::Neutral() const {
    const auto is = [](const Yrn::Color& c, float value) {
        return c.r == value && c.g == value && c.b == value;
    };
    return mHue == 0 && mSaturation == 0 && mLightness == 0 && mContrast == 0 && mBrightness == 0 &&
           is(mInLo, 0) && is(mInHi, 1) && is(mOutLo, 0) && is(mOutHi, 1);
}

void RndColorXfm::AdjustColorXfm() {
    mColorXfm = {HueTurn(mHue), {}};
    const auto then = [&](const Transform& step) { Multiply(mColorXfm, step, mColorXfm); };
    then({Saturation(1 + mSaturation / 100), {}});

    // Lightness goes towards black or white, brightness shifts, contrast stretches about the middle.
    const float lightness = mLightness / 100;
    then(ScaleAndOffset(1 - std::abs(lightness), lightness > 0 ? lightness : 0));
    then(ScaleAndOffset(1, mBrightness / 100));
    const float contrast = mContrast < 0 ? 1 + mContrast / 100 : 1 / std::fmax(1 - mContrast / 100, 0.01f);
    then(ScaleAndOffset(contrast, 0.5f - 0.5f * contrast));

    const Vector3 levels(LevelScale(mInLo.r, mInHi.r, mOutLo.r, mOutHi.r),
                         LevelScale(mInLo.g, mInHi.g, mOutLo.g, mOutHi.g),
                         LevelScale(mInLo.b, mInHi.b, mOutLo.b, mOutHi.b));
    then({Scaled(levels),
          {mOutLo.r - mInLo.r * levels.x, mOutLo.g - mInLo.g * levels.y, mOutLo.b - mInLo.b * levels.z}});
}

void RndColorXfm::SyncRecord(Record& record) {
    record(mHue, mSaturation, mLightness, mContrast, mBrightness, mInLo, mInHi, mOutLo, mOutHi);
    if (record.Loading()) AdjustColorXfm();
}

void RndColorXfm::Interp(const RndColorXfm& a, const RndColorXfm& b, float t) {
    for (float RndColorXfm::*field : {&RndColorXfm::mHue, &RndColorXfm::mSaturation, &RndColorXfm::mLightness,
                                      &RndColorXfm::mContrast, &RndColorXfm::mBrightness})
        this->*field = ::Interp(a.*field, b.*field, t);
    for (Yrn::Color RndColorXfm::*field :
         {&RndColorXfm::mInLo, &RndColorXfm::mInHi, &RndColorXfm::mOutLo, &RndColorXfm::mOutHi})
        ::Interp(a.*field, b.*field, t, this->*field);
    AdjustColorXfm();
}
