#include "core/PropSync.h"

#include "core/Color.h"
#include "core/FilePath.h"
#include "core/FileUtil.h"
#include "core/Geo.h"
#include "core/Object.h"
#include "core/PropNames.h"
#include "core/Rot.h"
#include "core/Str.h"
#include "core/Trig.h"

namespace {

// A plain value: `get` makes a node of it, `set` takes it from one.
template <class Get, class Set> bool SyncLeaf(DataNode& value, PropOp op, Get get, Set set) {
    if (op == kPropGet)
        value = get();
    else if (op == kPropSet)
        set(value);
    else if (op == kPropSize)
        value = DataNode(0);
    return true;
}

struct Part {
    const char* name;
    float* field;
};

// A value with named parts. A path that ends at the whole value is answered with nothing.
bool SyncParts(std::initializer_list<Part> parts, DataNode& value, DataArray* path, int index, PropOp op) {
    if (index >= path->Size()) return true;
    const Symbol name = path->Sym(index);
    for (const Part& part : parts) {
        if (name == part.name) return PropSync(*part.field, value, path, index + 1, op);
        if (name.Null()) OfferName(part.name);
    }
    return false;
}

} // namespace

bool PropSync(float& field, DataNode& value, DataArray*, int, PropOp op) {
    return SyncLeaf(
        value, op, [&] { return DataNode(field); }, [&](const DataNode& node) { field = node.Float(); });
}

bool PropSync(int& field, DataNode& value, DataArray*, int, PropOp op) {
    return SyncLeaf(
        value, op, [&] { return DataNode(field); }, [&](const DataNode& node) { field = node.Int(); });
}

bool PropSync(bool& field, DataNode& value, DataArray*, int, PropOp op) {
    return SyncLeaf(
        value, op, [&] { return DataNode(int(field)); },
        [&](const DataNode& node) { field = node.Int() != 0; });
}

bool PropSync(Symbol& field, DataNode& value, DataArray*, int, PropOp op) {
    return SyncLeaf(
        value, op, [&] { return DataNode(field); }, [&](const DataNode& node) { field = node.ForceSym(); });
}

bool PropSync(String& field, DataNode& value, DataArray*, int, PropOp op) {
    return SyncLeaf(
        value, op, [&] { return DataNode(field.c_str()); },
        [&](const DataNode& node) { field = node.Str(); });
}

bool PropSync(FilePath& field, DataNode& value, DataArray*, int, PropOp op) {
    return SyncLeaf(
        value, op, [&] { return DataNode(FileRelativePath(FilePath::sRoot.c_str(), field.c_str())); },
        [&](const DataNode& node) { field.Set(FilePath::sRoot.c_str(), node.Str()); });
}

bool PropSync(Yrn::Color& field, DataNode& value, DataArray*, int, PropOp op) {
    return SyncLeaf(
        value, op, [&] { return DataNode(field.Pack()); },
        [&](const DataNode& node) { field.Unpack(node.Int()); });
}

bool PropSync(Yrn::Object*& object, DataNode& value, DataArray*, int, PropOp op) {
    return SyncLeaf(
        value, op, [&] { return DataNode(object); }, [&](const DataNode& node) { object = node.GetObj(); });
}

bool PropSync(Vector2& v, DataNode& value, DataArray* path, int index, PropOp op) {
    return SyncParts({{"x", &v.x}, {"y", &v.y}}, value, path, index, op);
}

bool PropSync(Vector3& v, DataNode& value, DataArray* path, int index, PropOp op) {
    return SyncParts({{"x", &v.x}, {"y", &v.y}, {"z", &v.z}}, value, path, index, op);
}

bool PropSync(Sphere& s, DataNode& value, DataArray* path, int index, PropOp op) {
    return SyncParts({{"x", &s.center.x}, {"y", &s.center.y}, {"z", &s.center.z}, {"radius", &s.radius}},
                     value, path, index, op);
}

bool PropSync(Yrn::Rect& r, DataNode& value, DataArray* path, int index, PropOp op) {
    return SyncParts({{"x", &r.x}, {"y", &r.y}, {"w", &r.w}, {"h", &r.h}}, value, path, index, op);
}

bool PropSync(Box& b, DataNode& value, DataArray* path, int index, PropOp op) {
    return SyncParts({{"min_x", &b.min.x},
                      {"max_x", &b.max.x},
                      {"min_y", &b.min.y},
                      {"max_y", &b.max.y},
                      {"min_z", &b.min.z},
                      {"max_z", &b.max.z}},
                     value, path, index, op);
}

bool PropSync(Transform& t, DataNode& value, DataArray* path, int index, PropOp op) {
    if (index >= path->Size()) return true;
    return SyncParts({{"x", &t.v.x}, {"y", &t.v.y}, {"z", &t.v.z}}, value, path, index, op) ||
           PropSync(t.m, value, path, index, op);
}

// Angles and scales are not stored: every write takes the matrix apart and puts it together again, so it
// becomes a rotation with a scale along its rows.
bool PropSync(Yrn::Matrix3& m, DataNode& value, DataArray* path, int index, PropOp op) {
    Vector3 euler, scale;
    MakeEulerScale(m, euler, scale);
    Vector3 degrees(euler.x * kDegreesPerRadian, euler.y * kDegreesPerRadian, euler.z * kDegreesPerRadian);
    const bool found = index < path->Size() && SyncParts({{"pitch", &degrees.x},
                                                          {"roll", &degrees.y},
                                                          {"yaw", &degrees.z},
                                                          {"x_scale", &scale.x},
                                                          {"y_scale", &scale.y},
                                                          {"z_scale", &scale.z}},
                                                         value, path, index, op);
    if (!found || op != kPropSet) return found;
    MakeRotMatrix(
        Vector3(degrees.x * kRadiansPerDegree, degrees.y * kRadiansPerDegree, degrees.z * kRadiansPerDegree),
        m, true);
    Scale(scale, m, m);
    return true;
}
