#include "core/Decibels.h"

#include <cmath>

float DbToRatio(float db) { return db > kDbSilence ? std::pow(10.0f, db / 20) : 0; }
float RatioToDb(float ratio) { return ratio > 0 ? 20 * std::log10(ratio) : kDbSilence; }
