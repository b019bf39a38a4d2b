// Scenes are written as text. The first entry is the directory itself, the others are its objects:
//
//     (RndDir stage (uses "../common/look.tolv"))
//     (Mat gold (color "FFCC33") (blend kBlendSrcAlpha) ((tex_xfm x) 0.5))
//     (Mesh floor (mat gold) (at 4 0 0) (turn 0 0 45) {box (size 10 10 0.1)})
//     (ParticleSys dust (life 50 60) (force_dir 0 0 -0.01))
//
// (property value) sets a property, with a path in front where a part is meant; several values are the parts
// of a range, a vector or a rectangle. A colour may be written "RRGGBB", and Names.cpp has names for numbers.
// Some settings are no properties:
//
//     (type name)        the object's type; it comes before the properties that the type adds
//     (uses "file" ...)  a directory's subdirectories, whose objects the scene may name
//     (at x y z), (turn x y z) in degrees, (scale x y z) or (scale all)
//
// A command runs with the object as $this; the files beside this one add commands for scenes. All of that
// happens from top to bottom once every object is there: they may name one another in any order, but a copy
// gets only what was set above it. A scene is not built when it names a class, property, object, command or
// file that is not there.
#include "tools/disc/Disc.h"

#include "core/DataFile.h"
#include "core/DataFunc.h"
#include "core/DataUtl.h"
#include "core/Dir.h"
#include "core/DirLoader.h"
#include "core/FileStream.h"
#include "core/FileUtil.h"
#include "core/MakeString.h"
#include "render/Trans.h"
#include "tools/disc/Faults.h"
#include "tools/disc/Settings.h"

#include <memory>
#include <set>

namespace {

std::string WithExtension(const std::string& path, const char* extension) {
    return path.substr(0, path.rfind('.')) + extension;
}

void ApplySettings(Yrn::Object& object, const DataArray& entry, int first = 2) {
    const DataThisScope scope(&object);
    for (int i = first; i < entry.Size(); ++i) {
        const DataType kind = entry.Type(i);
        if (kind != kDataCommand && kind != kDataArray) {
            Fault(&entry, "an object's settings are (property value) pairs and commands");
            continue;
        }
        DataArray* const setting = entry.Node(i).LiteralArray();
        const FaultPlace place(setting);
        if (kind == kDataCommand)
            setting->Execute();
        else
            ApplySetting(object, *setting);
    }
}

// The entry's object, named into the directory; without one it must be a directory itself.
Yrn::Object* CreateObject(const DataArray& entry, ObjectDir* dir) {
    const FaultPlace place(&entry);
    const auto refuse = [](const char* why) -> Yrn::Object* { return Fault(nullptr, why), nullptr; };
    if (entry.Size() < 2) return refuse("an entry is (Class name settings ...)");
    const ObjectDir::Entry* const taken = dir ? dir->FindEntry(entry.Str(1), false) : nullptr;
    if (taken && taken->object && taken->object != dir)
        return refuse(MakeString("there are two objects called %s", entry.Str(1)));

    std::unique_ptr<Yrn::Object> object(Yrn::Object::NewObject(entry.ForceSym(0)));
    if (!object) return nullptr;
    if (!dir) dir = dynamic_cast<ObjectDir*>(object.get());
    if (!dir) return refuse("the first entry must be a directory");
    object->SetName(entry.Str(1), dir);
    return object.release();
}

// A proxy's file is not read before the game does, so somebody must look whether there will be one.
void CheckProxies(ObjectDir& scene, const DataArray& entry, std::set<std::string>& checked) {
    for (ObjDirItr<ObjectDir> proxy(&scene, false); proxy; ++proxy) {
        const std::string file = proxy->ProxyFile().c_str();
        if (file.empty() || !checked.insert(file).second) continue;
        if (!FileExists(WithExtension(file, ".scene").c_str()))
            Fault(&entry, MakeString("there is no scene for %s", file.c_str()));
    }
}

std::unique_ptr<ObjectDir> BuildScene(const DataArray& scene) {
    std::vector<std::pair<Yrn::Object*, const DataArray*>> objects;
    std::unique_ptr<ObjectDir> dir;
    for (const DataNode& node : scene) {
        const DataArray* const entry = node.Type() == kDataArray ? node.LiteralArray() : nullptr;
        Yrn::Object* const object = entry ? CreateObject(*entry, dir.get()) : nullptr;
        if (!object) return nullptr;
        if (!dir) dir.reset(dynamic_cast<ObjectDir*>(object));
        objects.emplace_back(object, entry);
    }
    std::set<std::string> proxyFiles;
    for (const auto& [object, entry] : objects) {
        ApplySettings(*object, *entry);
        CheckProxies(*dir, *entry, proxyFiles);
    }
    FinishCollections(*dir);
    return dir;
}

std::string BuiltObjectFile(const std::string& source) {
    return FileMakePath("", DirLoader::CachedPath(WithExtension(source, ".tolv").c_str(), true));
}

void CompileScene(const std::string& path) {
    DataArray* const scene = ReadSource(path);
    if (!scene) return;
    const FilePathTracker tracker(FileGetPath(path.c_str()));
    const std::unique_ptr<ObjectDir> dir = BuildScene(*scene);
    scene->Release();
    if (!dir) return void(Fault(nullptr, "is no list of objects"));
    dir->SyncObjects();
    if (!DirLoader::SaveObjects(WithExtension(path, ".tolv").c_str(), dir.get()))
        Fault(nullptr, "cannot be written");
}

// {make Mesh {sprint lamp $i .mesh} (mat glass) ...}: one more entry, for loops that make many alike. What
// its settings name must be there already.
DataNode Make(DataArray* command) {
    Yrn::Object* const object = Yrn::Object::NewObject(command->ForceSym(1));
    if (!object) return 0;
    object->SetName(command->Str(2), DataThis()->Dir());
    ApplySettings(*object, *command, 3);
    return object;
}

// {carry_all}: whatever in the scene has no parent yet moves with it, wherever another scene puts this one.
DataNode CarryAll(DataArray*) {
    auto* const root = dynamic_cast<RndTransformable*>(DataThis());
    for (ObjDirItr<RndTransformable> part(dynamic_cast<ObjectDir*>(DataThis()), false); part && root; ++part)
        if (part != root && !part->TransParent()) part->SetTransParent(root, false);
    return DataNode(0);
}

} // namespace

const DiscBuilder kSceneBuilder = {"scene", BuiltObjectFile, CompileScene};

void AddSceneWords() {
    DataRegisterFunc("make", Make);
    DataRegisterFunc("carry_all", CarryAll);
    AddNames();
    AddSoundBanks();
    AddFonts();
    AddShapes();
    AddIcons();
    AddPictures();
    AddJewels();
    AddSketches();
    AddLines();
    AddSolids();
    AddBends();
    AddSkeletons();
    AddLevels();
    AddClips();
    AddKeyframes();
    AddMetres();
    AddStaging();
    AddStory();
}
