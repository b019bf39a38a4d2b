#include "char/CharUtl.h"

#include "char/CharBone.h"
#include "char/Character.h"
#include "char/OutfitLoader.h"
#include "core/DataFunc.h"
#include "core/Dir.h"
#include "core/DirLoader.h"
#include "core/MakeString.h"
#include "render/Cam.h"
#include "render/Poll.h"

#include <algorithm>
#include <cstring>

namespace {

DataNode OnResetHair(DataArray* command) {
    CharUtlResetHair(dynamic_cast<Character*>(command->GetObj(1)));
    return DataNode(0);
}

DataNode OnMergeBones(DataArray* command) {
    ObjectDir* const from = DirLoader::LoadObjects(FilePath(command->Str(1)));
    auto* const to = dynamic_cast<ObjectDir*>(command->GetObj(2));
    if (from && to) CharUtlMergeBones(from, to, command->Int(3));
    delete from;
    return DataNode(0);
}

DataNode OnClearOutfitLoaders(DataArray* command) {
    CharUtlClearOutfitLoaders(dynamic_cast<ObjectDir*>(command->GetObj(1)));
    return DataNode(0);
}

DataNode OnRestoreOutfitLoaders(DataArray* command) {
    auto* const dir = dynamic_cast<ObjectDir*>(command->GetObj(1));
    CharUtlRestoreOutfitLoaders(dir, command->Int(2) != 0);
    return DataNode(0);
}

} // namespace

void CharUtlInit() {
    DataRegisterFuncs({
        {"reset_hair", OnResetHair},
        {"char_merge_bones", OnMergeBones},
        {"char_clear_outfit_loaders", OnClearOutfitLoaders},
        {"char_restore_outfit_loaders", OnRestoreOutfitLoaders},
    });
}

// ---- Bones

RndTransformable* CharUtlFindBone(const char* name, ObjectDir* dir) {
    const char* const dot = std::strrchr(name, '.');
    const std::string bone(name, dot ? dot - name : std::strlen(name));
    auto* const trans = dir->TryFind<RndTransformable>((bone + ".trans").c_str());
    return trans ? trans : dir->TryFind<RndTransformable>((bone + ".mesh").c_str());
}

bool CharUtlIsAnimatable(RndTransformable* trans) {
    static const Symbol kCollide("CharCollide"), kCuff("CharCuff");
    const auto* const mesh = dynamic_cast<const RndMesh*>(trans);
    if (mesh && !mesh->AllVerts().empty()) return false;
    if (dynamic_cast<RndCam*>(trans) || dynamic_cast<RndDir*>(trans)) return false;
    if (trans->ClassName() == kCollide || trans->ClassName() == kCuff) return false;
    return std::strncmp(trans->Name(), "spot_", 5) != 0;
}

String CharUtlFlagString(std::span<const std::pair<int, const char*>> names, int flags) {
    String text;
    for (const auto& [flag, name] : names) {
        if (!(flags & flag)) continue;
        if (!text.empty()) text += "|";
        text += name;
        flags &= ~flag;
    }
    if (flags != 0 || text.empty()) text += MakeString(text.empty() ? "0x%x" : "|0x%x", flags);
    return text;
}

void CharUtlMergeBones(ObjectDir* from, ObjectDir* to, int context) {
    const auto counterpart = [=](const CharBone& bone) {
        return dynamic_cast<CharBone*>(CharUtlFindBone(bone.Name(), to));
    };
    for (ObjDirItr<CharBone> bone(from, true); bone; ++bone) {
        CharBone* const merged = counterpart(*bone);
        if (!merged) continue;
        if (bone->Target() && !merged->Target()) merged->SetTarget(counterpart(*bone->Target()));
        if (bone->PositionContext()) merged->AddPositionContext(context);
        if (bone->ScaleContext()) merged->AddScaleContext(context);
        const CharBones::Type rotation = bone->Rotation();
        if (rotation == CharBones::kChannelEnd || !bone->RotationContext()) continue;
        if (merged->Rotation() == CharBones::kChannelEnd || merged->Rotation() == rotation)
            merged->AddRotation(rotation, context);
    }
}

// ---- Whole figures

void CharUtlResetHair(Character* character) {
    static const Symbol kHair("CharHair");
    for (ObjDirItr<RndPollable> hair(character, true); hair; ++hair)
        if (hair->ClassName() == kHair) hair->Enter();
}

namespace {

// What they bring in or delete may hold further ones.
std::vector<ObjectId> OutfitLoaders(ObjectDir* dir) {
    std::vector<ObjectId> loaders;
    for (ObjDirItr<OutfitLoader> loader(dir, true); loader; ++loader) loaders.emplace_back(loader);
    return loaders;
}

} // namespace

void CharUtlClearOutfitLoaders(ObjectDir* dir) {
    for (const ObjectId id : OutfitLoaders(dir))
        if (auto* const loader = dynamic_cast<OutfitLoader*>(id.Get())) loader->Clear();
}

void CharUtlRestoreOutfitLoaders(ObjectDir* dir, bool skip) {
    if (skip) return;
    for (const ObjectId id : OutfitLoaders(dir))
        if (auto* const loader = dynamic_cast<OutfitLoader*>(id.Get())) loader->StartLoad(false);
}

// ---- Meshes as they were. Several may share the geometry of one, which is what changes.

struct MeshCacheMgr::MeshCacher {
    struct Vert {
        Vector3Unaligned position;
        Normal3s8 normal;
    };

    explicit MeshCacher(RndMesh* mesh) : owner(nullptr, mesh) {}
    void Keep(int announced);
    void Restore();

    ObjPtr<RndMesh> owner;
    int flags = 0; // all that was announced
    std::vector<Vert> verts;
    std::vector<RndMesh::Face> faces;
    std::vector<uint8_t> patches;
};

MeshCacheMgr::MeshCacheMgr() = default;

MeshCacheMgr::~MeshCacheMgr() {
    for (const auto& cacher : mCachers)
        if (cacher->owner) cacher->Restore();
}

MeshCacheMgr::MeshCacher* MeshCacheMgr::Find(const RndMesh* mesh) const {
    const auto found = std::find_if(mCachers.begin(), mCachers.end(),
                                    [=](const auto& cacher) { return cacher->owner == mesh->GeomOwner(); });
    return found != mCachers.end() ? found->get() : nullptr;
}

bool MeshCacheMgr::HasMesh(RndMesh* mesh) { return Find(mesh) != nullptr; }

void MeshCacheMgr::SyncMesh(RndMesh* mesh, int flags) {
    MeshCacher* cacher = Find(mesh);
    if (!cacher) cacher = mCachers.emplace_back(std::make_unique<MeshCacher>(mesh->GeomOwner())).get();
    cacher->Keep(flags);
}

void MeshCacheMgr::StuffMeshes(ObjPtrList<RndMesh>& meshes) const {
    for (const auto& cacher : mCachers)
        if (cacher->owner) meshes.push_back(cacher->owner);
}

void MeshCacheMgr::MeshCacher::Keep(int announced) {
    flags |= announced;
    owner->RestoreMeshData();
    if (announced & RndMesh::kSyncPos && verts.empty())
        for (const RndMesh::Vert& vert : owner->Verts()) verts.push_back({vert.pos, vert.norm});
    if (announced & RndMesh::kSyncFaces && faces.empty()) {
        faces = owner->Faces();
        patches = owner->Patches();
    }
}

// The back end takes the changed geometry, and the editable one is again what it was. Faces that have become
// fewer need patches of their own.
void MeshCacheMgr::MeshCacher::Restore() {
    owner->SetMutable(0);
    const int patchesFit = faces.empty() ? RndMesh::kSyncKeepPatches : 0;
    const int changed = flags & ~RndMesh::kSyncKeepPatches;
    owner->Sync(changed | patchesFit | RndMesh::kSyncFaces | RndMesh::kSyncKeepMeshData);
    const int count = std::min(owner->NumVerts(), static_cast<int>(verts.size()));
    for (int i = 0; i < count; ++i) {
        owner->Verts(i).pos = verts[i].position;
        owner->Verts(i).norm = verts[i].normal;
    }
    if (faces.empty()) return;
    owner->Faces() = faces;
    owner->SetPatches(patches);
}
