#pragma once
// The minimal standard generator of Park and Miller. Used where a stream of numbers must be reproducible
// everywhere, such as the byte cipher of the stream classes; for everything else see core/Rand.h.

class Rand2 {
public:
    explicit Rand2(int seed);

    // The next value, 1 to 2^31 - 2.
    int Int();

private:
    int mSeed;
};
