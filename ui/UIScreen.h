#pragma once
// One screen: panels that load, enter, run and leave together. One of them has the focus and gets what the
// screen's own script doesn't answer. A panel that the next screen uses as well stays up across the change.
//
// What a screen does stands in its type:
//
//     (song_screen
//        (panels background_panel (help_panel (active 0)) song_panel)
//        (focus song_panel)
//        (back main_screen)
//        (enter ...) (component_select ...))

#include "core/ObjPtrList.h"
#include "ui/UIPanel.h"

class ButtonDownMsg;
class TextStream;

class UIScreen : public Yrn::Object {
    OBJECT_CLASS(UIScreen, "UIScreen");

public:
    ~UIScreen() override;

    // ---- Its way, step by step, as the UI manager leads it

    virtual void LoadPanels();
    bool CheckIsLoaded(); // finishes what has loaded
    bool IsLoaded() const;
    virtual void Enter(UIScreen* from);
    virtual bool Entering();
    virtual void Poll();
    virtual void Draw();
    virtual void Exit(UIScreen* to); // which begins to load
    virtual bool Exiting();
    virtual void UnloadPanels();
    virtual bool Unloading();

    // ---- Panels

    struct PanelRef {
        explicit PanelRef(Yrn::Object* owner) : mPanel(owner) {}
        ObjPtr<UIPanel> mPanel;
        bool mActive = true;     // entered, polled and drawn
        bool mAlwaysLoad = true; // otherwise only used while another screen has it loaded
        bool mUsed = false;      // it was loaded for this screen
        bool mHeld = false;      // the load before that one is still to be released
        bool Runs() const { return mActive && mUsed && mPanel; }
    };
    const ObjVector<PanelRef>& Panels() const { return mPanels; }
    bool HasPanel(const UIPanel* panel) const;
    bool Uses(const UIPanel* panel) const; // it is up because of this screen, too
    bool AllPanelsDown() const;
    UIPanel* FocusPanel() const { return mFocusPanel; }
    void SetFocusPanel(UIPanel* panel);

    void SetShowing(bool showing) { mShowing = showing; }
    void ReenterScreen();
    virtual bool InComponentSelect() const;
    void Print() override;
    virtual void Print(TextStream& stream);

    // Its own messages, its script, the focus panel; a cancel that nobody wanted goes back.
    DataNode Handle(DataArray* message, bool warn) override;
    void SetTypeDef(DataArray* def) override;

private:
    void AddPanel(const DataNode& entry);
    // The panels that run on this screen, whatever their handlers do to it.
    template <class F> void ForRunningPanels(F function);
    template <class F> bool AnyRunningPanel(F test) const;
    bool StaysUp(const PanelRef& ref, UIScreen* to) const;
    void ReleaseHeldPanels();
    void ForeachPanel(Args args);
    void OnMsg(const ButtonDownMsg& press);

    static UIScreen* sUnloadingScreen; // was left last: its panels may still be on their way out

    ObjVector<PanelRef> mPanels{this};
    ObjPtr<UIPanel> mFocusPanel{this};
    DataArray* mBack = nullptr; // part of the type
    bool mShowing = true;
};
