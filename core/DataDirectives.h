#pragma once
// Carries out the directives and macros of one script file while it is read, from text or from its compiled
// form. The reader hands over every node in turn; what is left of them goes into the array that it fills.

#include "core/DataArray.h"

#include <vector>

class DataDirectives {
public:
    // Included and merged files are named relative to this one.
    explicit DataDirectives(Symbol file) : mFile(file) {}

    static bool IsDirective(DataType type);
    static bool IsConditional(DataType type);
    static bool TakesBody(DataType type) { return type == kDataDefine || type == kDataAutorun; }

    // Outside an active section only conditional directives count. Sections that stay open end with the file.
    bool Active() const;

    // A value; the name of a macro stands for the macro's nodes.
    void Append(DataArray* array, DataNode node) const;
    // `body` is the array behind a directive that takes one.
    void CarryOut(DataArray* array, const DataNode& directive, DataArray* body);

private:
    DataArray* ReadEmbeddedFile(const char* name) const;

    const Symbol mFile;
    std::vector<bool> mConditional; // the open sections: whether each is active
};
