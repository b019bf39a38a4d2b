#include "core/Dir.h"

#include "core/Config.h"
#include "core/DataFunc.h"
#include "core/DataUtl.h"
#include "core/Debug.h"
#include "core/DirLoader.h"
#include "core/DirUnloader.h"
#include "core/FileUtil.h"
#include "core/MakeString.h"
#include "core/Msg.h"
#include "core/Utl.h"

#include <algorithm>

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

Yrn::Object* ObjectDir::FindObject(const char* name) {
    if (const Entry* const entry = FindEntry(name, false); entry && entry->object) return entry->object;
    for (const auto& sub : mSubDirs) {
        if (!sub) continue;
        if (Yrn::Object* const found = sub->FindObject(name)) return found;
    }
    return name && *name && std::strcmp(name, Name()) == 0 ? this : nullptr;
}

Yrn::Object* ObjectDir::FindObjectUpwards(const char* name) {
    if (Yrn::Object* const found = FindObject(name)) return found;
    if (Dir() && !TopLevel()) return Dir()->FindObjectUpwards(name);
    return this != sMainDir && sMainDir ? sMainDir->FindObject(name) : nullptr;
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
    ObjectDir* const dir = dirLoader ? dirLoader->GetDir() : nullptr;
    if (TopLevel() && !dir) delete loader; // of a file that is missing or damaged: no directory owns it
    return dir;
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
    {"find", [](ObjectDir& dir, Args args) { return dir.FindObject(args.Str(0)); }},
    {"exists", [](ObjectDir& dir, Args args) { return dir.FindObject(args.Str(0)) != nullptr; }},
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
