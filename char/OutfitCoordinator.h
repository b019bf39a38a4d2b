#pragma once
// Dresses several figures as one job. Their loaders take turns, so that one file comes at a time, in the
// order of what the categories are for, whoever they belong to. What has come is put on when its loader's
// next turn comes, or when the job ends: the band changes together.

#include "char/OutfitLoader.h"
#include "core/Dir.h"

class OutfitCoordinator : public Yrn::Object {
    OBJECT_CLASS(OutfitCoordinator, "OutfitCoordinator");

public:
    static void Init(); // makes the one that everybody uses

    void AddOutfitLoader(OutfitLoader* loader); // for the next job
    // What the loaders have selected. During a job it joins that one.
    void StartLoad(bool async);
    bool Busy() const { return mBusy; }

    void SyncRecord(Record&) override {}
    void Copy(const Yrn::Object*, CopyType) override {}

private:
    friend class OutfitLoader;
    using LoaderDesc = OutfitLoader::LoaderDesc;

    struct Turn {
        OutfitLoader* loader;
        const LoaderDesc* entry;
    };
    static int Priority(const OutfitLoader& loader, const LoaderDesc& entry);
    static bool Before(const Turn& a, const Turn& b);
    static void SortQueue(OutfitLoader& loader);
    static Turn NextTurn(OutfitLoader& loader);

    void Continue(); // a loader has nothing to do
    void Finish();
    void KeepShared(const FilePath& file);

    ObjPtrList<OutfitLoader> mLoaders{this};
    bool mBusy = false;
    ObjDirPtr<ObjectDir> mShared; // what the files of a set of outfits have in common
};

extern OutfitCoordinator* TheOutfitCoordinator;
