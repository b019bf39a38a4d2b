#pragma once
// Lists the songs that have been chosen for the set, with a place for each that is to come.

#include "core/Object.h"
#include "ui/UIListProvider.h"

class SetlistProvider : public Yrn::Object, public UIListProvider {
    OBJECT_MIXIN(SetlistProvider, "SetlistProvider");

public:
    int NumData() const override;
    Symbol DataSymbol(int data) const override;
    void Text(int showing, int data, UIListLabel* slot, UILabel* label) const override;
    RndMat* Mat(int, int, UIListMesh*) const override { return nullptr; }
};
