#pragma once
// A text for every row of a list.

#include "ui/UILabel.h"
#include "ui/UIListSlot.h"

class UIListLabel : public UIListSlot {
    OBJECT_CLASS(UIListLabel, "UIListLabel", UIListSlot);
    OBJECT_RECORD(UIListLabel, 0, UIListSlot);

public:
    UIListLabel();
    ~UIListLabel() override;

    std::unique_ptr<UIListSlotElement> CreateElement(UIList* list) override;
    RndTransformable* RootTrans() override;

private:
    ObjPtr<UILabel> mLabel{this};
    String mDefaultText;
};
