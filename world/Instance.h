#pragma once
// One of many copies of a prop that stands all over a venue. The prop's file is loaded once. Its group
// "shared.grp" is drawn once for each copy, at the copy's place, and polled once a frame for all; everything
// else in the file is copied, so that it can move by itself.

#include "render/Dir.h"
#include "render/Group.h"

// Polls what all instances of a file share. There is one for each such group, for as long as the group lives.
class SharedGroup : public RndPollable {
    OBJECT_MIXIN(SharedGroup, "SharedGroup", RndPollable);

public:
    static SharedGroup* Find(RndGroup* group); // null when there is none yet

    // `world` is where the first instance stands: it polls the group, and its messages reach it.
    SharedGroup(RndGroup* group, ObjectDir* world);

    RndGroup* Group() const { return mGroup; }
    void Poll() override;
    void Replace(Yrn::Object* from, Yrn::Object* to) override;

private:
    void AddPolls(RndGroup* group);

    static std::vector<SharedGroup*> sGroups;

    ObjOwnerPtr<RndGroup> mGroup{this};
    ObjPtrList<RndPollable> mPolls{this};
};

class WorldInstance : public RndDir {
    OBJECT_CLASS(WorldInstance, "WorldInstance", RndDir);

public:
    void SetProxyFile(const FilePath& file, bool keep) override;
    FilePath& ProxyFile() override;

    void DrawShowing() override;
    bool MakeWorldSphere(Sphere& sphere, bool total) override;
    RndDrawable* CollideShowing(const Segment& segment, float& distance, Plane& plane) override;

    void Save(BinStream& stream) override;
    void PreLoad(BinStream& stream) override;
    void PostLoad(BinStream& stream) override;
    void PreSave(BinStream& stream) override;
    void PostSave(BinStream& stream) override;

private:
    void SetInstanceFile(const char* file);
    const char* InstanceFile() const;
    void SyncDir();
    void ShareGroup(ObjectDir& prop);
    void CopyObjects(ObjectDir& prop);
    float LargestScale();
    RndGroup* PlacedGroup(); // the shared one, where this instance stands; null for none

    ObjDirPtr<RndDir> mInstanceDir;
    ObjPtr<SharedGroup> mSharedGroup{this};
    FilePath mInstanceFile;
};
