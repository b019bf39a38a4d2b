#include "char/CharServoBone.h"

#include "char/CharDriver.h"
#include "char/CharUtl.h"
#include "char/Character.h"
#include "char/ClipPredict.h"
#include "core/Task.h"

const Messages<CharServoBone> CharServoBone::kMessages = {
    {"regulate_override",
     [](CharServoBone& self, Args args) {
         self.RegulateOverride(args.Obj<CharClip>(0), args.Float(1), args.Obj<Waypoint>(2), args.Str(3));
     }},
};

const Properties<CharServoBone> CharServoBone::kProperties = {
    {"move_self", [](CharServoBone& self) { return self.mMoveSelf; },
     [](CharServoBone& self, const DataNode& move) { self.SetMoveSelf(move.Int() != 0); }},
    {"delta_changed", &CharServoBone::mDeltaChanged},
    {"regulate", &CharServoBone::mWaypoint},
};

void CharServoBone::SyncFields(Record&, int) {} // its channels come from what is played on it

void CharServoBone::PollDeps(std::list<Yrn::Object*>&, std::list<Yrn::Object*>& change) {
    StuffMeshes(change);
}

void CharServoBone::Enter() {
    ZeroDeltas();
    mWaypoint = nullptr;
    mMoveSelf = GetFacing().deltaPosition;
    mDeltaChanged = false;
}

void CharServoBone::SetMoveSelf(bool move) {
    mDeltaChanged = mDeltaChanged || move != mMoveSelf;
    mMoveSelf = move;
}

// ---- The way of the root

CharServoBone::Facing CharServoBone::GetFacing() const {
    return {static_cast<Vector3*>(FindPtr("bone_facing_delta.pos")),
            static_cast<float*>(FindPtr("bone_facing_delta.rotz")),
            static_cast<Vector3*>(FindPtr("bone_facing.pos")),
            static_cast<float*>(FindPtr("bone_facing.rotz"))};
}

void CharServoBone::Facing::Move(Transform& place) const {
    if (heading) {
        RotateAboutZ(place.m, *heading, place.m);
        RotateAboutZ(place.v, *heading, place.v);
        Normalize(place.m, place.m);
    }
    place.v += *position;
}

void CharServoBone::Facing::MoveDelta(Transform& place) const {
    Vector3 way;
    Multiply(*deltaPosition, place.m, way);
    place.v += way;
    if (!deltaHeading) return;
    RotateAboutZ(place.m, *deltaHeading, place.m);
    Normalize(place.m, place.m);
}

// A frame in which no clip adds to them moves nothing.
void CharServoBone::ZeroDeltas() {
    const Facing facing = GetFacing();
    if (facing.deltaPosition) facing.deltaPosition->Zero();
    if (facing.deltaHeading) *facing.deltaHeading = 0;
}

void CharServoBone::Poll() {
    if (NumBones() == 0) return;
    PoseMeshes();
    const Facing facing = GetFacing();
    Character* const figure = Figure();
    RndTransformable* const pelvis = figure ? CharUtlFindBone("bone_pelvis", figure) : nullptr;
    if (pelvis && facing.deltaPosition && facing.position) {
        MoveRoot(facing, *figure, *pelvis);
        if (mMoveSelf) Regulate(*figure);
        mDeltaChanged = false;
    }
    ZeroDeltas();
}

// The offset of the root shows either on the pelvis or in the figure's place. When it changes hands, the
// pelvis stays where it is in the world.
void CharServoBone::MoveRoot(const Facing& facing, Character& figure, RndTransformable& pelvis) {
    const Transform pose = pelvis.LocalXfm();
    Transform moved = pose;
    facing.Move(moved);
    if (!mDeltaChanged) {
        if (mMoveSelf)
            facing.MoveDelta(figure.DirtyLocalXfm());
        else
            pelvis.SetLocalXfm(moved);
        return;
    }
    Transform world, back;
    if (mMoveSelf) {
        Multiply(moved, figure.LocalXfm(), world);
        FastInvert(pose, back);
    } else {
        Transform place = figure.LocalXfm();
        facing.MoveDelta(place);
        Multiply(pose, place, world);
        pelvis.SetLocalXfm(moved);
        FastInvert(moved, back);
    }
    Multiply(back, world, figure.DirtyLocalXfm());
}

// ---- Onto a waypoint

void CharServoBone::RegulateOverride(CharClip* clip, float beat, Waypoint* waypoint, const char* bone) {
    mOverrideClip = clip;
    mOverrideBeat = beat;
    mOverrideWaypoint = waypoint;
    mBoneOffset.Zero();
    if (!clip || !*bone) return;
    ClipBonePredict predict(clip->GetResource(), clip->GetContext());
    predict.Predict(*clip, beat);
    mBoneOffset = predict.BoneXfm(bone).v;
}

void CharServoBone::Recenter() {
    Character* const figure = Figure();
    if (figure && mWaypoint) figure->Teleport(mWaypoint);
}

void CharServoBone::Regulate(Character& figure) {
    if (mOverrideWaypoint) return RegulateToOverride(figure);
    CharDriver* const driver = figure.Driver();
    if (!mWaypoint) return;
    // What plays is to end on the waypoint when the next clip takes over.
    const CharClipDriver* const next = driver ? driver->Before(driver->Last()) : nullptr;
    if (next && next->mDelay > 0)
        LeadTo(*mWaypoint, *driver->Last(), next->mDelay, std::max(2.0f, next->mDelay / 1.5f), figure);
    mWaypoint->Constrain(figure.DirtyLocalXfm());
}

void CharServoBone::RegulateToOverride(Character& figure) {
    CharDriver* const driver = figure.Driver();
    const CharClipDriver* const entry = driver && mOverrideClip ? driver->FindClip(mOverrideClip) : nullptr;
    const float ahead = entry ? mOverrideBeat - entry->mBeat : 0;
    if (entry && entry != driver->FirstPlaying()) return; // not yet, or not any more
    if (ahead > 0)
        LeadTo(*mOverrideWaypoint, *entry, ahead, ahead / 1.5f, figure);
    else
        mOverrideWaypoint = nullptr;
}

// Takes away a share of what the figure would miss the waypoint by, `ahead` beats from now.
void CharServoBone::LeadTo(Waypoint& waypoint, const CharClipDriver& entry, float ahead, float over,
                           Character& figure) {
    Transform& place = figure.DirtyLocalXfm();
    ClipPredict predict(entry.mClip, place.v, GetZAngle(place.m));
    predict.Predict(entry.mBeat, entry.mBeat + ahead);
    Vector3 arrival;
    RotateAboutZ(mBoneOffset, predict.Heading(), arrival);
    arrival += predict.Position();
    const float share = Clamp(0, 1, TheTaskMgr.DeltaBeat() / over);
    place.v += waypoint.ShapeDelta(arrival) * share;
    RotateAboutZ(place.m, waypoint.ShapeDelta(predict.Heading()) * share, place.m);
}
