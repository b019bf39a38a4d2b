#include "core/ObjDirPtr.h"

#include "core/Debug.h"
#include "core/Dir.h"
#include "core/DirLoader.h"
#include "core/MakeString.h"

void ObjDirPtrBase::Assign(ObjectDir* dir) {
    if (dir && dir == mDir) return;
    delete mLoader; // of a load that nobody waits for any more

    ObjectDir* const old = mDir;
    mDir = dir;
    mObject = dir;
    Accept(dir);
    if (dir) dir->AddRef(this);
    if (!old) return;
    old->Release(this);
    if (!old->HasDirPtrs()) delete old;
}

// The loader lets this reference know when it dies.
void ObjDirPtrBase::WaitFor(DirLoader* loader) {
    mLoader = loader;
    loader->mWaiter = this;
}

// The directory is on its way out, or gives way to another: letting go must not delete it a second time.
void ObjDirPtrBase::Replace(Yrn::Object* from, Yrn::Object* to) {
    if (from != mObject) return;
    from->Release(this);
    mDir = nullptr;
    mObject = nullptr;
    Assign(Accept(to));
}

void ObjDirPtrBase::LoadFile(const FilePath& file, bool async, bool share, LoaderPos pos) {
    Assign(nullptr);
    DirLoader* loader = share ? DirLoader::Find(file) : nullptr;
    const bool shared = loader && loader->IsLoaded() && loader->GetDirWithoutTakingOwnership();
    if (shared) {
        Assign(Accept(loader->GetDir()));
        return;
    }
    if (file.empty()) return;
    Loader* const added = TheLoadMgr.AddLoader(file, pos);
    loader = dynamic_cast<DirLoader*>(added);
    if (!loader) {
        delete added;
        TheDebug.Notify(MakeString("Couldn't load %s", file));
        return;
    }
    WaitFor(loader);
    if (!async || loader->IsLoaded()) PostLoad();
}

void ObjDirPtrBase::LoadEmbedded(const FilePath& file, BinStream& stream) {
    Assign(nullptr);
    WaitFor(new DirLoader(file, kLoadFront, nullptr, &stream, nullptr));
}

void ObjDirPtrBase::PostLoad() {
    if (mLoader) TheLoadMgr.PollUntilLoaded(mLoader);
    if (!mLoader || !mLoader->IsLoaded()) return;
    ObjectDir* const dir = Accept(mLoader->GetDirWithoutTakingOwnership());
    if (!dir) return delete mLoader; // with a directory of another class, unless somebody has taken that
    DirLoader* const loader = std::exchange(mLoader, nullptr); // from here on it belongs to its directory
    loader->mWaiter = nullptr;
    Assign(loader->GetDir());
}

bool ObjDirPtrBase::IsLoaded() const { return mDir || (mLoader && mLoader->IsLoaded()); }

const FilePath& ObjDirPtrBase::GetFile() const {
    if (mDir && mDir->GetLoader()) return mDir->GetLoader()->File();
    return mLoader ? mLoader->File() : FilePath::sNull;
}
