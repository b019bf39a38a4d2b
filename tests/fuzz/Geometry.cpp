// The records of meshes, text, particle systems, lines, instanced and deformed meshes, of every revision.
#include "core/DataFunc.h"
#include "core/Dir.h"
#include "render/Line.h"
#include "render/MeshDeform.h"
#include "render/MultiMesh.h"
#include "render/Part.h"
#include "render/Text.h"
#include "tests/fuzz/driver/Driver.h"
#include "tests/fuzz/driver/Streams.h"

#include <memory>

using Factory = Yrn::Object* (*)();
static const Factory kClasses[] = {&RndMesh::NewObject, &RndText::NewObject,      &RndParticleSys::NewObject,
                                   &RndLine::NewObject, &RndMultiMesh::NewObject, &RndMeshDeform::NewObject};

// The class, then the record.
std::vector<std::string> FuzzSeeds() {
    DataInitFuncs();
    Yrn::Object::Register<RndMesh>();
    Yrn::Object::Register<RndTransformable>();
    std::vector<std::string> seeds;
    for (size_t i = 0; i < std::size(kClasses); ++i) {
        const std::unique_ptr<Yrn::Object> object(kClasses[i]());
        if (auto* mesh = dynamic_cast<RndMesh*>(object.get())) {
            mesh->SetNumVerts(4);
            mesh->SetNumFaces(2);
        }
        if (auto* line = dynamic_cast<RndLine*>(object.get())) line->SetNumPoints(3);
        if (auto* text = dynamic_cast<RndText*>(object.get())) text->SetText("a text");
        MemStream stream(kBigEndian);
        object->Save(stream);
        seeds.push_back(std::string(1, char(i)) + BytesOf(stream));
    }
    return seeds;
}

void FuzzRead(const std::string& input) {
    if (input.empty()) return;
    ObjectDir dir;
    dir.SetName("scene", &dir);
    Yrn::Object* const object = kClasses[uint8_t(input[0]) % std::size(kClasses)]();
    object->SetName("it", &dir);
    object->Load(*StreamOf(input.substr(1), kBigEndian));
    // What was loaded can be used.
    if (auto* drawable = dynamic_cast<RndDrawable*>(object)) {
        drawable->UpdateSphere();
        float distance;
        Plane plane;
        drawable->Collide({{0, -1, 0}, {0, 1, 0}}, distance, plane);
    }
    dir.DeleteObjects();
}
