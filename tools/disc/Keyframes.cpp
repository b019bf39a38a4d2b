// What scenes say about movement: keys written by hand, and lists such as those of triggers.
//
//     (TransAnim fly.tnm {drive bird.mesh}
//        {keys trans (0 0 0 0) (60 0 40 10)}         ; frame, x, y, z
//        {keys rot (0 0 0 0) (60 0 0 90)}            ; degrees
//        {play_style trans_spline follow_path})
//     (PropAnim dawn.anim
//        {keys color (sky.mat color) (0 0.1 0.1 0.2) (300 1.0 0.7 0.3)}
//        {keys float (sun.lit range) ease (0 100) (300 1000)}
//        {keys bool (stars.mesh showing) (0 1) (200 0)})
//     (Morph smile.morph (target face.mesh) {pose calm.mesh} {pose glad.mesh (0 0) (30 1)})
//     (EventTrigger begin.trig {fill trigger_events start}
//        {fill anims ((anim fly.tnm)) ((anim dawn.anim) (blend 0.5) (delay 2))}
//        {fill hide_delays ((hide moon.mesh) (delay 1.5))})
//
// A colour's key has its parts, from 0 to 1, or is written "RRGGBB". In a property animation the kind of
// value comes first: float, color, object, bool, rotation, vector or symbol; then the object with the
// property; and if wanted step, linear, spline, slerp or ease.
#include "tools/disc/Disc.h"

#include "core/DataFunc.h"
#include "core/DataUtl.h"
#include "core/MakeString.h"
#include "core/Trig.h"
#include "render/CamAnim.h"
#include "render/EnvAnim.h"
#include "render/LitAnim.h"
#include "render/MatAnim.h"
#include "render/MeshAnim.h"
#include "render/Morph.h"
#include "render/PartAnim.h"
#include "render/PropAnim.h"
#include "render/TransAnim.h"
#include "render/TransArray.h"
#include "tools/disc/Faults.h"
#include "tools/disc/Settings.h"

namespace {

// ---- A key's value, from its parts behind the frame

void Read(const DataArray& key, int first, float& value) { value = key.Float(first); }
void Read(const DataArray& key, int first, bool& value) { value = key.Int(first) != 0; }
void Read(const DataArray& key, int first, Symbol& value) { value = key.ForceSym(first); }
void Read(const DataArray& key, int first, Yrn::Object*& value) { value = key.GetObj(first); }
void Read(const DataArray& key, int first, RndTex*& value) {
    value = dynamic_cast<RndTex*>(key.GetObj(first));
}
void Read(const DataArray& key, int first, Vector2& value) {
    value = {key.Float(first), key.Float(first + 1)};
}
void Read(const DataArray& key, int first, Vector3& value) {
    value = {key.Float(first), key.Float(first + 1), key.Float(first + 2)};
}
void Read(const DataArray& key, int first, Yrn::Color& value) {
    const int parts = key.Size() - first;
    if (parts == 1)
        value =
            key.Value(first).Type() == kDataString ? ReadColor(key.Str(first)) : Yrn::Color(key.Int(first));
    else
        value = {key.Float(first), key.Float(first + 1), key.Float(first + 2),
                 parts > 3 ? key.Float(first + 3) : 1};
}
void Read(const DataArray& key, int first, Yrn::Quat& value) {
    Vector3 euler;
    Read(key, first, euler);
    euler *= kRadiansPerDegree;
    value.Set(euler);
}
// A value for each vertex, in brackets of its own.
template <class T> void Read(const DataArray& key, int first, std::vector<T>& values) {
    for (int i = first; i < key.Size(); ++i) Read(*key.Array(i), 0, values.emplace_back());
}

template <class T1, class T2> void AddKey(Keys<T1, T2>& keys, const T2& value, float frame) {
    keys.Add(value, frame, false);
}
template <class T> void AddKey(RefKeys<T>& keys, T* value, float frame) { keys.Add(value, frame, false); }

template <class T1, class T2> T2 ValueOf(const Keys<T1, T2>&);

// The keys of a command, which stand behind its other words.
template <class List> bool AddKeys(List& keys, const DataArray& command, int first = 2) {
    for (int i = first; i < command.Size(); ++i) {
        if (command.Type(i) != kDataArray) continue;
        const DataArray& key = *command.Array(i);
        decltype(ValueOf(keys)) value{};
        Read(key, 1, value);
        AddKey(keys, value, key.Float(0));
    }
    return true;
}

// ---- The lists of each class

template <class Anim, class List> Anim* ClassOf(List (Anim::*)());

template <auto List> bool KeysOf(Yrn::Object* object, const DataArray& command) {
    auto* const anim = dynamic_cast<decltype(ClassOf(List))>(object);
    return anim && AddKeys((anim->*List)(), command);
}

template <auto Layout, auto List> bool ArrayKeysOf(Yrn::Object* object, const DataArray& command) {
    auto* const array = dynamic_cast<RndTransArray*>(object);
    return array && AddKeys((array->*Layout)().*List, command);
}

// A texture is turned by Euler angles, which the list keeps in radians.
bool TextureTurns(Yrn::Object* object, const DataArray& command) {
    auto* const anim = dynamic_cast<RndMatAnim*>(object);
    Keys<Vector3, Vector3> turns;
    AddKeys(turns, command);
    for (Key<Vector3>& key : turns) {
        key.value *= kRadiansPerDegree;
        if (anim) anim->RotKeys().Add(key.value, key.frame, false);
    }
    return anim;
}

struct NamedKeys {
    const char* mName;
    bool (*mAdd)(Yrn::Object* object, const DataArray& command); // false: the object has no such keys
};
constexpr NamedKeys kLists[] = {
    {"trans", KeysOf<&RndTransAnim::TransKeys>},
    {"rot", KeysOf<&RndTransAnim::RotKeys>},
    {"scale", KeysOf<&RndTransAnim::ScaleKeys>},
    {"color", KeysOf<&RndMatAnim::ColorKeys>},
    {"alpha", KeysOf<&RndMatAnim::AlphaKeys>},
    {"trans", KeysOf<&RndMatAnim::TransKeys>},
    {"rot", TextureTurns},
    {"scale", KeysOf<&RndMatAnim::ScaleKeys>},
    {"tex", KeysOf<&RndMatAnim::GetTexKeys>},
    {"points", KeysOf<&RndMeshAnim::VertPointsKeys>},
    {"texs", KeysOf<&RndMeshAnim::VertTexsKeys>},
    {"colors", KeysOf<&RndMeshAnim::VertColorsKeys>},
    {"fov", KeysOf<&RndCamAnim::FovKeys>},
    {"color", KeysOf<&RndLightAnim::ColorKeys>},
    {"ambient_color", KeysOf<&RndEnvAnim::AmbientColorKeys>},
    {"fog_color", KeysOf<&RndEnvAnim::FogColorKeys>},
    {"fog_range", KeysOf<&RndEnvAnim::FogRangeKeys>},
    {"start_color", KeysOf<&RndParticleSysAnim::StartColorKeys>},
    {"end_color", KeysOf<&RndParticleSysAnim::EndColorKeys>},
    {"emit_rate", KeysOf<&RndParticleSysAnim::EmitRateKeys>},
    {"speed", KeysOf<&RndParticleSysAnim::SpeedKeys>},
    {"life", KeysOf<&RndParticleSysAnim::LifeKeys>},
    {"start_size", KeysOf<&RndParticleSysAnim::StartSizeKeys>},
    {"rows", ArrayKeysOf<&RndTransArray::Grid, &GridLayout::mRowKeys>},
    {"cols", ArrayKeysOf<&RndTransArray::Grid, &GridLayout::mColKeys>},
    {"row_spacing", ArrayKeysOf<&RndTransArray::Grid, &GridLayout::mRowSpacingKeys>},
    {"col_spacing", ArrayKeysOf<&RndTransArray::Grid, &GridLayout::mColSpacingKeys>},
    {"radius", ArrayKeysOf<&RndTransArray::Ring, &RingLayout::mRadiusKeys>},
    {"offset", ArrayKeysOf<&RndTransArray::Tnm, &TnmLayout::mOffsetKeys>},
};

// ---- Any property

template <std::size_t N> int IndexOf(const char* const (&names)[N], Symbol name) {
    for (std::size_t i = 0; i < N; ++i)
        if (name == names[i]) return static_cast<int>(i);
    return -1;
}

// A track plays such keys as nothing, or as zeros.
const char* WhyUnplayable(const PropKeys& track) {
    const PropKeys::Exception goal = track.PropExceptionID();
    const PropKeys::Interpolation way = track.GetInterpolation();
    if (goal == PropKeys::kNoException && !track.Target()->TryProperty(track.Prop()))
        return "there is no such property";
    if ((track.Type() == PropKeys::kQuat) != (goal == PropKeys::kTransQuat))
        return "rotation keys and a rotation belong together";
    if ((track.Type() == PropKeys::kVector3) !=
        (goal == PropKeys::kTransPos || goal == PropKeys::kTransScale))
        return "vector keys and a position or scale belong together";
    if (track.Type() == PropKeys::kColor && way > PropKeys::kLinear) return "colours step or are linear";
    return way == PropKeys::kSlerp && track.Type() != PropKeys::kQuat ? "only rotations slerp" : nullptr;
}

DataNode AnimateProperty(RndPropAnim& anim, const DataArray& command) {
    constexpr const char* kTypes[] = {"float", "color", "object", "bool", "rotation", "vector", "symbol"};
    constexpr const char* kInterpolations[] = {"step", "linear", "spline", "slerp", "ease"};
    const int type = IndexOf(kTypes, command.Sym(1));
    if (type < 0) return Fault(&command, "there are no keys of that kind");
    const DataArray* const place = command.Type(2) == kDataArray ? command.Array(2) : nullptr;
    Yrn::Object* const target = place && place->Size() > 1 ? place->GetObj(0) : nullptr;
    if (!target) return Fault(&command, "(object property) is missing, or there is no such object");

    const DataArrayPtr path(place->Clone(true, false));
    path->Remove(0);
    for (int i = 0; i < path->Size(); ++i) path->Node(i) = path->Value(i);
    PropKeys& track = *anim.AddKeys(target, path, PropKeys::AnimKeysType(type));
    if (track.Type() != type) return Fault(&command, "that has keys of another kind already");
    if (command.Type(3) == kDataSymbol) {
        const int interpolation = IndexOf(kInterpolations, command.Sym(3));
        if (interpolation < 0) return Fault(&command, "there is no such way between keys");
        track.SetInterpolation(PropKeys::Interpolation(interpolation));
    }
    if (const char* const why = WhyUnplayable(track)) return Fault(&command, why);
    const auto add = [&](auto* keys) { return keys && AddKeys(*keys, command, 3); };
    const bool added = add(track.AsFloatKeys()) || add(track.AsColorKeys()) || add(track.AsObjectKeys()) ||
                       add(track.AsBoolKeys()) || add(track.AsQuatKeys()) || add(track.AsVector3Keys()) ||
                       add(track.AsSymbolKeys());
    return added;
}

DataNode OnKeys(DataArray* command) {
    Yrn::Object* const object = DataThis();
    if (auto* const anim = dynamic_cast<RndPropAnim*>(object)) return AnimateProperty(*anim, *command);
    const Symbol name = command->Sym(1);
    for (const NamedKeys& list : kLists)
        if (name == list.mName && list.mAdd(object, *command)) return 1;
    return Fault(command, MakeString("%s has no such keys", SafeName(object)));
}

// ---- Targets and styles

template <class Anim> bool DriveAs(Yrn::Object* object, Yrn::Object* target) {
    auto* const anim = dynamic_cast<Anim*>(object);
    if (!anim) return false;
    anim->SetTarget(dynamic_cast<decltype(anim->GetTarget())>(target));
    return anim->GetTarget();
}

DataNode Drive(DataArray* command) {
    Yrn::Object *const object = DataThis(), *const target = command->GetObj(1);
    const bool drives = DriveAs<RndTransAnim>(object, target) || DriveAs<RndMatAnim>(object, target) ||
                        DriveAs<RndMeshAnim>(object, target) || DriveAs<RndCamAnim>(object, target) ||
                        DriveAs<RndLightAnim>(object, target) || DriveAs<RndEnvAnim>(object, target) ||
                        DriveAs<RndParticleSysAnim>(object, target);
    return drives ? DataNode(1) : Fault(command, "this cannot be driven by that");
}

DataNode SetStyle(DataArray* command) {
    using Style = RndTransAnim::Style;
    constexpr const char* kNames[] = {"trans_spline", "scale_spline", "rot_slerp",
                                      "rot_spline",   "repeat_trans", "follow_path"};
    constexpr bool Style::*kFlags[] = {&Style::mTransSpline, &Style::mScaleSpline, &Style::mRotSlerp,
                                       &Style::mRotSpline,   &Style::mRepeatTrans, &Style::mFollowPath};
    auto* const anim = dynamic_cast<RndTransAnim*>(DataThis());
    for (int i = 1; i < command->Size(); ++i) {
        const int flag = IndexOf(kNames, command->Sym(i));
        if (!anim || flag < 0) return Fault(command, "there is no such style");
        anim->GetStyle().*kFlags[flag] = true;
    }
    return 1;
}

// The first pose is the one at rest.
DataNode AddPose(DataArray* command) {
    RndMorph* const morph = CommandTarget<RndMorph>(command);
    auto* const mesh = dynamic_cast<RndMesh*>(command->GetObj(1));
    if (!morph || !mesh) return Fault(command, "a pose is a mesh");
    const int pose = morph->NumPoses();
    morph->SetNumPoses(pose + 1);
    morph->SetPoseMesh(pose, mesh);
    Keys<float, float> weights;
    AddKeys(weights, *command);
    for (const Key<float>& key : weights) morph->SetPoseWeight(pose, key.frame, key.value);
    return 1;
}

// ---- Lists

// {fill list element ...} appends to a list property, {fill (colors 0 mats) ...} to one inside of another.
// Objects and names are given as they are, colours as "RRGGBB", records as (field value) pairs.
DataNode Fill(DataArray* command) {
    Yrn::Object* const object = DataThis();
    const DataArrayPtr list = command->Type(1) == kDataArray
                                  ? DataArrayPtr(command->LiteralArray(1)->Clone(true, false))
                                  : DataArrayPtr{DataNode(command->Sym(1))};
    for (int i = 2; i < command->Size(); ++i) {
        const int at = object->PropertySize(list);
        const DataNode value = command->Value(i);
        const bool color = value.Type() == kDataString && IsColor(value.Str());
        const DataArrayPtr element(list->Clone(true, false));
        element->Append(at);
        object->InsertProperty(element, color ? DataNode(0) : value);
        if (object->PropertySize(list) != at + 1) return Fault(command, "the list takes no such element");
        if (color) SetChecked(*object, element, value);
        if (value.Type() != kDataArray) continue;
        for (const DataNode& field : *value.LiteralArray()) {
            const DataArray* const pair = field.LiteralArray();
            if (!pair || pair->Size() != 2) return Fault(command, "a record is made of (field value) pairs");
            const DataArrayPtr path(element->Clone(true, false));
            path->Append(pair->Sym(0));
            SetChecked(*object, path, pair->Value(1));
        }
    }
    return 1;
}

} // namespace

void AddKeyframes() {
    DataRegisterFunc("keys", OnKeys);
    DataRegisterFunc("drive", Drive);
    DataRegisterFunc("play_style", SetStyle);
    DataRegisterFunc("pose", AddPose);
    DataRegisterFunc("fill", Fill);
}
