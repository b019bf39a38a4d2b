#include "core/DataArray.h"

#include "core/Color.h"
#include "core/DataUtl.h"
#include "core/Geo.h"
#include "core/PoolAlloc.h"
#include "core/Str.h"
#include "core/TextStream.h"
#include "platform/CLibrary.h"

#include <algorithm>
#include <memory>

namespace {

int sIndent = 0; // of the array being printed

// Storage grows in steps of a quarter to a half, so that an array filled one by one is seldom moved. The room
// is a function of the size alone and need not be remembered.
int Room(int size) {
    if (size <= 4) return size;
    int step = int(std::bit_floor(unsigned(size - 1))) / 2;
    return (size + step - 1) / step * step;
}

DataNode* AllocNodes(int size) {
    if (size <= 0) return nullptr;
    return static_cast<DataNode*>(MemOrPoolAlloc(Room(size) * int(sizeof(DataNode))));
}

void FreeNodes(DataNode* nodes, int size) {
    if (nodes) MemOrPoolFree(Room(size) * int(sizeof(DataNode)), nodes);
}

// A node may change its address freely; moving it is copying its bytes.
void MoveNodes(DataNode* to, const DataNode* from, int count) {
    if (count > 0)
        std::memmove(static_cast<void*>(to), static_cast<const void*>(from), count * sizeof(DataNode));
}

bool SortsBefore(const DataNode& a, const DataNode& b) {
    switch (a.Type()) {
    case kDataInt:
    case kDataFloat:
        return a.LiteralFloat() < b.LiteralFloat();
    case kDataSymbol:
    case kDataString:
        return stricmp(a.LiteralStr(), b.LiteralStr()) < 0;
    case kDataObject:
        return stricmp(DataObjectName(a.LiteralObj()), DataObjectName(b.LiteralObj())) < 0;
    case kDataArray: {
        const DataArray* other = b.LiteralArray();
        const DataNesting nesting;
        return other && !nesting.TooDeep() &&
               SortsBefore(std::as_const(*a.LiteralArray()).Node(0), other->Node(0));
    }
    default:
        return false;
    }
}

} // namespace

constinit const DataNode DataArray::kNoNode;

DataArray::DataArray(int size) : mNodes(AllocNodes(size)), mSize(std::max(size, 0)) {
    std::uninitialized_value_construct_n(mNodes, mSize);
}

DataArray::DataArray(const void* bytes, int size) : mBytes(nullptr), mSize(-size) {
    if (size <= 0) return;
    mBytes = static_cast<char*>(MemOrPoolAlloc(size));
    std::memcpy(mBytes, bytes, size);
}

DataArray::~DataArray() {
    if (mSize < 0) {
        MemOrPoolFree(-mSize, mBytes);
    } else {
        std::destroy_n(mNodes, mSize);
        FreeNodes(mNodes, mSize);
    }
}

// A command may redefine or delete its own holder. Holding each one while it runs would cost more than most
// commands do, so one that may be running is kept until the outermost script has ended.
void DataArray::Destroy() {
    if (!mHasRun || !DataNesting::Running()) return delete this;
    AddRef();
    DataNesting::ReleaseLater(this);
}

void* DataArray::operator new(size_t size) { return PoolAlloc(int(size), int(size)); }
void DataArray::operator delete(void* memory) { PoolFree(int(sizeof(DataArray)), memory); }

DataNode& DataArray::LostNode() {
    static DataNode& none = *new DataNode;
    none = DataNode();
    return none;
}

DataArray* DataArray::FindTagged(const DataNode& tag) const {
    for (const DataNode& node : *this) {
        if (node.Type() != kDataArray) continue;
        const DataArray* child = node.LiteralArray();
        if (child->mSize > 0 && child->mNodes->Payload() == tag.Payload()) return node.LiteralArray();
    }
    return nullptr;
}

DataArray* DataArray::FindArray(int tag) const { return FindTagged(tag); }
DataArray* DataArray::FindArray(Symbol tag) const { return FindTagged(tag); }

DataArray* DataArray::FindArray(Symbol a, Symbol b) const {
    const DataArray* outer = FindArray(a);
    return outer ? outer->FindArray(b) : nullptr;
}

DataArray* DataArray::FindArray(Symbol a, Symbol b, Symbol c) const {
    const DataArray* outer = FindArray(a, b);
    return outer ? outer->FindArray(c) : nullptr;
}

const DataNode& DataArray::Tagged(Symbol tag) const {
    const DataArray* found = FindArray(tag);
    return found ? found->Node(1) : kNoNode;
}

bool DataArray::FindData(Symbol tag, const char*& out) const {
    const DataArray* found = FindArray(tag);
    if (found) out = found->Str(1);
    return found;
}

bool DataArray::FindData(Symbol tag, Symbol& out) const {
    const DataArray* found = FindArray(tag);
    if (found) out = found->Sym(1);
    return found;
}

bool DataArray::FindData(Symbol tag, String& out) const {
    const DataArray* found = FindArray(tag);
    if (found) out = found->Str(1);
    return found;
}

bool DataArray::FindData(Symbol tag, int& out) const {
    const DataArray* found = FindArray(tag);
    if (found) out = found->Int(1);
    return found;
}

bool DataArray::FindData(Symbol tag, float& out) const {
    const DataArray* found = FindArray(tag);
    if (found) out = found->Float(1);
    return found;
}

bool DataArray::FindData(Symbol tag, bool& out) const {
    const DataArray* found = FindArray(tag);
    if (found) out = found->Int(1) != 0;
    return found;
}

bool DataArray::FindData(Symbol tag, Plane& out) const {
    const DataArray* found = FindArray(tag);
    if (found) out = Plane(found->Float(1), found->Float(2), found->Float(3), found->Float(4));
    return found;
}

bool DataArray::FindData(Symbol tag, Yrn::Color& out) const {
    const DataArray* found = FindArray(tag);
    if (!found) return false;
    float alpha = found->Size() > 4 ? found->Float(4) : 1;
    out.Set(found->Float(1), found->Float(2), found->Float(3), alpha);
    return true;
}

bool DataArray::Contains(const DataNode& node) const {
    return std::any_of(begin(), end(), [&](const DataNode& n) { return n.Payload() == node.Payload(); });
}

// Makes room for count nodes at i. Their memory is not initialised.
void DataArray::OpenGap(int i, int count) {
    int size = mSize + count;
    if (Room(size) == Room(mSize)) {
        MoveNodes(mNodes + i + count, mNodes + i, mSize - i);
    } else {
        DataNode* nodes = AllocNodes(size);
        MoveNodes(nodes, mNodes, i);
        MoveNodes(nodes + i + count, mNodes + i, mSize - i);
        FreeNodes(mNodes, mSize);
        mNodes = nodes;
    }
    mSize = size;
    mSpare = 0;
    mFunction = nullptr;
}

void DataArray::Resize(int size) {
    size = std::max(size, 0);
    if (mSize < 0 || size == mSize) return;
    if (size > mSize) {
        int old = mSize;
        OpenGap(old, size - old);
        std::uninitialized_value_construct_n(mNodes + old, size - old);
        return;
    }
    // What is dropped may be the last holder of things whose end looks at this array: let go of it
    // afterwards.
    DataNode* old = mNodes;
    int oldSize = mSize;
    if (Room(size) != Room(oldSize)) {
        mNodes = AllocNodes(size);
        MoveNodes(mNodes, old, size);
    }
    mSize = size;
    mSpare = 0;
    mFunction = nullptr;
    std::destroy(old + size, old + oldSize);
    if (mNodes != old) FreeNodes(old, oldSize);
}

void DataArray::Append(DataNode node) {
    if (mSize < 0) return;
    OpenGap(mSize, 1);
    new (mNodes + mSize - 1) DataNode(std::move(node));
}

void DataArray::Insert(int i, const DataNode& node) {
    if (mSize < 0 || i < 0 || i > mSize) return;
    DataNode copy = node;
    OpenGap(i, 1);
    new (mNodes + i) DataNode(std::move(copy));
}

void DataArray::InsertNodes(int i, const DataArray* other) {
    if (!other || other->Size() == 0 || mSize < 0 || i < 0 || i > mSize) return;
    if (other == this) {
        DataArrayPtr copy(other->Clone(false, false));
        return InsertNodes(i, copy);
    }
    OpenGap(i, other->mSize);
    std::uninitialized_copy_n(other->mNodes, other->mSize, mNodes + i);
}

void DataArray::Remove(int i) {
    if (!HasNode(i)) return;
    DataNode removed = std::move(mNodes[i]);
    MoveNodes(mNodes + i, mNodes + i + 1, mSize - i - 1);
    new (mNodes + mSize - 1) DataNode;
    Resize(mSize - 1);
}

void DataArray::Remove(const DataNode& node) {
    if (node.Type() != kDataInt && node.Type() != kDataString) return;
    for (int i = Size() - 1; i >= 0; --i) {
        if (mNodes[i].Type() == node.Type() && mNodes[i] == node) return Remove(i);
    }
}

// A merge sort: an array of mixed kinds has no consistent order, and must still end up whole.
void DataArray::SortNodes() { std::stable_sort(begin(), end(), SortsBefore); }

DataArray* DataArray::Clone(bool deep, bool eval) const {
    const DataNesting nesting;
    auto* clone = new DataArray(nesting.TooDeep() ? 0 : Size());
    for (int i = 0; i < clone->mSize; ++i) {
        DataNode& node = clone->mNodes[i];
        node = eval ? *Evaluate(i) : Node(i);
        if (deep && node.Type() == kDataArray) node = DataNode::Adopt(node.LiteralArray()->Clone(deep, eval));
    }
    return clone;
}

void DataArray::Print(TextStream& stream, DataType type, bool compact) const {
    const DataNesting nesting;
    if (nesting.TooDeep()) return;
    const char* brackets = type == kDataArray      ? "()"
                           : type == kDataCommand  ? "{}"
                           : type == kDataProperty ? "[]"
                                                   : "";
    const char open[] = {brackets[0], 0};
    const char* close = *brackets ? brackets + 1 : "";

    bool nested = std::any_of(begin(), end(), [](const DataNode& n) { return DataIsCounted(n.Type()); });
    stream << open;
    if (nested && !compact) {
        stream << "\n";
        sIndent += 3;
        for (const DataNode& node : *this) {
            stream.Space(sIndent);
            node.Print(stream, compact);
            stream << "\n";
        }
        sIndent -= 3;
        stream.Space(sIndent);
    } else {
        for (const DataNode& node : *this) {
            if (&node != mNodes) stream << " ";
            node.Print(stream, compact);
        }
    }
    stream << close;
}

TextStream& operator<<(TextStream& stream, const DataArray* array) {
    if (!array) return stream << "<null>";
    array->Print(stream, kDataArray, false);
    return stream;
}

namespace {

DataArray* ArrayOf(std::initializer_list<const DataNode*> nodes) {
    auto* array = new DataArray(int(nodes.size()));
    std::transform(nodes.begin(), nodes.end(), array->begin(), [](const DataNode* node) { return *node; });
    return array;
}

} // namespace

DataArrayPtr::DataArrayPtr(const DataNode& a) : mArray(ArrayOf({&a})) {}
DataArrayPtr::DataArrayPtr(const DataNode& a, const DataNode& b) : mArray(ArrayOf({&a, &b})) {}
DataArrayPtr::DataArrayPtr(const DataNode& a, const DataNode& b, const DataNode& c)
    : mArray(ArrayOf({&a, &b, &c})) {}
DataArrayPtr::DataArrayPtr(const DataNode& a, const DataNode& b, const DataNode& c, const DataNode& d)
    : mArray(ArrayOf({&a, &b, &c, &d})) {}

DataArrayPtr& DataArrayPtr::operator=(DataArray* array) {
    if (array == mArray) return *this;
    if (array)
        array->AddRef();
    else
        array = new DataArray(0);
    std::exchange(mArray, array)->Release();
    return *this;
}
