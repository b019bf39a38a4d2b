#pragma once
// Where the band and its things stand: a venue can be set up in several ways, and this switches between them.
// The musicians are sent to waypoints, whatever else is listed is moved. The director chooses.

#include "char/Waypoint.h"
#include "render/EventTrigger.h"
#include "stage/CharacterData.h"

#include <array>
#include <memory>

class V6WaypointConfiguration : public virtual Yrn::Object {
    OBJECT_CLASS(V6WaypointConfiguration, "V6WaypointConfiguration");

public:
    static constexpr int kConfigurations = 12;
    static constexpr float kDefaultRadius = 0, kDefaultStrictRadiusDelta = 6;

    // Of a musician's waypoint.
    struct Room {
        bool stand = true;
        float radius = kDefaultRadius, strictRadiusDelta = kDefaultStrictRadiusDelta;
    };
    // One thing in each configuration. The first three are the members of the band.
    struct ObjTransforms {
        explicit ObjTransforms(Yrn::Object* owner) : trans(owner) {}
        void SetTrans(RndTransformable* object);
        void RepeatFirstFrom(int count); // the places of the configurations from there on

        ObjOwnerPtr<RndTransformable> trans;
        std::array<Transform, kConfigurations> places;
        std::array<Room, kConfigurations> rooms;
    };

    V6WaypointConfiguration();

    static int LowestBitIndex(int mask); // 1 for 0
    int Configuration() const { return mConfiguration; }
    void SetConfiguration(int mask) { mConfiguration = mask; }
    void ViewConfiguration();
    void StoreConfiguration();
    void SyncObjects(); // finds the members

    void SetName(const char* name, ObjectDir* dir) override;
    void SyncRecord(Record& record) override;
    void Copy(const Yrn::Object* from, CopyType type) override;
    void Replace(Yrn::Object* from, Yrn::Object* to) override;

private:
    int Index() const { return std::min(LowestBitIndex(mConfiguration), kConfigurations - 1); }
    void PreviewConfiguration();
    void ReleaseConfiguration();
    void DropEmpty();
    void SyncEntry(Record& record, ObjTransforms& entry, int revision, int count);
    void LoadOldPlaces(Record& record, int count);
    template <int Member, auto Field>
    static bool SyncRoom(V6WaypointConfiguration& self, DataNode& value, DataArray* path, int index,
                         PropOp op) {
        return PropSync(self.mRooms[Member].*Field, value, path, index, op);
    }

    ObjVector<ObjTransforms> mObjects{this};
    ObjVector<ObjPtr<EventTrigger>> mTriggers{this};
    std::array<std::unique_ptr<Waypoint>, kNumBandMembers> mWaypoints;
    int mConfiguration = 1; // a mask, of which the lowest bit counts
    ObjPtr<EventTrigger> mFiredTrigger{this};

    // What an editor sees of the configuration, and stores.
    std::array<Room, kNumBandMembers> mRooms;
    ObjPtr<EventTrigger> mTrigger{this};
};

bool PropSync(V6WaypointConfiguration::ObjTransforms& entry, DataNode& value, DataArray* path, int index,
              PropOp op);
