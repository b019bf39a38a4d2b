#include "ui/ScrollSelect.h"

#include "ui/UIMsgs.h"
#include "ui/Utl.h"

const Messages<ScrollSelect> ScrollSelect::kMessages = {
    {"is_scroll_selected", &ScrollSelect::IsScrollSelected},
    {"reset", &ScrollSelect::Reset},
};
const Properties<ScrollSelect> ScrollSelect::kProperties = {
    {"select_to_scroll", &ScrollSelect::mSelectToScroll}};

bool ScrollSelect::CatchNavAction(JoypadAction action) const {
    return IsScrollSelected() && IsNavAction(action);
}

UIComponent::State ScrollSelect::DrawState(const UIComponent* component) const {
    return mSelectToScroll && IsScrollSelected() ? UIComponent::kSelected : component->GetState();
}

DataNode ScrollSelect::SendScrollSelected(UIComponent* component, User* user) const {
    return TellUI(UIComponentScrollSelectMsg(component, user, IsScrollSelected()));
}

bool ScrollSelect::SelectScrollSelect(UIComponent* component, User* user) {
    if (!mSelectToScroll) return false;
    if (IsScrollSelected())
        Reset();
    else
        Store();
    SendScrollSelected(component, user);
    return true;
}

bool ScrollSelect::RevertScrollSelect(UIComponent* component, User* user, Yrn::Object* handler) {
    if (!IsScrollSelected()) return false;
    const bool changed = SelectedAux() != mStored;
    SetSelectedAux(mStored);
    Reset();
    // The first who answers is enough.
    DataNode answer = DataNode::Unhandled();
    if (changed && handler) answer = handler->Offer(UIComponentScrollMsg(component, user));
    if (answer.Type() == kDataUnhandled) answer = SendScrollSelected(component, user);
    if (changed && answer.Type() == kDataUnhandled) TellUI(UIComponentScrollMsg(component, user));
    return true;
}
