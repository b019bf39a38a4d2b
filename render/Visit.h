#pragma once
// Groups and directories pass what they are asked on to what they hold, animations set the frames of others,
// and triggers fire triggers. A file may let them hold one another in circles, or along more paths than could
// ever be followed. So each makes one of these before it turns to its members, and passes them over when it
// is refused.

namespace Yrn {
class Object;
}

class Visit {
public:
    // What becomes of a holder that is reached again from one of its members.
    enum Circles { kEndCircles, kFollowCircles };

    // Inside the outermost visit. What goes beyond them leaves a notice.
    static constexpr int kMaxDepth = 64, kMaxVisits = 10000, kMaxSteps = 1 << 17;

    Visit(const Yrn::Object& holder, Circles circles);
    ~Visit();
    Visit(const Visit&) = delete;
    Visit& operator=(const Visit&) = delete;

    bool Refused() const { return mRefused; }
    // For holders with much to do. A step is a track, a key or an entry of a list.
    static void Spend(long steps);

private:
    bool InCircle() const;

    const Yrn::Object* const mHolder;
    const Circles mCircles;
    const Visit* const mOuter;
    const int mDepth;
    bool mRefused = false;
};
