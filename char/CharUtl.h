#pragma once
// How channels and bones find each other by name, and what scripts and the code that dresses figures do with
// whole figures: merging skeletons, starting hair anew, and keeping meshes as they were before cuffs bend
// them.

#include "render/MeshDeform.h"

#include <span>
#include <utility>
#include <vector>

class Character;
class ObjectDir;

void CharUtlInit(); // registers the script functions

// The bone that a channel moves, or that goes by a name up to its last dot; null when there is none.
RndTransformable* CharUtlFindBone(const char* name, ObjectDir* dir);
// Whether something in a figure is a bone that clips may move.
bool CharUtlIsAnimatable(RndTransformable* trans);

// The flags of a clip as text, "P|S"; those without a name follow as a number.
String CharUtlFlagString(std::span<const std::pair<int, const char*>> names, int flags);

// Gives the bones of a skeleton the channels that another one's have, in this context.
void CharUtlMergeBones(ObjectDir* from, ObjectDir* to, int context);
void CharUtlResetHair(Character* character);
// A figure is saved without what its loaders brought.
void CharUtlClearOutfitLoaders(ObjectDir* dir);
void CharUtlRestoreOutfitLoaders(ObjectDir* dir, bool skip);

// Keeps the geometry of meshes that are about to be bent. When it dies, they show themselves bent but can be
// edited as they were, ready for the next time.
class MeshCacheMgr : public SyncMeshCB {
public:
    MeshCacheMgr();
    ~MeshCacheMgr() override;
    MeshCacheMgr(const MeshCacheMgr&) = delete;
    MeshCacheMgr& operator=(const MeshCacheMgr&) = delete;

    void SyncMesh(RndMesh* mesh, int flags) override; // before the change that the flags announce
    bool HasMesh(RndMesh* mesh) override;
    void StuffMeshes(ObjPtrList<RndMesh>& meshes) const;

private:
    struct MeshCacher;
    MeshCacher* Find(const RndMesh* mesh) const;

    std::vector<std::unique_ptr<MeshCacher>> mCachers;
};
