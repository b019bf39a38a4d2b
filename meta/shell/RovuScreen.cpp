#include "meta/shell/RovuScreen.h"

#include "core/Dir.h"
#include "meta/shell/BackgroundDir.h"
#include "meta/shell/EventDialogPanel.h"
#include "meta/shell/HelpBarPanel.h"
#include "meta/shell/RovuUI.h"
#include "meta/shell/UIEventMgr.h"
#include "system/JoypadMsgs.h"
#include "ui/UIComponent.h"
#include "ui/UIMsgs.h"

const Messages<RovuScreen> RovuScreen::kMessages = {};
const Properties<RovuScreen> RovuScreen::kProperties = {};

static UIPanel* BackgroundPanel() { return ObjectDir::sMainDir->TryFind<UIPanel>("background_panel"); }

static bool Switch(RovuScreen& screen, const char* name) {
    const DataNode* const value = screen.TryProperty(name);
    return value && value->Int() != 0;
}

void RovuScreen::Enter(UIScreen* from) {
    TheRovuUI->InitPanels();
    HelpBarPanel* const helpbar = TheRovuUI->GetHelpBar();
    if (helpbar) {
        if (helpbar->GetState() != UIPanel::kUp) helpbar->Enter();
        helpbar->FadeIn();
        const DataArray* const config = TypeDef() ? TypeDef()->FindArray("helpbar") : nullptr;
        if (TypeDef()) helpbar->SetConfig(config ? config->Array(1) : nullptr, TheUI->BottomScreen() == this);
    }
    UIPanel* const background = BackgroundPanel();
    if (background && HasPanel(background)) background->Offer(Message("setup_screen"));
    UIScreen::Enter(from);
}

void RovuScreen::Exit(UIScreen* to) {
    HelpBarPanel* const helpbar = TheRovuUI->GetHelpBar();
    if (helpbar && TheUI->BottomScreen() == this && !Switch(*this, "show_helpbar_during_transition"))
        helpbar->FadeOut();
    ChangeBackgroundView(this, to);
    UIScreen::Exit(to);
}

// At once when the street was not in sight.
void RovuScreen::ChangeBackgroundView(UIScreen* from, UIScreen* to) {
    const UIPanel* const panel = BackgroundPanel();
    auto* const background = panel ? dynamic_cast<BackgroundDir*>(panel->LoadedDir()) : nullptr;
    const DataArray* const type = to ? to->TypeDef() : nullptr;
    const DataArray* const view = type ? type->FindArray("background_view") : nullptr;
    if (!view || !background || !to->HasPanel(panel)) return;
    background->ChangeView(background->TryFind<PanelDir>(view->ForceSym(1).Str()), !from->HasPanel(panel));
}

// ---- Under a dialog

bool RovuScreen::IsEventDialogOnTop() const {
    const EventDialogPanel* const dialog = TheRovuUI->GetEventDialog();
    return TheUI->CurrentScreen() == this && dialog && dialog->GetState() == UIPanel::kUp;
}

bool RovuScreen::InComponentSelect() const {
    if (!IsEventDialogOnTop()) return UIScreen::InComponentSelect();
    const UIComponent* const focus = TheRovuUI->GetEventDialog()->FocusComponent();
    return focus && focus->GetState() == UIComponent::kSelecting;
}

// The screen's own panels hear nothing of what the dialog is asked.
DataNode RovuScreen::Handle(DataArray* message, bool warn) {
    const Symbol type = message->Sym(1);
    const bool forDialog = type == ButtonDownMsg::Type() || type == UIComponentSelectMsg::Type() ||
                           type == UIComponentSelectDoneMsg::Type() ||
                           type == UIComponentFocusChangeMsg::Type();
    if (!forDialog || !TheUIEventMgr->HasActiveDialogEvent()) return UIScreen::Handle(message, warn);
    if (IsEventDialogOnTop()) TheRovuUI->GetEventDialog()->Offer(message);
    return DataNode(1);
}
