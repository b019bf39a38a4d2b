#pragma once
// How much of each of five built bodies goes into a build between them: the average one, and the heavy and
// the thin ones, tall and short.

class CharDeform {
public:
    static constexpr int kNumFrames = 5;
    // Weight and height run from 0 to 1. Outside, every answer is -1.
    static float Frame(int frame, float weight, float height);
};
