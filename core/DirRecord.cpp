// The record of a directory: what it says about itself, its subdirectories and the proxy that it may be.
#include "core/Dir.h"

#include "core/BinStream.h"
#include "core/Debug.h"
#include "core/DirLoader.h"
#include "core/FileUtil.h"
#include "core/MakeString.h"
#include "core/Msg.h"
#include "core/Record.h"

#include <cstring>
#include <utility>

namespace {

constexpr int kDirRevision = 22;

// Records of old revisions hold what nobody needs any more.
void SkipInt(BinStream& stream) { stream.Skip(4); }
void SkipText(BinStream& stream) {
    String text;
    stream >> text;
}
void SkipTexts(BinStream& stream, int count) {
    while (count-- > 0) SkipText(stream);
}

void SkipViewports(BinStream& stream, int revision) {
    const int size = revision <= 17 ? 13 * 4 : 12 * 4;
    for (int count = stream.ReadCount(size); count > 0; --count) stream.Skip(size);
    SkipInt(stream); // the current one
}

// Loads a file as it was made, not its built form.
void LoadSource(ObjDirPtr<ObjectDir>& dir, const FilePath& file) {
    const bool cacheMode = DirLoader::SetCacheMode(false);
    dir.LoadFile(file, false, false, kLoadFront);
    DirLoader::SetCacheMode(cacheMode);
}

} // namespace

bool gLoadingProxyFromDisk = false;

bool ObjectDir::OwnsRecord() const { return TopLevel() || gLoadingProxyFromDisk; }

// ---- Written

void ObjectDir::PreSave(BinStream&) { HandleType(Message("presave")); }
void ObjectDir::PostSave(BinStream& stream) { HandleType(Message("postsave", DataNode(stream.Cached()))); }
void ObjectDir::SyncObjects() { HandleType(Message("sync_objects")); }

void ObjectDir::Save(BinStream& stream) {
    std::vector<FilePath> referenced, inlined;
    for (const auto& sub : mSubDirs) {
        if (!sub) continue;
        (stream.Cached() && sub->AllowsInlineSubDir() ? inlined : referenced).push_back(sub.GetFile());
    }
    stream << kDirRevision;
    SaveType(stream);
    stream << 0 << 0; // no viewports
    stream << mInlineProxy << mProxyFile << referenced << mInlineSubDir << inlined;

    const bool proxyFile = std::exchange(gLoadingProxyFromDisk, false);
    SaveEmbedded(stream, inlined);
    gLoadingProxyFromDisk = proxyFile;
    for (int i = 0; i < 2; ++i) stream << ""; // texts that nobody keeps
    SaveRest(stream);
    gLoadingProxyFromDisk = false;
}

// The bodies stand last to first: the loaders that will read them are queued first to last, each in front.
void ObjectDir::SaveEmbedded(BinStream& stream, const std::vector<FilePath>& inlineSubDirs) {
    std::vector<bool> skipped;
    if (stream.Cached()) {
        for (InlinedDir& each : mInlinedDirs) {
            LoadSource(each.dir, each.file);
            skipped.push_back(!each.dir || each.shared);
            stream << static_cast<unsigned char>(skipped.back());
        }
    }
    std::vector<ObjDirPtr<ObjectDir>> copies(inlineSubDirs.size());
    for (int i = static_cast<int>(inlineSubDirs.size()) - 1; i >= 0; --i) {
        LoadSource(copies[i], inlineSubDirs[i]);
        const FilePathTracker tracker(FileGetPath(inlineSubDirs[i].c_str()));
        if (copies[i]) DirLoader::SaveObjects(stream, copies[i]);
        AddedSubDir(copies[i]);
    }
    for (int i = static_cast<int>(skipped.size()) - 1; i >= 0; --i) {
        if (skipped[i]) continue;
        const FilePathTracker tracker(FileGetPath(mInlinedDirs[i].file.c_str()));
        DirLoader::SaveObjects(stream, mInlinedDirs[i].dir);
    }
    mInlinedDirs.clear();
}

void ObjectDir::SaveProxy(BinStream& stream) {
    if (!AllowsInlineProxy() || !stream.Cached() || TopLevel() || mProxyFile.empty()) return;
    gLoadingProxyFromDisk = true;
    const FilePathTracker tracker(FileGetPath(mProxyFile.c_str()));
    DirLoader::SaveObjects(stream, this);
}

// ---- Read

void ObjectDir::Load(BinStream& stream) {
    PreLoad(stream);
    PostLoad(stream);
    if (TopLevel() || mProxyFile.empty()) return;
    if (Loader* const loader = TheLoadMgr.GetLoader(mProxyFile, false)) TheLoadMgr.PollUntilLoaded(loader);
}

void ObjectDir::PreLoad(BinStream& stream) {
    Record record(stream, Record::kLoad);
    const int revision = record.Revision(kDirRevision);
    if (revision >= 22)
        LoadType(stream);
    else if (revision >= 2 && revision <= 16)
        Yrn::Object::Load(stream);
    if (revision <= 2) {
        int slots, bytes;
        stream >> slots >> bytes;
        ReserveHinted(slots, bytes);
    }
    if (revision >= 2) SkipViewports(stream, revision);
    if (revision >= 13) ReadProxyFile(stream, revision);
    if (revision >= 2 && revision <= 10) SkipTexts(stream, revision == 5 ? 3 : revision >= 4 ? 2 : 1);
    if (revision >= 3) ReadSubDirs(stream, revision);
    PushRev(revision);
}

void ObjectDir::ReadProxyFile(BinStream& stream, int revision) {
    bool inlineProxy = false;
    if (revision >= 20) stream >> inlineProxy;
    const FilePath file = ReadFilePath(stream);
    // Read from its own file, a proxy keeps what its parent's file said about it.
    if (gLoadingProxyFromDisk || mProxyOverride) {
        mProxyOverride = false;
        return;
    }
    mInlineProxy = inlineProxy;
    mProxyOverride = !file.empty() && file == mProxyFile; // the same contents stay
    if (!mProxyOverride) mProxyFile = file;
}

void ObjectDir::ReadSubDirs(BinStream& stream, int revision) {
    for (const auto& sub : mSubDirs) RemovingSubDir(sub);
    std::vector<FilePath> referenced, inlined;
    stream >> referenced;
    if (revision >= 21) {
        stream.Skip(1); // whether it is written into another file, which is decided where files are made
        mInlineSubDir = false;
        stream >> inlined;
    }
    const bool sameCount = inlined.empty() && referenced.size() == mSubDirs.size();
    mSubDirs.resize(referenced.size() + inlined.size());
    for (std::size_t i = 0; i < referenced.size(); ++i) {
        if (!sameCount || mSubDirs[i].GetFile() != referenced[i])
            LoadSubDir(static_cast<int>(i), referenced[i], stream);
    }
    if (revision == 12 || revision == 13) OldLoadProxies(stream, revision);
    if (revision >= 16 && revision <= 18) SkipInt(stream);
    if (revision == 15) stream.Skip(1);

    ReadInlinedDirs(stream);
    for (std::size_t i = 0; i < inlined.size(); ++i)
        mSubDirs[referenced.size() + i].LoadEmbedded(inlined[i], stream);
}

void ObjectDir::ReadInlinedDirs(BinStream& stream) {
    std::vector<bool> skipped;
    if (stream.Cached()) {
        for (std::size_t i = 0; i < mInlinedDirs.size(); ++i) {
            bool skip;
            stream >> skip;
            skipped.push_back(skip);
        }
    }
    for (std::size_t i = 0; i < mInlinedDirs.size(); ++i) {
        InlinedDir& each = mInlinedDirs[i];
        if (!stream.Cached())
            each.dir.LoadFile(each.file, true, each.shared, kLoadFront);
        else if (!skipped[i])
            each.dir.LoadEmbedded(each.file, stream);
    }
}

void ObjectDir::OldLoadProxies(BinStream& stream, int) { SkipInt(stream); }

// A type may have its subdirectories taken from elsewhere.
void ObjectDir::LoadSubDir(int index, const FilePath& file, BinStream& stream) {
    const DataNode answer = HandleType(Message("change_subdir", DataNode(file.c_str())));
    FilePath path(file);
    if (answer.Type() != kDataUnhandled) {
        const bool streamCache = std::strcmp(answer.Str(), "stream_cache") == 0;
        path.Set(FileRoot(),
                 streamCache ? DirLoader::CachedPath(file.c_str(), stream.Cached()) : answer.Str());
    }
    mSubDirs[index].LoadFile(path, true, true, kLoadFront);
}

void ObjectDir::PostLoad(BinStream& stream) {
    const int revision = PopRev();
    TakeInlinedDirs();
    TakeSubDirs(stream);
    if (revision >= 11) SkipTexts(stream, 2);
    if (revision >= 22)
        LoadRest(stream);
    else if (revision >= 17)
        Yrn::Object::Load(stream);
    HandleType(Message("change_proxies"));
    // A directory at the head of a file is no proxy, whatever it says: its loader is not done with it.
    const bool headsFile = mLoader && mLoader->mStep == &DirLoader::LoadDir;
    if (mProxyOverride)
        mProxyOverride = false;
    else if (!TopLevel() && !headsFile && !mProxyFile.empty())
        LoadProxy(stream);
}

void ObjectDir::TakeInlinedDirs() {
    for (auto each = mInlinedDirs.rbegin(); each != mInlinedDirs.rend(); ++each) {
        each->dir.PostLoad();
        if (!each->shared) {
            if (each->dir) each->dir->DeleteLoader();
            continue;
        }
        DirLoader* const loader = DirLoader::Find(each->file);
        if (!loader) continue;
        if (loader->IsLoaded())
            each->dir = loader->GetDir();
        else
            TheDebug.Notify(MakeString("Can't share unloaded dir %s", each->file));
    }
}

void ObjectDir::TakeSubDirs(BinStream& stream) {
    for (auto& sub : mSubDirs) {
        sub.PostLoad();
        AddedSubDir(sub);
        if (sub && sub->AllowsInlineSubDir() && stream.Cached()) sub->DeleteLoader();
    }
}

void ObjectDir::LoadProxy(BinStream& stream) {
    DeleteObjects();
    BinStream* const embedded = AllowsInlineProxy() && stream.Cached() ? &stream : nullptr;
    new DirLoader(mProxyFile, kLoadFront, nullptr, embedded, this); // it deletes itself
}
