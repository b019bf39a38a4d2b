#include "core/PropNames.h"

#include "core/Contains.h"
#include "core/Msg.h"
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

std::vector<Symbol> MessageNames(Yrn::Object& object) {
    std::vector<Symbol> names;
    sNames = &names;
    object.Offer(Message(Symbol()));
    sNames = nullptr;
    return names;
}

void OfferName(Symbol name) {
    if (sNames && !Contains(*sNames, name)) sNames->push_back(name);
}
