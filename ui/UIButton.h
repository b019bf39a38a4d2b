#pragma once
// A label that can be pressed: confirm picks it.

#include "ui/UILabel.h"

class ButtonDownMsg;

class UIButton : public UILabel {
    OBJECT_CLASS(UIButton, "UIButton", UILabel);

public:
    static void Init();
    void SyncRecord(Record& record) override;

protected:
    DataNode OnMsg(const ButtonDownMsg& press);
};
