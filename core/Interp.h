#pragma once
// Scalar blending and wrapping, and the interpolators: curves that map one range onto another, for volume
// fades, camera moves and other changes over time, set up from code or from a script array.

#include <cmath>
#include <type_traits>

class DataArray;

// Blending.
constexpr float Interp(float a, float b, float t) { return a + t * (b - a); }
constexpr void Interp(float a, float b, float t, float& out) { out = Interp(a, b, t); }
// An ease-in-out from 0 at x = 0 to 1 at x = 1: half a period of the table's cosine.
float CosineSigmoid(float x);

// Bounds. The upper one is tested first, so it wins when they are crossed.
template <class T> constexpr T Clamp(std::type_identity_t<T> lo, std::type_identity_t<T> hi, T x) {
    return x > hi ? hi : x < lo ? lo : x;
}
// In place; each answers whether the variable changed.
template <class T>
constexpr bool ClampEq(T& x, const std::type_identity_t<T>& lo, const std::type_identity_t<T>& hi) {
    const T clamped = Clamp(lo, hi, x);
    const bool changed = clamped != x;
    x = clamped;
    return changed;
}
template <class T> constexpr bool MinEq(T& x, const std::type_identity_t<T>& y) {
    return y < x && (x = y, true);
}
template <class T> constexpr bool MaxEq(T& x, const std::type_identity_t<T>& y) {
    return x < y && (x = y, true);
}

// Wrapping: x into [0, m), 0 when m is 0; and x into [lo, hi), lo when the range is empty.
float Mod(float x, float m);
float Limit(float lo, float hi, float x);

// To integers. What no int can hold goes to the nearest one, and NaN to 0: a number from a damaged file may
// be anything.
constexpr int Truncate(float x) {
    if (x >= 2147483648.0f) return 2147483647;
    if (x < -2147483648.0f) return -2147483647 - 1;
    return x == x ? static_cast<int>(x) : 0;
}
constexpr int Round(float x) { return Truncate(x > 0 ? x + 0.5f : x - 0.5f); }

// A curve through (x0, y0) and (x1, y1). Inputs outside [x0, x1] extrapolate.
class Interpolator {
public:
    virtual float Eval(float x) = 0;
    // Reads (tag y0 y1 x0 x1 [shape]): the kinds with a shape have a default for it.
    virtual void Reset(const DataArray* params) = 0;
    virtual ~Interpolator() = default;

protected:
    // A span too short to divide by counts as empty.
    static bool IsEmptySpan(float x0, float x1) { return std::fabs(x1 - x0) < 0.000001f; }

    float mY0 = 0, mY1 = 0, mX0 = 0, mX1 = 0;
};

class LinearInterpolator : public Interpolator {
public:
    LinearInterpolator() = default;
    LinearInterpolator(float y0, float y1, float x0, float x1) { Reset(y0, y1, x0, x1); }
    void Reset(float y0, float y1, float x0, float x1);
    void Reset(const DataArray* params) override;
    float Eval(float x) override { return mSlope * x + mIntercept; }

private:
    float mSlope = 0, mIntercept = 0;
};

// Starts flat and ends steep for powers above 1.
class ExpInterpolator : public Interpolator {
public:
    ExpInterpolator() = default;
    ExpInterpolator(float y0, float y1, float x0, float x1, float power) { Reset(y0, y1, x0, x1, power); }
    void Reset(float y0, float y1, float x0, float x1, float power);
    void Reset(const DataArray* params) override;
    float Eval(float x) override { return mY0 + mRange * std::pow((x - mX0) * mInvSpan, mPower); }

protected:
    float mPower = 1, mRange = 0, mInvSpan = 1;
};

// The same curve turned about its middle: starts steep and ends flat.
class InvExpInterpolator : public ExpInterpolator {
public:
    using ExpInterpolator::ExpInterpolator;
    float Eval(float x) override { return mY0 + mRange * (1 - std::pow(1 - (x - mX0) * mInvSpan, mPower)); }
};

// Flat at both ends, and the steeper in the middle the higher the severity.
class ATanInterpolator : public Interpolator {
public:
    ATanInterpolator() = default;
    ATanInterpolator(float y0, float y1, float x0, float x1, float severity) {
        Reset(y0, y1, x0, x1, severity);
    }
    void Reset(float y0, float y1, float x0, float x1, float severity);
    void Reset(const DataArray* params) override;
    float Eval(float x) override { return std::atan(mLinear.Eval(x)) * mScale + mOffset; }

private:
    LinearInterpolator mLinear;
    float mScale = 0, mOffset = 0, mSeverity = 0;
};
