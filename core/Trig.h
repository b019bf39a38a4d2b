#pragma once
// Sines from tables, for the trigonometry that runs every frame.

constexpr float kPi = 3.14159265358979f;
constexpr float kRadiansPerDegree = kPi / 180, kDegreesPerRadian = 180 / kPi;

// Linear interpolation in a quarter-turn table of configured size.
float Sine(float radians);
inline float Cosine(float radians) { return Sine(radians + kPi / 2); }

// The nearest of 256 steps a turn, for effects that accept it.
float FastSin(float radians);

// Start-up reads the table's size from the configuration's "math" block. Outside the two calls `Sine` is
// the library's.
void TrigTableInit();
void TrigTableTerminate();
