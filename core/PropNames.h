#pragma once
// Which properties an object shows and which messages it answers, for tests and tools that go through them all.

#include "core/DataArray.h"

#include <vector>

// What a path of properties can go on with; the object's own properties when it is empty. Plain values and
// lists name nothing.
std::vector<Symbol> PropertyNames(Yrn::Object& object, const DataArray& path);

std::vector<Symbol> MessageNames(Yrn::Object& object);

// Whoever resolves names calls this with each one that it knows when it is asked for the empty name.
void OfferName(Symbol name);
