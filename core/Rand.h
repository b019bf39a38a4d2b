#pragma once
// The general-purpose random numbers. Most code draws from the one global generator through the free
// functions; code that must repeat its own sequence keeps a `Rand` of its own. Main thread only.

class Rand {
public:
    constexpr explicit Rand(int seed) { Seed(seed); }
    constexpr void Seed(int seed);

    // 31 random bits.
    int Int();
    // In [lo, hi); lo when the range is empty.
    int Int(int lo, int hi);
    // In [lo, hi), in 65536 steps.
    float Float(float lo, float hi);
    // Normally distributed with mean 0 and deviation 1.
    float Gaussian();

private:
    static constexpr int kWords = 256;
    // Only so many words take part; the others are seeded so that the sequence of seeds stays what it is.
    static constexpr int kPeriod = 249;
    static constexpr int kTap = 103;

    unsigned mWords[kWords] = {};
    int mFirst = 0, mSecond = kTap;
    float mSpareGaussian = 0;
    bool mHasSpareGaussian = false;
};

// The global generator and its operations. It stands before any other start-up code runs.
extern Rand gRand;
void SeedRand(int seed);
int RandomInt();
int RandomInt(int lo, int hi);
float RandomFloat();
float RandomFloat(float lo, float hi);

constexpr void Rand::Seed(int seed) {
    unsigned value = static_cast<unsigned>(seed);
    for (unsigned& word : mWords) {
        const unsigned low = value * 1103515245u + 12345u;
        value = low * 1103515245u + 12345u;
        word = (value & 0x7FFF0000u) | (low >> 16);
    }
    mFirst = 0;
    mSecond = kTap;
}
