#include "ui/PanelDir.h"

#include "core/Contains.h"
#include "core/Record.h"
#include "render/Cam.h"
#include "render/Env.h"
#include "render/Rnd.h"
#include "system/JoypadMsgs.h"
#include "system/PlatformMgr.h"
#include "ui/UI.h"
#include "ui/UIComponent.h"
#include "ui/UIMsgs.h"
#include "ui/UITrigger.h"

#include <algorithm>

namespace {

constexpr int kPanelDirRevision = 7; // 1: the camera; 4: can_end_world; 5 and 6: the editor's panels

// Cleared while a scene that has just loaded takes its first focus: nobody knows it yet.
bool gSendFocusMsg = true;

const Symbol& NoController() {
    static const Symbol sNone("none");
    return sNone;
}

// The component that leads to `to` by one of its links.
template <class Link> UIComponent* FindLink(const ObjPtrList<UIComponent>& components, Link link) {
    const auto found = std::find_if(components.begin(), components.end(), link);
    return found != components.end() ? *found : nullptr;
}

} // namespace

const Messages<PanelDir> PanelDir::kMessages = {
    {"enable", &PanelDir::OnEnable},
    {"disable", &PanelDir::OnDisable},
    {"set_focus",
     [](PanelDir& dir, Args args) { dir.SetFocusComponent(args.Obj<UIComponent>(0), Symbol()); }},
    {"focus_name", [](PanelDir& dir) { return dir.FocusComponent() ? dir.FocusComponent()->Name() : ""; }},
};

const Properties<PanelDir> PanelDir::kProperties = {
    {"cam", &PanelDir::mCam},
    {"can_end_world", &PanelDir::mCanEndWorld},
};

PanelDir::PanelDir() : mFocusComponent(this), mCam(this), mTriggers(this), mComponents(this) {}
PanelDir::~PanelDir() = default;

// ---- Drawing

void PanelDir::SetCam(RndCam* cam) { mCam = cam; }
RndCam* PanelDir::CamOverride() { return mCam ? mCam.Ptr() : TheUI ? TheUI->GetCam() : nullptr; }

void PanelDir::DrawShowing() {
    if (mCanEndWorld && TheRnd) TheRnd->EndWorld();
    if (RndCam* const cam = CamOverride(); cam && cam != RndCam::sCurrent) cam->Select();
    RndEnviron* const env = Environ() || !TheUI ? nullptr : TheUI->GetEnv();
    if (env && env != RndEnviron::sCurrent) env->Select(nullptr);
    RndDir::DrawShowing();
}

// ---- Entering and leaving

void PanelDir::Enter() {
    RndDir::Enter();
    for (auto next = mTriggers.begin(); next != mTriggers.end();) (*next++)->Enter();
    SendTransition("ui_enter", "ui_enter_forward", "ui_enter_back");
}

void PanelDir::Exit() {
    RndDir::Exit();
    SendTransition("ui_exit", "ui_exit_forward", "ui_exit_back");
}

// For the scene itself, not for the component that has the focus.
void PanelDir::SendTransition(Symbol event, Symbol forward, Symbol back) {
    RndDir::Handle(Message(event), false);
    RndDir::Handle(Message(TheUI && TheUI->WentBack() ? back : forward), false);
}

bool PanelDir::AnyTriggerBlocks() const {
    return std::any_of(mTriggers.begin(), mTriggers.end(),
                       [](const UITrigger* trigger) { return trigger->IsBlocking(); });
}

bool PanelDir::Entering() {
    return AnyTriggerBlocks() || std::any_of(mComponents.begin(), mComponents.end(),
                                             [](UIComponent* component) { return component->Entering(); });
}

bool PanelDir::Exiting() {
    return AnyTriggerBlocks() || std::any_of(mComponents.begin(), mComponents.end(),
                                             [](UIComponent* component) { return component->Exiting(); });
}

void PanelDir::PollSelecting() {
    for (auto next = mComponents.begin(); next != mComponents.end();) (*next++)->PollSelecting();
}

// ---- Focus

void PanelDir::AddComponent(UIComponent* component) { mComponents.push_back(component); }

UIComponent* PanelDir::FindComponent(const char* name) { return TryFind<UIComponent>(name); }

void PanelDir::SetFocusComponent(UIComponent* component, Symbol nav) {
    if (component == mFocusComponent) return;
    const ObjPtr<UIComponent> wanted(nullptr, component);
    const ObjPtr<PanelDir> alive(nullptr, this);
    if (gSendFocusMsg) TellUI(UIComponentFocusChangeMsg(component, mFocusComponent, this, nav));
    if (!alive) return;
    // Whoever heard of it may have moved the focus meanwhile.
    if (mFocusComponent && mFocusComponent->GetState() != UIComponent::kDisabled)
        mFocusComponent->SetState(UIComponent::kNormal);
    mFocusComponent = wanted;
    if (mFocusComponent) mFocusComponent->SetState(UIComponent::kFocused);
}

UIComponent* PanelDir::ComponentNav(UIComponent* from, JoypadAction action, JoypadButton button,
                                    Symbol controllerType) const {
    const bool overloaded = TheUI && TheUI->OverloadHorizontalNav(action, button, controllerType);
    UIComponent* to = nullptr;
    if (action == kActionDown) to = from->NavDown();
    if (!to && (action == kActionRight || (action == kActionDown && overloaded))) to = from->NavRight();
    if (!to && action == kActionUp)
        to = FindLink(mComponents, [=](UIComponent* other) { return other->NavDown() == from; });
    if (!to && (action == kActionLeft || (action == kActionUp && overloaded)))
        to = FindLink(mComponents, [=](UIComponent* other) { return other->NavRight() == from; });
    return to;
}

bool PanelDir::PanelNav(JoypadAction action, JoypadButton button, Symbol controllerType) {
    if (!mFocusComponent) return false;
    std::vector<UIComponent*> passed = {mFocusComponent};
    while (UIComponent* const next = ComponentNav(passed.back(), action, button, controllerType)) {
        if (Contains(passed, next)) return false; // a ring
        if (next->GetState() != UIComponent::kDisabled) {
            SetFocusComponent(next, controllerType);
            return true;
        }
        passed.push_back(next);
    }
    return false;
}

void PanelDir::EnableComponent(UIComponent* component, RequestFocus request) {
    if (!component) return;
    if (component->GetState() == UIComponent::kDisabled) component->SetState(UIComponent::kNormal);
    if (request == kTakeFocus || (request == kFocusIfNone && !mFocusComponent))
        SetFocusComponent(component, Symbol());
}

void PanelDir::DisableComponent(UIComponent* component, JoypadAction action) {
    if (!component) return;
    const ObjPtr<UIComponent> kept(nullptr, component);
    if (component == mFocusComponent) {
        const bool moved = PanelNav(action == -1 ? kActionDown : action, kPadNoButton, NoController());
        if (!moved && action == -1) PanelNav(kActionUp, kPadNoButton, NoController());
        if (kept && component == mFocusComponent) mFocusComponent = nullptr;
    }
    if (kept) component->SetState(UIComponent::kDisabled);
}

void PanelDir::OnEnable(Args args) {
    EnableComponent(args.Obj<UIComponent>(0), RequestFocus(args.Int(1, kNoFocus)));
}

void PanelDir::OnDisable(Args args) {
    DisableComponent(args.Obj<UIComponent>(0), JoypadAction(args.Int(1, -1)));
}

// ---- Messages

DataNode PanelDir::Handle(DataArray* message, bool warn) {
    const ObjPtr<PanelDir> alive(nullptr, this);
    const Message kept(message);
    DataNode answer = RndDir::Handle(message, false);
    if (answer.Type() != kDataUnhandled || !alive) return answer;
    if (message->Sym(1) == ButtonDownMsg::Type())
        answer = OnMsg(ButtonDownMsg(message));
    else if (mFocusComponent)
        answer = mFocusComponent->Offer(message);
    if (answer.Type() != kDataUnhandled || !alive) return answer;
    return Yrn::Object::Unanswered(message, warn);
}

DataNode PanelDir::OnMsg(const ButtonDownMsg& press) {
    if (ThePlatformMgr.IsControllerOverflow() || ThePlatformMgr.IsHomeMenuShown()) return DataNode(1);
    if (mFocusComponent) {
        const ObjPtr<PanelDir> alive(nullptr, this);
        const DataNode answer = mFocusComponent->Offer(press);
        if (answer.Type() != kDataUnhandled || !alive) return answer;
    }
    const Symbol controllerType = JoypadControllerTypePadNum(press.GetPadNum());
    return PanelNav(press.GetAction(), press.GetButton(), controllerType) ? DataNode(0)
                                                                          : DataNode::Unhandled();
}

// ---- Its contents

void PanelDir::SyncObjects() {
    RndDir::SyncObjects();
    mComponents.clear();
    for (ObjDirItr<UIComponent> component(this, true); component; ++component) AddComponent(component);
    mTriggers.clear();
    for (ObjDirItr<UITrigger> trigger(this, true); trigger; ++trigger) {
        mTriggers.push_back(trigger);
        trigger->CheckAnims();
    }
    if (mFocusComponent || mComponents.empty()) return;
    gSendFocusMsg = false;
    SetFocusComponent(mComponents.front(), Symbol());
    gSendFocusMsg = true;
}

// It may be dying, and then only its base is left.
void PanelDir::RemovingObject(Yrn::Object* object) {
    if (const auto at = mTriggers.find(object); at != mTriggers.end()) mTriggers.erase(at);
    if (const auto at = mComponents.find(object); at != mComponents.end()) mComponents.erase(at);
    if (object == mFocusComponent.Object()) {
        mFocusComponent = nullptr;
        if (!mComponents.empty()) SetFocusComponent(mComponents.front(), Symbol());
    }
    RndDir::RemovingObject(object);
}

// ---- The record

void PanelDir::Save(BinStream& stream) {
    stream << kPanelDirRevision;
    RndDir::Save(stream);
    if (OwnsRecord()) stream << mCam;
    stream << mCanEndWorld << mFrontPanels << mBackPanels << mShowEditModePanels;
}

void PanelDir::PreLoad(BinStream& stream) {
    Record record(stream, Record::kLoad);
    const int revision = record.Revision(kPanelDirRevision);
    RndDir::PreLoad(stream);
    PushRev(revision);
}

void PanelDir::PostLoad(BinStream& stream) {
    const int revision = PopRev();
    RndDir::PostLoad(stream);
    Record record(stream, Record::kLoad);
    if (revision > 0 && OwnsRecord()) {
        mCam.Load(stream, true, this);
        if (revision == 2) record.Skip<Symbol>();
    }
    if (revision > 3) record(mCanEndWorld);
    if (revision > 4) record(mFrontPanels, mBackPanels);
    if (revision > 5) record(mShowEditModePanels);
    SyncEditModePanels();
}

void PanelDir::Copy(const Yrn::Object* from, CopyType type) {
    RndDir::Copy(from, type);
    const auto* other = dynamic_cast<const PanelDir*>(from);
    if (!other) return;
    mCam = other->mCam;
    mCanEndWorld = other->mCanEndWorld;
    mFrontPanels = other->mFrontPanels;
    mBackPanels = other->mBackPanels;
    mShowEditModePanels = other->mShowEditModePanels;
    SyncEditModePanels();
}
