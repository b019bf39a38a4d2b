// Scenes are written as text. The first entry is the directory itself, the others are its objects:
//
//     (RndDir stage (clear_color {pack_color 0.0 0.0 0.1}))
//     (Mat gold (color {pack_color 1.0 0.8 0.2}) (blend kBlendSrcAlpha))
//     (Mesh floor (mat gold) ((trans x) 4.0) {$this make_box 10.0 10.0 0.1})
//
// (property value) sets a property, with a path in front where a part is meant; (type name) chooses the
// object's type; a command runs with the object as $this. All of that happens once every object is there, so
// they may name one another in any order. The files beside this one add commands for scenes.
#include "tools/disc/Disc.h"

#include "core/DataFile.h"
#include "core/DataFunc.h"
#include "core/DataUtl.h"
#include "core/Debug.h"
#include "core/Dir.h"
#include "core/DirLoader.h"
#include "core/FileStream.h"
#include "core/FileUtil.h"
#include "core/MakeString.h"
#include "render/Trans.h"

#include <memory>

namespace {

bool Fault(const DataArray* entry, const char* what) {
    TheDebug.Fail(MakeString("%s:%d: %s", entry->File(), entry->Line(), what));
    return false;
}

bool ApplySetting(Yrn::Object* object, const DataNode& setting) {
    if (setting.Type() == kDataCommand) {
        setting.Command()->Execute();
        return true;
    }
    const DataArray* const pair = setting.Type() == kDataArray ? setting.LiteralArray() : nullptr;
    if (!pair || pair->Size() != 2) return false;
    const DataNode& property = pair->Node(0);
    const DataNode value = *pair->Evaluate(1);
    if (property.Type() == kDataArray)
        object->SetProperty(property.LiteralArray(), value);
    else if (property.LiteralSym() == "type")
        object->SetType(value.ForceSym());
    else
        object->SetProperty(property.LiteralSym(), value);
    return true;
}

bool ApplySettings(Yrn::Object* object, DataArray* entry) {
    Yrn::Object* const previous = DataSetThis(object);
    bool sound = true;
    for (int i = 2; i < entry->Size() && sound; ++i) {
        sound = ApplySetting(object, entry->Node(i));
        if (!sound) Fault(entry, "an object's settings are (property value) pairs and commands");
    }
    DataSetThis(previous);
    return sound;
}

// The entry's object, named into the directory; a directory without one is the scene's own.
Yrn::Object* CreateObject(const DataArray* entry, ObjectDir* dir) {
    Yrn::Object* const object = Yrn::Object::NewObject(entry->ForceSym(0));
    if (!object) {
        Fault(entry, MakeString("there is no class %s", entry->ForceSym(0)));
        return nullptr;
    }
    if (!dir) dir = dynamic_cast<ObjectDir*>(object);
    object->SetName(entry->Str(1), dir);
    return object;
}

std::unique_ptr<ObjectDir> BuildScene(DataArray* scene) {
    std::vector<std::pair<Yrn::Object*, DataArray*>> objects;
    std::unique_ptr<ObjectDir> dir;
    for (const DataNode& node : *scene) {
        DataArray* const entry = node.Type() == kDataArray ? node.LiteralArray() : nullptr;
        if (!entry || entry->Size() < 2) {
            Fault(entry ? entry : scene, "an entry is (Class name settings ...)");
            return nullptr;
        }
        Yrn::Object* const object = CreateObject(entry, dir.get());
        if (!object) return nullptr;
        if (!dir) dir.reset(dynamic_cast<ObjectDir*>(object));
        if (!dir) {
            Fault(entry, "the first entry must be a directory");
            delete object;
            return nullptr;
        }
        objects.emplace_back(object, entry);
    }
    for (const auto& [object, entry] : objects) {
        if (!ApplySettings(object, entry)) return nullptr;
    }
    return dir;
}

bool CompileScene(const std::string& path) {
    FileStream source(path.c_str(), FileStream::kRead, kLittleEndian);
    DataArray* const scene = DataReadStream(&source, ScriptTrust::kDisc);
    if (!scene) return false;
    const FilePathTracker tracker(FileGetPath(path.c_str()));
    const std::unique_ptr<ObjectDir> dir = BuildScene(scene);
    scene->Release();
    if (!dir) return false;
    dir->SyncObjects();
    const std::string file = path.substr(0, path.rfind('.')) + ".tolv";
    return DirLoader::SaveObjects(file.c_str(), dir.get());
}

// {carry_all}: whatever in the scene has no parent yet moves with it, wherever another scene puts this one.
DataNode CarryAll(DataArray*) {
    auto* const root = dynamic_cast<RndTransformable*>(gDataThis);
    for (ObjDirItr<RndTransformable> part(dynamic_cast<ObjectDir*>(gDataThis), false); part && root; ++part)
        if (part != root && !part->TransParent()) part->SetTransParent(root, false);
    return DataNode(0);
}

} // namespace

void AddSceneBuilder() {
    AddDiscBuilder("scene", CompileScene);
    DataRegisterFunc("carry_all", CarryAll);
}
