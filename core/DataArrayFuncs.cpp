// The script functions that create, read, change and search arrays. Arrays are shared: a change is seen
// through every variable that holds the same one, and only "array" makes a copy.
#include "core/DataFunc.h"
#include "core/DataUtl.h"

#include <algorithm>

namespace {

// What a script may ask for by a number alone.
constexpr int kMaxSize = 1 << 20;

DataNode DataNewArray(DataArray* command) {
    const DataNode x = command->Value(1);
    if (x.Type() == kDataInt) return DataNode::Adopt(new DataArray(std::min(x.LiteralInt(), kMaxSize)));
    if (x.Type() == kDataArray) return DataNode::Adopt(x.LiteralArray()->Clone(true, true));
    return DataNode::Adopt(new DataArray(0));
}

DataNode DataSize(DataArray* command) {
    if (command->Type(1) == kDataProperty) return DataPropertySize(command->LiteralArray(1));
    const DataArray* array = command->Array(1);
    return array ? array->Size() : 0;
}

DataNode DataResize(DataArray* command) {
    int size = std::min(command->Int(2), kMaxSize);
    if (DataArray* array = command->Array(1)) array->Resize(size);
    return 0;
}

// Elements

DataNode DataGetElem(DataArray* command) {
    int i = command->Int(2);
    const DataArray* array = command->Array(1);
    return array ? array->Node(i) : DataNode();
}

DataNode DataSetElem(DataArray* command) {
    DataArrayPtr array = DataHeldArray(command, 1);
    int i = command->Int(2);
    const DataNode value = command->Value(3);
    array->Node(i) = value;
    return value;
}

DataNode DataInsertElem(DataArray* command) {
    DataArrayPtr array = DataHeldArray(command, 1);
    int i = command->Int(2);
    array->Insert(i, command->Value(3));
    return 0;
}

DataNode DataInsertElems(DataArray* command) {
    DataArrayPtr other = DataHeldArray(command, 3);
    int i = command->Int(2);
    if (DataArray* array = command->Array(1)) array->InsertNodes(i, other);
    return 0;
}

DataNode DataRemoveElem(DataArray* command) {
    DataArrayPtr array = DataHeldArray(command, 1);
    array->Remove(command->Value(2));
    return 0;
}

DataNode DataPushBack(DataArray* command) {
    DataArrayPtr array = DataHeldArray(command, 1);
    int last = array->Size();
    array->Resize(last + 1);
    const DataNode value = command->Value(2); // may look at the longer array
    array->Node(last) = value;
    return 0;
}

DataNode DataSort(DataArray* command) {
    if (DataArray* array = command->Array(1)) array->SortNodes();
    return 0;
}

// Searching

// {find_elem array value $index}
DataNode DataFindElem(DataArray* command) {
    DataArrayPtr array = DataHeldArray(command, 1);
    const DataNode value = command->Value(2);
    for (int i = 0; i < array->Size(); ++i) {
        if (!(array->Node(i) == value)) continue;
        DataStoreVar(command, 3, i);
        return 1;
    }
    return 0;
}

DataNode DataContains(DataArray* command) {
    DataArrayPtr array = DataHeldArray(command, 1);
    return array->Contains(command->Value(2)) ? DataNode(1) : DataNode::Unhandled();
}

// {find array tag tag...}: the array found at the end of the way, or unhandled.
DataNode DataFindExists(DataArray* command) {
    DataArrayPtr array = DataHeldArray(command, 1);
    for (int i = 2; i < command->Size(); ++i) {
        const DataNode* tag = command->Evaluate(i);
        if (tag->Type() != kDataInt && tag->Type() != kDataSymbol) continue;
        DataArray* found = array->FindTagged(*tag);
        if (!found) return DataNode::Unhandled();
        array = found;
    }
    return array;
}

DataNode DataFind(DataArray* command) { return DataFindExists(command); }

// {macro_elem NAME i}
DataNode DataMacroElem(DataArray* command) {
    const DataArray* macro = DataGetMacro(command->ForceSym(1));
    int i = command->Size() > 2 ? command->Int(2) : 0;
    return macro ? macro->Node(i) : DataNode();
}

} // namespace

void DataInitArrayFuncs() {
    DataRegisterFuncs({
        {"array", DataNewArray},
        {"size", DataSize},
        {"elem", DataGetElem},
        {"set_elem", DataSetElem},
        {"resize", DataResize},
        {"insert_elem", DataInsertElem},
        {"insert_elems", DataInsertElems},
        {"remove_elem", DataRemoveElem},
        {"push_back", DataPushBack},
        {"sort", DataSort},
        {"find", DataFind},
        {"find_exists", DataFindExists},
        {"find_elem", DataFindElem},
        {"contains", DataContains},
        {"macro_elem", DataMacroElem},
    });
}
