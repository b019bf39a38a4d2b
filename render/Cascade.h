#pragma once
// Animations set the frames of others, and triggers fire triggers. Each refuses to be reached a second time
// on its own way, which ends circles; but a file can still name thousands in a row, or have each name the
// next one twice. So whoever passes a call on makes one of these and asks it whether to go on. The outermost
// grants a depth and an amount of work that no scene of an author comes near. When either is used up a notice
// names the object, and nothing more is passed on until the outermost has ended.

namespace Yrn {
class Object;
}

class Cascade {
public:
    static constexpr int kMaxDepth = 200;
    static constexpr int kMaxSteps = 1 << 17;
    static constexpr int kStepsOfATask = 32; // tasks stay, and plays of one target look for one another

    explicit Cascade(Yrn::Object& object) : mObject(object) {
        if (sDepth++ == 0) sStepsLeft = kMaxSteps, sGivenUp = false;
        Spend(1);
    }
    ~Cascade() { --sDepth; }
    Cascade(const Cascade&) = delete;
    Cascade& operator=(const Cascade&) = delete;

    bool TooMuch() const { return (sStepsLeft < 0 || sDepth > kMaxDepth) && GiveUp(); }
    // A step is a track, a key or an entry of a list.
    static void Spend(long steps) { sStepsLeft -= steps; }

private:
    bool GiveUp() const;

    static inline constinit thread_local int sDepth = 0;
    static inline constinit thread_local long sStepsLeft = 0;
    static inline constinit thread_local bool sGivenUp = false;
    Yrn::Object& mObject;
};
