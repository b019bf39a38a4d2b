// Figures: their bones, and the meshes that hang on those. A figure stands on the origin and looks along +y;
// a unit is an inch. Its bones are lines in its directory's entry, each below the one it names:
//
//     (RndDir dancer
//        {bone pelvis (at 0 0 38) (frame up) (pos kContextBody) (quat kContextBody)}
//        {bone R-hip pelvis (at 3.5 0 36) (frame down) (quat kContextBody) (both)})
//
// That makes bone_R-hip.mesh, a Trans; in a CharBoneDir, a CharBone with the channels pos, scale, quat, rotx,
// roty and rotz in the contexts given. (both) adds the left one. The place is in the figure's space, and the
// frame tells which way the bone's axes point there:
//
//     up       x up, y forward, z left       spine, head and face
//     right    x right, y back, z down       the right arm; the left one's is its mirror image
//     down     x down, y forward, z right    both legs
//     flat     the figure's own              props and goals
//
// One whose name begins with exo_ carries no mesh: it only widens what is fitted to it, when a figure gets
// its build. {fit R-leg.mesh (blend 4) exo_R-thigh R-knee} in a MeshDeform does that, in the manner of
// {skin}; (both) makes a second one for the left mesh.
//
// {strand tail head (path (0 -4 67) (0 -6 63) (0 -6 59))} makes bone_tail1.mesh and so on, each with its y
// along the path: what hair swings on.
//
// {skin (blend 3) pelvis waist chest} hangs a mesh on up to four bones, as they stand now. The bones' places
// make a line. A vertex belongs to the bone whose stretch it is nearest to, and within half the blend of a
// joint to both. {hang head} hangs it, or anything else, on one bone alone. {other_side} makes the left one
// of a mesh whose name begins with R-: its reflection, on the bones of that side.
//
// {axis 0 -0.4 0.9} turns a CollideableCylinder: a drum's shape lies as its head does.
#include "tools/disc/Disc.h"

#include "core/Collision.h"
#include "core/DataFunc.h"
#include "core/DataUtl.h"
#include "core/Dir.h"
#include "core/MakeString.h"
#include "core/Rot.h"
#include "render/Mesh.h"
#include "render/MeshDeform.h"
#include "tools/disc/Faults.h"
#include "tools/disc/Figures.h"
#include "tools/disc/Settings.h"

#include <array>

namespace {

constexpr std::string_view kExo = "exo_";

struct NamedFrame {
    const char* mName;
    Yrn::Matrix3 mAxes;
};
constexpr NamedFrame kFrames[] = {
    {"up", {{0, 0, 1}, {0, 1, 0}, {-1, 0, 0}}},
    {"right", {{1, 0, 0}, {0, -1, 0}, {0, 0, -1}}},
    {"left", {{-1, 0, 0}, {0, -1, 0}, {0, 0, 1}}},
    {"down", {{0, 0, -1}, {0, 1, 0}, {1, 0, 0}}},
    {"flat", {}},
};

const Yrn::Matrix3* FindFrame(const char* name) {
    for (const NamedFrame& frame : kFrames)
        if (frame.mName == std::string_view(name)) return &frame.mAxes;
    return nullptr;
}

std::string OtherSide(std::string name) {
    const std::size_t at = name.starts_with(kExo) ? kExo.size() : 0;
    if (name.compare(at, 2, "R-") == 0) name[at] = 'L';
    return name;
}

// ---- One bone

struct BoneLine {
    std::string mName, mParent; // without bone_ and .mesh; no parent: the figure itself
    Transform mPlace;           // in the figure's space
    const DataArray* mCommand;
};

// The numbers of CharBones::Type.
constexpr std::pair<const char*, int> kRotations[] = {{"quat", 2}, {"rotx", 3}, {"roty", 4}, {"rotz", 5}};

void SetChannels(Yrn::Object& bone, const DataArray& command) {
    const auto context = [&](const char* channel) {
        int contexts = 0;
        command.FindData(channel, contexts);
        return contexts;
    };
    SetChecked(bone, DataArrayPtr(Symbol("position_context")), context("pos"));
    SetChecked(bone, DataArrayPtr(Symbol("scale_context")), context("scale"));
    for (const auto& [name, rotation] : kRotations) {
        if (!context(name)) continue;
        SetChecked(bone, DataArrayPtr(Symbol("rotation")), rotation);
        SetChecked(bone, DataArrayPtr(Symbol("rotation_context")), context(name));
    }
}

void MakeBone(const BoneLine& line) {
    ObjectDir* const figure = DataThis()->Dir();
    const bool described = DataThis()->ClassName() == "CharBoneDir";
    auto* const parent = line.mParent.empty() ? dynamic_cast<RndTransformable*>(figure)
                                              : FindBone(figure, line.mParent.c_str());
    if (!parent && !line.mParent.empty())
        return void(Fault(line.mCommand, MakeString("there is no bone %s yet", line.mParent.c_str())));

    Yrn::Object* const object = Yrn::Object::NewObject(described ? "CharBone" : "Trans");
    auto* const bone = dynamic_cast<RndTransformable*>(object);
    if (!bone) return;
    bone->SetName(BoneName(line.mName.c_str()), figure);
    bone->SetLocalXfm(line.mPlace);
    if (parent) {
        Transform toParent, place;
        Invert(parent->WorldXfm(), toParent);
        if (parent == DataThis()) toParent.Reset(); // the figure's space is the one that places are given in
        Multiply(line.mPlace, toParent, place);
        bone->SetTransParent(parent, false);
        bone->SetLocalXfm(place);
    }
    if (described) SetChannels(*bone, *line.mCommand);
}

DataNode OnBone(DataArray* command) {
    const DataArray* const at = command->FindArray("at");
    const DataArray* const named = command->FindArray("frame");
    const Yrn::Matrix3* const frame = FindFrame(named ? named->Str(1) : "flat");
    if (!frame) return Fault(command, MakeString("there is no frame %s", named->Str(1)));
    const bool below = command->Size() > 2 && command->Type(2) == kDataSymbol;
    BoneLine line{
        command->Str(1), below ? command->Str(2) : "", {*frame, at ? ReadPoint(*at, 1) : Vector3()}, command};
    MakeBone(line);
    if (!command->FindArray("both")) return 0;

    line.mName = OtherSide(line.mName);
    line.mParent = OtherSide(line.mParent);
    line.mPlace.v.x = -line.mPlace.v.x;
    if (named && named->Str(1) == std::string_view("right")) line.mPlace.m = *FindFrame("left");
    MakeBone(line);
    return 0;
}

DataNode OnStrand(DataArray* command) {
    const DataArray* const path = command->FindArray("path");
    if (!path || path->Size() < 3)
        return Fault(command, "a strand has a name, a parent and a (path (x y z) ...)");
    std::string parent = command->Str(2);
    for (int i = 1; i + 1 < path->Size(); ++i) {
        const Vector3 from = ReadPoint(*path->Array(i)), to = ReadPoint(*path->Array(i + 1));
        BoneLine line{MakeString("%s%d", command->Str(1), i), parent, {{}, from}, command};
        line.mPlace.LookAt(to, {1, 0, 0});
        MakeBone(line);
        parent = line.mName;
    }
    return 0;
}

// ---- Meshes on bones

// How much each bone of the line has of a point.
std::array<float, 4> ShareOut(const std::vector<Vector3>& line, const Vector3& point, float blend) {
    const int count = static_cast<int>(line.size());
    int nearest = 0;
    float best = 1e30f, along = 0, length = 0; // the place on that stretch, and its length
    for (int i = 0; i < count; ++i) {
        // The last bone goes on the way that the one before it led.
        Vector3 stretch, offset, foot;
        if (i + 1 < count)
            stretch = line[i + 1] - line[i];
        else if (i > 0)
            stretch = line[i] - line[i - 1];
        offset = point - line[i];
        const float whole = LengthSquared(stretch);
        const float end = i + 1 < count ? 1 : 1e6f;
        const float t = whole > 0 ? Clamp(0, end, Dot(offset, stretch) / whole) : 0;
        foot = line[i] + stretch * t;
        const float distance = DistanceSquared(point, foot);
        if (distance >= best) continue;
        best = distance;
        nearest = i;
        length = std::sqrt(whole);
        along = t * length;
    }
    std::array<float, 4> shares{};
    shares[nearest] = 1;
    const auto give = [&](int other, float fromJoint) { // half at the joint, nothing half a blend away
        const float share = blend > 0 ? Clamp(0, 0.5f, 0.5f - fromJoint / blend) : 0;
        shares[other] += share;
        shares[nearest] -= share;
    };
    if (nearest > 0) give(nearest - 1, along);
    if (nearest + 1 < count) give(nearest + 1, length - along);
    return shares;
}

std::array<float, 4> ShareOut(const std::vector<Vector3>& line, RndMesh& mesh, const RndMesh::Vert& vertex,
                              float blend) {
    Vector3 place;
    Multiply(vertex.pos, mesh.WorldXfm(), place);
    return ShareOut(line, place, blend);
}

float BlendOf(const DataArray* command) {
    float blend = 2;
    command->FindData("blend", blend);
    return blend;
}

DataNode OnSkin(DataArray* command) {
    RndMesh* const mesh = CommandTarget<RndMesh>(command);
    if (!mesh) return 0;
    std::vector<Vector3> line;
    for (int i = 1; i < command->Size(); ++i) {
        if (command->Type(i) != kDataSymbol) continue;
        RndTransformable* const bone = FindBone(mesh->Dir(), command->Str(i));
        const int at = static_cast<int>(line.size());
        if (!bone) return Fault(command, MakeString("there is no bone %s", command->Str(i)));
        if (at == RndMesh::kMaxBones) return Fault(command, "a mesh has up to four bones");
        mesh->Bones().resize(at + 1);
        mesh->SetBone(at, bone, true);
        line.push_back(bone->WorldXfm().v);
    }
    if (line.empty()) return Fault(command, "a mesh hangs on one bone at least");
    for (RndMesh::Vert& vertex : mesh->Verts()) {
        const std::array<float, 4> shares = ShareOut(line, *mesh, vertex, BlendOf(command));
        vertex.color = Yrn::Color(shares[0], shares[1], shares[2], shares[3]);
    }
    mesh->Sync(RndMesh::kSyncVerts);
    mesh->UpdateSphere();
    return 0;
}

DataNode OnHang(DataArray* command) {
    RndTransformable* const thing = CommandTarget<RndTransformable>(command);
    RndTransformable* const bone = thing ? FindBone(thing->Dir(), command->Str(1)) : nullptr;
    if (!bone) return Fault(command, MakeString("there is no bone %s", command->Str(1)));
    thing->SetTransParent(bone, true);
    return 0;
}

DataNode OnAxis(DataArray* command) {
    const Vector3 axis = ReadPoint(*command, 1);
    if (axis == Vector3()) return Fault(command, "an axis has a direction");
    if (auto* const drum = CommandTarget<CollideableCylinder>(command)) drum->SetAxis(axis);
    return 0;
}

const char* Fit(RndMeshDeform& deform, const std::string& meshName, const std::vector<std::string>& names,
                float blend) {
    RndMesh* const mesh = deform.Dir()->TryFind<RndMesh>(meshName.c_str());
    if (!mesh) return MakeString("there is no mesh %s", meshName.c_str());
    std::vector<RndTransformable*> bones;
    std::vector<Vector3> line;
    for (const std::string& name : names) {
        bones.push_back(FindBone(deform.Dir(), name.c_str()));
        if (!bones.back()) return MakeString("there is no bone %s", name.c_str());
        line.push_back(bones.back()->WorldXfm().v);
    }
    std::vector<float> weights;
    for (const RndMesh::Vert& vertex : mesh->Verts()) {
        const std::array<float, 4> shares = ShareOut(line, *mesh, vertex, blend);
        weights.insert(weights.end(), shares.begin(), shares.begin() + std::ssize(names));
    }
    deform.Fit(mesh, bones, std::move(weights));
    return nullptr;
}

DataNode OnFit(DataArray* command) {
    auto* deform = CommandTarget<RndMeshDeform>(command);
    if (!deform) return 0;
    std::string mesh = command->Str(1);
    std::vector<std::string> bones;
    for (int i = 2; i < command->Size(); ++i)
        if (command->Type(i) == kDataSymbol) bones.emplace_back(command->Str(i));
    if (bones.empty() || bones.size() > 4) return Fault(command, "a mesh is fitted to up to four bones");
    const char* fault = Fit(*deform, mesh, bones, BlendOf(command));
    if (!fault && command->FindArray("both")) {
        const std::string name = OtherSide(deform->Name());
        if (name == deform->Name()) return Fault(command, "for both sides, names begin with R-");
        ObjectDir* const figure = deform->Dir();
        deform = dynamic_cast<RndMeshDeform*>(Yrn::Object::NewObject("MeshDeform"));
        deform->SetName(name.c_str(), figure);
        for (std::string& bone : bones) bone = OtherSide(bone);
        fault = Fit(*deform, OtherSide(mesh), bones, BlendOf(command));
    }
    return fault ? Fault(command, fault) : DataNode(1);
}

// ---- The left side

// The bone's namesake on that side; what stands in the middle is its own.
RndTransformable* OtherBone(RndTransformable* bone) {
    const std::string name = bone ? bone->Name() : "", right = "bone_R-";
    if (!name.starts_with(right)) return bone;
    return bone->Dir()->TryFind<RndTransformable>(("bone_L-" + name.substr(right.size())).c_str());
}

// The same shape on the other side of the figure, in the space of the figure.
void Reflect(RndMesh& from, RndMesh& to) {
    to.CopyGeometry(&from, true);
    Transform reflection = from.WorldXfm();
    for (Vector3* row : {&reflection.m.x, &reflection.m.y, &reflection.m.z, &reflection.v}) row->x = -row->x;
    for (RndMesh::Vert& vertex : to.Verts()) {
        Vector3 normal;
        Multiply(Vector3(vertex.norm), reflection.m, normal);
        Multiply(vertex.pos, reflection, vertex.pos);
        vertex.norm = normal;
    }
    for (RndMesh::Face& face : to.Faces()) std::swap(face.v2, face.v3);
}

DataNode OnOtherSide(DataArray* command) {
    RndMesh* const mesh = CommandTarget<RndMesh>(command);
    if (!mesh) return 0;
    const std::string name = mesh->Name(), other = OtherSide(name);
    if (other == name) return Fault(command, "the mesh's name begins with R-");
    auto* const left = dynamic_cast<RndMesh*>(Yrn::Object::NewObject("Mesh"));
    left->SetName(other.c_str(), mesh->Dir());
    left->Copy(mesh, Yrn::Object::kCopyFull);
    left->SetTransParent(nullptr, false);
    left->SetLocalXfm({});
    left->SetGeomOwner(left);
    Reflect(*mesh, *left);
    for (int i = 0; i < mesh->NumBones(); ++i) left->SetBone(i, OtherBone(mesh->Bones()[i].bone), true);
    if (mesh->TransParent()) left->SetTransParent(OtherBone(mesh->TransParent()), true);
    left->Sync(RndMesh::kSyncAll);
    left->UpdateSphere();
    return left;
}

} // namespace

const char* BoneName(const char* name) {
    const bool exo = std::string_view(name).starts_with(kExo);
    return MakeString("%s%s.mesh", exo ? "" : "bone_", name);
}

RndTransformable* FindBone(ObjectDir* figure, const char* name) {
    return figure->TryFind<RndTransformable>(BoneName(name));
}

void AddSkeletons() {
    DataRegisterFuncs({
        {"bone", OnBone},
        {"strand", OnStrand},
        {"skin", OnSkin},
        {"fit", OnFit},
        {"hang", OnHang},
        {"axis", OnAxis},
        {"other_side", OnOtherSide},
    });
}
