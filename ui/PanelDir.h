#pragma once
// The scene of a panel: what it draws, the components that the player can reach, and its triggers. It owns
// the focus among the components and moves it along their links: each names its neighbours to the right and
// below, and the ways left and up are those links backwards.
//
// Entering and leaving, it tells itself "ui_enter" and "ui_exit", and then whether that was forward or back
// ("ui_enter_forward", "ui_exit_back" and so on), for its script and its triggers.

#include "render/Dir.h"
#include "system/Joypad.h"

class ButtonDownMsg;
class RndCam;
class UIComponent;
class UITrigger;

class PanelDir : public RndDir {
    OBJECT_CLASS(PanelDir, "PanelDir", RndDir);

public:
    PanelDir();
    ~PanelDir() override;

    // Drawn with its own camera, or the interface's.
    RndCam* CamOverride() override;
    RndCam* Cam() const { return mCam; } // its own, or null
    void SetCam(RndCam* cam);
    void DrawShowing() override;

    // A screen waits while one of its components shows a selection or a trigger wants to play to its end.
    void Enter() override;
    void Exit() override;
    virtual bool Entering();
    virtual bool Exiting();
    void PollSelecting(); // the selections go on while nothing else is polled

    // ---- Focus

    virtual UIComponent* FocusComponent() { return mFocusComponent; }
    virtual UIComponent* FindComponent(const char* name);
    // `nav` says what moved it: see UIComponentFocusChangeMsg.
    virtual void SetFocusComponent(UIComponent* component, Symbol nav);
    // To the next component that isn't disabled in that direction; false when there is none.
    bool PanelNav(JoypadAction action, JoypadButton button, Symbol controllerType);
    UIComponent* ComponentNav(UIComponent* from, JoypadAction action, JoypadButton button,
                              Symbol controllerType) const;

    enum RequestFocus { kNoFocus, kFocusIfNone, kTakeFocus };
    void AddComponent(UIComponent* component);
    void EnableComponent(UIComponent* component, RequestFocus request);
    // The focus moves on in the direction of the action, or down and else up without one (-1).
    void DisableComponent(UIComponent* component, JoypadAction action);

    // ---- As an object

    // Its script and triggers, then the component that has the focus; a direction moves it.
    DataNode Handle(DataArray* message, bool warn) override;
    void SyncObjects() override;
    void RemovingObject(Yrn::Object* object) override;
    void Save(BinStream& stream) override;
    void PreLoad(BinStream& stream) override;
    void PostLoad(BinStream& stream) override;
    void Copy(const Yrn::Object* from, CopyType type) override;

protected:
    void SendTransition(Symbol event, Symbol forward, Symbol back);

private:
    DataNode OnMsg(const ButtonDownMsg& press);
    void OnEnable(Args args);
    void OnDisable(Args args);
    bool AnyTriggerBlocks() const;
    void SyncEditModePanels() {} // an editor would load them; the game only keeps their names

    ObjPtr<UIComponent> mFocusComponent;
    ObjPtr<RndCam> mCam;
    ObjPtrList<UITrigger> mTriggers;
    ObjPtrList<UIComponent> mComponents;
    bool mCanEndWorld = true; // what follows is drawn over the finished world

    // For the editor, which shows other panels beside this one.
    std::vector<FilePath> mFrontPanels, mBackPanels;
    bool mShowEditModePanels = false;
};
