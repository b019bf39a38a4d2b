#include "ui/Utl.h"

#include "core/ObjPtr.h"
#include "ui/UI.h"

int ScrollDirection(const ButtonDownMsg& press, Symbol controllerType, bool vertical) {
    const JoypadAction action = press.GetAction();
    if (!vertical && TheUI && TheUI->OverloadHorizontalNav(action, press.GetButton(), controllerType)) {
        if (action == kActionUp) return -1;
        if (action == kActionDown) return 1;
    }
    if (action == (vertical ? kActionUp : kActionLeft)) return -1;
    return action == (vertical ? kActionDown : kActionRight);
}

int PageDirection(JoypadAction action) { return (action == kActionPageDown) - (action == kActionPageUp); }

bool IsNavAction(JoypadAction action) { return action >= kActionUp && action <= kActionLeft; }

void ForeachObject(const DataArray* message, const std::vector<Yrn::Object*>& objects) {
    DataNode* const variable = message->Size() > 2 ? message->Var(2) : nullptr;
    if (!variable) return;
    // The commands may delete any of them.
    std::vector<ObjPtr<Yrn::Object>> left;
    for (Yrn::Object* object : objects) left.emplace_back(nullptr, object);
    const DataNode saved = *variable;
    for (const auto& object : left) {
        if (!object) continue;
        *variable = DataNode(object.Ptr());
        for (int i = 3; i < message->Size(); ++i) message->Evaluate(i);
    }
    *variable = saved;
}
