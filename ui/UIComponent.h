#pragma once
// The base of everything in a panel's scene that can have the focus: labels, buttons, lists, sliders. It
// knows its state, its neighbours to the right and below, and how a selection runs: a short phase that shows
// what was picked, which screens wait for, and then the announcement that it is done.
//
// Its look comes from its type. The type names a scene, shared by all components that use it, and which of
// its meshes take which material in each state.

#include "core/Dir.h"
#include "render/Draw.h"
#include "render/Poll.h"
#include "render/Trans.h"

#include <array>
#include <memory>

class RndDir;
class RndMat;
class RndMesh;
class UIResource;
class UIScreen;
class User;

class UIComponent : public RndDrawable, public RndTransformable, public RndPollable {
    OBJECT_CLASS(UIComponent, "UIComponent", RndTransformable, RndDrawable, RndPollable);

public:
    enum State : int {
        kNormal,
        kFocused,
        kDisabled,  // the focus passes it by
        kSelecting, // picked; screens wait until that was shown
        kSelected,  // for components that stay picked
        kNumStates
    };

    static void Init();

    UIComponent();
    ~UIComponent() override;

    State GetState() const { return mState; }
    virtual void SetState(State state) { mState = state; }
    virtual Symbol StateSym() const;

    // Its neighbours. The ways back are found from them: see PanelDir.
    UIComponent* NavRight() const { return mNavRight; }
    UIComponent* NavDown() const { return mNavDown; }

    // Picks it, when it has the focus: "component_select" now and "component_select_done" a moment later,
    // unless somebody has left the screen by then.
    void SendSelect(User* user);
    // Shows what another console picked. Nobody is told.
    void MockSelect();
    void FinishSelecting();
    void PollSelecting(); // a frame of that moment; also runs while its panel is paused

    // While its scene is up. A component that is still exiting or entering holds up the change of screens.
    virtual bool Entering() { return false; }
    virtual bool Exiting() { return mState == kSelecting; }
    void Enter() override;
    void Exit() override;
    void Poll() override;

    // Its look. Update builds it anew from the type; subclasses add their own.
    RndDir* ResourceDir() const;
    virtual void Update();
    void UpdateMeshes(State state);
    // Becomes like another component, whose look it shares: lists make their rows this way.
    virtual void ResourceCopy(const UIComponent* from);
    virtual void CopyMembers(const UIComponent* from, CopyType type);
    void Copy(const Yrn::Object* from, CopyType type) override;

    // Without a type a component shows nothing, so a class with an "init" entry has a default one.
    void SetTypeDef(DataArray* def) override;

    // A record is read whole in PreLoad; PostLoad waits for the look and calls LookLoaded.
    void SyncRecord(Record& record) override;
    void PreLoad(BinStream& stream) override;
    void PostLoad(BinStream& stream) override;
    void Load(BinStream& stream) override;

protected:
    bool Loading() const { return mLoading; }
    // The record has been read and its look is there.
    virtual void LookLoaded() { Update(); }

private:
    struct UIMesh {
        RndMesh* mMesh = nullptr;
        std::array<RndMat*, kNumStates> mMats = {};
    };

    UIMesh MakeMesh(const DataArray* entry) const;
    bool FallBack();
    void UpdateResource();
    void UseResource(std::shared_ptr<UIResource> resource);
    void ReleaseResource();

    static int sSelectFrames; // the length of the moment between picked and done

    State mState = kNormal;
    ObjPtr<UIComponent> mNavRight{this}, mNavDown{this};

    ObjPtr<User> mSelectUser;
    ObjPtr<UIScreen> mSelectScreen; // the one that was current
    int mSelectFrames = 0;          // left of the moment
    bool mMockSelect = false;
    State mMockedState = kNormal; // what it returns to

    std::shared_ptr<UIResource> mResource;
    bool mUsesResource = false; // the use was counted
    std::vector<UIMesh> mMeshes;
    bool mLoading = false;
};

// "normal", "focused", "disabled", "selecting" and "selected"; kNumStates for any other name.
Symbol UIComponentStateToSym(UIComponent::State state);
UIComponent::State SymToUIComponentState(Symbol name);
