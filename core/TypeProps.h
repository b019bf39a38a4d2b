#pragma once
// The values that one object has set for the properties its type declares. Only values that were set are
// kept; the others read as the type's defaults. Objects among the values are registered with their targets.

#include "core/DataNode.h"
#include "core/ObjRef.h"

#include <vector>

class BinStream;
class DataArray;

class TypeProps : public ObjRef {
public:
    explicit TypeProps(Yrn::Object* owner) : mOwner(owner) {}
    ~TypeProps() override { ClearAll(); }
    TypeProps(const TypeProps&) = delete;
    TypeProps& operator=(const TypeProps& other); // a deep copy; the owner stays

    // Whole values. A value set while reading a record is registered afterwards, by AddRefObjects.
    DataNode* KeyValue(Symbol key) const;
    void SetKeyValue(Symbol key, const DataNode& value, bool registerObjects = true);
    void ClearKeyValue(Symbol key);
    void ClearAll();

    // Elements of array values. The first change gives the object its own copy of the type's default.
    DataArray* GetArray(Symbol key, DataArray* typeDef);
    void SetArrayValue(Symbol key, int index, const DataNode& value, DataArray* typeDef);
    void InsertArrayValue(Symbol key, int index, const DataNode& value, DataArray* typeDef);
    void RemoveArrayValue(Symbol key, int index, DataArray* typeDef);

    int Size() const;
    Symbol Key(int i) const;
    DataNode& Value(int i) const;

    // The record. A proxy's values are split between its parent's file and its own; see the source.
    void Save(BinStream& stream);
    void Load(BinStream& stream, bool old);

    void ReleaseObjects();
    void AddRefObjects();

    Yrn::Object* RefOwner() override { return mOwner; }
    void Replace(Yrn::Object* from, Yrn::Object* to) override;

private:
    DataArray* KeptForFile() const;
    void Own(DataArray* values);
    void Register(const DataNode& value);
    void Unregister(const DataNode& value);
    void Unregister(Yrn::Object* object);
    void ReplaceObject(DataNode& node, Yrn::Object* from, Yrn::Object* to);

    DataArray* mValues = nullptr; // key, value, key, value ...; null while there are none
    Yrn::Object* mOwner;
    // One entry a registration. The values cannot tell: scripts may change an array that they share.
    std::vector<Yrn::Object*> mRegistered;
};
