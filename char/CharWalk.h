#pragma once
// Walks a figure along a path: plays a planned row of clips, each from where the one before leads into it,
// and steers the figure so that they bring it through the path's corridor to the goal. Whoever plans a walk
// hands it over whole.

#include "char/CharPollable.h"
#include "char/ClipPredict.h"
#include "char/Waypoint.h"

class CharClip;
class CharDriver;
class Character;
struct CharClipDriver;

class CharWalk : public CharPollable {
    OBJECT_CLASS(CharWalk, "CharWalk");
    OBJECT_RECORD(CharWalk, 1, Yrn::Object);

public:
    struct WalkClip {
        ObjectId clip;
        float start;      // the beat at which it begins
        float switchBeat; // the beat of the clip before at which it takes over
    };
    // A place in the plan, and how far the clips have come there.
    struct Marker {
        int clip;
        float beat;
        float distance;
    };
    struct Plan {
        std::vector<Vector3> points; // the path, from the start on
        std::vector<WalkClip> clips;
        std::vector<Marker> markers;
        Vector3 goal;
        float goalHeading = 0;
        float baseBeat = 0;           // added to the clips' beats when looking ahead
        Waypoint* waypoint = nullptr; // on which the figure stays in the end
    };

    void Start(const Plan& plan);
    bool Walking() const { return mState != kIdle; }

    void Poll() override;
    void Enter() override;
    void PollDeps(std::list<Yrn::Object*>& changedBy, std::list<Yrn::Object*>& change) override;

    void SetTypeDef(DataArray* def) override;

private:
    enum State { kIdle, kWalking, kFinishing };
    // A beat of one of the clips.
    struct Place {
        int clip;
        float beat;
    };

    CharClip* Clip(int i) const; // null once it is gone
    int LastClip() const { return static_cast<int>(mPlan.clips.size()) - 1; }
    float Begins(int clip) const { return mPlan.baseBeat + mPlan.clips[clip].start; }
    float Ends(int clip) const; // where the next one takes over
    void PlayNext(CharDriver& driver);

    void Steer(Character& figure, CharDriver& driver);
    void LookAhead(ClipPredict& predict, Place& place, float beats) const;
    Vector3 TargetAt(const Place& place) const;
    bool OnLastSegment() const { return mPoint + 1 >= mPlan.points.size(); }
    Vector3 SegmentDirection() const;
    Vector3 InCorridor(const Vector3& target) const;
    void MakeUp(const Place& place, const Vector3& position);

    Plan mPlan;
    State mState = kIdle;
    std::size_t mNextClip = 0; // to be played
    std::size_t mPoint = 0;    // the one that the figure walks towards
    std::size_t mNextMarker = 0;
    float mMakeUpRate = 0;  // the distance by which each beat must go further than its clip
    float mPathRadius = 12; // half the width of the corridor
    ObjPtr<Waypoint> mFinalWaypoint{this};
};
