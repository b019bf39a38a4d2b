#pragma once
// Decides what a figure wears in each category, and brings it in. Its type lists the categories and their
// outfits, a file each. An outfit may hide others, ask for some, or exclude them, so that what shows is not
// always what was selected. The files of changed categories are then loaded one after the other and merged
// into the directory that the loader stands in; what the category wore before is deleted.
//
// The same serves everything else whose parts are exchanged as files: songs, venues, instruments, sets of
// clips.

#include "core/DirLoader.h"
#include "core/ObjPtrList.h"

class OutfitCoordinator;

class OutfitLoader : public Yrn::Object, public DirLoader::Callback {
    OBJECT_CLASS(OutfitLoader, "OutfitLoader");

public:
    // Counts of what is against showing it.
    struct Outfit {
        DataArrayPtr definition;
        int hideCount = 0;      // never while this is above 0
        int exclusionCount = 0; // only when it is selected, while this is
        Symbol Name() const { return definition->LiteralSym(0); }
    };
    // Numbers of outfits are -1 for none.
    struct Category {
        DataArrayPtr definition;
        int selected = -1;
        int desired = -1; // what another category's outfit asks for
        int shown = -1;
        int loaded = -1;    // whose file came last
        bool busy = false;  // while it is decided what it shows
        bool dirty = true;  // what it shows has not been queued yet
        bool proxy = false; // the file's directory is added whole
        bool mergeSubDirs = true;
        String path; // of its files, where it is not below the loader's directory
        std::vector<Outfit> outfits;
        ObjPtrList<Yrn::Object> objects; // what its file brought

        explicit Category(Yrn::Object* owner) : objects(owner) {}
        Symbol Name() const { return definition->LiteralSym(0); }
        Symbol OutfitName(int outfit) const;              // "none" when it is none
        int GetOutfitIndex(const DataNode& outfit) const; // by name or number
        void Clear(bool makeDirty);                       // deletes what its file brought
        OutfitLoader* Loader() const;
    };

    OutfitLoader();
    ~OutfitLoader() override;

    // ---- What is worn

    void Reset(); // the first outfit of each category
    // The next one that can show, forward or backward, takes the place of one that cannot. False when it had
    // to be given up again for what it brought about itself.
    bool Select(int category, int outfit, int direction);
    bool Select(Symbol category, Symbol outfit, int direction);
    void SetPrefab(const DataArray* prefab); // (name (category outfit) ...)

    ObjVector<Category>& Categories() { return mCategories; }
    Category* FindCategory(Symbol name);
    int FindCategoryIndex(Symbol name) const;
    int FindOutfitIndex(Symbol category, const DataNode& outfit);
    const FilePath& Directory() const { return mDirectory; }
    void SetDirectory(const FilePath& directory) { mDirectory = directory; }

    // ---- Bringing it in

    void StartLoad(bool async) { StartLoadInternal(async, false); }
    // With `noRefresh` the directory around is not synchronised, because it is being loaded itself.
    void StartLoadInternal(bool async, bool noRefresh);
    void SortLoad(); // for the type's "change_outfit": queues what has changed, in the order of the files
    bool IsLoading() const { return !mQueue.empty(); }
    bool Async() const { return mAsync; } // of the load that began last
    void Clear();                         // takes everything off, and ends the load

    void SetTypeDef(DataArray* def) override;
    void SyncRecord(Record& record) override;
    void Load(BinStream& stream) override { PreLoad(stream); }
    void PreLoad(BinStream& stream) override;
    void Copy(const Yrn::Object* from, CopyType type) override;

    void FinishLoading(DirLoader* loader) override { Arrive(loader, true); }
    void FailedLoading(DirLoader* loader) override { Arrive(loader, false); }

private:
    friend class OutfitCoordinator;
    class EmptyOutfit;
    class Merge;

    // An outfit on its way: its file, and the numbers of category and outfit.
    struct LoaderDesc {
        FilePath file;
        int category;
        int outfit;
        bool Empty() const; // there is no file
    };

    bool CanShow(const Category& category, int outfit, bool force) const;
    int NextToShow(const Category& category, int from, int start, int step, bool force) const;
    bool TryShow(Category& category, int start, int direction, bool force);
    void ChangeRestrictions(Category& category, int change, std::vector<Category*>& touched);
    void ChangeCounts(const DataArray* specs, int first, int change, int Outfit::*count,
                      std::vector<Category*>& touched);
    void ChangeExclusions(const Category& category, int change, std::vector<Category*>& touched);
    void ChangeDesires(const DataArray* desires, int change, std::vector<Category*>& touched);
    static bool IsMatch(const DataArray* set, const Category& category);

    void ChangeOutfit(bool async, bool noRefresh);
    void Queue(int category);
    void CancelLoader();
    void EndLoad();
    FilePath CreatePath(const Category& category, Symbol outfit);
    void Launch();
    void Wait();

    void Arrive(Loader* loader, bool finished);
    void Deliver();
    void Wear(const LoaderDesc& entry, ObjectDir* arrived);
    bool MayMerge(const LoaderDesc& entry, ObjectDir& arrived);
    void MergeInto(Category& category, ObjectDir& arrived);
    void CheckDone();

    // For the coordinator: whether it is busy with a file, and its turn to go on.
    bool AtWork() const { return mDelivering || (mLoader && !mArrived); }
    void GoOn();

    static bool SyncCategories(OutfitLoader& self, DataNode& value, DataArray* path, int index, PropOp op);
    void LoadCategories(Record& record, int revision);

    static bool sDisableAll; // files are loaded, but nothing of them is used

    FilePath mDirectory; // below which categories keep their files
    ObjVector<Category> mCategories{this};
    DataArrayPtr mExclusions; // ((set set) ...): an outfit of one keeps those of the other away
    ObjPtr<Yrn::Object> mMergeBackObject{this}; // for tools

    bool mAsync = false, mNoRefresh = false;  // of the load in progress
    std::list<LoaderDesc> mQueue;             // the first one is being loaded
    Loader* mLoader = nullptr;                // of that one
    bool mArrived = false, mFinished = false; // it has come, and well
    bool mDelivering = false;                 // what has come is being put on
    ObjPtr<OutfitCoordinator> mCoordinator;   // which says whose turn it is
};

bool PropSync(OutfitLoader::Category& category, DataNode& value, DataArray* path, int index, PropOp op);
