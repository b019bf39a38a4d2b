#pragma once
// The functions that script commands call by name. The script system registers its own at start-up; every
// subsystem adds more through DataRegisterFunc.

#include "core/DataArray.h"

void DataRegisterFunc(Symbol name, DataFunc* function); // replaces one of the same name
DataFunc* DataFindFunc(Symbol name);                    // null when there is none
Symbol DataFuncName(DataFunc* function);                // one of its names, or the empty symbol

void DataInitFuncs();
void DataTermFuncs();
