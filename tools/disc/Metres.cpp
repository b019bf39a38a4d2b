// {metres}: whatever stands above in this scene was written in metres. A unit of the game is an inch.
#include "tools/disc/Disc.h"

#include "core/DataFunc.h"
#include "core/DataUtl.h"
#include "core/Dir.h"
#include "render/Mesh.h"
#include "render/Part.h"
#include "render/PropAnim.h"

namespace {

constexpr float kInches = 39.370079f;

void Scale(RndMesh& mesh) {
    for (RndBone& bone : mesh.Bones()) bone.offset.v *= kInches;
    if (!mesh.OwnsGeometry()) return;
    for (RndMesh::Vert& vert : mesh.Verts()) {
        Vector3 place = vert.pos;
        place *= kInches;
        vert.pos = place;
    }
    mesh.Sync(RndMesh::kSyncPos);
}

void Scale(RndPropAnim& anim) {
    for (const auto& track : anim.Tracks()) {
        if (track->PropExceptionID() != PropKeys::kTransPos) continue;
        for (Key<Vector3>& key : *track->AsVector3Keys()) key.value *= kInches;
    }
}

void Scale(RndParticleSys& particles) {
    constexpr struct {
        const char *name, *parts;
    } kLengths[] = {{"box_extent_1", "xyz"},
                    {"box_extent_2", "xyz"},
                    {"speed", "xy"},
                    {"start_size", "xy"},
                    {"force_dir", "xyz"}};
    for (const auto& length : kLengths) {
        for (const char* part = length.parts; *part; ++part) {
            const DataArrayPtr path(Symbol(length.name), Symbol(std::string(1, *part).c_str()));
            particles.SetProperty(path, particles.Property(path)->Float() * kInches);
        }
    }
}

DataNode FromMetres(DataArray*) {
    auto* const scene = dynamic_cast<ObjectDir*>(DataThis());
    for (ObjDirItr<Yrn::Object> object(scene, false); object; ++object) {
        if (auto* const anim = dynamic_cast<RndPropAnim*>(&*object)) Scale(*anim);
        if (object == scene) continue;
        if (auto* const mesh = dynamic_cast<RndMesh*>(&*object)) Scale(*mesh);
        if (auto* const particles = dynamic_cast<RndParticleSys*>(&*object)) Scale(*particles);
        if (auto* const placed = dynamic_cast<RndTransformable*>(&*object))
            placed->DirtyLocalXfm().v *= kInches;
    }
    for (ObjDirItr<RndDrawable> draw(scene, false); draw; ++draw) draw->UpdateSphere();
    return 0;
}

} // namespace

void AddMetres() { DataRegisterFunc("metres", FromMetres); }
