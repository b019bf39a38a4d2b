#include "core/PropNames.h"

#include "core/Contains.h"
#include "core/Object.h"

static std::vector<Symbol>* sNames = nullptr;

std::vector<Symbol> PropertyNames(Yrn::Object& object, const DataArray& path) {
    const DataArrayPtr asked(new DataArray(path.Size() + 1));
    for (int i = 0; i < path.Size(); ++i) asked->Node(i) = path.Node(i);
    asked->Node(path.Size()) = DataNode(Symbol());
    std::vector<Symbol> names;
    DataNode unused;
    sNames = &names;
    object.SyncProperty(unused, asked, 0, kPropGet);
    sNames = nullptr;
    return names;
}

void OfferPropertyName(Symbol name) {
    if (sNames && !Contains(*sNames, name)) sNames->push_back(name);
}
