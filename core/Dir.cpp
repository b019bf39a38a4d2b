#include "core/Dir.h"

#include "core/BinStream.h"
#include "core/Config.h"
#include "core/DataFunc.h"
#include "core/DataUtl.h"
#include "core/Debug.h"
#include "core/DirLoader.h"
#include "core/DirUnloader.h"
#include "core/FileUtil.h"
#include "core/MakeString.h"
#include "core/Msg.h"
#include "core/Record.h"
#include "core/Utl.h"

#include <algorithm>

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

ObjectDir* ObjectDir::sMainDir = nullptr;

// ---- Start

void ObjectDir::PreInit() {
    sMainDir = new ObjectDir;
    DataSetThis(sMainDir);
    DirLoader::SetCacheMode(true);
}

void ObjectDir::Init() {
    Yrn::Object::Register<Yrn::Object>();
    Yrn::Object::Register<ObjectDir>();
    for (const char* extension :
         {"tolv", "tolv_xbox", "tolv_ps3", "tolv_pc", "tolv_ps2", "tolv_wii", "rnd", "x4", "wz", "jd"})
        TheLoadMgr.RegisterFactory(extension, DirLoader::New);
    if (const DataArray* const sizes = SystemConfig("system", "main_dir"))
        sMainDir->Reserve(sizes->Int(1), sizes->Int(2));
    sMainDir->SetName("main", sMainDir);

    DataRegisterFunc("load_objects", [](DataArray* command) {
        return DataNode(static_cast<Yrn::Object*>(DirLoader::LoadObjects(FilePath(command->Str(1)))));
    });
    DataRegisterFunc("init_object", [](DataArray* command) {
        if (Yrn::Object* const object = command->GetObj(1)) InitObject(object);
        return DataNode(0);
    });
    DataRegisterFunc("path_name",
                     [](DataArray* command) { return DataNode(::PathName(command->GetObj(1))); });
    DataRegisterFunc("reserve_to_fit", [](DataArray* command) {
        ObjectDir* const from = dynamic_cast<ObjectDir*>(command->GetObj(1));
        ObjectDir* const to = dynamic_cast<ObjectDir*>(command->GetObj(2));
        if (from && to) ReserveToFit(from, to, command->Int(3));
        return DataNode(0);
    });
    DirLoader::sPrintTimes = OptionBool("loader_times", false);
}

void ObjectDir::Terminate() {}

// ---- Life

ObjectDir::ObjectDir() : mEntries(0, Entry(), Entry()), mNames(0) {}

ObjectDir::~ObjectDir() {
    mSubDirs.clear();
    DeleteLoader();
    // Whatever else this directory was is gone already, so its objects must not reach it as they die.
    ReplaceRefs(nullptr);
    if (TheLoadMgr.AsyncUnload())
        new DirUnloader(this);
    else
        DeleteObjects();
    LetGoOfObjects();
    DataForgetDir(this);
}

// Whoever still has its place here: the directory itself, and objects whose names others took.
void ObjectDir::LetGoOfObjects() {
    const auto letGo = [this](Yrn::Object* object) {
        if (!object || object->mDir != this) return;
        object->mDir = nullptr;
        object->mName = gNullStr;
    };
    for (Entry* entry = FirstEntry(); entry; entry = NextEntry(entry)) letGo(entry->object);
    for (Yrn::Object* object : mDisplaced) letGo(object);
}

// By slot number: an object that dies may take others along, and even name new ones.
void ObjectDir::DeleteObjects() {
    for (int i = 0; i < mEntries.Size(); ++i) {
        Yrn::Object* const object = mEntries.Begin()[i].object;
        if (object != static_cast<Yrn::Object*>(this)) delete object;
    }
}

void ObjectDir::DeleteLoader() {
    if (!mLoader) return;
    DirLoader* const loader = std::exchange(mLoader, nullptr);
    loader->DetachDir();
    delete loader;
}

// ---- Names

ObjectDir::Entry* ObjectDir::FindEntry(const char* name, bool add) {
    if (!name || !*name) return nullptr;
    Entry* const found = mEntries.Find(name);
    return found || !add ? found : mEntries.Insert(Entry{mNames.Add(name), nullptr});
}

void ObjectDir::Forget(Yrn::Object* object) {
    Entry* const entry = FindEntry(object->mName, false);
    if (entry && entry->object == object)
        entry->object = nullptr;
    else
        std::erase(mDisplaced, object);
}

void ObjectDir::Reserve(int hashSize, int stringSize) {
    if (mEntries.Size() < hashSize) mEntries.Resize(hashSize, nullptr);
    mNames.Reserve(stringSize);
}

// A hint is no promise: names take what they take, and a damaged one must not take all memory.
void ObjectDir::ReserveHinted(int hashSize, int stringSize) {
    constexpr int kMostSlots = 1 << 13, kMostBytes = 1 << 17;
    Reserve(std::clamp(hashSize, 0, kMostSlots) + HashUsed() + 16,
            std::clamp(stringSize, 0, kMostBytes) + StringUsed() + 152);
}

Yrn::Object* ObjectDir::FindObject(const char* name, bool parentDirs) {
    if (const Entry* const entry = FindEntry(name, false); entry && entry->object) return entry->object;
    for (const auto& sub : mSubDirs) {
        if (!sub) continue;
        if (Yrn::Object* const found = sub->FindObject(name, false)) return found;
    }
    if (name && *name && std::strcmp(name, Name()) == 0) return this;
    if (!parentDirs) return nullptr;
    if (Dir() && !TopLevel()) return Dir()->FindObject(name, true);
    return this != sMainDir && sMainDir ? sMainDir->FindObject(name, false) : nullptr;
}

std::vector<ObjectId> ObjectDir::ObjectIds(bool subDirs) {
    std::vector<ObjectId> ids;
    for (ObjDirItr<Yrn::Object> object(this, subDirs); object; ++object) ids.emplace_back(object);
    return ids;
}

void ObjectDir::NotFound(const char* name, Symbol className) {
    TheDebug.Notify(MakeString("%s: no %s called %s", ::PathName(this), className, name));
}

// ---- Subdirectories

bool ObjectDir::HasDirPtrs() const {
    return std::any_of(Refs().begin(), Refs().end(), [](ObjRef* ref) { return ref->IsDirPtr(); });
}

ObjectDir* ObjectDir::NextSubDir(int& n) {
    if (n-- == 0) return this;
    for (const auto& sub : mSubDirs) {
        if (!sub) continue;
        if (ObjectDir* const found = sub->NextSubDir(n)) return found;
    }
    return nullptr;
}

void ObjectDir::SetSubDir() {
    SetName(nullptr, nullptr);
    SetTypeDef(nullptr);
}

void ObjectDir::AddedSubDir(ObjectDir* sub) {
    if (!sub) return;
    sub->SetSubDir();
    for (ObjDirItr<Yrn::Object> object(sub, true); object; ++object) AddedObject(object);
}

void ObjectDir::RemovingSubDir(ObjectDir* sub) {
    if (!sub) return;
    for (ObjDirItr<Yrn::Object> object(sub, true); object; ++object) RemovingObject(object);
}

// The directory that a subdirectory set by a script names. A proxy only shares what is loaded already.
ObjectDir* ObjectDir::SyncSubDir(const char* file) {
    const FilePath path(file);
    Loader* loader = TheLoadMgr.GetLoader(path, false);
    if (TopLevel()) {
        if (loader) {
            TheDebug.Notify(MakeString("%s already a subdir", path));
            return nullptr;
        }
        loader = TheLoadMgr.GetLoader(path, true);
    }
    DirLoader* const dirLoader = dynamic_cast<DirLoader*>(loader);
    return dirLoader ? dirLoader->GetDir() : nullptr;
}

bool ObjectDir::SyncSubDirs(ObjectDir& dir, DataNode& value, DataArray* path, int index, PropOp op) {
    const int size = static_cast<int>(dir.mSubDirs.size());
    if (index == path->Size()) {
        value = DataNode(size);
        return true;
    }
    const int i = path->Int(index);
    if (i < 0 || i > size || (i == size && op != kPropInsert)) return false;
    switch (op) {
    case kPropGet:
        value = DataNode(FileRelativePath(FilePath::sRoot.c_str(), dir.mSubDirs[i].GetFile().c_str()));
        return true;
    case kPropSet:
        dir.RemovingSubDir(dir.mSubDirs[i]);
        dir.mSubDirs[i] = dir.SyncSubDir(value.Str());
        dir.AddedSubDir(dir.mSubDirs[i]);
        return true;
    case kPropInsert: {
        const auto added =
            dir.mSubDirs.insert(dir.mSubDirs.begin() + i, ObjDirPtr<ObjectDir>(dir.SyncSubDir(value.Str())));
        dir.AddedSubDir(*added);
        return true;
    }
    case kPropRemove:
        dir.RemovingSubDir(dir.mSubDirs[i]);
        dir.mSubDirs.erase(dir.mSubDirs.begin() + i);
        return true;
    default:
        return false;
    }
}

// ---- Proxies

void ObjectDir::SetProxyFile(const FilePath& file, bool keep) {
    if (TopLevel()) return;
    mProxyFile = file;
    mProxyOverride = keep;
    if (keep) return;
    DeleteObjects();
    if (!mProxyFile.empty())
        TheLoadMgr.PollUntilLoaded(new DirLoader(mProxyFile, kLoadFront, nullptr, nullptr, this));
}

void ObjectDir::TransferLoaderState(ObjectDir* from) {
    mProxyFile = from->mProxyFile;
    mProxyOverride = from->mProxyOverride;
    mLoader = std::exchange(from->mLoader, nullptr);
}

void ObjectDir::Copy(const Yrn::Object* from, CopyType type) {
    Yrn::Object::Copy(from, type);
    const ObjectDir* const dir = dynamic_cast<const ObjectDir*>(from);
    if (type == kCopyPartial || !dir) return;
    if (TopLevel()) {
        for (const auto& sub : mSubDirs) RemovingSubDir(sub);
        if (dir != this) mSubDirs = dir->mSubDirs;
        for (const auto& sub : mSubDirs) AddedSubDir(sub);
    }
    mInlineProxy = dir->mInlineProxy;
    mInlineSubDir = dir->mInlineSubDir;
}

void ObjectDir::SaveInlined(const FilePath& file, bool shared) { mInlinedDirs.push_back({{}, file, shared}); }
void ObjectDir::PreLoadInlined(const FilePath& file, bool shared) {
    mInlinedDirs.push_back({{}, file, shared});
}

ObjDirPtr<ObjectDir> ObjectDir::PostLoadInlined() {
    if (mInlinedDirs.empty()) return {};
    const InlinedDir last = mInlinedDirs.back();
    mInlinedDirs.pop_back();
    if (!last.dir && !last.file.empty())
        TheDebug.Notify(MakeString("Couldn't load shared inlined file %s\n", last.file));
    return last.dir;
}

// ---- The record, written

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

// ---- The record, read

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

// ---- Scripts

// {dir iterate class $object commands ...}, with (class type) for one type alone. The commands may add and
// delete objects, so they run over those that there were.
void ObjectDir::Iterate(Args args, bool subDirs) {
    const DataNode filter = args.Value(0);
    const bool typed = filter.Type() == kDataArray;
    const Symbol className = typed ? filter.LiteralArray()->Sym(0) : filter.ForceSym();
    const Symbol type = typed ? filter.LiteralArray()->Sym(1) : Symbol();
    std::vector<ObjectId> objects = ObjectIds(subDirs);
    std::erase_if(objects, [=](ObjectId id) {
        return !IsASubclass(id.Get()->ClassName(), className) || (typed && id.Get()->Type() != type);
    });
    args.ExecuteForEach(1, objects);
}

// Not while the loader is at work, nor before whoever asked for the directory has got it.
void ObjectDir::OnDeleteLoader() {
    if (!mLoader || !mLoader->IsLoaded() || mLoader == TheLoadMgr.Running()) return;
    mLoader->GetDir();
    DeleteLoader();
}

const Messages<ObjectDir> ObjectDir::kMessages = {
    {"iterate", [](ObjectDir& dir, Args args) { dir.Iterate(args, true); }},
    {"iterate_self", [](ObjectDir& dir, Args args) { dir.Iterate(args, false); }},
    {"save_objects", [](ObjectDir& dir, Args args) { DirLoader::SaveObjects(args.Str(0), &dir); }},
    {"find", [](ObjectDir& dir, Args args) { return dir.FindObject(args.Str(0), false); }},
    {"exists", [](ObjectDir& dir, Args args) { return dir.FindObject(args.Str(0), false) != nullptr; }},
    {"sync_objects", &ObjectDir::SyncObjects},
    {"loader_file", [](ObjectDir& dir) { return dir.mLoader ? dir.mLoader->File().c_str() : ""; }},
    {"is_proxy", [](ObjectDir& dir) { return !dir.TopLevel(); }},
    {"proxy_dir", [](ObjectDir& dir) { return dir.mLoader ? dir.mLoader->ProxyDir() : nullptr; }},
    {"proxy_name", [](ObjectDir& dir) { return dir.mLoader ? dir.mLoader->ProxyName() : ""; }},
    {"add_names",
     [](ObjectDir& dir, Args args) {
         const int count = std::clamp(args.Int(0), 0, 1 << 20);
         dir.Reserve(dir.HashSize() + 2 * count, dir.StringSize() + 20 * count);
     }},
    {"override_proxy", [](ObjectDir& dir, Args args) { dir.SetProxyFile(FilePath(args.Str(0)), true); }},
    {"delete_loader", &ObjectDir::OnDeleteLoader},
    {"get_path_name", &ObjectDir::PathName},
};

const Properties<ObjectDir> ObjectDir::kProperties = {
    {"subdirs", &ObjectDir::SyncSubDirs},
    {"proxy_file",
     [](ObjectDir& dir) { return FileRelativePath(FilePath::sRoot.c_str(), dir.mProxyFile.c_str()); },
     [](ObjectDir& dir, const DataNode& file) { dir.SetProxyFile(FilePath(file.Str()), false); }},
    // What is written into another file is decided where files are made: setting a flag here clears it.
    {"inline_proxy", [](ObjectDir& dir) { return dir.mInlineProxy; },
     [](ObjectDir& dir, const DataNode&) { dir.mInlineProxy = false; }},
    {"inline_subdir", [](ObjectDir& dir) { return dir.mInlineSubDir; },
     [](ObjectDir& dir, const DataNode&) { dir.mInlineSubDir = false; }},
    {"path_name", &ObjectDir::PathName},
};
