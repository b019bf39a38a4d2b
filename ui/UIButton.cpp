#include "ui/UIButton.h"

#include "core/Record.h"
#include "system/JoypadMsgs.h"
#include "system/User.h"
#include "ui/UI.h"

constexpr int kUIButtonRevision = 0;

const Messages<UIButton> UIButton::kMessages = {
    {"button_down", [](UIButton& button, Args args) { return button.OnMsg(ButtonDownMsg(args.Message())); }}};
const Properties<UIButton> UIButton::kProperties = {};

void UIButton::Init() {
    if (TheUI) TheUI->InitResources(StaticClassName());
    Register<UIButton>();
}

DataNode UIButton::OnMsg(const ButtonDownMsg& press) {
    if (press.GetAction() != kActionConfirm || GetState() != kFocused) return DataNode::Unhandled();
    SendSelect(press.GetUser());
    return DataNode(1);
}

void UIButton::SyncRecord(Record& record) {
    record.Revision(kUIButtonRevision);
    UILabel::SyncRecord(record);
}
