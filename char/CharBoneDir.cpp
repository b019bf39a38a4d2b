#include "char/CharBoneDir.h"

#include "char/CharUtl.h"
#include "core/Config.h"
#include "core/DataUtl.h"
#include "core/DirLoader.h"
#include "core/FileUtil.h"

#include <algorithm>
#include <cstring>

namespace {

ObjectId sResources; // the directory of them all, in the main one
bool sResourcesLoaded = false;

ObjectDir* Resources() { return dynamic_cast<ObjectDir*>(sResources.Get()); }

} // namespace

const Messages<CharBoneDir> CharBoneDir::kMessages = {
    {"get_context_flags", [](CharBoneDir& skeleton) { return skeleton.GetContextFlags(); }},
    {"prune_bones", [](CharBoneDir&) {}}, // once took out what nobody used
};

const Properties<CharBoneDir> CharBoneDir::kProperties = {
    {"recenter", &CharBoneDir::mRecenter},
    {"merge_character", [](CharBoneDir&) { return ""; },
     [](CharBoneDir& skeleton, const DataNode& file) { skeleton.MergeCharacter(FilePath(file.Str())); }},
    {"move_context", &CharBoneDir::mMoveContext},
    {"bake_out_facing", &CharBoneDir::mBakeOutFacing},
    {"filter_context", &CharBoneDir::mFilterContext, &CharBoneDir::SyncFilter},
    {"filter_bones", &CharBoneDir::mFilterBones},
    {"filter_names", &CharBoneDir::mFilterNames},
};

bool PropSync(CharBoneDir::Recenter& recenter, DataNode& value, DataArray* path, int index, PropOp op) {
    static const Properties<CharBoneDir::Recenter> sProperties = {
        {"targets", &CharBoneDir::Recenter::targets},
        {"average", &CharBoneDir::Recenter::average},
        {"slide", &CharBoneDir::Recenter::slide},
    };
    return sProperties.Sync(recenter, value, path, index, op);
}

// ---- The skeletons of the program

void CharBoneDir::Init() {
    Yrn::Object::Register<CharBoneDir>();
    Terminate();
    auto* const resources = new ObjectDir;
    resources->SetName("char_resources", sMainDir);
    sResources = ObjectId(resources);
    sResourcesLoaded = false;
}

void CharBoneDir::LoadResources() {
    if (!sResources || std::exchange(sResourcesLoaded, true)) return;
    const DataArray* const config = SystemConfig("objects", "CharBoneDir", "resources");
    const FilePathTracker tracker(FileRoot());
    for (int i = 1; config && i < config->Size(); ++i) {
        ObjectDir* const skeleton = DirLoader::LoadObjects(FilePath(config->Str(i)));
        if (skeleton) skeleton->SetName(skeleton->Name(), Resources());
    }
}

void CharBoneDir::Terminate() { delete Resources(); }

CharBoneDir* CharBoneDir::FindResource(const char* name) {
    LoadResources();
    return sResources ? Resources()->TryFind<CharBoneDir>(name) : nullptr;
}

// ---- Channels

void CharBoneDir::ListBones(std::list<CharBones::Bone>& bones, int context, bool delta) {
    if (context & mMoveContext) {
        for (const char* const channel : {"bone_facing.pos", "bone_facing.rotz"}) bones.push_back({channel});
        if (delta)
            for (const char* const channel : {"bone_facing_delta.pos", "bone_facing_delta.rotz"})
                bones.push_back({channel});
    }
    for (ObjDirItr<CharBone> bone(this, false); bone; ++bone) bone->StuffBones(bones, context);
}

void CharBoneDir::StuffBones(CharBones& bones, int context) {
    std::list<CharBones::Bone> channels;
    ListBones(channels, context, true);
    bones.AddBones(channels);
}

int CharBoneDir::ContextOf(const DataNode& name) {
    if (name.Type() == kDataInt) return name.LiteralInt();
    const DataArray* const macro = DataGetMacro(name.ForceSym());
    return macro ? macro->Int(0) : 0;
}

const DataNode& CharBoneDir::GetContextFlags() {
    if (mContextFlags.Type() == kDataArray) return mContextFlags;
    DataArrayPtr names;
    const DataArray* const types = SystemConfig("objects", "CharClipSamples", "types");
    for (int i = 1; types && i < types->Size(); ++i) {
        const DataArray* const type = types->LiteralArray(i);
        const DataArray* const resource = type ? type->FindArray("resource") : nullptr;
        if (!resource || std::strcmp(resource->Str(1), Name()) != 0) continue;
        const DataNode& context = resource->Node(2);
        const Symbol name = context.Type() == kDataInt ? DataGetMacroByInt(context.LiteralInt(), "kContext")
                                                       : context.ForceSym();
        const bool listed = std::any_of(names->begin(), names->end(),
                                        [=](const DataNode& node) { return node.LiteralStr() == name; });
        if (!listed) names->Append(DataNode(name.Str()));
    }
    names->SortNodes();
    mContextFlags = DataNode(names);
    return mContextFlags;
}

void CharBoneDir::SyncFilter() {
    std::vector<CharBone*> bones;
    for (ObjDirItr<CharBone> bone(this, true); bone; ++bone)
        if (bone->UsedIn(mFilterContext)) bones.push_back(bone);
    std::stable_sort(bones.begin(), bones.end(), [](const CharBone* a, const CharBone* b) {
        return std::strcmp(a->Name(), b->Name()) < 0;
    });
    mFilterBones.clear();
    for (CharBone* const bone : bones) mFilterBones.push_back(bone);

    std::list<CharBones::Bone> channels;
    ListBones(channels, mFilterContext, true);
    mFilterNames.clear();
    for (const CharBones::Bone& channel : channels) mFilterNames.emplace_back(channel.name.Str());
    mFilterNames.sort([](const String& a, const String& b) { return std::strcmp(a.c_str(), b.c_str()) < 0; });
}

// ---- Bones of a figure

void CharBoneDir::MergeCharacter(const FilePath& file) {
    ObjectDir* const figure = DirLoader::LoadObjects(file);
    if (!figure) return;
    std::vector<RndTransformable*> found;
    for (ObjDirItr<RndTransformable> trans(figure, true); trans; ++trans)
        if (static_cast<Yrn::Object*>(trans) != figure && CharUtlIsAnimatable(trans)) found.push_back(trans);
    for (RndTransformable* const trans : found) TakeBone(*trans);
    delete figure;
}

void CharBoneDir::TakeBone(RndTransformable& trans) {
    auto* bone = dynamic_cast<CharBone*>(CharUtlFindBone(trans.Name(), this));
    if (!bone) {
        bone = new CharBone;
        bone->SetName(trans.Name(), this);
    }
    bone->Copy(&trans, kCopyFull);
    trans.ReplaceRefs(bone); // what hung on it hangs on the bone now
}

// ---- The record

void CharBoneDir::SyncFields(Record& record, int revision) {
    if (revision > 1)
        record(mMoveContext);
    else
        record.Skip<char>();
    if (revision < 3) record.Skip<char>();
    record(mRecenter.targets, mRecenter.average, mRecenter.slide);
}
