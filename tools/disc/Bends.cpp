// Moves the vertices of a mesh by rule. The commands behind the variables change the place that those hold:
//
//     (Mesh pear {sphere} {bend ($x $y $z) {*= $x {- 1 $z}} {*= $y {- 1 $z}}})
//     (MeshAnim wave.msnm {drive sea.mesh}
//        {bend_keys 60 5 ($x $y $z $frame) {+= $z {sin {+ {* 90 $x} {* 6 $frame}}}}})
//
// The second makes a key every 5 frames up to frame 60; its mesh must stand before it in the scene. Rules
// know {sin degrees} and {cos degrees}, and {wind_at wind x y z seconds $x $y $z} tells how a Wind blows.
//
// {bind bone ...} hangs a mesh on up to four bones, as they stand now. The colours of its vertices, red
// first, say how much each bone has of them. {share jaw ($x $y $z) {...}} gives one more bone of a figure as
// much of each vertex as its rule answers, and takes it from the others.
#include "tools/disc/Disc.h"

#include "core/DataFunc.h"
#include "core/Trig.h"
#include "render/MeshAnim.h"
#include "render/Wind.h"
#include "tools/disc/Faults.h"
#include "tools/disc/Figures.h"

#include <cmath>

namespace {

// The variables of a command and the commands behind them.
class Rule {
public:
    Rule(DataArray* command, int at) : mCommand(command), mFirst(at + 1), mVariables(command->Array(at)) {}

    bool Has(int variables) const {
        for (int i = 0; i < variables; ++i)
            if (!mVariables || i >= mVariables->Size() || !mVariables->Var(i)) return false;
        return true;
    }
    DataNode& Variable(int i) const { return *mVariables->Var(i); }

    // What the last command behind the variables answers.
    DataNode Ask(const Vector3& place) const {
        Variable(0) = place.x;
        Variable(1) = place.y;
        Variable(2) = place.z;
        mCommand->ExecuteNodes(mFirst, 1);
        return mCommand->Value(mCommand->Size() - 1);
    }
    Vector3 operator()(const Vector3& place) const {
        Ask(place);
        return {Variable(0).Float(), Variable(1).Float(), Variable(2).Float()};
    }

private:
    DataArray* mCommand;
    int mFirst;
    const DataArray* mVariables;
};

// Two small steps along the surface go with it, and the normal stands square to both.
void BendVertex(RndMesh::Vert& vertex, const Rule& rule) {
    constexpr float kStep = 0.01f;
    const Vector3 place = vertex.pos, normal = vertex.norm, bent = rule(place);
    Vector3 steps[2];
    steps[0] = Cross(std::abs(normal.z) < 0.7f ? Vector3(0, 0, 1) : Vector3(1, 0, 0), normal);
    steps[1] = Cross(normal, steps[0]);
    for (Vector3& step : steps) {
        step = place + step * kStep;
        step = rule(step) - bent;
    }
    Vector3 turned = Cross(steps[0], steps[1]);
    turned = WithLength(turned, 1);
    vertex.pos = bent;
    vertex.norm = turned;
}

DataNode Bend(DataArray* command) {
    RndMesh* const mesh = CommandTarget<RndMesh>(command);
    const Rule rule(command, 1);
    if (!mesh || !rule.Has(3)) return Fault(command, "a mesh and ($x $y $z) are needed");
    for (RndMesh::Vert& vertex : mesh->Verts()) BendVertex(vertex, rule);
    mesh->Sync(RndMesh::kSyncVerts);
    mesh->UpdateSphere();
    return 0;
}

DataNode BendKeys(DataArray* command) {
    RndMeshAnim* const anim = CommandTarget<RndMeshAnim>(command);
    RndMesh* const mesh = anim ? anim->GetTarget() : nullptr;
    const int last = command->Int(1), step = command->Int(2);
    const Rule rule(command, 3);
    if (!mesh || mesh->NumVerts() == 0) return Fault(command, "it drives no mesh that has its vertices yet");
    if (step <= 0 || !rule.Has(4)) return Fault(command, "last frame, step and ($x $y $z $frame) are needed");
    for (int frame = 0; frame <= last; frame += step) {
        rule.Variable(3) = float(frame);
        std::vector<Vector3> places;
        for (const RndMesh::Vert& vertex : mesh->Verts()) places.push_back(rule(vertex.pos));
        anim->VertPointsKeys().Add(places, float(frame), true);
    }
    mesh->SetMutable(mesh->Mutable() | RndMesh::kSyncVerts);
    mesh->SetSphere({}); // it may go anywhere
    return 0;
}

DataNode WindAt(DataArray* command) {
    const auto* const wind = dynamic_cast<RndWind*>(command->GetObj(1));
    if (!wind) return Fault(command, "a Wind is needed");
    Vector3 blows;
    wind->GetWind({command->Float(2), command->Float(3), command->Float(4)}, command->Float(5), blows);
    DataStoreVar(command, 6, blows.x);
    DataStoreVar(command, 7, blows.y);
    DataStoreVar(command, 8, blows.z);
    return 0;
}

DataNode Bind(DataArray* command) {
    RndMesh* const mesh = CommandTarget<RndMesh>(command);
    const int count = command->Size() - 1;
    if (!mesh || count > RndMesh::kMaxBones) return Fault(command, "a mesh has up to four bones");
    mesh->Bones().resize(count);
    for (int i = 0; i < count; ++i) {
        auto* const bone = dynamic_cast<RndTransformable*>(command->GetObj(i + 1));
        if (!bone) return Fault(command, "a bone must have a place");
        mesh->SetBone(i, bone, true);
    }
    mesh->UpdateSphere();
    return 0;
}

// The bone's number in the mesh, which gets it if it has room.
int TakeBone(RndMesh& mesh, RndTransformable* bone) {
    const int count = mesh.NumBones();
    for (int i = 0; i < count; ++i)
        if (mesh.Bones()[i].bone == bone) return i;
    if (count == RndMesh::kMaxBones) return -1;
    mesh.Bones().resize(count + 1);
    mesh.SetBone(count, bone, true);
    return count;
}

DataNode Share(DataArray* command) {
    RndMesh* const mesh = CommandTarget<RndMesh>(command);
    RndTransformable* const bone = mesh ? FindBone(mesh->Dir(), command->Str(1)) : nullptr;
    const Rule rule(command, 2);
    const int index = bone ? TakeBone(*mesh, bone) : -1;
    if (index < 0 || !rule.Has(3)) return Fault(command, "one of up to four bones and ($x $y $z) are needed");
    for (RndMesh::Vert& vertex : mesh->Verts()) {
        const float share = Clamp(0, 1, rule.Ask(vertex.pos).Float());
        const Yrn::Color old = vertex.color;
        float parts[] = {old.r, old.g, old.b, old.a};
        const float others = 1 - parts[index];
        for (float& part : parts) part *= others > 0 ? (1 - share) / others : 0;
        parts[index] = share;
        vertex.color = Yrn::Color(parts[0], parts[1], parts[2], parts[3]);
    }
    mesh->Sync(RndMesh::kSyncVerts);
    return 0;
}

} // namespace

void AddBends() {
    DataRegisterFuncs({
        {"bend", Bend},
        {"bend_keys", BendKeys},
        {"wind_at", WindAt},
        {"bind", Bind},
        {"share", Share},
        {"sin", [](DataArray* command) { return DataNode(std::sin(command->Float(1) * kRadiansPerDegree)); }},
        {"cos", [](DataArray* command) { return DataNode(std::cos(command->Float(1) * kRadiansPerDegree)); }},
    });
}
