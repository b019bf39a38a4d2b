#include "stage/V6WaypointConfiguration.h"

#include "core/Dir.h"
#include "stage/V6Character.h"
#include "world/RecordLists.h"

#include <algorithm>
#include <bit>
#include <cstring>

// ---- Script face

const Messages<V6WaypointConfiguration> V6WaypointConfiguration::kMessages = {
    {"store_configuration", &V6WaypointConfiguration::StoreConfiguration},
    {"view_configuration", &V6WaypointConfiguration::ViewConfiguration},
    {"preview_configuration", &V6WaypointConfiguration::PreviewConfiguration},
    {"release_configuration", &V6WaypointConfiguration::ReleaseConfiguration},
};

const Properties<V6WaypointConfiguration> V6WaypointConfiguration::kProperties = {
    {"configuration", &V6WaypointConfiguration::mConfiguration},
    {"objects", &V6WaypointConfiguration::mObjects, &V6WaypointConfiguration::SyncObjects},
    {"trigger", &V6WaypointConfiguration::mTrigger},
    {"rudhallex_stand", SyncRoom<0, &Room::stand>},
    {"kestovane_stand", SyncRoom<1, &Room::stand>},
    {"pomberl_stand", SyncRoom<2, &Room::stand>},
    {"rudhallex_radius", SyncRoom<0, &Room::radius>},
    {"kestovane_radius", SyncRoom<1, &Room::radius>},
    {"pomberl_radius", SyncRoom<2, &Room::radius>},
    {"rudhallex_strict_radius_delta", SyncRoom<0, &Room::strictRadiusDelta>},
    {"kestovane_strict_radius_delta", SyncRoom<1, &Room::strictRadiusDelta>},
    {"pomberl_strict_radius_delta", SyncRoom<2, &Room::strictRadiusDelta>},
};

static const Properties<V6WaypointConfiguration::ObjTransforms> kEntryProperties = {
    {"trans", [](V6WaypointConfiguration::ObjTransforms& entry) { return entry.trans.Ptr(); },
     [](V6WaypointConfiguration::ObjTransforms& entry, const DataNode& value) {
         entry.SetTrans(dynamic_cast<RndTransformable*>(value.GetObj()));
     }},
};

bool PropSync(V6WaypointConfiguration::ObjTransforms& entry, DataNode& value, DataArray* path, int index,
              PropOp op) {
    return kEntryProperties.Sync(entry, value, path, index, op);
}

V6WaypointConfiguration::V6WaypointConfiguration() {
    for (auto& waypoint : mWaypoints) waypoint = std::make_unique<Waypoint>();
    SyncObjects();
}

// ---- Its objects

void V6WaypointConfiguration::ObjTransforms::SetTrans(RndTransformable* object) {
    if (object == trans) return;
    trans = object;
    if (object) places.fill(object->LocalXfm());
}

void V6WaypointConfiguration::SyncObjects() {
    if (std::ssize(mObjects) < kNumBandMembers) mObjects.resize(kNumBandMembers);
    mTriggers.resize(kConfigurations);
    for (int i = 0; i < kNumBandMembers && Dir(); ++i)
        mObjects[i].trans = Dir()->TryFind<RndTransformable>(sCharNames[i]);
}

void V6WaypointConfiguration::SetName(const char* name, ObjectDir* dir) {
    Yrn::Object::SetName(name, dir);
    SyncObjects();
}

// The members keep their places in the list, whether they are there or not.
void V6WaypointConfiguration::DropEmpty() {
    for (std::size_t i = mObjects.size(); i-- > kNumBandMembers;)
        if (!mObjects[i].trans) mObjects.erase(mObjects.begin() + static_cast<std::ptrdiff_t>(i));
}

void V6WaypointConfiguration::Replace(Yrn::Object* from, Yrn::Object* to) {
    Yrn::Object::Replace(from, to);
    for (ObjTransforms& entry : mObjects)
        if (entry.trans.Object() == from) entry.trans = dynamic_cast<RndTransformable*>(to);
    DropEmpty();
}

// ---- Configurations

int V6WaypointConfiguration::LowestBitIndex(int mask) {
    return mask ? std::countr_zero(static_cast<unsigned>(mask)) : 1;
}

void V6WaypointConfiguration::ViewConfiguration() {
    SyncObjects();
    const int now = Index();
    for (std::size_t i = 0; i < mObjects.size(); ++i) {
        const ObjTransforms& entry = mObjects[i];
        if (i >= kNumBandMembers) {
            if (entry.trans) entry.trans->SetLocalXfm(entry.places[now]);
            continue;
        }
        const Room& room = mRooms[i] = entry.rooms[now];
        Waypoint& waypoint = *mWaypoints[i];
        waypoint.SetLocalXfm(entry.places[now]);
        waypoint.SetRadius(room.radius, 0);
        waypoint.SetStrictDeltas(room.strictRadiusDelta, 0);
        if (auto* const member = dynamic_cast<V6Character*>(entry.trans.Ptr())) {
            member->Teleport(&waypoint);
            member->SetStand(room.stand);
        }
    }
    mTrigger = mTriggers[now];
    if (mTrigger == mFiredTrigger) return;
    if (mFiredTrigger) mFiredTrigger->BasicReset();
    mFiredTrigger = mTrigger;
    if (mTrigger) mTrigger->Trigger();
}

void V6WaypointConfiguration::StoreConfiguration() {
    SyncObjects();
    const int now = Index();
    for (std::size_t i = 0; i < mObjects.size(); ++i) {
        ObjTransforms& entry = mObjects[i];
        if (!entry.trans) continue;
        entry.places[now] = entry.trans->LocalXfm();
        if (i < kNumBandMembers) entry.rooms[now] = mRooms[i];
    }
    mTriggers[now] = mTrigger;
    ViewConfiguration();
}

void V6WaypointConfiguration::PreviewConfiguration() {
    for (const ObjTransforms& entry : mObjects)
        if (entry.trans) entry.trans->SetLocalXfm(entry.places[Index()]);
}

void V6WaypointConfiguration::ReleaseConfiguration() {
    for (int i = 0; i < kNumBandMembers; ++i)
        if (auto* const member = dynamic_cast<Character*>(mObjects[i].trans.Ptr())) member->Teleport(nullptr);
}

// ---- The record. There once were other numbers of configurations.

// Where there were fewer, the others are as the first.
void V6WaypointConfiguration::ObjTransforms::RepeatFirstFrom(int count) {
    for (int i = std::max(count, 1); i < kConfigurations; ++i) places[i] = places[0];
}

void V6WaypointConfiguration::SyncEntry(Record& record, ObjTransforms& entry, int revision, int count) {
    if (revision > 5) record(entry.trans);
    for (int i = 0; i < count && !record.Stream().Fail(); ++i) {
        if (i >= kConfigurations) {
            record.Skip<Transform>();
            if (revision > 6) record.Skip<Symbol>();
            continue;
        }
        Room& room = entry.rooms[i];
        record(entry.places[i]);
        if (revision > 10) {
            record(room.stand);
        } else if (revision > 6) {
            Symbol how;
            record(how);
            room.stand = std::strstr(how.Str(), "stand") != nullptr;
        }
        if (revision > 11) record(room.radius, room.strictRadiusDelta);
    }
    entry.RepeatFirstFrom(count);
}

void V6WaypointConfiguration::SyncRecord(Record& record) {
    const int revision = record.Revision(12);
    Yrn::Object::SyncRecord(record);
    int count = revision > 3 ? kConfigurations : 5;
    if (revision > 3)
        record(mConfiguration, count);
    else
        mConfiguration = 1;
    if (revision == 3 || revision == 4) LoadOldPlaces(record, count);
    if (revision == 2 || revision == 3) record.Skip<Symbol>();
    if (revision > 4)
        SyncEach(record, mObjects, [&](ObjTransforms& entry) { SyncEntry(record, entry, revision, count); });
    if (record.Loading()) SyncObjects();
    for (int i = 0; revision > 8 && i < count && !record.Stream().Fail(); ++i) {
        ObjPtr<EventTrigger> none(this);
        record(i < kConfigurations ? mTriggers[i] : none);
    }
    if (record.Saving()) return;
    mConfiguration = std::min(mConfiguration, 1 << (kConfigurations - 1));
    DropEmpty();
}

// The band had a fourth member once.
void V6WaypointConfiguration::LoadOldPlaces(Record& record, int count) {
    constexpr int kOldObjects = 4;
    for (int configuration = 0; configuration < count && !record.Stream().Fail(); ++configuration) {
        for (int object = 0; object < kOldObjects; ++object) {
            Transform place;
            record(place);
            if (object < kNumBandMembers && configuration < kConfigurations)
                mObjects[object].places[configuration] = place;
        }
    }
    for (ObjTransforms& entry : mObjects) entry.RepeatFirstFrom(count);
}

void V6WaypointConfiguration::Copy(const Yrn::Object* from, CopyType type) {
    Yrn::Object::Copy(from, type);
    const auto* other = dynamic_cast<const V6WaypointConfiguration*>(from);
    if (!other) return;
    for (std::size_t i = 0; i < std::min(mObjects.size(), other->mObjects.size()); ++i)
        mObjects[i] = other->mObjects[i];
    mConfiguration = other->mConfiguration;
}
