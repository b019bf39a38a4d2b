#pragma once
// The one manager of screens. It moves from screen to screen through transitions that may take many frames,
// keeps those that lie beneath the current one, and is where every button press and every message of the
// interface begins its way: a filter that holds input back during a transition, the manager's own messages,
// its script (the block "ui" of the configuration), the current screen.
//
// The program has a single one, named "ui" for scripts.

#include "core/ObjPtrList.h"
#include "core/Timer.h"
#include "system/Joypad.h"

#include <memory>
#include <vector>

class JoypadClient;
class RndCam;
class RndEnviron;
class UIComponent;
class UIPanel;
class UIResource;
class UIScreen;

class UIManager : public virtual Yrn::Object {
    OBJECT_MIXIN(UIManager, "UIManager");

public:
    // A going-to waits for the new screen's panels and for the old one to leave; then the new one is current
    // and enters. A pop waits for the top screen to leave.
    enum TransitionState { kTransitionNone, kTransitionTo, kTransitionEnter, kTransitionPop };

    UIManager();
    ~UIManager() override;

    virtual void Init();
    virtual void Terminate();
    static void RegisterClasses(); // of everything that stands on screens
    virtual void Poll();           // once a frame
    virtual void Draw();

    // ---- Screens. `force` also leaves and enters the screen that is current already.

    virtual void GotoScreen(UIScreen* screen, bool force, bool back);
    // Over the current screen, which stays as it is.
    virtual void PushScreen(UIScreen* screen);
    // Back to the screen below, and from there to another one if wanted.
    virtual void PopScreen(UIScreen* screen);
    // To the screen, whatever is going on.
    virtual void ResetScreen(UIScreen* screen);
    void CancelTransition();

    UIScreen* CurrentScreen() const { return mCurrentScreen; }
    // Where a transition leads; once the new screen enters, the one that was left.
    UIScreen* TransitionScreen() const { return mTransitionScreen; }
    UIScreen* BottomScreen() const;
    UIPanel* FocusPanel() const;
    UIComponent* FocusComponent() const;
    TransitionState GetTransitionState() const { return mTransitionState; }
    bool InTransition() const { return mTransitionState != kTransitionNone; }
    bool WentBack() const { return mWentBack; } // whether the latest transition leads back
    bool InComponentSelect() const;             // a pick is being shown, which holds input back as well
    // Whether a screen beneath the current one shows the panel.
    bool IsUsedBelow(const UIPanel* panel) const;

    // What the game's own manager may say about it.
    virtual bool IsBlockingTransition() { return false; }
    virtual bool IsTimelineResetAllowed() const { return true; }

    // ---- Input

    DataNode Handle(DataArray* message, bool warn) override;
    void UseJoypad(bool use, bool autoRepeat);
    // Whether up and down also move horizontal controls: those of a strum bar do, those of a plain d-pad
    // don't.
    bool OverloadHorizontalNav(JoypadAction action, JoypadButton button, Symbol controllerType) const;
    bool GetHomeMenuAllowed() const;

    // ---- What scenes and components share

    RndCam* GetCam() const { return mCam; }
    RndEnviron* GetEnv() const { return mEnv; }
    bool DefaultAllowEditText() const { return mDefaultAllowEditText; }
    bool LowFrameRate() const { return mLowFrameRate; } // films may use more of each frame

    // The looks that the types of a component class name.
    void InitResources(Symbol className);
    std::shared_ptr<UIResource> FindResource(const DataArray* typeDef) const;
    std::shared_ptr<UIResource> Resource(const UIComponent* component) const;

protected:
    void GotoScreenImpl(UIScreen* screen, bool force, bool back);

private:
    void ReadSettings();
    void MakeCamAndEnv();

    void PollTransitionTo();
    void PollTransitionPop();
    void PollTransitionEnter();
    void StartClock();

    bool BlockHandlerDuringTransition(Symbol name, DataArray* message) const;
    DataNode OnGotoScreen(Args args);
    DataNode OnGoBackScreen(Args args);
    DataNode OnIsResource(Args args);
    void OnForeachScreen(Args args);

    TransitionState mTransitionState = kTransitionNone;
    bool mWentBack = false;
    ObjPtrList<UIScreen> mPushedScreens; // bottom first
    std::unique_ptr<JoypadClient> mJoypadClient;
    ObjPtr<UIScreen> mCurrentScreen;
    ObjPtr<UIScreen> mTransitionScreen;
    std::vector<std::shared_ptr<UIResource>> mResources; // by file
    ObjPtr<RndCam> mCam;
    ObjPtr<RndEnviron> mEnv;
    Timer mTimer; // the interface's seconds
    bool mOverloadHorizontalNav = false;
    bool mDefaultAllowEditText = true;
    bool mLowFrameRate = false;
};

// The program's; null before it is made.
extern UIManager* TheUI;
