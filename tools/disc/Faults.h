#pragma once
// What is wrong with a source, said with its file and line. A source with a fault is not built.

#include "core/DataUtl.h"
#include "core/MakeString.h"
#include "core/Object.h"

#include <string>
#include <vector>

// Answers 0, for a command to return.
DataNode Fault(const DataArray* where, const char* what);

// The object whose entry the command stands in; null and a fault when that is of another class.
template <class T> T* CommandTarget(const DataArray* command) {
    T* const target = dynamic_cast<T*>(DataThis());
    if (!target) Fault(command, MakeString("this command belongs in a %s", T::StaticClassName()));
    return target;
}

// For a command whose first arguments are told by their places: one that is missing would read as 0.
template <DataNode (*Command)(DataArray*), int kArguments> DataNode WithArguments(DataArray* command) {
    for (int i = 1; i <= kArguments; ++i)
        if (i >= command->Size() || command->Type(i) == kDataArray)
            return Fault(command, MakeString("this command begins with %d arguments", kArguments));
    return Command(command);
}

// Collects the faults while it lives. Every notice of the engine is one then, and every slip of a script.
class FaultList {
public:
    explicit FaultList(std::string source);
    ~FaultList();
    FaultList(const FaultList&) = delete;

    const std::vector<std::string>& Lines() const { return mLines; }
    void Add(const DataArray* where, const std::string& what); // null: the current FaultPlace

private:
    std::string mSource;
    std::vector<std::string> mLines;
};

// While it lives, faults that do not know their line have happened here.
class FaultPlace {
public:
    explicit FaultPlace(const DataArray* place);
    ~FaultPlace();
    FaultPlace(const FaultPlace&) = delete;

private:
    const DataArray* mOuter;
};
