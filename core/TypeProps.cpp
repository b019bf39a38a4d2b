#include "core/TypeProps.h"

#include "core/DataFile.h"
#include "core/DataUtl.h"
#include "core/Dir.h"
#include "core/FileUtil.h"

#include <algorithm>

namespace {

// Calls visit on every node that can hold a registered object: the value itself, or an array value's
// elements.
template <class Node, class Visit> void ForEachObjectNode(Node& value, Visit visit) {
    if (value.Type() == kDataObject) return visit(value);
    if (value.Type() != kDataArray) return;
    for (DataNode& element : *value.LiteralArray()) {
        if (element.Type() == kDataObject) visit(element);
    }
}

// A property that a proxy keeps in its parent's file has a third node in its definition.
bool SavedWithProxy(const DataArray* def) { return def->Size() > 2; }

} // namespace

// ---- Whole values

int TypeProps::Size() const { return mValues ? mValues->Size() / 2 : 0; }
Symbol TypeProps::Key(int i) const { return mValues->Node(2 * i).LiteralSym(); }
DataNode& TypeProps::Value(int i) const { return mValues->Node(2 * i + 1); }

// From the last pair: a key that a damaged or old file holds twice reads as its later value.
DataNode* TypeProps::KeyValue(Symbol key) const {
    for (int i = Size() - 1; i >= 0; --i) {
        if (Key(i) == key) return &Value(i);
    }
    return nullptr;
}

void TypeProps::SetKeyValue(Symbol key, const DataNode& value, bool registerObjects) {
    DataNode kept(value); // it may be a node of the very array that grows
    if (registerObjects) Register(kept);
    if (DataNode* const old = KeyValue(key)) {
        Unregister(*old);
        *old = std::move(kept);
        return;
    }
    if (!mValues) mValues = new DataArray(0);
    mValues->Append(key);
    mValues->Append(std::move(kept));
}

void TypeProps::ClearKeyValue(Symbol key) {
    for (int i = Size() - 1; i >= 0; --i) {
        if (Key(i) != key) continue;
        Unregister(Value(i));
        mValues->Remove(2 * i);
        mValues->Remove(2 * i);
        if (mValues->Size() == 0) Own(nullptr);
        return;
    }
}

void TypeProps::ClearAll() {
    ReleaseObjects();
    Own(nullptr);
}

// Takes over the caller's reference.
void TypeProps::Own(DataArray* values) {
    DataArray* const old = mValues;
    mValues = values;
    if (old) old->Release();
}

TypeProps& TypeProps::operator=(const TypeProps& other) {
    if (this == &other) return *this;
    ClearAll();
    if (other.mValues) mValues = other.mValues->Clone(true, false);
    AddRefObjects();
    return *this;
}

// ---- Elements of array values

DataArray* TypeProps::GetArray(Symbol key, DataArray* typeDef) {
    if (const DataNode* const value = KeyValue(key))
        return value->Type() == kDataArray ? value->LiteralArray() : nullptr;
    const DataArray* const def = typeDef ? typeDef->FindArray(key) : nullptr;
    const DataArray* const standard = def && def->Size() > 1 ? def->Array(1) : nullptr;
    if (!standard) return nullptr;
    SetKeyValue(key, DataNode::Adopt(standard->Clone(true, false)));
    return KeyValue(key)->LiteralArray();
}

void TypeProps::SetArrayValue(Symbol key, int index, const DataNode& value, DataArray* typeDef) {
    DataNode kept(value);
    DataArray* const elements = GetArray(key, typeDef);
    if (!elements || index < 0 || index >= elements->Size()) return;
    Register(kept);
    Unregister(elements->Node(index));
    elements->Node(index) = std::move(kept);
}

void TypeProps::InsertArrayValue(Symbol key, int index, const DataNode& value, DataArray* typeDef) {
    DataNode kept(value);
    DataArray* const elements = GetArray(key, typeDef);
    if (!elements || index < 0 || index > elements->Size()) return;
    Register(kept);
    elements->Insert(index, kept);
}

void TypeProps::RemoveArrayValue(Symbol key, int index, DataArray* typeDef) {
    DataArray* const elements = GetArray(key, typeDef);
    if (!elements || index < 0 || index >= elements->Size()) return;
    Unregister(elements->Node(index));
    elements->Remove(index);
}

// ---- References

void TypeProps::Register(const DataNode& value) {
    ForEachObjectNode(value, [this](const DataNode& node) {
        Yrn::Object* const object = node.LiteralObj();
        if (!object) return;
        mRegistered.push_back(object);
        object->AddRef(this);
    });
}

void TypeProps::Unregister(const DataNode& value) {
    ForEachObjectNode(value, [this](const DataNode& node) { Unregister(node.LiteralObj()); });
}

void TypeProps::Unregister(Yrn::Object* object) {
    const auto entry = std::find(mRegistered.begin(), mRegistered.end(), object);
    if (entry == mRegistered.end()) return;
    mRegistered.erase(entry);
    object->Release(this);
}

void TypeProps::ReleaseObjects() {
    for (Yrn::Object* object : std::exchange(mRegistered, {})) object->Release(this);
}

void TypeProps::AddRefObjects() {
    for (int i = Size() - 1; i >= 0; --i) Register(Value(i));
}

void TypeProps::Replace(Yrn::Object* from, Yrn::Object* to) {
    for (auto left = std::erase(mRegistered, from); left > 0; --left) from->Release(this);
    for (int i = Size() - 1; i >= 0; --i)
        ForEachObjectNode(Value(i), [=, this](DataNode& node) { ReplaceObject(node, from, to); });
}

void TypeProps::ReplaceObject(DataNode& node, Yrn::Object* from, Yrn::Object* to) {
    if (node.LiteralObj() != from) return;
    node = DataNode(to);
    Register(node);
}

// ---- The record

// A proxy stands in two files: its parent's keeps the values marked for that, its own keeps the others. Any
// other object, and a top-level directory, keeps all of them. Answers a new array, or null for none.
DataArray* TypeProps::KeptForFile() const {
    const bool directory = mOwner->DataDir() == dynamic_cast<ObjectDir*>(mOwner);
    const bool topLevel = directory && static_cast<Yrn::Object*>(mOwner->Dir()) == mOwner;
    if (!mValues || !directory || (topLevel && !gLoadingProxyFromDisk)) {
        if (mValues) mValues->AddRef();
        return mValues;
    }
    const DataArray* const typeDef = mOwner->TypeDef();
    if (!typeDef) return nullptr;
    DataArray* kept = new DataArray(0);
    for (int i = 0; i < Size(); ++i) {
        const DataArray* const def = typeDef->FindArray(Key(i));
        if (!def || SavedWithProxy(def) == gLoadingProxyFromDisk) continue;
        kept->Append(Key(i));
        kept->Append(Value(i));
    }
    if (kept->Size() > 0) return kept;
    kept->Release();
    return nullptr;
}

void TypeProps::Save(BinStream& stream) {
    DataArray* const kept = KeptForFile();
    stream << static_cast<const DataArray*>(kept);
    if (kept) kept->Release();
}

void TypeProps::Load(BinStream& stream, bool old) {
    ReleaseObjects();
    DataArray* const typeDef = mOwner->TypeDef();
    const DataThisScope scope(typeDef ? mOwner : gDataThis); // whose directory has the objects that are named
    DataArray* const before = mValues;
    const bool downloaded = FileIsDownloaded(FilePath::sRoot.c_str());
    mValues = DataReadRecord(stream, downloaded ? ScriptTrust::kOutsideRecord : ScriptTrust::kObjectRecord);
    if (mValues && mValues->Size() % 2) mValues->Resize(mValues->Size() - 1);

    // A proxy's own file is read into a directory that already got its marked values from its parent's file:
    // those stay. Old records kept every value in both.
    if (before && gLoadingProxyFromDisk && typeDef) {
        for (int i = 0; i + 1 < before->Size(); i += 2) {
            const Symbol key = before->Node(i).LiteralSym();
            const DataArray* const def = typeDef->FindArray(key);
            if (!old || (def && SavedWithProxy(def))) SetKeyValue(key, before->Node(i + 1), false);
        }
    }
    if (before) before->Release();
    AddRefObjects();
}
