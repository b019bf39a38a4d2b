#pragma once
// The script language's array: a counted, shared list of values that remembers the file and line it was read
// from. Script files, the configuration, messages and handlers are all DataArrays; a string or a glob keeps
// its bytes in one. DataArrayPtr holds one array and is never empty-handed.

#include "core/DataNesting.h"
#include "core/DataNode.h"

#include <cstring>

struct Plane;

namespace Yrn {
class Color;
}

class DataArray {
public:
    // A new array has one reference, the caller's.
    explicit DataArray(int size);
    DataArray(const void* bytes, int size); // a byte array, for strings and globs
    DataArray(const DataArray&) = delete;
    DataArray& operator=(const DataArray&) = delete;

    static void* operator new(size_t size);
    static void operator delete(void* memory);

    void AddRef() { ++mRefs; }
    void Release() {
        if (--mRefs == 0) Destroy();
    }
    int Refs() const { return mRefs; }

    // Size and place of origin.
    int Size() const { return mSize > 0 ? mSize : 0; }
    Symbol File() const { return mFile; }
    int Line() const { return mLine; }
    void SetFileLine(Symbol file, int line) {
        mFile = file;
        mLine = line;
    }

    // A string's or glob's bytes; a string's count includes its closing zero.
    const char* Bytes() const { return mSize < 0 ? mBytes : ""; }
    int ByteCount() const { return mSize < 0 ? -mSize : 0; }

    // Nodes. An index outside the array reads the integer 0, and what is written there is lost.
    const DataNode& Node(int i) const { return HasNode(i) ? mNodes[i] : kNoNode; }
    DataNode& Node(int i) { return HasNode(i) ? Editable()[i] : LostNode(); }
    DataNode* begin() { return Editable(); }
    DataNode* end() { return Editable() + Size(); }
    const DataNode* begin() const { return mNodes; }
    const DataNode* end() const { return mNodes + Size(); }

    DataType Type(int i) const { return Node(i).Type(); }
    const DataNode* Evaluate(int i) const { return Node(i).Evaluate(); }
    DataNode Value(int i) const { return Node(i).Value(); }
    int Int(int i) const { return Node(i).Int(); }
    float Float(int i) const { return Node(i).Float(); }
    Symbol Sym(int i) const { return Node(i).Sym(); }
    const char* Str(int i) const { return Node(i).Str(); }
    Symbol ForceSym(int i) const { return Node(i).ForceSym(); }
    DataArray* Array(int i) const { return Node(i).Array(); }
    Yrn::Object* GetObj(int i) const { return Node(i).GetObj(); }
    bool NotNull(int i) const { return Node(i).NotNull(); }
    int LiteralInt(int i) const { return Node(i).LiteralInt(); }
    float LiteralFloat(int i) const { return Node(i).LiteralFloat(); }
    Symbol LiteralSym(int i) const { return Node(i).LiteralSym(); }
    const char* LiteralStr(int i) const { return Node(i).LiteralStr(); }
    DataArray* LiteralArray(int i) const { return Node(i).LiteralArray(); }
    DataArray* Command(int i) const { return Node(i).Command(); }
    DataNode* Var(int i) const { return Node(i).Var(); }

    // Searching. A tag is the first node of a child array: the configuration is made of ((tag value ...)
    // ...). A missing tag gives null.
    DataArray* FindArray(int tag) const;
    DataArray* FindArray(Symbol tag) const;
    DataArray* FindArray(Symbol a, Symbol b) const;
    DataArray* FindArray(Symbol a, Symbol b, Symbol c) const;
    DataArray* FindArray(Symbol a, const char* b) const { return FindArray(a, Symbol(b)); }
    DataArray* FindTagged(const DataNode& tag) const; // by a node's payload, whatever its kind
    // The value behind a tag; out stays as it was when the tag is missing.
    bool FindData(Symbol tag, const char*& out) const;
    bool FindData(Symbol tag, Symbol& out) const;
    bool FindData(Symbol tag, String& out) const;
    bool FindData(Symbol tag, int& out) const;
    bool FindData(Symbol tag, float& out) const;
    bool FindData(Symbol tag, bool& out) const;
    bool FindData(Symbol tag, Plane& out) const;
    bool FindData(Symbol tag, Yrn::Color& out) const;
    // The value behind a tag that is there.
    int FindInt(Symbol tag) const { return Tagged(tag).Int(); }
    float FindFloat(Symbol tag) const { return Tagged(tag).Float(); }
    Symbol FindSym(Symbol tag) const { return Tagged(tag).Sym(); }
    const char* FindStr(Symbol tag) const { return Tagged(tag).Str(); }
    bool Contains(const DataNode& node) const; // some node of the same payload, whatever its kind

    // Editing. Pointers to nodes do not outlive it.
    void Resize(int size);
    void Append(DataNode node);
    void Insert(int i, const DataNode& node);
    void InsertNodes(int i, const DataArray* other);
    void Remove(int i);
    // The last equal integer or string; other kinds are never removed by value.
    void Remove(const DataNode& node);
    void SortNodes(); // numbers by size; texts and objects by name, ignoring case
    DataArray* Clone(bool deep, bool eval) const;

    // Running: as a command, and as the body of a handler (see DataUtl.h).
    DataNode Execute();
    DataNode ExecuteScript(int first, Yrn::Object* object, const DataArray* args, int argOffset);
    // Each node from first on as a command, dropping the results; so many at the end may be left out.
    void ExecuteNodes(int first, int leftOut = 0);

    // Text, in the brackets of the given kind.
    void Print(TextStream& stream, DataType type, bool compact) const;

    // The binary record (DataFile.h). Loading replaces the nodes; a record that is broken, or that holds what
    // its source is not trusted with, fails the stream and leaves none.
    void Save(BinStream& stream) const;
    void Load(BinStream& stream, ScriptTrust trust = ScriptTrust::kOutside, Symbol file = Symbol());
    // The bytes of a string or a glob; they load into an empty array, and only a sound length does.
    void SaveGlob(BinStream& stream, bool isString) const;
    bool LoadGlob(BinStream& stream, bool isString);

private:
    ~DataArray();
    void Destroy();

    bool HasNode(int i) const { return i >= 0 && i < mSize; }
    static DataNode& LostNode();
    DataNode* Editable() {
        mFunction = nullptr;
        return mNodes;
    }
    const DataNode& Tagged(Symbol tag) const;
    void OpenGap(int i, int count);
    DataNode Resolve();

    static const DataNode kNoNode;

    union {
        DataNode* mNodes;
        char* mBytes;
    };
    DataFunc* mFunction = nullptr; // node 0 as of the last run, unless the nodes may have changed since
    Symbol mFile;
    int mSize; // nodes, or minus the number of bytes
    int mRefs = 1;
    int mLine = 0;
    int16_t mSpare = 0;   // carried unchanged through the binary record
    bool mHasRun = false; // so it may be running now, and must outlast the script even if nobody holds it

    friend class ScriptRecordReader;
};

class DataArrayPtr {
public:
    DataArrayPtr() : mArray(new DataArray(0)) {}
    explicit DataArrayPtr(DataArray* array)
        : mArray(array ? array : new DataArray(0)) {} // takes the reference
    DataArrayPtr(const DataArrayPtr& other) : mArray(other.mArray) { mArray->AddRef(); }
    explicit DataArrayPtr(const DataNode& a);
    DataArrayPtr(const DataNode& a, const DataNode& b);
    DataArrayPtr(const DataNode& a, const DataNode& b, const DataNode& c);
    DataArrayPtr(const DataNode& a, const DataNode& b, const DataNode& c, const DataNode& d);
    virtual ~DataArrayPtr() { mArray->Release(); }

    DataArrayPtr& operator=(DataArray* array); // shares the array
    DataArrayPtr& operator=(const DataArrayPtr& other) { return *this = other.mArray; }

    DataArray* Get() const { return mArray; }
    DataArray* operator->() const { return mArray; }
    DataArray& operator*() const { return *mArray; }
    operator DataArray*() const { return mArray; }

private:
    DataArray* mArray;
};

TextStream& operator<<(TextStream& stream, const DataArray* array);

// A command calls its function directly once its name has been looked up.
inline DataNode DataArray::Execute() {
    return mFunction && DataNesting::HasRoom() ? mFunction(this) : Resolve();
}

inline DataNode DataNode::Value() const {
    return mType == kDataCommand ? Pointer<DataArray>()->Execute() : DataNode(*Evaluate());
}

inline bool DataNode::NotNull() const {
    if (mType == kDataCommand) return Pointer<DataArray>()->Execute().LiteralNotNull();
    return Evaluate()->LiteralNotNull();
}

// The commands may change this very array.
inline void DataArray::ExecuteNodes(int first, int leftOut) {
    for (std::ptrdiff_t i = first; i < mSize - leftOut; ++i) {
        if (DataIsCounted(mNodes[i].Type())) mNodes[i].Command()->Execute();
    }
}

inline const char* DataNode::LiteralStr() const {
    if (mType == kDataSymbol) return std::bit_cast<const char*>(mValue);
    return mType == kDataString ? Pointer<DataArray>()->Bytes() : "";
}
inline void DataNode::AddRef() const { Pointer<DataArray>()->AddRef(); }
inline void DataNode::Release() const { Pointer<DataArray>()->Release(); }
