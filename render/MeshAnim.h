#pragma once
// Moves, recolours and slides the texture of a mesh vertex by vertex: each key has a value for every vertex.

#include "render/KeyedAnim.h"
#include "render/Mesh.h"

class RndMeshAnim : public KeyedAnim<RndMeshAnim, RndMesh> {
    OBJECT_CLASS(RndMeshAnim, "MeshAnim", RndAnimatable);

public:
    template <class T> using VertKeys = Keys<std::vector<T>, std::vector<T>>;

    VertKeys<Vector3>& VertPointsKeys() { return KeysOwner()->mVertPointsKeys; }
    VertKeys<Vector2>& VertTexsKeys() { return KeysOwner()->mVertTexsKeys; }
    VertKeys<Yrn::Color>& VertColorsKeys() { return KeysOwner()->mVertColorsKeys; }

    // Only a mesh whose vertices may change follows its keys.
    void SetFrame(float frame, float blend) override;
    float EndFrame() override;

    static constexpr int kRevision = 1, kObjectSince = 1;
    void SyncFields(Record& record, int revision);
    void Print() override;

private:
    VertKeys<Vector3> mVertPointsKeys;
    VertKeys<Vector2> mVertTexsKeys;
    VertKeys<Yrn::Color> mVertColorsKeys;
};
