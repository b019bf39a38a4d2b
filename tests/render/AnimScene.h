#pragma once
// A scene with the clocks running, for tests of what moves in it.
#include "core/DataFile.h"
#include "core/DataFunc.h"
#include "core/DataUtl.h"
#include "core/Debug.h"
#include "core/MemStream.h"
#include "core/Record.h"
#include "core/Task.h"
#include "render/Dir.h"

#include <gtest/gtest.h>

class AnimScene : public testing::Test {
protected:
    void SetUp() override {
        DataInitFuncs();
        ObjectDir::sMainDir = &main;
        main.SetName("main", &main);
        dir.SetName("scene", &dir);
        TheTaskMgr.Init();
        TheTaskMgr.SetSecondsAndBeat(0, 0, true);
    }
    void TearDown() override {
        TheTaskMgr.ClearTasks();
        TheTaskMgr.Terminate();
        dir.DeleteObjects();
        ObjectDir::sMainDir = nullptr;
    }

    // A former one of that name goes.
    template <class T> T* Add(const char* name) {
        delete dir.FindObject(name);
        T* object = new T;
        object->SetName(name, &dir);
        return object;
    }
    void PollAt(float seconds) {
        TheTaskMgr.SetSecondsAndBeat(seconds, 2 * seconds, false);
        TheTaskMgr.Poll();
    }
    // Runs a command, in which the scene's objects are known by name.
    DataNode Run(const char* script) {
        const DataArrayPtr text(DataReadString(script, ScriptTrust::kDisc));
        const DataThisScope scope(&dir);
        return text->Command(0)->Execute();
    }

    // What it writes into the log about itself.
    static std::string Printed(Yrn::Object* object) {
        String text;
        TextStream* const former = TheDebug.SetLog(&text);
        object->Print();
        TheDebug.SetLog(former);
        return text.c_str();
    }

    // Through its record into a new object of the class.
    template <class T> T* Reloaded(T* object, const char* name) {
        MemStream stream(kBigEndian);
        object->Save(stream);
        return Loaded<T>(stream, name);
    }
    template <class T> T* Loaded(MemStream& stream, const char* name) {
        stream.Seek(0, BinStream::kSeekBegin);
        T* copy = Add<T>(name);
        copy->Load(stream);
        EXPECT_FALSE(stream.Fail());
        EXPECT_TRUE(stream.Eof()) << "a record is read to its end";
        return copy;
    }
    // The records of the bases, in front of an older one's fields.
    static void WriteObjectRecord(BinStream& stream) { Yrn::Object().Save(stream); }
    static void WriteAnimRecord(BinStream& stream) { stream << 1 << 0.0f << 0; }

    static void ExpectNear(const Vector3& got, const Vector3& wanted) {
        EXPECT_NEAR(got.x, wanted.x, 1e-4f);
        EXPECT_NEAR(got.y, wanted.y, 1e-4f);
        EXPECT_NEAR(got.z, wanted.z, 1e-4f);
    }

    ObjectDir main;
    RndDir dir;
};
