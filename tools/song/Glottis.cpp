#include "tools/song/Glottis.h"

#include "tools/song/Signal.h"

#include <algorithm>
#include <array>
#include <cmath>

namespace song {

namespace {

constexpr int kShapes = 23; // from 0.4 in steps of 0.1
constexpr int kCycle = 2048;

// Times are parts of the cycle: the flow peaks at peak, the cords close at close and settle within settle.
struct Cycle {
    double peak, close, settle, decay, growth;
};

double Opening(const Cycle& c, double t) { return std::exp(c.growth * t) * std::sin(kPi * t / c.peak); }

double Flow(const Cycle& c, double t) {
    if (t <= c.close) return Opening(c, t) / -Opening(c, c.close);
    return -(std::exp(-c.decay * (t - c.close)) - std::exp(-c.decay * (1 - c.close))) / (c.decay * c.settle);
}

double Area(const Cycle& c) {
    double sum = 0;
    for (int i = 0; i < kCycle; ++i) sum += Flow(c, (i + 0.5) / kCycle);
    return sum / kCycle;
}

// Fant's regression of the model's parameters on one number for the kind of voice.
Cycle Solve(double shape) {
    const double settle = (-1 + 4.8 * shape) / 100;
    const double k = (22.4 + 11.8 * shape) / 100;
    const double g = k / (4 * (0.11 * shape / (0.5 + 1.2 * k) - settle));
    Cycle c{};
    c.peak = 1 / (2 * g);
    c.close = c.peak * (1 + k);
    c.settle = settle;
    c.decay = 1 / settle;
    for (int i = 0; i < 50; ++i) c.decay = (1 - std::exp(-c.decay * (1 - c.close))) / settle;
    // The flow must come back to where it began: find the growth that balances the two halves.
    double low = -20, high = 60;
    for (int i = 0; i < 50; ++i) {
        c.growth = (low + high) / 2;
        (Area(c) > 0 ? low : high) = c.growth;
    }
    return c;
}

std::vector<std::complex<float>> Harmonics(double shape) {
    const Cycle cycle = Solve(shape);
    std::vector<double> flow(kCycle);
    std::vector<std::complex<double>> circle(kCycle);
    for (int i = 0; i < kCycle; ++i) {
        flow[size_t(i)] = Flow(cycle, double(i) / kCycle);
        circle[size_t(i)] = std::polar(1.0, -2 * kPi * i / kCycle);
    }
    std::vector<std::complex<float>> harmonics;
    for (int k = 1; k <= kGlottalHarmonics; ++k) {
        std::complex<double> sum = 0;
        for (int i = 0; i < kCycle; ++i) sum += flow[size_t(i)] * circle[size_t(k * i % kCycle)];
        harmonics.emplace_back(sum * (2.0 / kCycle));
    }
    return harmonics;
}

} // namespace

const std::vector<std::complex<float>>& GlottalHarmonics(double shape) {
    static const auto kTable = [] {
        std::array<std::vector<std::complex<float>>, kShapes> table;
        for (int i = 0; i < kShapes; ++i) table[size_t(i)] = Harmonics(0.4 + 0.1 * i);
        return table;
    }();
    return kTable[size_t(std::clamp(int(std::lround((shape - 0.4) * 10)), 0, kShapes - 1))];
}

} // namespace song
