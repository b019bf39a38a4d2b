#pragma once
// The vocal cords: the spectrum of one cycle of air flow, after the four-parameter model of Liljencrants and
// Fant.

#include <complex>
#include <vector>

namespace song {

// The first harmonics of the flow's derivative. shape runs from 0.4 (pressed) to 2.6 (breathy).
const std::vector<std::complex<float>>& GlottalHarmonics(double shape);
constexpr int kGlottalHarmonics = 160;

} // namespace song
