#include "char/Waypoint.h"

#include "core/DataFunc.h"
#include "core/Rand.h"
#include "core/Rot.h"
#include "core/Trig.h"

#include <algorithm>

namespace {

// All there are. The first one that fits is found, so each new one goes to either end: none is preferred.
std::list<Waypoint*>& All() {
    static std::list<Waypoint*>& sAll = *new std::list<Waypoint*>;
    return sAll;
}

bool sShowGraph = false;

DataNode OnFind(DataArray* command) { return DataNode(Waypoint::Find(command->Int(1))); }

DataNode OnNearest(DataArray* command) {
    auto* const trans = dynamic_cast<RndTransformable*>(command->GetObj(1));
    const int flags = command->Int(2);
    return DataNode(trans ? Waypoint::FindNearest(trans->WorldXfm().v, flags) : nullptr);
}

DataNode OnToggleShow(DataArray*) { return DataNode(sShowGraph = !sShowGraph); }

DataNode OnLast(DataArray* command) {
    const auto found = std::find(All().begin(), All().end(), dynamic_cast<Waypoint*>(command->GetObj(1)));
    if (found != All().end()) All().splice(All().end(), All(), found);
    return DataNode(0);
}

} // namespace

const Messages<Waypoint> Waypoint::kMessages = {};

const Properties<Waypoint> Waypoint::kProperties = {
    {"flags", &Waypoint::mFlags},
    {"radius", &Waypoint::mRadius},
    {"y_radius", &Waypoint::mYRadius},
    {"ang_radius", [](Waypoint& self) { return self.mAngleRadius * kDegreesPerRadian; },
     [](Waypoint& self, const DataNode& degrees) {
         self.mAngleRadius = degrees.Float() * kRadiansPerDegree;
     }},
    {"strict_ang_delta", [](Waypoint& self) { return self.mStrictAngleDelta * kDegreesPerRadian; },
     [](Waypoint& self, const DataNode& degrees) {
         self.mStrictAngleDelta = degrees.Float() * kRadiansPerDegree;
     }},
    {"strict_radius_delta", &Waypoint::mStrictRadiusDelta},
    {"connections", &Waypoint::mConnections},
    {"show_graph", [](Waypoint&) { return sShowGraph; },
     [](Waypoint&, const DataNode& show) { sShowGraph = show.Int() != 0; }},
};

void Waypoint::Init() {
    Yrn::Object::Register<Waypoint>();
    DataRegisterFuncs({
        {"waypoint_find", OnFind},
        {"waypoint_nearest", OnNearest},
        {"waypoint_toggle_show", OnToggleShow},
        {"waypoint_last", OnLast},
    });
}

Waypoint::Waypoint() {
    if (RandomFloat() < 0.5f)
        All().push_back(this);
    else
        All().push_front(this);
}

Waypoint::~Waypoint() { All().remove(this); }

Waypoint* Waypoint::Find(int flags) {
    const auto found =
        std::find_if(All().begin(), All().end(), [=](Waypoint* each) { return each->mFlags & flags; });
    return found != All().end() ? *found : nullptr;
}

Waypoint* Waypoint::FindNearest(const Vector3& position, int flags) {
    Waypoint* nearest = nullptr;
    float least = 0;
    for (Waypoint* const each : All()) {
        if (!(each->mFlags & flags)) continue;
        const float distance = DistanceSquared(each->WorldXfm().v, position);
        if (nearest && distance >= least) continue;
        nearest = each;
        least = distance;
    }
    return nearest;
}

// ---- The room around it

Vector3 Waypoint::ShapeDelta(const Vector3& position, float radius, float yRadius) {
    const Transform& place = WorldXfm();
    Vector3 toCentre = place.v - position;
    if (yRadius > 0) {
        const float x = -Dot(toCentre, place.m.x), y = -Dot(toCentre, place.m.y);
        Vector3 way = place.m.x * (Clamp(-radius, radius, x) - x);
        way += place.m.y * (Clamp(-yRadius, yRadius, y) - y);
        return way;
    }
    toCentre.z = 0;
    const float distance = Length(toCentre);
    toCentre *= distance > radius ? 1 - radius / distance : 0;
    return toCentre;
}

float Waypoint::AngleDelta(float heading, float range) {
    const float turn = LimitAng(GetZAngle(WorldXfm().m) - heading);
    return turn - Clamp(-range, range, turn);
}

void Waypoint::Constrain(Transform& place) {
    if (mStrictRadiusDelta > 0) {
        const float yRadius = mYRadius > 0 ? mYRadius + mStrictRadiusDelta : 0;
        place.v += ShapeDelta(place.v, mRadius + mStrictRadiusDelta, yRadius);
    }
    if (mStrictAngleDelta > 0)
        RotateAboutZ(place.m, AngleDelta(GetZAngle(place.m), mAngleRadius + mStrictAngleDelta), place.m);
}

void Waypoint::SyncFields(Record& record, int revision) {
    record(mFlags, mConnections);
    if (revision > 1)
        record(mRadius);
    else
        mRadius = 12;
    if (revision > 2) record(mYRadius, mAngleRadius);
    if (revision > 3) record(mStrictRadiusDelta, mStrictAngleDelta);
}

void Waypoint::Replace(Yrn::Object* from, Yrn::Object* to) {
    RndTransformable::Replace(from, to);
    for (auto& connection : mConnections)
        if (connection.Object() == from) connection = dynamic_cast<Waypoint*>(to);
    std::erase_if(mConnections, [](const auto& connection) { return !connection; });
}
