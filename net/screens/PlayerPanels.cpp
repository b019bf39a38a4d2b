#include "net/screens/PlayerPanels.h"

#include "core/Debug.h"
#include "core/Dir.h"
#include "core/MakeString.h"
#include "ui/PanelDir.h"
#include "ui/UIList.h"
#include "ui/UIPanel.h"
#include "ui/UISlider.h"

void PlayerPanels::SetTypeDef(const DataArray* screenType) {
    mPanels = screenType ? screenType->FindArray("player_panels") : nullptr;
    mType = mPanels ? mPanels->FindArray("type") : nullptr;
    mOptions = mPanels ? mPanels->FindArray("options") : nullptr;
    mSlots = DataArrayPtr();
}

void PlayerPanels::ReadSlots() {
    const DataArray* slots = mPanels ? mPanels->FindArray("slots") : nullptr;
    const DataNode value = slots ? slots->Value(1) : DataNode(0);
    mSlots = DataArrayPtr();
    if (value.Type() == kDataArray) mSlots = value.Array();
}

PanelDir* PlayerPanels::FindScene(int slot) const {
    const Symbol name = mPanels->FindSym("panel");
    auto* panel = ObjectDir::sMainDir->Find<UIPanel>(name.Str());
    const char* const place = MakeString("slot%i", slot);
    PanelDir* scene = panel && panel->LoadedDir() ? panel->LoadedDir()->Find<PanelDir>(place) : nullptr;
    if (!scene) TheDebug.Notify(MakeString("%s has no place %s for a player", name, place));
    return scene;
}

DataNode PlayerPanels::Run(Symbol step, Yrn::Object* slot, DataArray* message) const {
    const DataArray* handlers = mOptions && !step.Null() ? mOptions->FindArray(step) : nullptr;
    DataArray* handler = handlers ? handlers->FindArray(message->Sym(1)) : nullptr;
    return handler ? handler->ExecuteScript(1, slot, message, 2) : DataNode::Unhandled();
}

// ---- What players do at other consoles

DataNode MirrorSelect(PanelDir* scene, const char* name) {
    UIComponent* component = scene ? scene->FindComponent(name) : nullptr;
    if (!component) return DataNode::Unhandled();
    component->MockSelect();
    return DataNode(1);
}

DataNode MirrorScroll(PanelDir* scene, const char* name, int selected, int firstShowing) {
    UIComponent* component = scene ? scene->FindComponent(name) : nullptr;
    if (auto* list = dynamic_cast<UIList*>(component))
        list->SetSelected(selected, firstShowing);
    else if (auto* slider = dynamic_cast<UISlider*>(component))
        slider->SetCurrent(selected);
    return scene ? DataNode(1) : DataNode::Unhandled(); // no other component of that name is meant
}
