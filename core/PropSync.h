#pragma once
// How one value of each type is read and written through a property path. A class's property table hands a
// field to the PropSync of its type; a type of your own needs one more overload beside its declaration.
//
// `index` is the place in the path that this value must resolve. The result tells whether the path named
// something here; when it does not, the search goes on in the class's bases.

#include "core/DataArray.h"
#include "core/EnumFrom.h"

#include <list>
#include <type_traits>
#include <vector>

class FilePath;
class String;
struct Box;
struct Sphere;
struct Transform;
struct Vector2;
struct Vector3;
namespace Yrn {
class Color;
struct Matrix3;
struct Rect;
} // namespace Yrn

enum PropOp {
    kPropGet = 1,     // write the value into the node
    kPropSet = 2,     // take it from the node
    kPropInsert = 4,  // insert the node's value before the addressed element
    kPropRemove = 8,  // remove the addressed element
    kPropSize = 16,   // write the number of elements into the node
    kPropHandle = 32, // hand the node's message to the addressed property
};
constexpr int kPropWrites = kPropSet | kPropInsert | kPropRemove; // the operations that change something

// Plain values act on get and set; they have no elements, so their size is 0 and the rest changes nothing.
bool PropSync(float& field, DataNode& value, DataArray* path, int index, PropOp op);
bool PropSync(int& field, DataNode& value, DataArray* path, int index, PropOp op);
bool PropSync(bool& field, DataNode& value, DataArray* path, int index, PropOp op);
bool PropSync(Symbol& field, DataNode& value, DataArray* path, int index, PropOp op);
bool PropSync(String& field, DataNode& value, DataArray* path, int index, PropOp op);
bool PropSync(FilePath& field, DataNode& value, DataArray* path, int index, PropOp op);
bool PropSync(Yrn::Color& field, DataNode& value, DataArray* path, int index, PropOp op);

// Values with named parts: the path goes on to a part, or ends here, which answers nothing.
bool PropSync(Vector2& field, DataNode& value, DataArray* path, int index, PropOp op);
bool PropSync(Vector3& field, DataNode& value, DataArray* path, int index, PropOp op);
bool PropSync(Sphere& field, DataNode& value, DataArray* path, int index, PropOp op);
bool PropSync(Yrn::Rect& field, DataNode& value, DataArray* path, int index, PropOp op);
bool PropSync(Box& field, DataNode& value, DataArray* path, int index, PropOp op);
bool PropSync(Transform& field, DataNode& value, DataArray* path, int index, PropOp op);
bool PropSync(Yrn::Matrix3& field, DataNode& value, DataArray* path, int index, PropOp op);

// An object, for getters and setters that pass one; a field that keeps an object is an ObjPtr.
bool PropSync(Yrn::Object*& object, DataNode& value, DataArray* path, int index, PropOp op);
template <class T>
requires std::is_class_v<T>
bool PropSync(T*& object, DataNode& value, DataArray* path, int index, PropOp op) {
    Yrn::Object* any = object;
    const bool found = PropSync(any, value, path, index, op);
    object = dynamic_cast<T*>(any);
    return found;
}

// Enumerations and the narrower integers travel as integers.
template <class T>
concept PropNumber = std::is_enum_v<T> ||
    (std::is_integral_v<T> && !std::is_same_v<T, int> && !std::is_same_v<T, bool>);
template <PropNumber T> bool PropSync(T& field, DataNode& value, DataArray* path, int index, PropOp op) {
    int number = static_cast<int>(field);
    const bool found = PropSync(number, value, path, index, op);
    if constexpr (std::is_enum_v<T>)
        field = EnumFrom<T>(number);
    else
        field = static_cast<T>(number);
    return found;
}

// A sequence: the path names the whole (its size), an element, or something inside an element.
// `make` builds the element that an insert fills; an element that cannot take the value is not inserted.
template <class Sequence, class Make>
bool SyncSequence(Sequence& items, DataNode& value, DataArray* path, int index, PropOp op, Make make) {
    const int size = static_cast<int>(items.size());
    if (index == path->Size()) {
        value = DataNode(size);
        return true;
    }
    const int at = path->Int(index);
    const bool endsHere = index + 1 == path->Size();
    if (endsHere && op == kPropInsert) {
        if (at < 0 || at > size) return false;
        auto item = make();
        if (!PropSync(item, value, path, index + 1, kPropSet)) return false;
        items.insert(std::next(items.begin(), at), item);
        return true;
    }
    if (at < 0 || at >= size) return false;
    const auto item = std::next(items.begin(), at);
    if (endsHere && op == kPropRemove) {
        items.erase(item);
        return true;
    }
    if (endsHere && op == kPropHandle) return false;
    return PropSync(*item, value, path, index + 1, op);
}

template <class T>
bool PropSync(std::vector<T>& items, DataNode& value, DataArray* path, int index, PropOp op) {
    return SyncSequence(items, value, path, index, op, [] { return T(); });
}

template <class T>
bool PropSync(std::list<T>& items, DataNode& value, DataArray* path, int index, PropOp op) {
    return SyncSequence(items, value, path, index, op, [] { return T(); });
}
