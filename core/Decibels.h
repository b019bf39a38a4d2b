#pragma once
// Volumes: decibels to amplitude ratios and back. Silence is -96 dB.

constexpr float kDbSilence = -96.0f;

float DbToRatio(float db);
float RatioToDb(float ratio);
