#include "tools/disc/Settings.h"

#include "core/Dir.h"
#include "core/MakeString.h"
#include "core/Rot.h"
#include "core/Trig.h"
#include "render/Trans.h"
#include "tools/disc/Faults.h"

#include <cstring>

namespace {

bool IsNumber(const DataNode& node) { return node.Type() == kDataInt || node.Type() == kDataFloat; }

// What the object's class answers; nothing for a property of its type, and for a whole that has parts.
DataNode ClassValue(Yrn::Object& object, DataArray* path, bool& known) {
    DataNode value = DataNode::Unhandled();
    known = object.SyncProperty(value, path, 0, kPropGet);
    return value;
}

const char* Spelled(const DataNode& node) {
    String text;
    node.Print(text, true);
    return MakeString("%s", text);
}

// ---- Settings that are no properties

Vector3 ReadVector(const DataArray& setting) {
    if (setting.Size() == 2) return {setting.Float(1), setting.Float(1), setting.Float(1)};
    if (setting.Size() != 4) Fault(nullptr, "three numbers are needed");
    return ReadPoint(setting, 1);
}

bool Place(RndTransformable& object, Symbol word, const DataArray& setting) {
    if (word == "at") {
        object.SetLocalPos(ReadVector(setting));
        return true;
    }
    if (word != "turn" && word != "scale") return false;
    Yrn::Matrix3& axes = object.DirtyLocalXfm().m;
    Vector3 turn, scale;
    MakeEulerScale(axes, turn, scale);
    if (word == "turn")
        turn = ReadVector(setting) * kRadiansPerDegree;
    else
        scale = ReadVector(setting);
    MakeRotMatrix(turn, axes, false);
    Scale(scale, axes, axes);
    return true;
}

bool Use(ObjectDir& dir, Symbol word, const DataArray& setting) {
    if (word != "uses" || !dir.TopLevel()) return false;
    const Symbol list("subdirs");
    for (int i = 1; i < setting.Size(); ++i)
        dir.InsertProperty(DataArrayPtr(list, dir.PropertySize(DataArrayPtr{DataNode(list)})),
                           setting.Value(i));
    return true;
}

bool ApplyWord(Yrn::Object& object, Symbol word, const DataArray& setting) {
    if (word == "type" && !IsNumber(setting.Value(1))) {
        object.SetType(setting.ForceSym(1));
        return true;
    }
    if (object.TryProperty(word)) return false;
    auto* const placed = dynamic_cast<RndTransformable*>(&object);
    auto* const dir = dynamic_cast<ObjectDir*>(&object);
    return (placed && Place(*placed, word, setting)) || (dir && Use(*dir, word, setting));
}

// Those of a vector, a range or a rectangle.
void SetParts(Yrn::Object& object, DataArray* path, const DataArray& setting) {
    constexpr const char* kParts[2][4] = {{"x", "y", "z"}, {"x", "y", "w", "h"}};
    const int count = setting.Size() - 1;
    if (count > 4) return void(Fault(nullptr, "no property has so many parts"));
    for (int i = 0; i < count; ++i) {
        const DataArrayPtr part(path->Clone(true, false));
        part->Append(Symbol(kParts[count == 4][i]));
        SetChecked(object, part, setting.Value(i + 1));
    }
}

} // namespace

Vector3 ReadPoint(const DataArray& array, int first) {
    return {array.Float(first), array.Float(first + 1), array.Float(first + 2)};
}

bool IsColor(const char* text) {
    const size_t digits = std::strspn(text, "0123456789ABCDEFabcdef");
    return !text[digits] && (digits == 6 || digits == 8);
}

Yrn::Color ReadColor(const char* digits) {
    if (!IsColor(digits)) Fault(nullptr, MakeString("\"%s\" is no colour", digits));
    unsigned value = static_cast<unsigned>(std::strtoul(digits, nullptr, 16));
    if (std::strlen(digits) <= 6) value = value << 8 | 255;
    const auto part = [value](int shift) { return float(value >> shift & 255) / 255; };
    return {part(24), part(16), part(8), part(0)};
}

void SetChecked(Yrn::Object& object, DataArray* path, const DataNode& value) {
    const auto refuse = [&](const char* why) {
        Fault(nullptr, MakeString("%s of %s %s", Spelled(DataNode(path, kDataArray)), object.Name(), why));
    };
    bool known;
    const DataNode old = ClassValue(object, path, known);
    if (known && old.Type() == kDataUnhandled) return refuse("has parts: give each a value");
    if (known && old.Type() == kDataInt && value.Type() == kDataString) {
        const Yrn::Color color = ReadColor(value.Str());
        return object.SetProperty(path, Round(color.r * 255) | Round(color.g * 255) << 8 |
                                            Round(color.b * 255) << 16);
    }
    if (known && IsNumber(old) && !IsNumber(value))
        return refuse(MakeString("is a number, and %s is none", Spelled(value)));
    if (known && old.Type() == kDataInt && value.Type() == kDataFloat) return refuse("is a whole number");

    object.SetProperty(path, value);
    if (known && old.Type() == kDataObject && value.GetObj() && !ClassValue(object, path, known).GetObj())
        refuse(MakeString("cannot be the %s %s", value.GetObj()->ClassName(), value.GetObj()->Name()));
}

void ApplySetting(Yrn::Object& object, const DataArray& setting) {
    const bool named = setting.Size() > 0 && setting.Type(0) == kDataSymbol;
    if (setting.Size() < 2 || (!named && setting.Type(0) != kDataArray))
        return void(Fault(nullptr, "a setting is (property value)"));
    if (named && ApplyWord(object, setting.Sym(0), setting)) return;

    const DataArrayPtr path =
        named ? DataArrayPtr{setting.Node(0)} : DataArrayPtr(setting.Array(0)->Clone(true, false));
    if (setting.Size() == 2)
        SetChecked(object, path, setting.Value(1));
    else
        SetParts(object, path, setting);
}
