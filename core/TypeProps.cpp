#include "core/TypeProps.h"

#include "core/DataFile.h"
#include "core/DataUtl.h"
#include "core/Dir.h"
#include "core/FileUtil.h"

namespace {

// Calls visit on every node that can hold a registered object: the value itself, or an array value's
// elements.
template <class Visit> void ForEachObjectNode(DataNode& value, Visit visit) {
    if (value.Type() == kDataObject) {
        visit(value);
    } else if (value.Type() == kDataArray) {
        DataArray* const elements = value.LiteralArray();
        for (int i = elements->Size() - 1; i >= 0; --i) {
            if (elements->Type(i) == kDataObject) visit(elements->Node(i));
        }
    }
}

void ReleaseNode(DataNode& value, ObjRef* ref) {
    ForEachObjectNode(value, [ref](DataNode& node) {
        if (node.LiteralObj()) node.LiteralObj()->Release(ref);
    });
}

void AddRefNode(DataNode& value, ObjRef* ref) {
    ForEachObjectNode(value, [ref](DataNode& node) {
        if (node.LiteralObj()) node.LiteralObj()->AddRef(ref);
    });
}

// A property that a proxy keeps in its parent's file has a third node in its definition.
bool SavedWithProxy(const DataArray* def) { return def->Size() > 2; }

} // namespace

// ---- Whole values ----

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
    if (registerObjects) AddRefNode(kept, this);
    if (DataNode* const old = KeyValue(key)) {
        ReleaseNode(*old, this);
        *old = std::move(kept);
        return;
    }
    if (!mValues) mValues = new DataArray(0);
    const int end = mValues->Size();
    mValues->Resize(end + 2);
    mValues->Node(end) = DataNode(key);
    mValues->Node(end + 1) = std::move(kept);
}

void TypeProps::ClearKeyValue(Symbol key) {
    for (int i = Size() - 1; i >= 0; --i) {
        if (Key(i) != key) continue;
        ReleaseNode(Value(i), this);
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

// ---- Elements of array values ----

DataArray* TypeProps::GetArray(Symbol key, DataArray* typeDef) {
    if (const DataNode* const value = KeyValue(key)) return value->LiteralArray();
    const DataArray* const def = typeDef ? typeDef->FindArray(key, false) : nullptr;
    const DataArray* const standard = def && def->Size() > 1 ? def->Array(1) : nullptr;
    if (!standard) return nullptr;
    SetKeyValue(key, DataNode::Adopt(standard->Clone(true, false)));
    return KeyValue(key)->LiteralArray();
}

void TypeProps::SetArrayValue(Symbol key, int index, const DataNode& value, DataArray* typeDef) {
    DataNode kept(value);
    DataArray* const elements = GetArray(key, typeDef);
    if (!elements || index < 0 || index >= elements->Size()) return;
    AddRefNode(kept, this);
    ReleaseNode(elements->Node(index), this);
    elements->Node(index) = std::move(kept);
}

void TypeProps::InsertArrayValue(Symbol key, int index, const DataNode& value, DataArray* typeDef) {
    DataNode kept(value);
    DataArray* const elements = GetArray(key, typeDef);
    if (!elements || index < 0 || index > elements->Size()) return;
    AddRefNode(kept, this);
    elements->Insert(index, kept);
}

void TypeProps::RemoveArrayValue(Symbol key, int index, DataArray* typeDef) {
    DataArray* const elements = GetArray(key, typeDef);
    if (!elements || index < 0 || index >= elements->Size()) return;
    ReleaseNode(elements->Node(index), this);
    elements->Remove(index);
}

// ---- References ----

void TypeProps::ReleaseObjects() {
    for (int i = Size() - 1; i >= 0; --i) ReleaseNode(Value(i), this);
}

void TypeProps::AddRefObjects() {
    for (int i = Size() - 1; i >= 0; --i) AddRefNode(Value(i), this);
}

void TypeProps::Replace(Yrn::Object* from, Yrn::Object* to) {
    for (int i = Size() - 1; i >= 0; --i)
        ForEachObjectNode(Value(i), [=, this](DataNode& node) { ReplaceObject(node, from, to); });
}

void TypeProps::ReplaceObject(DataNode& node, Yrn::Object* from, Yrn::Object* to) {
    if (node.LiteralObj() != from) return;
    from->Release(this);
    node = DataNode(to);
    if (to) to->AddRef(this);
}

// ---- The record ----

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
        const DataArray* const def = typeDef->FindArray(Key(i), false);
        if (!def || SavedWithProxy(def) == gLoadingProxyFromDisk) continue;
        kept->Insert(kept->Size(), DataNode(Key(i)));
        kept->Insert(kept->Size(), Value(i));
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
    Yrn::Object* const previousThis = typeDef ? DataSetThis(mOwner) : nullptr;
    DataArray* const before = mValues;
    const bool downloaded = FileIsDownloaded(FilePath::sRoot.c_str());
    mValues = DataReadRecord(stream, downloaded ? ScriptTrust::kOutsideRecord : ScriptTrust::kObjectRecord);
    if (mValues && mValues->Size() % 2) mValues->Resize(mValues->Size() - 1);

    // A proxy's own file is read into a directory that already got its marked values from its parent's file:
    // those stay. Old records kept every value in both.
    if (before && gLoadingProxyFromDisk && typeDef) {
        for (int i = 0; i + 1 < before->Size(); i += 2) {
            const Symbol key = before->Node(i).LiteralSym();
            const DataArray* const def = typeDef->FindArray(key, false);
            if (!old || (def && SavedWithProxy(def))) SetKeyValue(key, before->Node(i + 1), false);
        }
    }
    if (before) before->Release();
    if (typeDef) DataSetThis(previousThis);
    AddRefObjects();
}
