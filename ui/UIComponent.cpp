#include "ui/UIComponent.h"

#include "core/Config.h"
#include "core/Debug.h"
#include "core/MakeString.h"
#include "core/Record.h"
#include "render/Mat.h"
#include "render/Mesh.h"
#include "system/User.h"
#include "ui/UI.h"
#include "ui/UIMsgs.h"
#include "ui/UIResource.h"
#include "ui/UIScreen.h"

#include <algorithm>

namespace {

constexpr int kUIComponentRevision = 1; // 0: without neighbours

// While a component that found no look takes the default type.
bool gResettingType = false;

DataArray* DefaultType(Symbol className) {
    DataArray* const types = SystemConfig("objects", className, "types");
    return types ? types->FindArray("default") : nullptr;
}

} // namespace

int UIComponent::sSelectFrames = 0;

const Messages<UIComponent> UIComponent::kMessages = {
    {"get_state", &UIComponent::GetState},
    {"set_state", &UIComponent::SetState},
};

const Properties<UIComponent> UIComponent::kProperties = {
    {"nav_right", &UIComponent::mNavRight},
    {"nav_down", &UIComponent::mNavDown},
};

void UIComponent::Init() {
    Register<UIComponent>();
    const DataArray* const config = SystemConfig("objects", "UIComponent");
    if (!config || !config->FindData("select_frames", sSelectFrames))
        TheDebug.Fail("The configuration of UIComponent needs select_frames");
    sSelectFrames = std::max(1, sSelectFrames); // 0 would never end
}

UIComponent::UIComponent() : mSelectUser(this), mSelectScreen(this) {}
UIComponent::~UIComponent() { ReleaseResource(); }

// ---- States

static const std::array<Symbol, UIComponent::kNumStates>& StateNames() {
    static const std::array<Symbol, UIComponent::kNumStates> sNames = {
        Symbol("normal"), Symbol("focused"), Symbol("disabled"), Symbol("selecting"), Symbol("selected")};
    return sNames;
}

Symbol UIComponentStateToSym(UIComponent::State state) {
    return state >= 0 && state < UIComponent::kNumStates ? StateNames()[state] : Symbol();
}

UIComponent::State SymToUIComponentState(Symbol name) {
    const auto& names = StateNames();
    return static_cast<UIComponent::State>(std::find(names.begin(), names.end(), name) - names.begin());
}

Symbol UIComponent::StateSym() const { return UIComponentStateToSym(mState); }

// ---- Selecting

void UIComponent::SendSelect(User* user) {
    if (mState != kFocused) return;
    mMockSelect = false;
    SetState(kSelecting);
    mSelectUser = user;
    mSelectScreen = nullptr;
    const ObjPtr<UIComponent> alive(nullptr, this);
    TellUI(UIComponentSelectMsg(this, user));
    if (!alive || mState != kSelecting) return; // somebody had other plans
    mSelectScreen = TheUI ? TheUI->CurrentScreen() : nullptr;
    mSelectFrames = sSelectFrames;
}

void UIComponent::MockSelect() {
    if (mState == kDisabled || mState == kSelecting) return;
    mMockedState = mState;
    mMockSelect = true;
    mSelectFrames = sSelectFrames;
    SetState(kSelecting);
}

void UIComponent::FinishSelecting() {
    mSelectFrames = 0;
    if (mMockSelect) {
        mMockSelect = false;
        if (mState == kSelecting) SetState(mMockedState);
        return;
    }
    if (mState != kDisabled && mState != kNormal) SetState(kFocused);
    if (TheUI && TheUI->CurrentScreen() == mSelectScreen.Ptr())
        TellUI(UIComponentSelectDoneMsg(this, mSelectUser));
}

void UIComponent::PollSelecting() {
    if (mSelectFrames > 0 && --mSelectFrames == 0) FinishSelecting();
}

// ---- While the scene is up

void UIComponent::Enter() {
    RndPollable::Enter();
    mSelectFrames = 0;
    if (mState == kSelecting) SetState(mMockSelect ? mMockedState : kFocused);
    mMockSelect = false;
}

void UIComponent::Exit() { RndPollable::Exit(); }

void UIComponent::Poll() {
    RndPollable::Poll();
    PollSelecting();
}

// ---- The type and its look

void UIComponent::SetTypeDef(DataArray* def) {
    if (!def && SystemConfig("objects", ClassName())) {
        if (SystemConfig("objects", ClassName())->FindArray("init")) {
            if (DataArray* const standard = DefaultType(ClassName())) SetTypeDef(standard);
            return;
        }
    }
    Yrn::Object::SetTypeDef(def);
    UpdateResource();
}

RndDir* UIComponent::ResourceDir() const { return mResource ? mResource->Dir() : nullptr; }

void UIComponent::ReleaseResource() {
    if (mUsesResource) mResource->Release();
    mUsesResource = false;
    mResource = nullptr;
    mMeshes.clear();
}

void UIComponent::UseResource(std::shared_ptr<UIResource> resource) {
    // The new one first: it may be the old one, which would be unloaded in between.
    if (resource) resource->Load(mLoading);
    ReleaseResource();
    mUsesResource = resource && !mLoading;
    mResource = std::move(resource);
}

void UIComponent::UpdateResource() {
    UseResource(TheUI ? TheUI->Resource(this) : nullptr);
    if (!mLoading && !gResettingType) Update();
}

// A type whose look can't be loaded gives way to the class's default type, once.
bool UIComponent::FallBack() {
    DataArray* const standard = DefaultType(ClassName());
    if (!standard || standard == TypeDef()) return false;
    gResettingType = true;
    SetTypeDef(standard);
    gResettingType = false;
    return true;
}

void UIComponent::Update() {
    if (!mResource) return;
    if (!ResourceDir()) {
        if (FallBack()) Update();
        return;
    }
    mMeshes.clear();
    const DataArray* const meshes = TypeDef() ? TypeDef()->FindArray("meshes") : nullptr;
    for (int i = 1; meshes && i < meshes->Size(); ++i) {
        if (const DataArray* const entry = meshes->Array(i)) mMeshes.push_back(MakeMesh(entry));
    }
}

// (bar.mesh (normal grey.mat) (focused gold.mat))
UIComponent::UIMesh UIComponent::MakeMesh(const DataArray* entry) const {
    UIMesh mesh;
    RndDir* const dir = ResourceDir();
    mesh.mMesh = dir->Find<RndMesh>(entry->ForceSym(0).Str());
    for (int i = 1; i < entry->Size(); ++i) {
        const DataArray* const pair = entry->Array(i);
        const State state = pair ? SymToUIComponentState(pair->ForceSym(0)) : kNumStates;
        if (state < kNumStates) mesh.mMats[state] = dir->Find<RndMat>(pair->ForceSym(1).Str());
    }
    return mesh;
}

void UIComponent::UpdateMeshes(State state) {
    if (state < 0 || state >= kNumStates) return;
    for (const UIMesh& entry : mMeshes) {
        if (entry.mMesh && entry.mMesh->Mat() != entry.mMats[state]) entry.mMesh->SetMat(entry.mMats[state]);
    }
}

// ---- Copies

void UIComponent::ResourceCopy(const UIComponent* from) {
    Yrn::Object::SetTypeDef(from->TypeDef());
    CopyMembers(from, kCopyShared);
    UseResource(from->mResource);
    Update();
}

void UIComponent::CopyMembers(const UIComponent* from, CopyType type) {
    RndTransformable::Copy(from, type);
    RndDrawable::Copy(from, type);
    mNavRight = from->mNavRight;
    mNavDown = from->mNavDown;
}

void UIComponent::Copy(const Yrn::Object* from, CopyType type) {
    Yrn::Object::Copy(from, type);
    if (const auto* other = dynamic_cast<const UIComponent*>(from)) CopyMembers(other, type);
}

// ---- The record

void UIComponent::SyncRecord(Record& record) {
    const int revision = record.Revision(kUIComponentRevision);
    mLoading = record.Loading(); // the type's look is loaded beside the file that is being read
    Yrn::Object::SyncRecord(record);
    mLoading = false;
    RndTransformable::SyncRecord(record);
    RndDrawable::SyncRecord(record);
    if (revision > 0) record(mNavRight, mNavDown);
}

void UIComponent::PreLoad(BinStream& stream) { Yrn::Object::Load(stream); }

void UIComponent::PostLoad(BinStream&) {
    if (mResource && !mUsesResource) {
        mResource->PostLoad();
        mUsesResource = true;
    }
    LookLoaded();
}

void UIComponent::Load(BinStream& stream) {
    PreLoad(stream);
    PostLoad(stream);
}
