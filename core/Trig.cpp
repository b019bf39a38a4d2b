#include "core/Trig.h"

#include "core/Config.h"
#include "core/DataArray.h"
#include "core/Interp.h"

#include <cmath>
#include <numbers>
#include <vector>

// A table's value and the way from there to the next one.
struct SineStep {
    float value, gradient;
};

// A quarter turn with its end point; and a full turn.
static std::vector<SineStep> sQuarter;
static float sStepsPerRadian;
static float sCoarse[256];

void TrigTableInit() {
    const int steps = SystemConfig("math")->FindInt("sin_table_size");
    if (steps < 1) return;

    sStepsPerRadian = 2 * steps / kPi;
    sQuarter.assign(steps + 1, {1, 0});
    for (int i = 0; i < steps; ++i) {
        sQuarter[i].value = static_cast<float>(std::sin(i * (std::numbers::pi / 2) / steps));
        // The last step stays level: the table meets its end point with a jump.
        if (i > 0) sQuarter[i - 1].gradient = sQuarter[i].value - sQuarter[i - 1].value;
    }
    for (int i = 0; i < 256; ++i) sCoarse[i] = static_cast<float>(std::sin(i * (2 * std::numbers::pi) / 256));
}

void TrigTableTerminate() { sQuarter = {}; }

static float QuarterSine(float steps) {
    const float last = static_cast<float>(sQuarter.size() - 1);
    steps = Clamp(0, last, steps); // rounding may have put it just outside
    const int whole = Truncate(steps);
    return sQuarter[whole].value + (steps - static_cast<float>(whole)) * sQuarter[whole].gradient;
}

float Sine(float radians) {
    // Far from zero a float no longer tells its place in the turn well enough for a table.
    if (sQuarter.empty() || !(std::fabs(radians) < 10000)) return std::sin(radians);

    int quarter = Truncate(radians * (2 / kPi));
    float rest = radians - static_cast<float>(quarter) * (kPi / 2);
    if (rest < 0) {
        rest += kPi / 2;
        --quarter;
    }
    const float steps = rest * sStepsPerRadian;
    const float last = static_cast<float>(sQuarter.size() - 1);
    const float sine = QuarterSine(quarter & 1 ? last - steps : steps);
    return quarter & 2 ? -sine : sine;
}

float FastSin(float radians) {
    const int step = Truncate(256 / (2 * kPi) * std::fabs(radians) + 0.49999f) & 255;
    return radians < 0 ? -sCoarse[step] : sCoarse[step];
}
