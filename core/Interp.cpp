#include "core/Interp.h"

#include "core/DataArray.h"
#include "core/Trig.h"

float CosineSigmoid(float x) { return 0.5f - 0.5f * Cosine(kPi * x); }

float Mod(float x, float m) {
    if (m == 0) return 0;
    const float rest = std::fmod(x, m);
    return rest < 0 ? rest + m : rest;
}

float Limit(float lo, float hi, float x) { return lo + Mod(x - lo, hi - lo); }

void LinearInterpolator::Reset(float y0, float y1, float x0, float x1) {
    mY0 = y0, mY1 = y1, mX0 = x0, mX1 = x1;
    mSlope = IsEmptySpan(x0, x1) ? 0 : (y1 - y0) / (x1 - x0);
    mIntercept = y0 - x0 * mSlope;
}

void ExpInterpolator::Reset(float y0, float y1, float x0, float x1, float power) {
    mY0 = y0, mY1 = y1, mX0 = x0, mX1 = x1;
    mPower = power;
    mRange = y1 - y0;
    mInvSpan = IsEmptySpan(x0, x1) ? 1 : 1 / (x1 - x0);
}

void ATanInterpolator::Reset(float y0, float y1, float x0, float x1, float severity) {
    mY0 = y0, mY1 = y1, mX0 = x0, mX1 = x1;
    mSeverity = severity;
    mLinear.Reset(-severity, severity, x0, x1);
    mScale = (y1 - y0) / (2 * std::atan(severity));
    mOffset = (y0 + y1) / 2;
}

// The shape parameter stands behind the range.
static float Shape(const DataArray* params, float byDefault) {
    return params->Size() > 5 ? params->Float(5) : byDefault;
}

void LinearInterpolator::Reset(const DataArray* params) {
    Reset(params->Float(1), params->Float(2), params->Float(3), params->Float(4));
}

void ExpInterpolator::Reset(const DataArray* params) {
    Reset(params->Float(1), params->Float(2), params->Float(3), params->Float(4), Shape(params, 2));
}

void ATanInterpolator::Reset(const DataArray* params) {
    Reset(params->Float(1), params->Float(2), params->Float(3), params->Float(4), Shape(params, 10));
}
