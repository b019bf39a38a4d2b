#pragma once
// Describes speech: how loud it is, a coarse spectrum, and how ragged that is. For the parts of a song that
// are spoken, where a pitch says nothing. All in whole numbers of 16 bits.

#include <array>
#include <cstdint>

struct SpeechAnalysis {
    static constexpr int kBands = 32;

    uint8_t mEnergy = 0;                     // in steps of a third of a decibel
    std::array<uint8_t, kBands> mSpectrum{}; // relative to the loudest band
    uint8_t mRoughness = 0;
};

struct ComplexSample {
    int16_t re = 0;
    int16_t im = 0;
};

// Turns blocks of samples into spectra.
class VocalInterpreter {
public:
    static constexpr int kFrame = 256;
    using Spectrum = std::array<ComplexSample, kFrame / 2>;

    VocalInterpreter(int inputRate, int outputRate);

    // The latest samples, at the output rate; a short block leaves the older ones in front. A spectrum is the
    // discrete Fourier transform divided by its length.
    void AnalyzeFrame(const int16_t* samples, int count);
    Spectrum CalculateFrameFFT() const;

private:
    void DownSampleInto(const int16_t* samples, int count); // the frame

    static constexpr int kTaps = 12;
    const int mDecimation;
    std::array<int, kTaps> mLowPass; // 4096 stands for 1
    std::array<int16_t, kFrame> mFrame{};
    std::array<int16_t, kFrame> mPrevious{}; // as resampled
};

namespace VocalEvaluator {

// Fills `out` and gives the energy, the mean square of the spectrum.
void EvaluateFrame(VocalInterpreter& interpreter, const int16_t* samples, int count, SpeechAnalysis& out,
                   float& energy);

} // namespace VocalEvaluator
