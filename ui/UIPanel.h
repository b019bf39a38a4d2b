#pragma once
// A part of a screen: it loads a scene, enters and leaves with it, polls and draws it, and remembers which of
// its components had the focus. Several screens may use the same panel; it unloads when the last one lets go.
//
// Its type names the scene and says what it does:
//
//     (song_panel
//        (file "songs.tolv")
//        (focus songs.lst)
//        (load ...) (enter ...) (poll ...) (exit ...) (unload ...))

#include "core/FilePath.h"
#include "core/ObjPtr.h"
#include "ui/PanelDir.h"

#include <memory>

class DirLoader;
class UIComponent;

class UIPanel : public virtual Yrn::Object {
    OBJECT_CLASS(UIPanel, "UIPanel");

public:
    enum State { kUnloaded, kUp, kDown }; // up: entered; down: loaded only

    UIPanel();
    ~UIPanel() override;

    State GetState() const { return mState; }
    PanelDir* LoadedDir() const { return mDir; }
    ObjectDir* DataDir() override;

    // ---- Loading. Each CheckLoad is one use, and the first one loads; each CheckUnload gives one back.

    bool ShouldLoad();
    void CheckLoad();
    void CheckUnload();
    bool CheckIsLoaded(); // finishes a load that is through
    virtual void Load();
    virtual void Unload();
    virtual bool IsLoaded();
    virtual void FinishLoad();
    virtual bool Unloading();
    void Load(BinStream& stream) override { Yrn::Object::Load(stream); }

    // A scene from elsewhere. One that is `shared` belongs to somebody else, who also runs it.
    void SetLoadedDir(PanelDir* dir, bool shared);
    void UnsetLoadedDir();

    // ---- While its screen is up

    virtual void Enter();
    virtual bool Entering() { return OwnDir() && mDir->Entering(); }
    virtual void Exit();
    virtual bool Exiting() { return OwnDir() && mDir->Exiting(); }
    virtual void Poll();
    virtual void Draw();
    void PollSelecting(); // in place of Poll while it is paused

    virtual void SetPaused(bool paused) { mPaused = paused; }
    bool Paused() const { return mPaused; }
    void SetShowing(bool showing) { mShowing = showing; }
    bool Showing() const { return mShowing; }
    bool ForceExit() const { return mForceExit; } // even when the next screen uses it
    bool HomeMenuAllowed();

    // ---- Focus: of the panel in its screen, and of a component in the panel

    virtual void FocusIn() {}
    virtual void FocusOut() {}
    UIComponent* FocusComponent() const { return mDir ? mDir->FocusComponent() : nullptr; }
    void SetFocusComponent(UIComponent* component);
    void ClearFocusName() { mFocusName = String(); }

    // Its own messages, its script, its scene.
    DataNode Handle(DataArray* message, bool warn) override;
    void SetTypeDef(DataArray* def) override;

private:
    PanelDir* OwnDir() const { return mShared ? nullptr : mDir.Ptr(); }
    bool TypeFlag(Symbol key) const;
    void StartLoad();
    void DeleteDir(bool async);
    void OnLoad(Args args);

    ObjPtr<PanelDir> mDir{this};
    std::unique_ptr<DirLoader> mLoader;
    String mFocusName;
    bool mShared = false;
    State mState = kUnloaded;
    bool mPaused = false;
    bool mShowing = true;
    bool mForceExit = false;
    int mLoads = 0;
    FilePath mUnloadingFile;
    DataArray* mLoadCondition = nullptr; // part of the type
};
