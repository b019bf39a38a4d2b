#pragma once
// Reads an engine object file into a directory, a step at a time while it is at the front of the load queue,
// and writes one. It makes the directory, or fills one that it is given (a proxy); it reads its own file, or
// a body embedded in another file's stream.
//
// The file: a header with the directory's class and name, the list of its objects, the directory's record,
// and a record for each object. Every record ends with a marker, so one that nobody can read is skipped.

#include "core/Loader.h"
#include "core/ObjPtrList.h"

#include <optional>

class ObjDirPtrBase;
class ObjectDir;

class DirLoader : public Loader, public ObjRef {
public:
    class Callback {
    public:
        virtual ~Callback() = default;
        virtual void FinishLoading(DirLoader* loader) = 0; // once, after a load that succeeded
        virtual void FailedLoading(DirLoader* loader) = 0; // once, when it failed
    };

    // A loader that is given a directory deletes itself when it is done. Any other belongs to its directory,
    // or to whoever waits for one that never came.
    DirLoader(const FilePath& file, LoaderPos pos, Callback* callback, BinStream* stream, ObjectDir* dir);
    ~DirLoader() override;
    static Loader* New(const FilePath& file, LoaderPos pos) {
        return new DirLoader(file, pos, nullptr, nullptr, nullptr);
    }

    bool IsLoaded() const override { return mStep == &DirLoader::DoneLoading; }
    void PollLoading() override;

    // The directory; null when the load failed. Unless somebody takes it, it dies with its loader.
    ObjectDir* GetDir();
    ObjectDir* GetDirWithoutTakingOwnership() const { return mDir; }
    // What a proxy was called, and where, when its load began.
    ObjectDir* ProxyDir() const { return mProxyDir; }
    const char* ProxyName() const { return mProxyName ? mProxyName->c_str() : ""; }

    // The newest loader of a file, finished or not.
    static DirLoader* Find(const FilePath& file);
    // Loads a file at once; null when that fails.
    static ObjectDir* LoadObjects(const FilePath& file, Callback* callback = nullptr,
                                  BinStream* stream = nullptr);
    // The class of a file's directory, without loading it.
    static Symbol GetDirClass(const char* file);

    static void SaveObjects(BinStream& stream, ObjectDir* dir);
    static bool SaveObjects(const char* file, ObjectDir* dir);

    // The built form of an object file's name, in cache mode or when the file around it is built too.
    static const char* CachedPath(const char* file, bool cached);
    static bool SetCacheMode(bool on); // answers what it was
    static bool sPrintTimes;

    Yrn::Object* RefOwner() override { return nullptr; }
    void Replace(Yrn::Object* from, Yrn::Object* to) override;

private:
    friend class ObjectDir;
    friend class ObjDirPtrBase;

    void OpenFile();
    void LoadHeader();
    void CreateObjects();
    void LoadResources();
    void LoadDir();
    void LoadObjs();
    void DoneLoading() {}

    const char* Refusal() const;
    bool NameAllowed(const char* name) const;
    bool SetupDir(Symbol className);
    Yrn::Object* CreateObject(Symbol className, const char* name);
    Symbol FixClassName(Symbol name) const;
    bool LoadRecord(Yrn::Object* object);
    bool SkipRecord();
    bool DataReady();
    void DetachDir() { mDir = nullptr; } // it is on its way out and takes its loader along
    void Damaged();
    void Cleanup(const char* error);
    void EndLoad(bool finished);

    void (DirLoader::*mStep)() = &DirLoader::OpenFile;
    String mRoot; // the folder that paths in the file are relative to
    bool mOwnStream = false;
    BinStream* mStream;
    int mRev = 0;
    int mCounter = 0;                 // objects or resources still to come
    ObjPtrList<Yrn::Object> mObjects; // whose records are still to be read; null where one has died
    Callback* mCallback;
    ObjectDir* mDir;
    bool mPreLoaded = false; // a record is read by half
    std::size_t mRevDepth = 0;
    bool mClassKnown = true;
    const bool mGivenDir;
    std::optional<String> mProxyName; // of a given directory, while its place exists
    ObjectDir* mProxyDir = nullptr;
    bool mTaken = false;
    bool mStarved = false;            // waits for data
    ObjDirPtrBase* mWaiter = nullptr; // the reference that is to take the directory
    Timer mTimer;
};
