#include "core/Args.h"

#include "core/DataUtl.h"

void Args::ExecuteForEach(int i, const std::vector<ObjectId>& objects) const {
    DataNode* const variable = Has(i) ? Literal(i).Var() : nullptr;
    if (!variable) return;
    DataPushVar(variable);
    for (const ObjectId object : objects) {
        if (object != ObjectId() && !object) continue; // it was somebody, and died
        *variable = DataNode(object);
        mMessage->ExecuteNodes(kFirst + i + 1);
    }
    DataPopVar();
}
