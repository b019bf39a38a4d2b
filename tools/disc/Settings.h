#pragma once
// How a scene's text sets properties and writes colours, for the commands that do the same.

#include "core/Color.h"
#include "core/DataNode.h"
#include "core/Geo.h"

// Sets it, and reports a fault where the property is missing or does not take such a value.
void SetChecked(Yrn::Object& object, DataArray* path, const DataNode& value);

// A (property value ...) of an object's entry.
void ApplySetting(Yrn::Object& object, const DataArray& setting);

// Three numbers in a row.
Vector3 ReadPoint(const DataArray& array, int first = 0);

// "RRGGBB" or "RRGGBBAA"
bool IsColor(const char* text);
Yrn::Color ReadColor(const char* digits);
