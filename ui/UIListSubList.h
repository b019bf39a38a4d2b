#pragma once
// A list for every row of a list.

#include "ui/UIList.h"
#include "ui/UIListSlot.h"

class UIListSubList : public UIListSlot {
    OBJECT_CLASS(UIListSubList, "UIListSubList", UIListSlot);
    OBJECT_RECORD(UIListSubList, 0, UIListSlot);

public:
    UIListSubList();
    ~UIListSubList() override;

    std::unique_ptr<UIListSlotElement> CreateElement(UIList* list) override;
    RndTransformable* RootTrans() override;
    UIList* SubList(int display) override; // null for one without rows: nothing could be selected there

private:
    ObjPtr<UIList> mList{this};
};
