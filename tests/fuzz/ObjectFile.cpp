// Object files: a directory with objects, typed properties and a subdirectory's path.
#include "core/DataFile.h"
#include "core/Dir.h"
#include "tests/fuzz/driver/Driver.h"
#include "tests/fuzz/driver/Scenes.h"

std::vector<std::string> FuzzSeeds() {
    Yrn::Object::Register<Yrn::Object>();
    Yrn::Object::Register<ObjectDir>();
    ObjectDir scene;
    scene.SetName("scene", &scene);
    for (const char* name : {"a", "b", "c"}) {
        Yrn::Object* const object = name[0] == 'b' ? new ObjectDir : new Yrn::Object;
        object->SetName(name, &scene);
        object->SetProperty("number", DataNode(5));
        object->SetProperty("other", DataNode(scene.FindObject("a")));
        object->SetProperty("list", DataNode(DataArrayPtr(DataNode("text"), DataNode(2.5f))));
    }
    return {SaveScene(scene)};
}

void FuzzRead(const std::string& input) { delete LoadScene(input); }
