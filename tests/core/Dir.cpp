// Object files: a directory written, read back over several polls, shared, damaged and unloaded.
#include "core/Dir.h"

#include "core/DataFunc.h"
#include "core/DirLoader.h"
#include "core/HostFolder.h"
#include "core/Loader.h"
#include "core/MemStream.h"
#include "core/Record.h"
#include "core/Utl.h"

#include <gtest/gtest.h>

#include <filesystem>
#include <memory>

namespace {

class Prop : public virtual Yrn::Object {
    OBJECT_CLASS(Prop, "Prop");

public:
    Prop() : mNext(this) { ++sAlive; }
    ~Prop() override { --sAlive; }
    void SyncRecord(Record& record) override {
        record.Revision(1);
        Yrn::Object::SyncRecord(record);
        record(mSize, mNext);
    }
    int mSize = 0;
    ObjPtr<Prop> mNext;
    static int sAlive;
};
int Prop::sAlive = 0;
const Messages<Prop> Prop::kMessages = {};
const Properties<Prop> Prop::kProperties = {{"size", &Prop::mSize}};

// A directory that is written into the file around it, and may keep another one inside its own.
class Crate : public ObjectDir {
    OBJECT_CLASS(Crate, "Crate", ObjectDir);

public:
    bool AllowsInlineProxy() override { return true; }
    bool AllowsInlineSubDir() override { return !Dir(); }
    void Save(BinStream& stream) override {
        stream << mInnerFile;
        if (!mInnerFile.empty()) SaveInlined(mInnerFile);
        ObjectDir::Save(stream);
    }
    void PreLoad(BinStream& stream) override {
        stream >> mInnerFile;
        if (!mInnerFile.empty()) PreLoadInlined(mInnerFile, false);
        ObjectDir::PreLoad(stream);
    }
    void PostLoad(BinStream& stream) override {
        ObjectDir::PostLoad(stream);
        mInner = PostLoadInlined();
    }
    FilePath mInnerFile;
    ObjDirPtr<ObjectDir> mInner;
};
const Messages<Crate> Crate::kMessages = {};
const Properties<Crate> Crate::kProperties = {};

void EndRecord(BinStream& stream) { stream.Write("\xAD\xDE\xAD\xDE", 4); }

class ObjectFiles : public testing::Test {
protected:
    static void SetUpTestSuite() {
        Yrn::Object::Register<Yrn::Object>();
        Yrn::Object::Register<ObjectDir>();
        Yrn::Object::Register<Prop>();
        Yrn::Object::Register<Crate>();
        DataInitFuncs();
        TheLoadMgr.RegisterFactory("tolv", DirLoader::New);
    }

    ObjectFiles() { DirLoader::SetCacheMode(true); }
    ~ObjectFiles() override {
        TheLoadMgr.SetLoadPeriod(10.0f);
        std::filesystem::remove_all(mFolder);
        EXPECT_EQ(Prop::sAlive, 0);
        EXPECT_EQ(Yrn::Object::RevDepth(), 0u);
        EXPECT_EQ(TheLoadMgr.Loaders().size(), mLoaders);
    }

    static Prop* Add(ObjectDir& dir, const char* name, int size, Prop* next = nullptr) {
        Prop* const prop = new Prop;
        prop->SetName(name, &dir);
        prop->mSize = size;
        prop->mNext = next;
        return prop;
    }
    static int SizeOf(ObjectDir* dir, const char* name) {
        Prop* const prop = dir ? dir->TryFind<Prop>(name) : nullptr;
        return prop ? prop->mSize : -1;
    }

    // A file with one object in it, as it was made and in its built form.
    template <class Dir = ObjectDir> static void Write(const char* file, const char* object, int size) {
        Dir dir;
        dir.SetName("part", &dir);
        Add(dir, object, size);
        for (const bool built : {false, true}) {
            DirLoader::SetCacheMode(built);
            ASSERT_TRUE(DirLoader::SaveObjects(file, &dir));
        }
    }
    template <class Dir = ObjectDir>
    static Dir* AddProxy(ObjectDir& dir, const char* name, const char* file) {
        Dir* const proxy = new Dir;
        proxy->SetName(name, &dir);
        proxy->SetProxyFile(FilePath(file), true);
        return proxy;
    }
    // Starts a load and takes that many steps of it; false when there were no more.
    static bool LoadPartly(ObjDirPtr<ObjectDir>& dir, const char* file, int steps) {
        TheLoadMgr.SetLoadPeriod(1e-9f);
        dir.LoadFile(FilePath(file), true, true, kLoadFront);
        for (; steps > 0 && !dir.IsLoaded(); --steps) TheLoadMgr.Poll();
        return !dir.IsLoaded();
    }

    const std::size_t mLoaders = TheLoadMgr.Loaders().size();
    const std::string mFolder = testing::TempDir() + "falwen_object_files" + std::to_string(getpid());
    HostFolder mFiles{mFolder.c_str(), true};
};

TEST_F(ObjectFiles, KeepObjectsAndWhatTheyPointAt) {
    {
        ObjectDir scene;
        scene.SetName("scene", &scene);
        Prop* const last = Add(scene, "b", 2);
        Add(scene, "a", 1, last);
        Add(scene, "c", 3, last);
        ASSERT_TRUE(DirLoader::SaveObjects("ui/scene.tolv", &scene));
    }
    EXPECT_TRUE(std::filesystem::exists(mFolder + "/ui/gen/scene.tolv_wii"));

    // A load takes several frames, however little time each has.
    TheLoadMgr.SetLoadPeriod(1e-6f);
    ObjDirPtr<ObjectDir> dir;
    dir.LoadFile(FilePath("ui/scene.tolv"), true, true, kLoadFront);
    int polls = 0;
    for (; !dir.IsLoaded() && polls < 1000; ++polls) TheLoadMgr.Poll();
    EXPECT_GT(polls, 3);
    dir.PostLoad();
    ASSERT_TRUE(dir);
    EXPECT_STREQ(dir->Name(), "scene");
    EXPECT_EQ(SizeOf(dir, "a"), 1);
    EXPECT_EQ(dir->Find<Prop>("c")->mNext, dir->Find<Prop>("b"));

    // Another user of the same file shares the directory; it lives until both let go.
    ObjDirPtr<ObjectDir> other;
    other.LoadFile(FilePath("ui/scene.tolv"), false, true, kLoadFront);
    EXPECT_EQ(other.Ptr(), dir.Ptr());
    dir = nullptr;
    EXPECT_EQ(SizeOf(other, "a"), 1);
    other = nullptr;
    EXPECT_EQ(Prop::sAlive, 0);
}

TEST_F(ObjectFiles, BringTheirSubdirectoriesAndProxies) {
    {
        ObjectDir common;
        common.SetName("common", &common);
        Add(common, "shared", 7);
        ASSERT_TRUE(DirLoader::SaveObjects("ui/common.tolv", &common));

        ObjectDir scene;
        scene.SetName("scene", &scene);
        ObjDirPtr<ObjectDir> sub;
        sub.LoadFile(FilePath("ui/common.tolv"), false, true, kLoadFront);
        scene.SubDirs().push_back(sub);
        sub = nullptr;
        ObjectDir* const proxy = new ObjectDir;
        proxy->SetName("proxy", &scene);
        proxy->SetProxyFile(FilePath("ui/common.tolv"), false);
        EXPECT_EQ(SizeOf(proxy, "shared"), 7);
        EXPECT_EQ(proxy->Dir(), &scene);
        Add(scene, "own", 1);
        ASSERT_TRUE(DirLoader::SaveObjects("ui/scene.tolv", &scene));
    }
    ObjDirPtr<ObjectDir> dir;
    dir.LoadFile(FilePath("ui/scene.tolv"), false, true, kLoadFront);
    ASSERT_TRUE(dir);
    EXPECT_EQ(SizeOf(dir, "shared"), 7); // through the subdirectory
    ObjectDir* const proxy = dir->Find<ObjectDir>("proxy");
    ASSERT_TRUE(proxy);
    EXPECT_EQ(SizeOf(proxy, "shared"), 7);
    EXPECT_NE(proxy->Find<Prop>("shared"), dir->Find<Prop>("shared"));
    EXPECT_STREQ(proxy->Name(), "proxy");
}

// Every kind of embedded body, and a proxy with a file of its own. Wherever the load stands, it can be waited
// for and it can be given up.
TEST_F(ObjectFiles, EmbedOtherFiles) {
    Write<Crate>("ui/first.tolv", "one", 1);
    Write<Crate>("ui/second.tolv", "two", 2);
    Write("ui/inner.tolv", "three", 3);
    Write("ui/apart.tolv", "five", 5);
    {
        Crate scene;
        scene.SetName("scene", &scene);
        scene.mInnerFile = FilePath("ui/inner.tolv");
        for (const char* file : {"ui/first.tolv", "ui/second.tolv"})
            scene.AddedSubDir(scene.SubDirs().emplace_back(FilePath(file)));
        Add(*AddProxy<Crate>(scene, "crate", "ui/never_written.tolv"), "four", 4);
        AddProxy(scene, "proxy", "ui/apart.tolv");
        Add(scene, "six", 6);
        ASSERT_TRUE(DirLoader::SaveObjects("ui/scene.tolv", &scene));
    }
    for (const std::string name : {"first", "second", "inner"}) {
        std::filesystem::remove(mFolder + "/ui/" + name + ".tolv");
        std::filesystem::remove(mFolder + "/ui/gen/" + name + ".tolv_wii");
    }
    ObjDirPtr<ObjectDir> dir;
    int steps = 0;
    for (; LoadPartly(dir, "ui/scene.tolv", steps); ++steps) {
        SCOPED_TRACE(steps);
        dir.PostLoad();
        ASSERT_TRUE(dir);
        ASSERT_EQ(TheLoadMgr.CurrentLoader(), nullptr);
        EXPECT_EQ(SizeOf(dir, "one") + SizeOf(dir, "two") + SizeOf(dir, "six"), 9);
        EXPECT_EQ(SizeOf(dynamic_cast<Crate&>(*dir).mInner, "three"), 3);
        EXPECT_EQ(SizeOf(dir->Find<ObjectDir>("crate"), "four"), 4);
        EXPECT_EQ(SizeOf(dir->Find<ObjectDir>("proxy"), "five"), 5);

        LoadPartly(dir, "ui/scene.tolv", steps);
        dir = nullptr;
        ASSERT_EQ(TheLoadMgr.CurrentLoader(), nullptr);
        ASSERT_EQ(Prop::sAlive, 0);
        ASSERT_EQ(Yrn::Object::RevDepth(), 0u);
    }
    EXPECT_GT(steps, 20);
}

// The fields of a directory's record, as they came and went.
void WriteDirRecord(BinStream& out, int revision) {
    const auto within = [revision](int first, int last = 22) {
        return revision >= first && revision <= last;
    };
    Yrn::Object base;
    out << revision;
    if (within(22)) base.SaveType(out);
    if (within(2, 16)) base.Save(out);
    if (within(0, 2)) out << 10 << 100;
    if (within(2)) {
        out << 1;
        for (int i = 0; i < (revision <= 17 ? 13 : 12); ++i) out << 0.5f;
        out << 0;
    }
    if (within(20)) out << false;
    if (within(13)) out << "";
    for (const bool text : {within(2, 10), within(4, 10), within(5, 5)}) {
        if (text) out << "gone";
    }
    if (within(3)) out << 1 << "common.tolv";
    if (within(21)) out << false << 0;
    if (within(12, 13) || within(16, 18)) out << 7;
    if (within(15, 15)) out << true;
    for (int i = 0; within(11) && i < 2; ++i) out << "gone";
    if (within(22)) base.SaveRest(out);
    if (within(17, 21)) base.Save(out);
}

TEST_F(ObjectFiles, DirectoriesOfEveryRevision) {
    Write("common.tolv", "shared", 7);
    for (int revision = 0; revision <= 22; ++revision) {
        MemStream record;
        WriteDirRecord(record, revision);
        record.Seek(0, BinStream::kSeekBegin);
        ObjectDir dir;
        dir.SetName("old", &dir);
        dir.Load(record);
        EXPECT_TRUE(record.Eof() && !record.Fail()) << revision;
        EXPECT_EQ(SizeOf(&dir, "shared"), revision >= 3 ? 7 : -1) << revision;
    }
}

TEST_F(ObjectFiles, FilesOfEveryRevision) {
    for (int revision = 6; revision <= 26; ++revision) {
        SCOPED_TRACE(revision);
        MemStream body;
        body << revision;
        if (revision >= 14) body << Symbol("ObjectDir") << Symbol("named") << 0 << 0;
        if (revision == 13) WriteDirRecord(body << "ignored", 2);
        body << 2;
        for (const char* className : {"ObjectDir", "Prop"}) {
            body << className << className;
            if (revision == 7) body << true;
        }
        if (revision <= 16) body << 1 << ""; // resources
        for (int dirs = revision >= 14 ? 2 : 1; dirs > 0; --dirs) {
            WriteDirRecord(body, 2);
            EndRecord(body);
        }
        Prop prop;
        prop.mSize = revision;
        prop.Save(body);
        EndRecord(body);
        body.Seek(0, BinStream::kSeekBegin);

        const std::unique_ptr<ObjectDir> dir(DirLoader::LoadObjects(FilePath("ui/old.tolv"), nullptr, &body));
        ASSERT_EQ(dir != nullptr, revision >= 7 && revision <= 25);
        if (!dir) continue;
        EXPECT_STREQ(dir->Name(), revision >= 14 ? "named" : "old");
        EXPECT_EQ(SizeOf(dir.get(), "Prop"), revision);
        EXPECT_EQ(dir->FindObject("ObjectDir") == nullptr, revision == 22);
    }
}

TEST_F(ObjectFiles, AProxyTakesTheClassOfItsFile) {
    Write<Crate>("ui/crate.tolv", "inside", 1);
    ObjectDir scene;
    scene.SetName("scene", &scene);
    const ObjPtr<ObjectDir> proxy(nullptr, AddProxy(scene, "proxy", ""));
    proxy->SetProxyFile(FilePath("ui/crate.tolv"), false);
    EXPECT_EQ(proxy.Ptr(), scene.Find<Crate>("proxy"));
    EXPECT_EQ(SizeOf(proxy, "inside"), 1);

    const std::unique_ptr<ObjectDir> clone(dynamic_cast<ObjectDir*>(CloneObject(proxy, false)));
    EXPECT_EQ(SizeOf(clone.get(), "inside"), 1);
    EXPECT_EQ(clone->Dir(), nullptr);
}

TEST_F(ObjectFiles, AProxyMayComeFromADirectoryWithoutAName) {
    ObjectDir nameless, scene;
    Add(nameless, "inside", 1);
    ASSERT_TRUE(DirLoader::SaveObjects("ui/nameless.tolv", &nameless));
    scene.SetName("scene", &scene);
    AddProxy(scene, "place", "")->SetProxyFile(FilePath("ui/nameless.tolv"), false);
    EXPECT_EQ(SizeOf(scene.Find<ObjectDir>("place"), "inside"), 1);
}

TEST_F(ObjectFiles, AFileThatContainsItselfEnds) {
    {
        ObjectDir scene;
        scene.SetName("scene", &scene);
        for (const char* name : {"a", "b"}) AddProxy(scene, name, "ui/scene.tolv");
        Add(scene, "own", 1);
        ASSERT_TRUE(DirLoader::SaveObjects("ui/scene.tolv", &scene));
    }
    const ObjDirPtr<ObjectDir> dir{FilePath("ui/scene.tolv")};
    EXPECT_EQ(SizeOf(dir, "own"), 1);
    EXPECT_EQ(SizeOf(dir->Find<ObjectDir>("a"), "own"), -1);
}

TEST_F(ObjectFiles, SubdirectoriesAreAListOfFiles) {
    Write("ui/one.tolv", "one", 1);
    Write<Crate>("ui/two.tolv", "two", 2);
    ObjectDir scene;
    scene.SetName("scene", &scene);
    const DataArrayPtr all(DataNode(Symbol("subdirs")));
    const DataArrayPtr first(DataNode(Symbol("subdirs")), DataNode(0));
    const DataArrayPtr second(DataNode(Symbol("subdirs")), DataNode(1));
    scene.InsertProperty(first, DataNode("ui/one.tolv"));
    scene.InsertProperty(first, DataNode("ui/two.tolv"));
    EXPECT_EQ(scene.PropertySize(all), 2);
    EXPECT_STREQ(scene.Property(second)->Str(), "ui/one.tolv");
    EXPECT_EQ(SizeOf(&scene, "one") + SizeOf(&scene, "two"), 3);

    scene.RemoveProperty(first);
    EXPECT_EQ(SizeOf(&scene, "two"), -1);
    for (const char* useless : {"ui/one.tolv", "ui/nothing.tolv"}) { // there already, and no file
        scene.InsertProperty(second, DataNode(useless));
        EXPECT_STREQ(scene.Property(second)->Str(), "");
        scene.RemoveProperty(second);
    }
    scene.SetProperty(first, DataNode("ui/two.tolv"));
    EXPECT_EQ(SizeOf(&scene, "one"), -1);
    EXPECT_EQ(SizeOf(&scene, "two"), 2);
}

TEST_F(ObjectFiles, TellTheirClassWithoutALoad) {
    Write<Crate>("ui/crate.tolv", "inside", 1);
    EXPECT_EQ(DirLoader::GetDirClass("ui/crate.tolv"), "Crate");
    EXPECT_EQ(DirLoader::GetDirClass("ui/nothing.tolv"), "");
}

TEST_F(ObjectFiles, AFinishedLoadIsSharedBeforeItIsTaken) {
    Write("ui/scene.tolv", "a", 1);
    ObjDirPtr<ObjectDir> first;
    ASSERT_FALSE(LoadPartly(first, "ui/scene.tolv", 1000));
    EXPECT_EQ(SizeOf(ObjDirPtr<ObjectDir>(FilePath("ui/scene.tolv")), "a"), 1);
    first.PostLoad();
    EXPECT_EQ(SizeOf(first, "a"), 1);
}

TEST_F(ObjectFiles, ACallbackMayDeleteItsLoaderAndStartTheNext) {
    struct Chain : DirLoader::Callback {
        void FinishLoading(DirLoader* loader) override { Next(loader, "finished "); }
        void FailedLoading(DirLoader* loader) override { Next(loader, "failed "); }
        void Next(DirLoader* loader, const char* how) {
            heard += how;
            delete loader;
            if (*file) new DirLoader(FilePath(*file++), kLoadFront, this, nullptr, nullptr);
        }
        const char* const* file;
        String heard;
    } chain;
    Write("ui/scene.tolv", "a", 1);
    const char* const files[] = {"ui/scene.tolv", "ui/scene.tolv", "ui/nothing.tolv", "ui/scene.tolv",
                                 nullptr};
    chain.file = files;
    chain.Next(nullptr, "");
    while (TheLoadMgr.CurrentLoader()) TheLoadMgr.Poll();
    EXPECT_STREQ(chain.heard.c_str(), "finished finished failed finished ");
}

TEST_F(ObjectFiles, DownloadsStayWithinTheirBounds) {
    Write("ui/disc.tolv", "a", 1);
    Write("dlc/mine/own.tolv", "a", 2);
    Write("dlc/theirs/other.tolv", "a", 3);
    for (const char* file : {"dlc/mine/scene.tolv", "nand/scene.tolv"}) {
        SCOPED_TRACE(file);
        {
            ObjectDir scene;
            scene.SetName("scene", &scene);
            Add(scene, "if", 1);
            AddProxy(scene, "disc", "ui/disc.tolv");
            AddProxy(scene, "own", "dlc/mine/own.tolv");
            AddProxy(scene, "other", "dlc/theirs/other.tolv");
            Add(*AddProxy<Crate>(scene, "smuggled", "ui/trusted.tolv"), "a", 4);
            ASSERT_TRUE(DirLoader::SaveObjects(file, &scene));
        }
        const ObjDirPtr<ObjectDir> dir{FilePath(file)};
        ASSERT_TRUE(dir);
        EXPECT_EQ(dir->FindObject("if"), nullptr);
        EXPECT_EQ(SizeOf(dir->Find<ObjectDir>("disc"), "a"), 1);
        EXPECT_EQ(SizeOf(dir->Find<ObjectDir>("own"), "a"), *file == 'd' ? 2 : -1);
        EXPECT_EQ(SizeOf(dir->Find<ObjectDir>("other"), "a"), -1);
        EXPECT_EQ(SizeOf(dir->Find<ObjectDir>("smuggled"), "a"), -1);
    }
    ObjectDir command;
    command.SetName("set", &command);
    ASSERT_TRUE(DirLoader::SaveObjects("dlc/mine/set.tolv", &command));
    EXPECT_FALSE(ObjDirPtr<ObjectDir>(FilePath("dlc/mine/set.tolv")));
}

TEST_F(ObjectFiles, AMergedDirectoryGoesWithItsLastHolder) {
    struct : MergeFilter {
        Action Filter(Yrn::Object* from, Yrn::Object*) override {
            return *from->Name() == 'k' ? kKeep : kMerge;
        }
    } filter;
    ObjDirPtr<ObjectDir> from = new ObjectDir, to = new ObjectDir;
    Prop* const counterpart = Add(*to, "both", 1);
    Add(*from, "moved", 2, Add(*from, "both", 3));
    Add(*from, "kept_out", 4);
    MergeDirs(from, to, filter, false);
    EXPECT_EQ(from.Ptr(), to.Ptr());
    EXPECT_EQ(to->Find<Prop>("moved")->mNext, counterpart);
    EXPECT_EQ(Prop::sAlive, 2);
}

TEST_F(ObjectFiles, WhatASubdirectoryHoldsOfItMovesAlong) {
    struct Guide : Prop {
        ObjPtr<ObjectDir> mHome{this};
    };
    struct : MergeFilter {
        Action Filter(Yrn::Object*, Yrn::Object*) override { return kMerge; }
    } filter;
    ObjDirPtr<ObjectDir> from = new ObjectDir, to = new ObjectDir;
    auto* const sub = new ObjectDir;
    from->SubDirs().emplace_back(sub);
    auto *const inside = new Guide, *const outside = new Guide;
    inside->SetName("inside", sub);
    outside->SetName("outside", to);
    inside->mHome = outside->mHome = sub;
    MergeDirs(from, to, filter, true);
    EXPECT_EQ(inside->Dir(), to.Ptr());
    EXPECT_EQ(inside->mHome.Ptr(), to.Ptr());
    EXPECT_NE(outside->mHome.Ptr(), to.Ptr());
}

TEST_F(ObjectFiles, DamageEndsTheLoadAndNothingElse) {
    {
        ObjectDir scene;
        scene.SetName("scene", &scene);
        for (const char* name : {"a", "b", "c"}) Add(scene, name, 1);
        ASSERT_TRUE(DirLoader::SaveObjects("ui/scene.tolv", &scene));
    }
    const std::string file = mFolder + "/ui/gen/scene.tolv_wii";
    const auto whole = std::filesystem::file_size(file);
    for (auto size = whole; size-- > 0;) {
        std::filesystem::resize_file(file, size);
        delete DirLoader::LoadObjects(FilePath("ui/scene.tolv"));
    }
    EXPECT_EQ(DirLoader::LoadObjects(FilePath("ui/scene.tolv")), nullptr);
    EXPECT_EQ(DirLoader::LoadObjects(FilePath("ui/nothing.tolv")), nullptr);
    EXPECT_EQ(TheLoadMgr.CurrentLoader(), nullptr);
    EXPECT_EQ(Yrn::Object::RevDepth(), 0u);
}

// Objects that no class reads any more are passed over by their end markers.
TEST_F(ObjectFiles, UnknownClassesAreSkipped) {
    MemStream body;
    body << 25 << "ObjectDir"
         << "scene" << 0 << 0 << 2 << "Gone"
         << "a"
         << "Prop"
         << "b";
    ObjectDir empty;
    empty.SetName("scene", &empty);
    empty.Save(body);
    EndRecord(body);
    body << 99 << "anything\xAD";
    EndRecord(body);
    Prop prop;
    prop.mSize = 5;
    prop.Save(body);
    EndRecord(body);
    body.Seek(0, BinStream::kSeekBegin);
    const std::unique_ptr<ObjectDir> dir(DirLoader::LoadObjects(FilePath("old.tolv"), nullptr, &body));
    ASSERT_TRUE(dir);
    EXPECT_EQ(SizeOf(dir.get(), "b"), 5);
    EXPECT_EQ(dir->FindObject("a"), nullptr);
}

TEST_F(ObjectFiles, BigDirectoriesGoOverSeveralFrames) {
    ObjectDir* const scene = new ObjectDir;
    scene->SetName("scene", scene);
    for (const char* name : {"a", "b", "c"}) Add(*scene, name, 1);
    TheLoadMgr.StartAsyncUnload();
    delete scene;
    TheLoadMgr.FinishAsyncUnload();
    EXPECT_EQ(Prop::sAlive, 3);
    TheLoadMgr.SetLoadPeriod(1e-6f);
    TheLoadMgr.Poll();
    EXPECT_LT(Prop::sAlive, 3);
    while (TheLoadMgr.CurrentLoader()) TheLoadMgr.Poll();
    EXPECT_EQ(Prop::sAlive, 0);
}

} // namespace
