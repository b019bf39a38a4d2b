#include "char/CharWalk.h"

#include "char/CharDriver.h"
#include "char/CharServoBone.h"
#include "char/Character.h"
#include "core/Task.h"

#include <algorithm>

const Messages<CharWalk> CharWalk::kMessages = {};
const Properties<CharWalk> CharWalk::kProperties = {};

void CharWalk::SetTypeDef(DataArray* def) {
    Yrn::Object::SetTypeDef(def);
    if (def) def->FindData("path_radius", mPathRadius);
}

void CharWalk::PollDeps(std::list<Yrn::Object*>&, std::list<Yrn::Object*>& change) {
    Character* const figure = Figure();
    if (!figure) return;
    change.push_back(figure->Driver());
    change.push_back(figure->BoneServo());
}

void CharWalk::SyncFields(Record&, int) {} // a walk is never kept

// ---- The row of clips

void CharWalk::Start(const Plan& plan) {
    Enter();
    mPlan = plan;
    mFinalWaypoint = plan.waypoint;
    mNextClip = mNextMarker = 0;
    mPoint = 1;
    mMakeUpRate = 0;
    if (plan.points.size() > 1 && !plan.clips.empty()) mState = kWalking;
}

// Ends a walk. A clip of it that was still to come is not played any more.
void CharWalk::Enter() {
    Character* const figure = Figure();
    CharDriver* const driver = figure ? figure->Driver() : nullptr;
    if (mState != kIdle && driver && driver->Stack().size() > 1 &&
        driver->Stack().front().mBlendFraction == 0 &&
        std::any_of(mPlan.clips.begin(), mPlan.clips.end(),
                    [=](const WalkClip& each) { return each.clip == ObjectId(driver->FirstClip()); }))
        driver->ExitUnplaying();
    mState = kIdle;
    mPlan = Plan();
}

CharClip* CharWalk::Clip(int i) const { return dynamic_cast<CharClip*>(mPlan.clips[i].clip.Get()); }

float CharWalk::Ends(int clip) const {
    if (clip < LastClip()) return mPlan.baseBeat + mPlan.clips[clip + 1].switchBeat;
    return Clip(clip) ? Clip(clip)->EndBeat() : 0;
}

void CharWalk::Poll() {
    Character* const figure = Figure();
    CharDriver* const driver = figure ? figure->Driver() : nullptr;
    if (mState == kIdle || !driver) return;
    if (mState == kWalking) {
        const CharClipDriver* const playing = driver->MostPlaying();
        if (mNextClip == 0 || !playing || !driver->Before(playing)) PlayNext(*driver);
        Steer(*figure, *driver);
    } else if (driver->FirstPlayingClip() && driver->FirstPlayingClip() == Clip(LastClip())) {
        Steer(*figure, *driver);
    } else {
        Enter();
        if (CharServoBone* const servo = figure->BoneServo()) servo->Regulate(mFinalWaypoint);
    }
}

void CharWalk::PlayNext(CharDriver& driver) {
    if (mNextClip < mPlan.clips.size()) {
        const WalkClip& next = mPlan.clips[mNextClip];
        if (const CharClipDriver* const playing = driver.MostPlaying())
            driver.Play(Clip(int(mNextClip)), 0, next.start, next.switchBeat - playing->mBeat);
        else
            driver.Play(Clip(int(mNextClip)), CharClip::kNoBlend);
    } else {
        mState = kFinishing;
    }
    ++mNextClip;
}

// ---- Steering. The figure is turned towards where it must be a beat from now, for the rest of the plan to
// end on the goal.

void CharWalk::Steer(Character& figure, CharDriver& driver) {
    const float deltaBeat = TheTaskMgr.DeltaBeat();
    if (deltaBeat <= 0) return;
    if (CharServoBone* const servo = figure.BoneServo()) servo->Regulate(nullptr);
    const CharClipDriver* const playing = driver.MostPlaying();
    const int clip = std::min(LastClip(), static_cast<int>(mNextClip) - 2);
    if (!playing || clip < 1 || clip == LastClip() || playing->mClip != Clip(clip)) return;

    Transform& place = figure.DirtyLocalXfm();
    const Place now = {clip, playing->mBeat};
    Place then = now;
    ClipPredict predict(playing->mClip, place.v, GetZAngle(place.m));
    LookAhead(predict, then, 1);
    Vector3 target = TargetAt(then), way, wanted, missed;
    missed = predict.Position() - target;
    if (!OnLastSegment() && Dot(missed, SegmentDirection()) >= 0) ++mPoint;
    target = InCorridor(target);

    // What is near counts as further away, lest the figure spins.
    constexpr float kNear = 5;
    way = predict.Position() - place.v;
    wanted = target - place.v;
    const float across = wanted.x * way.y - wanted.y * way.x;
    const float turn =
        -std::asin(Clamp(-1, 1, across / (std::max(Length(wanted), kNear) * std::max(Length(way), kNear))));
    RotateAboutZ(place.m, turn * deltaBeat, place.m);

    MakeUp(now, place.v);
    way = Normalized(way);
    place.v += way * (mMakeUpRate * deltaBeat);
}

// So many beats on, over the places where one clip gives way to the next.
void CharWalk::LookAhead(ClipPredict& predict, Place& place, float beats) const {
    float from = place.beat;
    place.beat += beats;
    while (place.clip < LastClip() && place.beat > Ends(place.clip)) {
        const float end = Ends(place.clip);
        predict.Predict(from, end);
        predict.SetClip(Clip(++place.clip));
        from = Begins(place.clip);
        place.beat = from + (place.beat - end);
    }
    predict.Predict(from, place.beat);
}

// Where the figure has to be at that place of the plan: on the way to the next corner, or from where the
// clips that are left lead to the goal.
Vector3 CharWalk::TargetAt(const Place& place) const {
    if (!OnLastSegment()) return mPlan.points[mPoint];
    ClipPredict back(nullptr, mPlan.goal, mPlan.goalHeading);
    for (int clip = LastClip(); clip >= place.clip; --clip) {
        back.SetClip(Clip(clip));
        back.Predict(Ends(clip), clip == place.clip ? place.beat : Begins(clip));
    }
    return back.Position();
}

Vector3 CharWalk::SegmentDirection() const {
    const Vector3 direction = Normalized(mPlan.points[mPoint] - mPlan.points[mPoint - 1]);
    return direction;
}

// What is cut off at the side is gone further along the path.
Vector3 CharWalk::InCorridor(const Vector3& target) const {
    const Vector3 direction = SegmentDirection();
    const Vector3 fromStart = target - mPlan.points[mPoint - 1];
    Vector3 onLine = mPlan.points[mPoint - 1] + direction * Dot(fromStart, direction);
    const Vector3 off = target - onLine;
    const float distance = Length(off);
    if (distance <= mPathRadius) return target;
    onLine += direction * (distance - mPathRadius);
    onLine += off * (mPathRadius / distance);
    return onLine;
}

// At each marker: by how much the rest of the path is longer than the clips will go.
void CharWalk::MakeUp(const Place& place, const Vector3& position) {
    if (mNextMarker + 1 >= mPlan.markers.size()) return;
    const Marker &next = mPlan.markers[mNextMarker], &last = mPlan.markers.back();
    if (next.clip > place.clip || (next.clip == place.clip && next.beat >= place.beat)) return;
    float path = 0;
    Vector3 from = position;
    for (std::size_t i = mPoint; i < mPlan.points.size(); from = mPlan.points[i++])
        path += Distance(from, mPlan.points[i]);
    const std::size_t left = mPlan.markers.size() - 1 - mNextMarker;
    mMakeUpRate =
        (path - (last.distance - next.distance)) / static_cast<float>(std::max<std::size_t>(left, 2));
    ++mNextMarker;
}
