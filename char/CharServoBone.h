#pragma once
// The buffer on which a figure's main driver plays, and through which it moves: each frame it poses the bones
// and carries the figure along the way that its clips go. It sees ahead where they will bring the figure, and
// leads it a little, so that it ends up on its waypoint.

#include "char/CharBonesMeshes.h"
#include "char/CharClip.h"
#include "char/CharPollable.h"
#include "char/Waypoint.h"

class Character;
struct CharClipDriver;

class CharServoBone : public CharPollable, public CharBonesMeshes {
    OBJECT_CLASS(CharServoBone, "CharServoBone", RndPollable, CharBonesMeshes);
    OBJECT_RECORD(CharServoBone, 1, Yrn::Object);

public:
    void Poll() override;
    void Enter() override;
    void PollDeps(std::list<Yrn::Object*>& changedBy, std::list<Yrn::Object*>& change) override;

    // Whether the way of the clips moves the whole figure, or its pelvis alone.
    void SetMoveSelf(bool move);

    // The waypoint whose room the figure keeps to; null for none.
    Waypoint* Regulated() const { return mWaypoint; }
    void Regulate(Waypoint* waypoint) { mWaypoint = waypoint; }
    // Brings a bone, or for an empty name the root, onto the waypoint by the time that the clip reaches the
    // beat. Without clip and waypoint the figure goes on as before.
    void RegulateOverride(CharClip* clip, float beat, Waypoint* waypoint, const char* bone);
    void Recenter(); // puts the figure back on its waypoint

private:
    // The values of its own channels that tell the way of the root.
    struct Facing {
        Vector3* deltaPosition;
        float* deltaHeading; // null where a skeleton doesn't turn, as the other one
        Vector3* position;
        float* heading;

        void Move(Transform& place) const;      // by the offset from where the clip began
        void MoveDelta(Transform& place) const; // by the way since the last frame
    };

    Facing GetFacing() const;
    void ZeroDeltas();
    void MoveRoot(const Facing& facing, Character& figure, RndTransformable& pelvis);
    void Regulate(Character& figure);
    void RegulateToOverride(Character& figure);
    void LeadTo(Waypoint& waypoint, const CharClipDriver& entry, float ahead, float over, Character& figure);

    bool mMoveSelf = false;
    bool mDeltaChanged = false; // mMoveSelf just changed: the offset changes hands in the next frame
    ObjPtr<Waypoint> mWaypoint{this};
    ObjPtr<Waypoint> mOverrideWaypoint{this};
    ObjPtr<CharClip> mOverrideClip{this};
    float mOverrideBeat = 0;
    Vector3 mBoneOffset; // from the root to the bone that is to arrive
};
