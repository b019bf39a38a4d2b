// What a message to an object and a property set by path cost, beside a virtual call and a hash lookup; and
// loading the disc's whole configuration and a directory of 2,000 objects, each beside reading the same
// bytes.
#include "core/BinStream.h"
#include "core/DataFile.h"
#include "core/DataUtl.h"
#include "core/Dir.h"
#include "core/DirLoader.h"
#include "core/FileStream.h"
#include "core/HostFolder.h"
#include "core/MemStream.h"
#include "core/Msg.h"
#include "core/Record.h"

#include <benchmark/benchmark.h>

#include <string>
#include <unordered_map>

namespace {

class Ball : public virtual Yrn::Object {
    OBJECT_CLASS(Ball, "Ball");

public:
    Ball() : mNext(this) {}
    virtual void Kick(float speed) { mSpeed = speed; }
    void SyncRecord(Record& record) override {
        record.Revision(1);
        Yrn::Object::SyncRecord(record);
        record(mSpeed, mNext);
    }
    float mSpeed = 0;
    ObjPtr<Ball> mNext;
};
const Messages<Ball> Ball::kMessages = {{"drop", [](Ball&) {}}, {"kick", &Ball::Kick}};
const Properties<Ball> Ball::kProperties = {{"speed", &Ball::mSpeed}};

void VirtualCall(benchmark::State& state) {
    Ball ball;
    Ball* volatile hidden = &ball;
    for (auto _ : state) hidden->Kick(2.0f);
}
BENCHMARK(VirtualCall);

void HashLookup(benchmark::State& state) {
    std::unordered_map<Symbol, int> names;
    for (const char* name : {"a", "b", "speed", "drop", "kick"}) names[name] = 1;
    const Symbol name("speed");
    for (auto _ : state) benchmark::DoNotOptimize(names.find(name));
}
BENCHMARK(HashLookup);

void SendMessage(benchmark::State& state) {
    Ball ball;
    const Message message("kick", DataNode(2.0f));
    for (auto _ : state) ball.Send(message);
}
BENCHMARK(SendMessage);

// As scripts send one: to a name, which is looked up each time.
void SendMessageFromScript(benchmark::State& state) {
    ObjectDir dir;
    Ball* const ball = new Ball;
    ball->SetName("ball", &dir);
    const DataThisScope scope(&dir);
    const DataArrayPtr command(DataReadString("ball kick 2.0", ScriptTrust::kDisc));
    for (auto _ : state) command->Execute();
    if (ball->mSpeed != 2) state.SkipWithError("the message did not arrive");
}
BENCHMARK(SendMessageFromScript);

void SetPropertyByPath(benchmark::State& state) {
    Ball ball;
    const DataArrayPtr path{DataNode(Symbol("speed"))};
    for (auto _ : state) ball.SetProperty(path, DataNode(2.0f));
}
BENCHMARK(SetPropertyByPath);

// The compiled scripts, as they lie ready for the disc. Notes down which are opened.
class CompiledScripts : public HostFolder {
public:
    CompiledScripts() : HostFolder(FALWEN_BINARY_DIR "/workshop/products", false) {}
    File* Open(const char* path, int flags) override {
        mOpened.push_back(path);
        return HostFolder::Open(path, flags);
    }
    // Both halves of the configuration, merged; false when the disc has not been built.
    bool ReadConfiguration() {
        mOpened.clear();
        const DataArrayPtr first(DataReadFile("config/falwen_preinit.dta"));
        const DataArrayPtr main(DataReadFile("config/falwen.dta"));
        const bool found = first->Size() > 0 && main->Size() > 0;
        DataMergeTags(main, first);
        return found;
    }
    std::vector<std::string> mOpened;
};

void LoadConfiguration(benchmark::State& state) {
    CompiledScripts scripts;
    if (!scripts.ReadConfiguration()) state.SkipWithError("build the disc first");
    for (auto _ : state) scripts.ReadConfiguration();
}
BENCHMARK(LoadConfiguration)->Unit(benchmark::kMicrosecond);

void ReadConfigurationBytes(benchmark::State& state) {
    CompiledScripts scripts;
    if (!scripts.ReadConfiguration()) state.SkipWithError("build the disc first");
    const std::vector<std::string> files = scripts.mOpened;
    for (auto _ : state) {
        int bytes = 0;
        scripts.mOpened.clear();
        for (const std::string& file : files) {
            FileStream stream(file.c_str(), FileStream::kRead, kLittleEndian);
            bytes += stream.Size();
            stream.Skip(stream.Size());
        }
        state.counters["bytes"] = bytes;
    }
}
BENCHMARK(ReadConfigurationBytes)->Unit(benchmark::kMicrosecond);

// 2,000 objects, each pointing at the one before.
void SaveBalls(MemStream& stream) {
    ObjectDir dir;
    dir.SetName("balls", &dir);
    Ball* last = nullptr;
    for (int i = 0; i < 2000; ++i) {
        Ball* const ball = new Ball;
        ball->SetName(("ball" + std::to_string(i)).c_str(), &dir);
        ball->mNext = last;
        last = ball;
    }
    DirLoader::SaveObjects(stream, &dir);
}

void LoadDirectory(benchmark::State& state) {
    Yrn::Object::Register<ObjectDir>();
    Yrn::Object::Register<Ball>();
    MemStream stream;
    SaveBalls(stream);
    for (auto _ : state) {
        stream.Seek(0, BinStream::kSeekBegin);
        delete DirLoader::LoadObjects(FilePath("balls.tolv"), nullptr, &stream);
    }
}
BENCHMARK(LoadDirectory)->Unit(benchmark::kMicrosecond);

void ReadDirectoryBytes(benchmark::State& state) {
    MemStream stream;
    SaveBalls(stream);
    for (auto _ : state) {
        stream.Seek(0, BinStream::kSeekBegin);
        for (int left = stream.Size() / 4, number; left > 0; --left) stream >> number;
    }
}
BENCHMARK(ReadDirectoryBytes)->Unit(benchmark::kMicrosecond);

} // namespace
