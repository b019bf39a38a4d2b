#include "ui/UISlider.h"

#include "core/Interp.h"
#include "core/Record.h"
#include "render/Dir.h"
#include "system/JoypadMsgs.h"
#include "system/User.h"
#include "ui/UI.h"
#include "ui/UIMsgs.h"
#include "ui/Utl.h"

constexpr int kUISliderRevision = 1; // 0: without select_to_scroll

const Messages<UISlider> UISlider::kMessages = {
    {"button_down", [](UISlider& slider, Args args) { return slider.OnMsg(ButtonDownMsg(args.Message())); }},
    {"current", &UISlider::Current},
    {"num_steps", &UISlider::NumSteps},
    {"frame", &UISlider::Frame},
    {"set_num_steps", &UISlider::SetNumSteps},
    {"set_current", &UISlider::SetCurrent},
    {"set_frame", &UISlider::SetFrame},
    {"store", [](UISlider& slider) { slider.Store(); }},
    {"undo",
     [](UISlider& slider, Args args) { slider.RevertScrollSelect(&slider, args.Obj<User>(0), nullptr); }},
    {"undo_handled_by",
     [](UISlider& slider, Args args) { slider.RevertScrollSelect(&slider, args.Obj<User>(0), args.Obj(1)); }},
    {"confirm", [](UISlider& slider) { slider.Reset(); }},
};
const Properties<UISlider> UISlider::kProperties = {};

void UISlider::Init() {
    if (TheUI) TheUI->InitResources(StaticClassName());
    Register<UISlider>();
}

// ---- The value

void UISlider::SetCurrent(int step) {
    if (step >= 0 && step < mNumSteps) mCurrent = step;
}

void UISlider::SetNumSteps(int count) {
    if (count > 0) mNumSteps = count;
}

void UISlider::SetFrame(float frame) { mCurrent = Truncate(frame * (mNumSteps - 1) + 0.5f); }

// ---- Buttons

bool UISlider::Navigate(const ButtonDownMsg& press) {
    if (!CanScroll()) return false;
    const Symbol controllerType = JoypadControllerTypePadNum(press.GetPadNum());
    int steps = ScrollDirection(press, controllerType, mVertical);
    if (steps == 0) return CatchNavAction(press.GetAction());
    if (mVertical) steps = -steps; // up is more
    if (mCurrent + steps >= 0 && mCurrent + steps < mNumSteps) {
        SetCurrent(mCurrent + steps);
        TellUI(UIComponentScrollMsg(this, press.GetUser()));
    }
    return true;
}

DataNode UISlider::OnMsg(const ButtonDownMsg& press) {
    const JoypadAction action = press.GetAction();
    const bool answered = Navigate(press) ||
                          (action == kActionConfirm && SelectScrollSelect(this, press.GetUser())) ||
                          (action == kActionCancel && RevertScrollSelect(this, press.GetUser(), nullptr));
    return answered ? DataNode(1) : DataNode::Unhandled();
}

// ---- On screen

void UISlider::Enter() {
    UIComponent::Enter();
    Reset();
}

void UISlider::Update() {
    UIComponent::Update();
    if (TypeDef()) TypeDef()->FindData("vertical", mVertical);
}

RndDir* UISlider::SyncSlider() {
    RndDir* const dir = ResourceDir();
    if (!dir) return nullptr;
    dir->SetFrame(Frame(), 1);
    dir->SetWorldXfm(WorldXfm());
    return dir;
}

void UISlider::DrawShowing() {
    RndDir* const dir = SyncSlider();
    if (!dir) return;
    UpdateMeshes(DrawState(this));
    dir->DrawShowing();
}

RndDrawable* UISlider::CollideShowing(const Segment& segment, float& distance, Plane& plane) {
    RndDir* const dir = SyncSlider();
    return dir && dir->CollideShowing(segment, distance, plane) ? this : nullptr;
}

int UISlider::CollidePlane(const Plane& plane) {
    RndDir* const dir = SyncSlider();
    return dir ? dir->CollidePlane(plane) : 0;
}

// ---- The record

void UISlider::SyncRecord(Record& record) {
    const int revision = record.Revision(kUISliderRevision);
    UIComponent::SyncRecord(record);
    if (revision > 0) record(mSelectToScroll);
}

void UISlider::Copy(const Yrn::Object* from, CopyType type) {
    UIComponent::Copy(from, type);
    if (const auto* other = dynamic_cast<const UISlider*>(from)) CopySettings(*other);
}
