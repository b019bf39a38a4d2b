#pragma once
// The functions that scripts call by name. The script system registers its own at start-up, a family a file;
// every subsystem adds more through DataRegisterFunc.

#include "core/DataArray.h"

#include <initializer_list>

void DataRegisterFunc(Symbol name, DataFunc* function); // replaces one of the same name
DataFunc* DataFindFunc(Symbol name);                    // null when there is none
Symbol DataFuncName(DataFunc* function);                // one of its names, or the empty symbol

struct DataNamedFunc {
    const char* name;
    DataFunc* function;
};
void DataRegisterFuncs(std::initializer_list<DataNamedFunc> functions);

void DataInitFuncs();
void DataTermFuncs();

// The families that DataInitFuncs registers beside control flow, variables, quoting and logic.
void DataInitMathFuncs();
void DataInitTextFuncs();
void DataInitArrayFuncs();
void DataInitObjectFuncs();

// For functions that write to an argument, such as {set $x 1} and {+= [score] 10}: the target, a variable or
// a property of the current object, is argument 1 as written. Storing answers the value.
const DataNode* DataTarget(const DataArray* command);
DataNode DataStore(const DataArray* command, DataNode value);
// The same for an argument that can only be a variable, such as the $index of find_elem.
void DataStoreVar(const DataArray* command, int i, const DataNode& value);

// The text of {sprintf format arguments...}, whose format is argument `first`.
DataNode DataFormat(const DataArray* command, int first);
