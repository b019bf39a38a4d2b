// Object files: a directory written, read back over several polls, shared, damaged and unloaded.
#include "core/Dir.h"

#include "core/DirLoader.h"
#include "core/HostFolder.h"
#include "core/Loader.h"
#include "core/MemStream.h"
#include "core/Record.h"

#include <gtest/gtest.h>

#include <filesystem>
#include <fstream>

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

class ObjectFiles : public testing::Test {
protected:
    static void SetUpTestSuite() {
        Yrn::Object::Register<Yrn::Object>();
        Yrn::Object::Register<ObjectDir>();
        Yrn::Object::Register<Prop>();
        TheLoadMgr.RegisterFactory("tolv", DirLoader::New);
    }

    ObjectFiles() { DirLoader::SetCacheMode(true); }
    ~ObjectFiles() override {
        TheLoadMgr.SetLoadPeriod(10.0f);
        std::filesystem::remove_all(mFolder);
        EXPECT_EQ(Prop::sAlive, 0);
    }

    static Prop* Add(ObjectDir& dir, const char* name, int size, Prop* next = nullptr) {
        Prop* const prop = new Prop;
        prop->SetName(name, &dir);
        prop->mSize = size;
        prop->mNext = next;
        return prop;
    }
    static int SizeOf(ObjectDir* dir, const char* name) {
        Prop* const prop = dir->Find<Prop>(name, false);
        return prop ? prop->mSize : -1;
    }

    const std::string mFolder = testing::TempDir() + "falwen_object_files";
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
    const auto end = [&body] { body.Write("\xAD\xDE\xAD\xDE", 4); };
    body << 25 << "ObjectDir"
         << "scene" << 0 << 0 << 2 << "Gone"
         << "a"
         << "Prop"
         << "b";
    ObjectDir empty;
    empty.SetName("scene", &empty);
    empty.Save(body);
    end();
    body << 99 << "anything\xAD";
    end();
    Prop prop;
    prop.mSize = 5;
    prop.Save(body);
    end();
    body.Seek(0, BinStream::kSeekBegin);
    const std::unique_ptr<ObjectDir> dir(DirLoader::LoadObjects(FilePath("old.tolv"), nullptr, &body));
    ASSERT_TRUE(dir);
    EXPECT_EQ(SizeOf(dir.get(), "b"), 5);
    EXPECT_EQ(dir->FindObject("a", false), nullptr);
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
