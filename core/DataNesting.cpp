#include "core/DataNesting.h"

#include "core/DataArray.h"
#include "core/Debug.h"

#include <vector>

// Made when the first array is kept, and gone again with the outermost level.
static constinit thread_local std::vector<DataArray*>* tKept = nullptr;

void DataNesting::ReleaseLater(DataArray* array) {
    if (!tKept) tKept = new std::vector<DataArray*>;
    tKept->push_back(array);
}

void DataNesting::End() {
    sRunning = false;
    sStackLimit = kNoRoom;
    if (!tKept) return;
    for (DataArray* array : *tKept) array->Release();
    delete std::exchange(tKept, nullptr);
}

bool DataNesting::GiveUp() {
    if (std::exchange(sStackLimit, kNoRoom) != kNoRoom) TheDebug.Fail("A script calls itself without end");
    return true;
}
