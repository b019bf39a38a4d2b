#pragma once
// Keeps a directory loaded: it loads the directory's file, waiting or in the background, and the directory
// lives until the last ObjDirPtr lets go of it.

#include "core/Loader.h"
#include "core/ObjRef.h"

class BinStream;
class DirLoader;
class ObjectDir;

class ObjDirPtrBase : public ObjRef {
public:
    // `async` returns before the load has finished; PostLoad or the next assignment takes its result. `share`
    // takes the directory that another reference already loaded from this file.
    void LoadFile(const FilePath& file, bool async, bool share, LoaderPos pos);
    // Reads a body embedded in the stream of the file around it, once that load comes to it.
    void LoadEmbedded(const FilePath& file, BinStream& stream);
    void PostLoad();
    bool IsLoaded() const;
    const FilePath& GetFile() const;

    Yrn::Object* RefOwner() override { return nullptr; }
    void Replace(Yrn::Object* from, Yrn::Object* to) override;
    bool IsDirPtr() override { return true; }

protected:
    friend class DirLoader;

    ObjDirPtrBase() = default;
    ~ObjDirPtrBase() override = default;

    void Assign(ObjectDir* dir);
    void WaitFor(DirLoader* loader);
    // Takes what is held as this reference's own class; null when it is none.
    virtual ObjectDir* Accept(Yrn::Object* object) = 0;

    ObjectDir* mDir = nullptr;
    Yrn::Object* mObject = nullptr; // the same, for when it is already dying
    DirLoader* mLoader = nullptr;   // of a load whose result was not taken yet
};

template <class T> class ObjDirPtr : public ObjDirPtrBase {
public:
    ObjDirPtr() = default;
    ObjDirPtr(T* dir) { *this = dir; }
    explicit ObjDirPtr(const FilePath& file) { LoadFile(file, false, true, kLoadFront); }
    ObjDirPtr(const ObjDirPtr& other) : ObjDirPtr(other.mTyped) {}
    ~ObjDirPtr() override { Assign(nullptr); }

    ObjDirPtr& operator=(const ObjDirPtr& other) { return *this = other.mTyped; }
    ObjDirPtr& operator=(T* dir) {
        Assign(dir);
        return *this;
    }

    T* Ptr() const { return mTyped; }
    operator T*() const { return mTyped; }
    T* operator->() const { return mTyped; }

protected:
    ObjectDir* Accept(Yrn::Object* object) override { return mTyped = dynamic_cast<T*>(object); }

private:
    T* mTyped = nullptr;
};
