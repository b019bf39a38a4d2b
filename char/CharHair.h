#pragma once
// Lets hair, braids and loose cloth swing after the body was posed. A strand hangs on a root bone and has a
// point at the tip of each bone below it. In every frame the points fall, follow the wind and their own
// swing, are pulled back to the shape at rest, keep their distances and stay out of the body's shapes
// (char/CharCollide.h). Then the bones point from one to the next, each along its y axis.
//
// All positions are the world's, but for the pose in which hair begins: that one moves with the root.

#include "char/CharCollide.h"
#include "char/CharPollable.h"
#include "core/ObjPtrList.h"
#include "render/Wind.h"

class CharHair : public RndHighlightable, public CharPollable {
    OBJECT_CLASS(CharHair, "CharHair", RndPollable);
    OBJECT_RECORD(CharHair, 11, Yrn::Object);

public:
    struct Point {
        Vector3 position;
        Vector3 velocity; // what the next step begins with
        Vector3 lastPull; // back to rest
        Vector3 facing;   // the bone's z
        ObjPtr<RndTransformable> bone;
        float length = 0;                 // from the point above
        ObjPtrList<CharCollide> collides; // the shapes that it can reach, the largest first
        float radius = 0;
        float outerRadius = 0;  // up to here, shapes turn the bone towards them
        float sideLength = -1;  // to the same point of the next strand; below 0 they are free
        Vector3 frozenPosition; // where hair begins, in the space that the root hangs in

        explicit Point(Yrn::Object* owner) : bone(owner), collides(owner) {}
    };
    struct Strand {
        ObjPtr<RndTransformable> root;
        float angle = 0; // degrees, by which the shape at rest is turned about the root's x
        ObjList<Point> points;
        Yrn::Matrix3 baseMat, rootMat; // the root at rest, without and with the angle
        int hookupFlags = 0;           // which shapes it meets
        bool showSpheres = false, showCollide = false, showPose = false; // for tools

        explicit Strand(Yrn::Object* owner) : root(owner), points(owner) {}
        void SetRoot(RndTransformable* bone); // makes the points
        void SetAngle(float degrees);
    };

    void Hookup();                                 // finds the shapes that each point may meet
    void Reset(int steps) { mResetSteps = steps; } // begins from the frozen pose, and settles for so many
    void FreezePose();      // lets the hair come to rest, and takes that as the pose to begin with
    void SetCloth(bool on); // neighbouring strands keep the distances that they have

    // The world's directories move at the picture's emulated rate, as figures do.
    static void SetWorldTest(bool (*isWorld)(ObjectDir* dir)) { sIsWorld = isWorld; }

    void Poll() override;
    void Enter() override;
    void PollDeps(std::list<Yrn::Object*>& changedBy, std::list<Yrn::Object*>& change) override;
    void Highlight() override {}

private:
    struct Step; // what one step works with

    float GetFPS() const;
    void Simulate(float fps);
    void SimulateStrand(Strand& strand, Strand& next, const Step& step);
    void KeepSide(Point& point, Strand& next, int index) const;
    void SimulateZeroTime();
    void DoReset(int steps);
    bool Hangs(const Strand& strand) const;

    static inline bool (*sIsWorld)(ObjectDir* dir) = nullptr;

    float mStiffness = 0.04f; // the way back to rest in a sixtieth of a second
    float mTorsion = 0.1f;    // the same for the bones' twist
    float mInertia = 0.7f;    // of a step's movement for the next one
    float mGravity = 1;
    float mWeight = 0.5f;               // how much a point holds the one above it back
    float mFriction = 0.3f;             // against changes of the pull
    float mMinSlack = 0, mMaxSlack = 0; // of the distance to the next strand
    ObjList<Strand> mStrands{this};
    bool mSimulate = true;
    ObjPtr<RndWind> mWind{this};
    int mResetSteps = 1; // to settle in the next frame; 0: it goes on
};
