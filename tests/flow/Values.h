#pragma once
// Properties as tests name and show them.
#include "core/DataArray.h"
#include "core/Object.h"

#include <string>

inline std::string TextOf(const DataNode& value) {
    switch (value.Type()) {
    case kDataInt:
        return std::to_string(value.LiteralInt());
    case kDataFloat:
        return std::to_string(value.LiteralFloat());
    case kDataSymbol:
        return value.LiteralSym().Str();
    case kDataObject:
        return SafeName(value.LiteralObj());
    case kDataArray: {
        std::string text;
        for (const DataNode& node : *value.LiteralArray()) text += (text.empty() ? "(" : " ") + TextOf(node);
        return text + ")";
    }
    default:
        return value.LiteralStr();
    }
}

// The path of what lies inside
inline DataArrayPtr Longer(const DataArray& path, const DataNode& node) {
    const DataArrayPtr longer(path.Clone(false, false));
    longer->Append(node);
    return longer;
}
