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

// The array of an argument, kept while more is evaluated; an empty one for any other value.
DataArrayPtr DataHeldArray(const DataArray* command, int i);
// Gives a value to an argument that is a variable, such as the $index of find_elem.
void DataStoreVar(const DataArray* command, int i, const DataNode& value);

// The text of {sprintf format arguments...}, whose format is node `first`.
DataNode DataFormat(const DataArray* command, int first);
