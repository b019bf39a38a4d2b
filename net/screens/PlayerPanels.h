#pragma once
// How a screen with a place for every player is described. Its type names the panel whose scene holds the
// places ("slot0", "slot1" ...), their own type, what each is for, and what happens there by the step that a
// player is at:
//
//     (player_panels
//        (panel matchmaking_panel)
//        (type (ui_join join.grp) (update_names ...))
//        (slots (guitar drum vocals guitar))
//        (options (join (button_down ($user $button $action) ...)) (ready ...)))

#include "core/Object.h"

class PanelDir;
class UIComponent;

class PlayerPanels {
public:
    void SetTypeDef(const DataArray* screenType); // keeps parts of it
    void ReadSlots(); // when the screen enters: what they are for may depend on the mode
    DataArray* SlotType() const { return mType; }
    int NumSlots() const { return mSlots->Size(); }
    Symbol SlotSymbol(int slot) const { return mSlots->Sym(slot); }
    PanelDir* FindScene(int slot) const; // null, with a notice, for one that isn't there

    // Runs the step's handler of the message for a slot; unhandled when there is none.
    DataNode Run(Symbol step, Yrn::Object* slot, DataArray* message) const;

private:
    const DataArray* mPanels = nullptr;
    DataArray* mType = nullptr;
    DataArrayPtr mSlots;
    const DataArray* mOptions = nullptr;
};

// Shows in a player's place what the player did at another console. Unhandled when nothing has that name.
DataNode MirrorSelect(PanelDir* scene, const char* component);
DataNode MirrorScroll(PanelDir* scene, const char* component, int selected, int firstShowing);
