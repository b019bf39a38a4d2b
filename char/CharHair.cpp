#include "char/CharHair.h"

#include "char/Character.h"
#include "core/Record.h"
#include "core/Rot.h"
#include "core/Task.h"
#include "core/Trig.h"
#include "render/PostProc.h"

#include <algorithm>

namespace {

constexpr float kFrames = 60;          // a second, at which the settings hold
constexpr float kGravity = 3.8582678f; // inches, for a step of a sixtieth of a second

} // namespace

const Messages<CharHair> CharHair::kMessages = {
    {"reset", &CharHair::Reset},
    {"hookup", &CharHair::Hookup},
    {"set_cloth", &CharHair::SetCloth},
    {"freeze_pose", &CharHair::FreezePose},
};

const Properties<CharHair> CharHair::kProperties = {
    {"stiffness", &CharHair::mStiffness}, {"torsion", &CharHair::mTorsion},
    {"inertia", &CharHair::mInertia},     {"gravity", &CharHair::mGravity},
    {"weight", &CharHair::mWeight},       {"friction", &CharHair::mFriction},
    {"min_slack", &CharHair::mMinSlack},  {"max_slack", &CharHair::mMaxSlack},
    {"strands", &CharHair::mStrands},     {"simulate", &CharHair::mSimulate},
    {"wind", &CharHair::mWind},
};

bool PropSync(CharHair::Point& point, DataNode& value, DataArray* path, int index, PropOp op) {
    using Point = CharHair::Point;
    static const Properties<Point> sProperties = {
        {"bone", &Point::bone},
        {"length", &Point::length},
        {"collides", &Point::collides},
        {"radius", &Point::radius},
        {"outer_radius", &Point::outerRadius},
        {"side_length", &Point::sideLength},
    };
    return sProperties.Sync(point, value, path, index, op);
}

bool PropSync(CharHair::Strand& strand, DataNode& value, DataArray* path, int index, PropOp op) {
    using Strand = CharHair::Strand;
    static const Properties<Strand> sProperties = {
        {"root", [](Strand& self) { return self.root.Ptr(); },
         [](Strand& self, const DataNode& bone) {
             self.SetRoot(dynamic_cast<RndTransformable*>(bone.GetObj()));
         }},
        {"angle", [](Strand& self) { return self.angle; },
         [](Strand& self, const DataNode& degrees) { self.SetAngle(degrees.Float()); }},
        {"points", &Strand::points},
        {"hookup_flags", &Strand::hookupFlags},
        {"show_spheres", &Strand::showSpheres},
        {"show_collide", &Strand::showCollide},
        {"show_pose", &Strand::showPose},
    };
    return sProperties.Sync(strand, value, path, index, op);
}

// ---- Making strands

void CharHair::Strand::SetRoot(RndTransformable* bone) {
    constexpr float kLoneLength = 5;
    root = bone;
    if (!bone) return points.clear();
    baseMat = bone->LocalXfm().m;
    SetAngle(angle);

    std::vector<RndTransformable*> chain;
    for (; bone; bone = bone->TransChildren().empty() ? nullptr : bone->TransChildren().front())
        chain.push_back(bone);
    points.resize(chain.size());
    float length = kLoneLength;
    for (std::size_t i = 0; Point& point : points) {
        const bool last = i + 1 == chain.size();
        if (!last) length = chain[i + 1]->LocalXfm().v.y;
        point.bone = chain[i];
        point.length = length;
        const Transform& place = chain[i]->WorldXfm();
        if (last)
            point.position = place.v + place.m.y * length;
        else
            point.position = chain[i + 1]->WorldXfm().v;
        ++i;
    }
}

void CharHair::Strand::SetAngle(float degrees) {
    angle = degrees;
    MakeRotMatrixX(degrees * kRadiansPerDegree, rootMat);
    Multiply(rootMat, baseMat, rootMat);
}

void CharHair::SetCloth(bool on) {
    for (auto strand = mStrands.begin(); strand != mStrands.end(); ++strand) {
        Strand& next = std::next(strand) == mStrands.end() ? mStrands.front() : *std::next(strand);
        auto neighbour = next.points.begin();
        for (Point& point : strand->points) {
            const bool tied = on && neighbour != next.points.end();
            point.sideLength = tied ? Distance(point.position, neighbour->position) : -1;
            if (neighbour != next.points.end()) ++neighbour;
        }
    }
}

// A strand needs something to hang on.
bool CharHair::Hangs(const Strand& strand) const { return strand.root && strand.root->TransParent(); }

// ---- Shapes

static float DistanceToAxis(const Vector3& point, CharCollide& shape) {
    const Transform& place = shape.WorldXfm();
    float distance = Distance(point, place.v);
    if (shape.GetShape() != CharCollide::kCigar) return distance;
    for (const float end : {shape.MinLength(), shape.MaxLength()}) {
        const Vector3 tip = place.v + place.m.x * end;
        distance = std::min(distance, Distance(point, tip));
    }
    return distance;
}

void CharHair::Hookup() {
    std::vector<CharCollide*> shapes;
    for (ObjDirItr<CharCollide> shape(Dir(), true); shape; ++shape) shapes.push_back(shape);
    std::ranges::stable_sort(shapes, std::greater(), &CharCollide::WorldRadius);
    for (Strand& strand : mStrands) {
        if (!strand.root) continue;
        for (Point& point : strand.points) point.collides.clear();
        for (CharCollide* const shape : shapes) {
            if (!(shape->Flags() & strand.hookupFlags)) continue;
            float reach = shape->WorldRadius() - DistanceToAxis(strand.root->WorldXfm().v, *shape);
            for (Point& point : strand.points) {
                reach += point.length;
                if (reach + std::max(point.radius, point.outerRadius) > 0) point.collides.push_back(shape);
            }
        }
    }
}

// Moves the point out of the shape, or back into it. Near the shape's skin, the bone's z turns towards it.
static void Collide(CharHair::Point& point, CharCollide& shape, Vector3& facing) {
    if (shape.GetShape() <= CharCollide::kNone || shape.GetShape() > CharCollide::kInsideCigar) return;
    const Transform& place = shape.WorldXfm();
    Vector3 offset = point.position - place.v;
    if (shape.IsCigar() && LengthSquared(place.m.x) > 0) {
        const float along = Dot(offset, place.m.x) / LengthSquared(place.m.x);
        offset += place.m.x * -Clamp(shape.MinLength(), shape.MaxLength(), along);
    }
    const float distance = Length(offset);
    if (distance == 0) return;

    // Both cases as one: how deep the point is beyond each of the skins.
    const float side = shape.KeepsInside() ? -1 : 1;
    const float inner = shape.WorldRadius() + side * point.radius;
    const float outer = shape.WorldRadius() + side * point.outerRadius;
    const float depth = side * (inner - distance), shell = side * (outer - inner);
    if (depth > 0) point.position += offset * (side * depth / distance);
    if (shell <= 0 || depth <= -shell) return;
    const Vector3 towards = offset * (-side / distance);
    if (depth > 0)
        facing = towards;
    else
        Interp(facing, towards, (depth + shell) / shell, facing);
}

// ---- Each frame

void CharHair::Enter() {
    mResetSteps = 1;
    RndPollable::Enter();
    Hookup();
}

void CharHair::Poll() {
    const Character* const figure = Figure();
    if (figure && figure->GetPollState() == Character::kCharSynced) Hookup();
    if (figure && figure->Teleported()) mResetSteps = 1;
    constexpr int kMostSteps = 1000; // scripts may ask for anything
    if (mResetSteps > 0) DoReset(std::min(mResetSteps, kMostSteps));
    if (TheTaskMgr.DeltaSeconds() == 0)
        SimulateZeroTime();
    else
        Simulate(GetFPS());
}

float CharHair::GetFPS() const {
    const bool atPictureRate = !Dir() || Figure() || (sIsWorld && sIsWorld(Dir()));
    const RndPostProc* const picture = atPictureRate ? RndPostProc::Current() : nullptr;
    const float emulated = picture ? picture->EmulateFPS() : 0;
    const float fps = emulated > 0 && emulated != kFrames ? kFrames - emulated : kFrames;
    return fps > 0 ? fps : kFrames;
}

struct CharHair::Step {
    Vector3 force;
    float stiffness;
};

void CharHair::Simulate(float fps) {
    if (!mSimulate || mStrands.empty()) return;
    const float seconds = 1 / fps, frames = kFrames / fps;
    Step step{{}, 1 - std::pow(1 - mStiffness, frames * frames)};
    if (mWind && mStrands.front().root) {
        mWind->GetWind(mStrands.front().root->WorldXfm().v, TheTaskMgr.Seconds(TaskMgr::kSet), step.force);
        step.force *= 0.5f * seconds * frames;
    }
    step.force.z -= kGravity * mGravity * seconds * frames;
    for (auto strand = mStrands.begin(); strand != mStrands.end(); ++strand) {
        const auto next = std::next(strand);
        if (Hangs(*strand)) SimulateStrand(*strand, next == mStrands.end() ? mStrands.front() : *next, step);
    }
}

void CharHair::SimulateStrand(Strand& strand, Strand& next, const Step& step) {
    Transform frame; // of the bone that comes next: at rest it continues the one above
    Multiply(strand.rootMat, strand.root->TransParent()->WorldXfm().m, frame.m);
    frame.v = strand.root->WorldXfm().v;
    Point* above = nullptr;
    for (int index = 0; Point& point : strand.points) {
        const Vector3 before = point.position;
        point.position += point.velocity;
        point.position += step.force;
        KeepSide(point, next, index++);

        Vector3 stretch = point.position - frame.v;
        const float length = Length(stretch);
        const float correction = length > 0 ? point.length / length - 1 : 0;
        if (above) above->velocity += stretch * (-0.5f * mWeight * correction);
        point.position += stretch * correction;

        Vector3 facing;
        const Vector3 rest = frame.v + frame.m.y * point.length;
        Interp(point.facing, frame.m.z, mTorsion, facing);
        for (CharCollide* const shape : point.collides)
            if (shape) Collide(point, *shape, facing);

        stretch = point.position - frame.v;
        if (LengthSquared(stretch) > 0 && LengthSquared(facing) > 0) MakeRotMatrix(stretch, facing, frame.m);
        point.facing = frame.m.z;
        if (point.bone) point.bone->SetWorldXfm(frame);

        const Vector3 pull = rest - point.position;
        const Vector3 change = pull - point.lastPull;
        const Vector3 moved = point.position - before;
        point.velocity = pull * step.stiffness + change * mFriction + moved * mInertia;
        point.lastPull = pull;
        frame.v = point.position;
        above = &point;
    }
}

// Half of a correction is the point's, the other half its neighbour's in the next step.
void CharHair::KeepSide(Point& point, Strand& next, int index) const {
    if (point.sideLength < 0 || index >= static_cast<int>(next.points.size())) return;
    Point& neighbour = *std::next(next.points.begin(), index);
    const auto square = [](float x) { return x * x; };
    Vector3 way = point.position - neighbour.position;
    const float now = LengthSquared(way);
    const float least = square(point.sideLength - mMinSlack), most = square(point.sideLength + mMaxSlack);
    const float wanted = now < least ? least : now > most ? most : now;
    if (wanted == now || wanted + now == 0) return;
    way *= wanted / (wanted + now) - 0.5f;
    point.position += way;
    neighbour.velocity -= way;
}

// No time passes, but the figure may have been moved.
void CharHair::SimulateZeroTime() {
    if (!mSimulate) return;
    for (Strand& strand : mStrands) {
        if (!strand.root) continue;
        Transform frame = strand.root->WorldXfm();
        for (Point& point : strand.points) {
            const Vector3 stretch = point.position - frame.v;
            if (LengthSquared(stretch) > 0 && LengthSquared(point.facing) > 0)
                MakeRotMatrix(stretch, point.facing, frame.m);
            if (point.bone) point.bone->SetWorldXfm(frame);
            frame.v = point.position;
        }
    }
}

void CharHair::DoReset(int steps) {
    for (Strand& strand : mStrands) {
        if (!Hangs(strand)) continue;
        const Transform& space = strand.root->TransParent()->WorldXfm();
        Vector3 above = strand.root->WorldXfm().v, side = strand.root->WorldXfm().m.x;
        for (Point& point : strand.points) {
            Multiply(point.frozenPosition, space, point.position);
            const Vector3 stretch = point.position - above;
            above = point.position;
            point.facing = Normalized(Cross(side, stretch));
            side = Cross(stretch, point.facing);
            point.velocity = point.lastPull = {};
        }
    }
    const bool simulate = mSimulate;
    const float inertia = mInertia, friction = mFriction;
    mSimulate = true;
    mInertia = mFriction = 0;
    for (int i = 0; i < steps; ++i) Simulate(GetFPS());
    mSimulate = simulate;
    mInertia = inertia;
    mFriction = friction;
    mResetSteps = 0;
}

void CharHair::FreezePose() {
    constexpr int kSteps = 200;
    const bool simulate = mSimulate;
    mSimulate = true;
    Hookup();
    for (int i = 0; i < kSteps; ++i) Simulate(kFrames);
    mSimulate = simulate;
    for (Strand& strand : mStrands) {
        if (!Hangs(strand)) continue;
        Transform toSpace;
        Invert(strand.root->TransParent()->WorldXfm(), toSpace);
        for (Point& point : strand.points) Multiply(point.position, toSpace, point.frozenPosition);
    }
}

void CharHair::PollDeps(std::list<Yrn::Object*>& changedBy, std::list<Yrn::Object*>& change) {
    for (const Strand& strand : mStrands) {
        changedBy.push_back(strand.root);
        change.push_back(strand.root);
    }
}

// ---- Records and copies

static void SyncPoint(Record& record, CharHair::Point& point, int revision) {
    record(point.position, point.bone, point.length);
    if (revision < 4) record.Skip<int>();
    if (revision < 3) record.Skip<String>();
    record(point.radius);
    if (record.Loading()) {
        point.outerRadius = 0;
        point.sideLength = -1;
        point.velocity = point.lastPull = point.facing = {};
        point.collides.clear();
    }
    if (revision > 1) record(point.outerRadius);
    if (revision >= 6 && revision <= 8) {
        float more = 0;
        record(more);
        point.radius += more;
        point.outerRadius += more;
    }
    if (revision == 6) record.Skip<String>();
    if (revision == 6 || revision == 7) record.Stream().Skip(8);
    bool tied = true;
    if (revision == 8) record(tied);
    if (revision > 7) record(point.sideLength);
    if (!tied) point.sideLength = -1;
    if (revision > 9) record(point.frozenPosition);
}

// A stored count is believed only as far as there is data.
template <class List, class F> static void SyncList(Record& record, List& list, F sync) {
    if (record.Copying()) return record.CopyWhole(list);
    int count = static_cast<int>(list.size());
    if (record.Saving()) {
        record(count);
        for (auto& element : list) sync(element);
        return;
    }
    list.clear();
    for (count = record.Stream().ReadCount(); count > 0 && !record.Stream().Fail(); --count) {
        list.push_back();
        sync(list.back());
    }
}

void CharHair::SyncFields(Record& record, int revision) {
    record(mStiffness, mTorsion, mInertia, mGravity, mWeight, mFriction);
    if (revision > 7)
        record(mMinSlack, mMaxSlack);
    else
        mMinSlack = mMaxSlack = 0;
    SyncList(record, mStrands, [&](Strand& strand) {
        record(strand.root, strand.angle);
        SyncList(record, strand.points, [&](Point& point) { SyncPoint(record, point, revision); });
        record(strand.baseMat, strand.rootMat);
        if (revision > 2) record(strand.hookupFlags);
    });
    record(mSimulate);
    if (revision > 10) record(mWind);
}
