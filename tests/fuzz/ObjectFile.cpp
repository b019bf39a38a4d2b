// Object files: a directory with objects, typed properties and a subdirectory's path.
#include "core/DataFile.h"
#include "core/Dir.h"
#include "core/DirLoader.h"
#include "core/MemStream.h"
#include "tests/fuzz/Driver.h"

std::vector<std::string> FuzzSeeds() {
    Yrn::Object::Register<Yrn::Object>();
    Yrn::Object::Register<ObjectDir>();
    ObjectDir scene;
    scene.SetName("scene", &scene);
    for (const char* name : {"a", "b", "c"}) {
        Yrn::Object* const object = name[0] == 'b' ? new ObjectDir : new Yrn::Object;
        object->SetName(name, &scene);
        object->SetProperty("number", DataNode(5));
        object->SetProperty("other", DataNode(scene.FindObject("a", false)));
        object->SetProperty("list", DataNode(DataArrayPtr(DataNode("text"), DataNode(2.5f))));
    }
    MemStream stream;
    DirLoader::SaveObjects(stream, &scene);
    return {std::string(stream.Buffer(), stream.Size())};
}

int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    MemStream stream;
    stream.Write(data, static_cast<int>(size));
    stream.Seek(0, BinStream::kSeekBegin);
    delete DirLoader::LoadObjects(FilePath("scene.tolv"), nullptr, &stream);
    return 0;
}
