#pragma once
// A directory: the container of named objects. Every engine object file holds one, and scenes, characters and
// panels are directories themselves. It finds its objects by name, also in the subdirectories it keeps
// loaded, and deletes them when it dies.
//
// The directory at the root of a file is named in itself ("top-level"). One that stands as an object inside
// another directory is a proxy: it takes its contents from a file of its own.

#include "core/FilePath.h"
#include "core/KeylessHash.h"
#include "core/ObjDirPtr.h"
#include "core/ObjPtr.h"
#include "core/StringTable.h"

class DirLoader;

// What OBJECT_RECORD (core/Object.h) is for other classes: the current revision, the one base among
// directories, and fields that SyncFields describes. They are read after all that the record loads.
#define DIR_RECORD(Class, revision, Base)                                                                    \
public:                                                                                                      \
    void SyncFields(Record& record, int stored);                                                             \
    void Save(BinStream& stream) override {                                                                  \
        Record record(stream, Record::kSave);                                                                \
        record.Revision(revision);                                                                           \
        Base::Save(stream);                                                                                  \
        Class::SyncFields(record, revision);                                                                 \
    }                                                                                                        \
    void PreLoad(BinStream& stream) override {                                                               \
        const int stored = Record(stream, Record::kLoad).Revision(revision);                                 \
        Base::PreLoad(stream);                                                                               \
        PushRev(stored);                                                                                     \
    }                                                                                                        \
    void PostLoad(BinStream& stream) override {                                                              \
        const int stored = PopRev();                                                                         \
        Base::PostLoad(stream);                                                                              \
        Record record(stream, Record::kLoad);                                                                \
        Class::SyncFields(record, stored);                                                                   \
    }                                                                                                        \
    OBJECT_COPIES_FIELDS(Class, revision, Base)

class ObjectDir : public virtual Yrn::Object {
    OBJECT_CLASS(ObjectDir, "ObjectDir");

public:
    // A name and who carries it here; null once that object has left. Entries are never removed.
    struct Entry {
        const char* name = nullptr;
        Yrn::Object* object = nullptr;
        bool operator==(const Entry&) const = default;
    };
    // A directory that a class keeps inside its own file, read and written around the directory's record.
    struct InlinedDir {
        ObjDirPtr<ObjectDir> dir;
        FilePath file;
        bool shared; // one copy serves every user of the file
    };

    // The last place that a name is looked up in, and where scripts start.
    static ObjectDir* sMainDir;
    static void PreInit();
    static void Init();
    static void Terminate();

    ObjectDir();
    ~ObjectDir() override;

    // Finding objects: here, then in the subdirectories, then the directory itself; upwards also in the
    // directories around it and at last in the main directory. Null when there is none.
    Yrn::Object* FindObject(const char* name);
    Yrn::Object* FindObjectUpwards(const char* name);
    template <class T> T* TryFind(const char* name) { return dynamic_cast<T*>(FindObject(name)); }
    template <class T> T* Find(const char* name) { // one that must be there: a notice says that it isn't
        T* found = TryFind<T>(name);
        if (!found) NotFound(name, T::StaticClassName());
        return found;
    }
    Entry* FindEntry(const char* name, bool add);
    // Who is here now, in the order of ObjDirItr: for walks during which objects may come and go.
    std::vector<ObjectId> ObjectIds(bool subDirs);

    // Room for names before many are added.
    void Reserve(int hashSize, int stringSize);
    void ReserveHinted(int hashSize, int stringSize); // more of it, as a file says: believed within reason
    int HashSize() const { return mEntries.Size(); }
    int HashUsed() const { return mEntries.NumEntries(); }
    int StringUsed() const { return mNames.UsedSize(); }
    int StringSize() const { return mNames.Size(); }

    // Where it comes from.
    const char* PathName() const { return mPathName.c_str(); }
    void SetPathName(const char* path) { mPathName = path; }
    bool TopLevel() const { return Dir() == this; }
    // Whether its record is the one in its own file. In the file around it a proxy leaves most things out.
    bool OwnsRecord() const;
    DirLoader* GetLoader() const { return mLoader; }
    void SetLoader(DirLoader* loader) { mLoader = loader; }
    void DeleteLoader();
    bool HasDirPtrs() const; // whether anybody keeps it loaded

    // A proxy's file. Setting it loads the contents at once; with `keep` the contents stay, also at the next
    // load.
    virtual void SetProxyFile(const FilePath& file, bool keep);
    virtual FilePath& ProxyFile() { return mProxyFile; }
    void TransferLoaderState(ObjectDir* from);
    void DeleteObjects();

    // Subdirectories.
    std::vector<ObjDirPtr<ObjectDir>>& SubDirs() { return mSubDirs; }
    ObjectDir* NextSubDir(int& n); // the n-th directory of the walk through this one and all below it
    void AddedSubDir(ObjectDir* sub);
    void RemovingSubDir(ObjectDir* sub);
    virtual void SetSubDir();
    virtual void AddedObject(Yrn::Object* /*object*/) {}
    virtual void RemovingObject(Yrn::Object* /*object*/) {}

    // Files. A record may start loads of other files, so it is read in two halves with those in between: a
    // class derived from this one reads its revision in PreLoad, lets it wait with PushRev, and reads its
    // fields in PostLoad: DIR_RECORD writes that. Classes that keep inlined directories register them before
    // the record is saved or read, and take them back afterwards, in reverse order.
    void Save(BinStream& stream) override;
    void Load(BinStream& stream) override;
    void PreLoad(BinStream& stream) override;
    void PostLoad(BinStream& stream) override;
    void SaveProxy(BinStream& stream);
    virtual void SyncObjects();
    virtual void PreSave(BinStream& stream);
    virtual void PostSave(BinStream& stream);
    virtual void OldLoadProxies(BinStream& stream, int revision);
    virtual bool AllowsInlineProxy() { return mInlineProxy; }
    virtual bool AllowsInlineSubDir() { return mInlineSubDir; }
    void SaveInlined(const FilePath& file, bool shared = false);
    void PreLoadInlined(const FilePath& file, bool shared);
    ObjDirPtr<ObjectDir> PostLoadInlined();

    void Copy(const Yrn::Object* from, CopyType type) override;
    ObjectDir* DataDir() override { return this; }

    // Slots in order, for walking the directory: see ObjDirItr.
    Entry* FirstEntry() const { return mEntries.FirstFrom(mEntries.Begin()); }
    Entry* NextEntry(Entry* entry) const { return mEntries.FirstFrom(entry + 1); }

private:
    friend class Yrn::Object;
    struct EntryNames : TextKeys {
        static const char* Key(const Entry& entry) { return entry.name; }
    };

    // An object lost its name to another one, or leaves.
    void Displace(Yrn::Object* object) { mDisplaced.push_back(object); }
    void Forget(Yrn::Object* object);
    void LetGoOfObjects();
    void NotFound(const char* name, Symbol className);

    void Iterate(Args args, bool subDirs);
    void OnDeleteLoader();
    static bool SyncSubDirs(ObjectDir& dir, DataNode& value, DataArray* path, int index, PropOp op);
    ObjectDir* SyncSubDir(const char* file);

    void SaveEmbedded(BinStream& stream, const std::vector<FilePath>& inlineSubDirs);
    void ReadProxyFile(BinStream& stream, int revision);
    void ReadSubDirs(BinStream& stream, int revision);
    void ReadInlinedDirs(BinStream& stream);
    void LoadSubDir(int index, const FilePath& file, BinStream& stream);
    void TakeInlinedDirs();
    void TakeSubDirs(BinStream& stream);
    void LoadProxy(BinStream& stream);

    KeylessHash<const char*, Entry, EntryNames> mEntries;
    StringTable mNames;
    std::vector<Yrn::Object*> mDisplaced; // still placed here, though another object took their name
    FilePath mProxyFile;
    String mPathName;
    bool mProxyOverride = false; // the next load keeps the contents
    bool mInlineProxy = false;
    bool mInlineSubDir = false;
    DirLoader* mLoader = nullptr; // the one that reads or read it; owned
    std::vector<ObjDirPtr<ObjectDir>> mSubDirs;
    std::vector<InlinedDir> mInlinedDirs;
};

// While a proxy's own file is read into it, or its contents are written: its record leaves out what the file
// around it holds.
extern bool gLoadingProxyFromDisk;

// Walks the objects of class T of a directory, and of everything below it when asked, in slot order:
//
//     for (ObjDirItr<RndMesh> mesh(dir, true); mesh; ++mesh) mesh->Sync();
template <class T> class ObjDirItr {
public:
    ObjDirItr(ObjectDir* dir, bool subDirs) : mRoot(subDirs ? dir : nullptr), mDir(dir) {
        if (mDir) Settle(mDir->FirstEntry());
    }

    ObjDirItr& operator++() {
        Settle(mDir->NextEntry(mEntry));
        return *this;
    }
    explicit operator bool() const { return mObject != nullptr; }
    operator T*() const { return mObject; }
    T* operator->() const { return mObject; }
    T& operator*() const { return *mObject; }

private:
    void Settle(ObjectDir::Entry* entry) {
        for (mObject = nullptr;; entry = mDir->FirstEntry()) {
            for (; entry; entry = mDir->NextEntry(entry)) {
                mObject = dynamic_cast<T*>(entry->object);
                if (!mObject) continue;
                mEntry = entry;
                return;
            }
            int n = ++mSubDir;
            ObjectDir* next = mRoot ? mRoot->NextSubDir(n) : nullptr;
            if (!next) return;
            mDir = next;
        }
    }

    ObjectDir* mRoot; // null when only one directory is walked
    ObjectDir* mDir;
    ObjectDir::Entry* mEntry = nullptr;
    T* mObject = nullptr;
    int mSubDir = 0;
};
