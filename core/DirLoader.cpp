#include "core/DirLoader.h"

#include "core/ChunkStream.h"
#include "core/Config.h"
#include "core/DataFunc.h"
#include "core/Debug.h"
#include "core/Dir.h"
#include "core/FileUtil.h"
#include "core/MakeString.h"
#include "core/Utl.h"

#include <algorithm>
#include <array>

namespace {

constexpr int kFileRevision = 25;
constexpr int kOldestRevision = 7;
constexpr int kChunkSize = 0x20000;
constexpr int kMaxNesting = 32; // of files that wait for one another
constexpr std::array<unsigned char, 4> kEndMarker = {0xAD, 0xDE, 0xAD, 0xDE}; // in either byte order

bool sCacheMode = false;

void WriteEndMarker(BinStream& stream) {
    stream.Write(kEndMarker.data(), kEndMarker.size());
    MarkChunk(stream);
}

// Whatever a step calls may delete its loader: a record, a script, a callback.
bool Alive(const DirLoader* loader) { return TheLoadMgr.Running() == loader; }
bool AtFront(const DirLoader* loader) { return Alive(loader) && TheLoadMgr.CurrentLoader() == loader; }

// Names that classes had in files below a revision.
struct ClassRename {
    int below;
    const char* old;
    const char* current;
};
constexpr ClassRename kClassRenames[] = {
    {25, "RenderedTex", "TexRenderer"},
    {25, "CompositeTexture", "LayerDir"},
    {24, "RovuFx", "WorldFx"},
    {22, "Slider", "RovuSlider"},
    {21, "TextEntry", "RovuTextEntry"},
    {20, "Placer", "RovuPlacer"},
    {19, "ButtonEx", "RovuButton"},
    {19, "LabelEx", "RovuLabel"},
    {19, "PictureEx", "RovuPicture"},
    {18, "UIPanel", "PanelDir"},
    {16, "WorldInstance", "WorldObject"},
    {15, "View", "Group"},
    {15, "String", "Line"},
    {15, "MeshGenerator", "Generator"},
    {15, "TexMovie", "Movie"},
};

// Objects are saved by class, in the order that the configuration lists, then by name.
std::vector<Yrn::Object*> InSaveOrder(ObjectDir* dir) {
    const DataArray* const order = SystemConfig("system", "dir_sort");
    const auto rank = [order](const Yrn::Object* object) {
        const int size = order ? order->Size() : 0;
        for (int i = size - 1; i > 0; --i) {
            if (order->LiteralSym(i) == object->ClassName()) return i;
        }
        return size;
    };
    std::vector<std::pair<int, Yrn::Object*>> ranked;
    for (ObjDirItr<Yrn::Object> object(dir, false); object; ++object) {
        if (object != static_cast<Yrn::Object*>(dir)) ranked.emplace_back(rank(object), object);
    }
    std::stable_sort(ranked.begin(), ranked.end(), [](const auto& a, const auto& b) {
        return a.first != b.first ? a.first < b.first : std::strcmp(a.second->Name(), b.second->Name()) < 0;
    });
    std::vector<Yrn::Object*> objects;
    for (const auto& each : ranked) objects.push_back(each.second);
    return objects;
}

} // namespace

bool DirLoader::sPrintTimes = false;

bool DirLoader::SetCacheMode(bool on) { return std::exchange(sCacheMode, on); }

// ---- Life

DirLoader::DirLoader(const FilePath& file, LoaderPos pos, Callback* callback, BinStream* stream,
                     ObjectDir* dir)
    : Loader(file, pos), mStream(stream), mObjects(nullptr, kObjListKeepNull), mCallback(callback), mDir(dir),
      mGivenDir(dir != nullptr) {
    if (!dir) return;
    mProxyName = String(dir->Name());
    mProxyDir = dir->Dir();
    if (mProxyDir) mProxyDir->AddRef(this);
    dir->DeleteLoader();
    dir->SetLoader(this);
}

DirLoader::~DirLoader() {
    if (mWaiter) mWaiter->mLoader = nullptr;
    if (!IsLoaded()) EndLoad(false);
    if (mDir && mDir->GetLoader() == this) mDir->SetLoader(nullptr);
    if (!mTaken && !mGivenDir) delete mDir;
    if (mProxyDir) mProxyDir->Release(this);
}

// The place of the directory that this loads into is gone. While it loads, a proxy is named in itself: nobody
// else would delete it.
void DirLoader::Replace(Yrn::Object* from, Yrn::Object*) {
    from->Release(this);
    mProxyDir = nullptr;
    mProxyName.reset();
    ObjectDir* const homeless = mDir && mDir->TopLevel() && mDir != from ? mDir : nullptr;
    delete this;
    delete homeless;
}

// The reference that asked for this load takes its share first, or whoever asks now could let it die.
ObjectDir* DirLoader::GetDir() {
    mTaken = true;
    ObjectDir* const dir = mDir;
    if (mWaiter && dir && IsLoaded() && mWaiter->Accept(dir)) mWaiter->PostLoad();
    return dir;
}

DirLoader* DirLoader::Find(const FilePath& file) {
    if (file.empty()) return nullptr;
    for (Loader* loader : TheLoadMgr.Loaders()) {
        if (loader->File() != file) continue;
        if (DirLoader* const found = dynamic_cast<DirLoader*>(loader)) return found;
    }
    return nullptr;
}

ObjectDir* DirLoader::LoadObjects(const FilePath& file, Callback* callback, BinStream* stream) {
    DirLoader* const loader = new DirLoader(file, kLoadFront, callback, stream, nullptr);
    if (!TheLoadMgr.PollUntilLoaded(loader)) return nullptr;
    ObjectDir* const dir = loader->GetDir();
    delete loader;
    return dir;
}

Symbol DirLoader::GetDirClass(const char* file) {
    ChunkStream stream(file, ChunkStream::kRead, 0x10000, true, kPlatformNone, false);
    while (stream.Eof() && stream.Arriving()) {
    }
    int revision;
    Symbol className;
    stream >> revision >> className;
    return stream.Fail() ? Symbol() : className;
}

const char* DirLoader::CachedPath(const char* file, bool cached) {
    if ((!sCacheMode && !cached) || std::strcmp(FileGetExt(file), "tolv") != 0) return file;
    const String folder(FileGetPath(file));
    return MakeString("%s/gen/%s.tolv_%s", folder, FileGetBase(file), PlatformSymbol(kPlatformWii));
}

// ---- Reading, step by step

void DirLoader::PollLoading() {
    do { // a step at least, or a frame that is always late would never load anything
        mStarved = false;
        (this->*mStep)();
    } while (TheLoadMgr.MayGoOn() && !mStarved);
}

// Whether the next data has arrived. A stream that has ended before its time ends the load.
bool DirLoader::DataReady() {
    if (!mStream->Fail() && !mStream->Eof()) return true;
    mStarved = !mStream->Fail() && mStream->Arriving();
    if (!mStarved) Damaged();
    return false;
}

// Why this file must not be read at all; null when it may.
const char* DirLoader::Refusal() const {
    int depth = 0;
    for (const Loader* parent = Parent(); parent; parent = parent->Parent()) {
        if (parent->File() == File() || ++depth > kMaxNesting)
            return MakeString("%s contains itself", File());
    }
    // How far records are trusted goes by their folder, so a body inside a download must not claim another.
    if (mStream && FileIsDownloaded(mStream->Name()) && !FileIsDownloaded(mRoot.c_str()))
        return MakeString("%s: a download may not embed %s", mStream->Name(), File());
    return nullptr;
}

// An object of a built-in command's name would take over that command in every script of its directory.
bool DirLoader::NameAllowed(const char* name) const {
    if (!FileIsDownloaded(mRoot.c_str()) || !DataFindFunc(name)) return true;
    TheDebug.Notify(MakeString("%s: an object can't be called %s", File(), name));
    return false;
}

void DirLoader::OpenFile() {
    mTimer.Restart();
    if (File().empty()) {
        mRoot = FilePath::sRoot;
    } else {
        String folder(FileGetPath(File().c_str()));
        const int length = static_cast<int>(folder.length());
        if (length > 4 && std::strcmp(folder.c_str() + length - 4, "/gen") == 0) folder.resize(length - 4);
        mRoot = FileMakePath(FileRoot(), folder.c_str());
    }
    if (const char* const refusal = Refusal()) return Cleanup(refusal);
    if (!mStream) {
        const char* const path = CachedPath(File().c_str(), false);
        mStream = new ChunkStream(path, ChunkStream::kRead, kChunkSize, true, kPlatformNone, false);
        mOwnStream = true;
        if (mStream->Fail()) {
            return Cleanup(mProxyDir ? MakeString("%s: could not load: %s", PathName(mProxyDir), path)
                                     : MakeString("Could not load: %s", path));
        }
    }
    mStep = &DirLoader::LoadHeader;
}

void DirLoader::LoadHeader() {
    if (!DataReady()) return;
    *mStream >> mRev;
    if (mRev < kOldestRevision) return Cleanup(MakeString("Can't load old ObjectDir %s", File()));
    if (mRev > kFileRevision) return Cleanup(MakeString("%s is from a newer program", File()));

    const Symbol general =
        Yrn::Object::RegisteredFactory("RndDir") ? Symbol("RndDir") : ObjectDir::StaticClassName();
    String name(FileGetBase(File().c_str()));
    if (mRev >= 14) {
        Symbol className;
        int slots, bytes;
        *mStream >> className >> name >> slots >> bytes;
        className = FixClassName(className);
        mClassKnown = Yrn::Object::RegisteredFactory(className);
        if (!SetupDir(mClassKnown ? className : general)) return;
        mDir->ReserveHinted(slots, bytes);
    } else if (mRev == 13) {
        Symbol unused;
        *mStream >> unused;
        if (!SetupDir(ObjectDir::StaticClassName())) return;
    } else if (!SetupDir(general)) {
        return;
    }
    if (!NameAllowed(name.c_str())) return Damaged();
    // Unless it is named in itself while it loads, a proxy starts loading its file anew, for ever.
    if (mGivenDir && name.empty()) name = "proxy";
    mDir->SetName(name.c_str(), mDir);
    mDir->SetLoader(this);
    if (mRev == 13) {
        const FilePathTracker tracker(mRoot.c_str());
        mDir->Load(*mStream);
        if (!Alive(this)) return;
    }
    mCounter = mStream->ReadCount();
    if (const int guess = std::min(mCounter, 10000); mRev < 14) mDir->Reserve(2 * guess, 25 * guess);
    if (mStream->Fail()) return Damaged();
    mStep = &DirLoader::CreateObjects;
}

// A given directory of another class than the file's gives its place, name and references to a new one.
bool DirLoader::SetupDir(Symbol className) {
    if (!mDir || mDir->ClassName() != className) {
        Yrn::Object* const made = Yrn::Object::NewObject(className);
        ObjectDir* const dir = dynamic_cast<ObjectDir*>(made);
        if (!dir) {
            delete made;
            const Symbol given = mDir ? mDir->ClassName() : Symbol();
            Cleanup(
                MakeString("%s: Trying to make non ObjectDir proxy class %s s", File(), given, className));
            return false;
        }
        if (mDir) {
            TheDebug.Notify(
                MakeString("%s: Proxy class %s not %s, converting", File(), mDir->ClassName(), className));
            dir->TransferLoaderState(mDir);
            ObjectDir* const old = std::exchange(mDir, dir);
            ReplaceObject(old, dir, true, false);
        } else {
            mDir = dir;
        }
    }
    mDir->SetPathName(File().c_str());
    return true;
}

void DirLoader::CreateObjects() {
    while (mCounter > 0) {
        if (!DataReady()) return;
        Symbol className;
        String name;
        *mStream >> className >> name;
        if (mRev == 7) mStream->Skip(1);
        if (mStream->Fail()) return Damaged();
        --mCounter;
        mObjects.push_back(CreateObject(FixClassName(className), name.c_str()));
        if (TheLoadMgr.PeriodOver()) return;
    }
    if (mRev > 16) {
        mStep = &DirLoader::LoadDir;
    } else {
        mCounter = mStream->ReadCount();
        mStep = &DirLoader::LoadResources;
    }
}

// Null for an entry that nothing can be made of; its record is skipped then.
Yrn::Object* DirLoader::CreateObject(Symbol className, const char* name) {
    if (!NameAllowed(name)) return nullptr;
    // Without a name of its own in the file, an object would be lost to everybody and never die.
    const ObjectDir::Entry* const taken = mDir->FindEntry(name, false);
    if (!*name || (taken && taken->object && mObjects.find(taken->object) != mObjects.end())) {
        TheDebug.Notify(MakeString("%s: an object without a name of its own: \"%s\"", File(), name));
        return nullptr;
    }
    Yrn::Object* object = Yrn::Object::NewObject(className);
    if (object && mRev == 22 && dynamic_cast<ObjectDir*>(object)) {
        delete object;
        object = nullptr;
    }
    if (object) object->SetName(name, mDir);
    return object;
}

void DirLoader::LoadResources() {
    const FilePathTracker tracker(mRoot.c_str());
    while (mCounter > 0) {
        if (!DataReady()) return;
        --mCounter;
        const FilePath path = ReadFilePath(*mStream);
        if (path.empty()) continue;
        TheLoadMgr.AddLoader(path, kLoadFront);
        return; // until it is loaded
    }
    mStep = mRev > 13 ? &DirLoader::LoadDir : &DirLoader::LoadObjs;
}

void DirLoader::LoadDir() {
    if (mClassKnown && !LoadRecord(mDir)) return;
    if (SkipRecord()) mStep = &DirLoader::LoadObjs;
}

void DirLoader::LoadObjs() {
    while (!mObjects.empty()) {
        if (!DataReady()) return;
        if (Yrn::Object* const object = mObjects.front()) {
            if (!LoadRecord(object)) return;
        } else if (mPreLoaded) { // it died between the halves of its record
            mPreLoaded = false;
            Yrn::Object::CutRevs(mRevDepth);
        }
        if (!SkipRecord()) return;
        mObjects.erase(mObjects.begin());
        if (!TheLoadMgr.MayGoOn()) return;
    }
    Cleanup(nullptr);
}

// Reads an object's record, in two halves when the first one started other loads. False while it must wait.
bool DirLoader::LoadRecord(Yrn::Object* object) {
    const FilePathTracker tracker(mRoot.c_str());
    const bool outer = std::exchange(gLoadingProxyFromDisk, mProxyName && object == mDir);
    const ObjectId reader(object);
    if (!std::exchange(mPreLoaded, true)) {
        mRevDepth = Yrn::Object::RevDepth();
        object->PreLoad(*mStream);
    }
    const bool secondHalf = AtFront(this);
    if (secondHalf && reader) object->PostLoad(*mStream);
    gLoadingProxyFromDisk = outer;
    if (!secondHalf || !Alive(this)) return false;
    mPreLoaded = false;
    Yrn::Object::CutRevs(mRevDepth);
    return true;
}

// To behind the next end marker: past what a class left unread, or all of a record that nobody reads.
bool DirLoader::SkipRecord() {
    std::size_t matched = 0;
    while (matched < kEndMarker.size()) {
        unsigned char byte = 0;
        mStream->Read(&byte, 1);
        if (mStream->Fail()) {
            Damaged();
            return false;
        }
        if (byte != kEndMarker[matched]) matched = 0;
        if (byte == kEndMarker[matched]) ++matched;
    }
    return true;
}

// ---- The end of a load

void DirLoader::Damaged() { Cleanup(MakeString("%s is damaged", File())); }

// The last step: a null error is success. Scripts and the callback may delete this loader.
void DirLoader::Cleanup(const char* error) {
    if (error) TheDebug.Notify(error);
    EndLoad(!error);
    if (!error) mDir->SyncObjects();
    if (!Alive(this)) return;
    if (mCallback && error)
        mCallback->FailedLoading(this);
    else if (mCallback)
        mCallback->FinishLoading(this);
    if (Alive(this) && mGivenDir) delete this;
}

// A given directory goes back to its place with whatever it got; any other is of no use unless finished.
void DirLoader::EndLoad(bool finished) {
    mStep = &DirLoader::DoneLoading;
    mObjects.clear();
    if (std::exchange(mPreLoaded, false)) Yrn::Object::CutRevs(mRevDepth);
    if (mDir && !finished) {
        mDir->SetLoader(nullptr);
        if (!mGivenDir) delete std::exchange(mDir, nullptr);
    }
    if (mDir && mProxyName && mDir->TopLevel()) mDir->SetName(mProxyName->c_str(), mProxyDir);
    if (std::exchange(mOwnStream, false)) delete mStream;
    mStream = nullptr;
    mTimer.Split();
    if (sPrintTimes) TheDebug.Notify(MakeString("%s: %f ms\n", File(), mTimer.Ms()));
}

Symbol DirLoader::FixClassName(Symbol name) const {
    for (const ClassRename& rename : kClassRenames) {
        if (mRev >= rename.below || name != rename.old) continue;
        name = rename.current;
        if (rename.below != kFileRevision) break;
    }
    return name;
}

// ---- Writing

void DirLoader::SaveObjects(BinStream& stream, ObjectDir* dir) {
    // A proxy is written as the top-level directory of its own file.
    ObjectDir* const owner = dir->TopLevel() ? nullptr : dir->Dir();
    const String name(dir->Name());
    if (owner) dir->SetName(name.c_str(), dir);

    const int slots = dir->HashUsed() * 2;
    const int bytes = dir->StringUsed();
    dir->PreSave(stream);
    stream << kFileRevision << dir->ClassName() << name << slots << bytes;
    const std::vector<Yrn::Object*> objects = InSaveOrder(dir);
    stream << static_cast<int>(objects.size());
    for (const Yrn::Object* object : objects) stream << object->ClassName() << object->Name();

    dir->Save(stream);
    WriteEndMarker(stream);
    for (Yrn::Object* object : objects) {
        object->Save(stream);
        WriteEndMarker(stream);
        if (ObjectDir* const proxy = dynamic_cast<ObjectDir*>(object)) proxy->SaveProxy(stream);
    }
    dir->PostSave(stream);
    if (owner) dir->SetName(name.c_str(), owner);
}

bool DirLoader::SaveObjects(const char* file, ObjectDir* dir) {
    if (sCacheMode && dir->AllowsInlineSubDir()) return false;
    const FilePathTracker tracker(FileGetPath(file));
    const String path(CachedPath(file, false));
    if (sCacheMode) FileMkDir(FileGetPath(path.c_str()));
    ChunkStream stream(path.c_str(), ChunkStream::kWrite, kChunkSize, true,
                       sCacheMode ? kPlatformWii : kPlatformPC, sCacheMode);
    if (stream.Fail()) return false;
    SaveObjects(stream, dir);
    return !stream.Fail();
}
