#include "ui/UIPanel.h"

#include "core/DataUtl.h"
#include "core/DirLoader.h"
#include "core/FileUtil.h"
#include "core/Msg.h"
#include "system/Joypad.h"
#include "ui/UIComponent.h"

#include <algorithm>

const Messages<UIPanel> UIPanel::kMessages = {
    {"is_loaded", &UIPanel::IsLoaded},
    {"is_up", [](UIPanel& panel) { return panel.GetState() == kUp; }},
    {"set_paused", &UIPanel::SetPaused},
    {"paused", &UIPanel::Paused},
    {"load", &UIPanel::OnLoad},
    {"unload", &UIPanel::CheckUnload},
    {"set_focus", &UIPanel::SetFocusComponent},
    {"enter", &UIPanel::Enter},
    {"exit", &UIPanel::Exit},
    {"free_wii_remotes", [](UIPanel&) { UnlockAllWiiJoypads(); }},
    {"loaded_dir", &UIPanel::LoadedDir},
    {"set_showing", &UIPanel::SetShowing},
    {"showing", &UIPanel::Showing},
    {"set_loaded_dir", [](UIPanel& panel, Args args) { panel.SetLoadedDir(args.Obj<PanelDir>(0), false); }},
    {"set_loaded_dir_shared",
     [](UIPanel& panel, Args args) { panel.SetLoadedDir(args.Obj<PanelDir>(0), true); }},
    {"unset_loaded_dir", &UIPanel::UnsetLoadedDir},
};
const Properties<UIPanel> UIPanel::kProperties = {};

UIPanel::UIPanel() = default;
UIPanel::~UIPanel() { UIPanel::Unload(); }

ObjectDir* UIPanel::DataDir() { return mDir ? mDir.Ptr() : Yrn::Object::DataDir(); }

// ---- The type

void UIPanel::SetTypeDef(DataArray* def) {
    Yrn::Object::SetTypeDef(def);
    mLoadCondition = nullptr;
    if (!def) return;
    def->FindData("focus", mFocusName);
    def->FindData("force_exit", mForceExit);
    if (const DataArray* const condition = def->FindArray("load_condition"))
        mLoadCondition = condition->Command(1);
}

bool UIPanel::TypeFlag(Symbol key) const {
    bool on = false;
    if (TypeDef()) TypeDef()->FindData(key, on);
    return on;
}

bool UIPanel::HomeMenuAllowed() {
    const DataNode* const allowed = TryProperty("allow_home_menu");
    return allowed && allowed->Int() != 0;
}

// ---- Loading

bool UIPanel::ShouldLoad() {
    const DataThisScope scope(this);
    return !mLoadCondition || mLoadCondition->Execute().Int() != 0;
}

void UIPanel::CheckLoad() {
    if (mLoads++ == 0) Load();
}

void UIPanel::CheckUnload() {
    if (mLoads == 0) return;
    if (mState == kDown) Offer(Message("exit_complete"));
    if (mLoads > 0 && --mLoads == 0) Unload();
}

// {panel load TRUE} waits until the scene is there.
void UIPanel::OnLoad(Args args) {
    CheckLoad();
    if (!args.Bool(0) || !mLoader) return;
    TheLoadMgr.PollUntilLoaded(mLoader.get());
    IsLoaded();
}

void UIPanel::Load() {
    HandleType(Message("load"));
    if (TypeDef()) StartLoad();
}

// (file "main.tolv" 1): the number is the place in the load queue. The name may be a command.
void UIPanel::StartLoad() {
    const DataThisScope scope(this);
    const DataArray* const file = TypeDef()->FindArray("file");
    if (!file) return;
    const DataNode name = file->Value(1);
    const int place = file->Size() > 2 ? file->Int(2) : kLoadFrontStayBack;
    const FilePath path(FileGetPath(file->File().Str()), name.Str());
    if (path.empty()) return;
    DeleteDir(false);
    mShared = false;
    mLoader = std::make_unique<DirLoader>(path, LoaderPos(std::clamp<int>(place, kLoadFront, kLoadBack)),
                                          nullptr, nullptr, nullptr);
}

bool UIPanel::IsLoaded() {
    if (mLoader) {
        if (!mLoader->IsLoaded()) return false;
        ObjectDir* const dir = mLoader->GetDir();
        mDir = dynamic_cast<PanelDir*>(dir);
        if (!mDir) delete dir;            // another kind of scene
        if (dir) (void)mLoader.release(); // it belongs to its directory
        mLoader.reset();
    }
    const DataNode answer = HandleType(Message("is_loaded"));
    return answer.Type() == kDataUnhandled || answer.Int() != 0;
}

void UIPanel::FinishLoad() {
    HandleType(Message("finish_load"));
    mState = kDown;
}

bool UIPanel::CheckIsLoaded() {
    if (mState != kUnloaded) return true;
    if (!IsLoaded()) return false;
    FinishLoad();
    return true;
}

// ---- Unloading

void UIPanel::Unload() {
    HandleType(Message("unload"));
    mUnloadingFile = FilePath();
    DeleteDir(TypeFlag("unload_async"));
    mState = kUnloaded;
}

// Whatever there is of it: the scene, or the load under way.
void UIPanel::DeleteDir(bool async) {
    mLoader.reset();
    if (PanelDir* const dir = OwnDir()) {
        if (async) {
            mUnloadingFile.Set(FilePath::sRoot.c_str(), dir->PathName());
            TheLoadMgr.StartAsyncUnload();
        }
        delete dir;
        if (async) TheLoadMgr.FinishAsyncUnload();
    }
    UnsetLoadedDir();
}

// The directory itself is gone; its objects go one by one. Others may have the same file loaded, which is no
// reason to wait.
bool UIPanel::Unloading() {
    if (mUnloadingFile.empty()) return false;
    const auto& loaders = TheLoadMgr.Loaders();
    const bool unloading = std::any_of(loaders.begin(), loaders.end(), [this](const Loader* loader) {
        return !loader->Findable() && loader->File() == mUnloadingFile;
    });
    if (!unloading) mUnloadingFile = FilePath();
    return unloading;
}

void UIPanel::SetLoadedDir(PanelDir* dir, bool shared) {
    mDir = dir;
    mShared = shared;
}

void UIPanel::UnsetLoadedDir() { SetLoadedDir(nullptr, false); }

// ---- While its screen is up

void UIPanel::Enter() {
    if (mDir && !mFocusName.empty()) {
        UIComponent* const focus = mDir->FindComponent(mFocusName.c_str());
        if (focus && focus->GetState() != UIComponent::kDisabled) SetFocusComponent(focus);
    }
    mState = kUp;
    if (OwnDir()) mDir->Enter();
    HandleType(Message("enter"));
}

void UIPanel::Exit() {
    const UIComponent* const focus = FocusComponent();
    if (focus && !TypeFlag("reset_focus")) mFocusName = focus->Name();
    mState = kDown;
    HandleType(Message("exit"));
    if (OwnDir()) mDir->Exit();
}

void UIPanel::Poll() {
    HandleType(Message("poll"));
    if (OwnDir()) mDir->Poll();
}

void UIPanel::PollSelecting() {
    if (OwnDir()) mDir->PollSelecting();
}

void UIPanel::Draw() {
    if (OwnDir()) mDir->DrawShowing();
}

void UIPanel::SetFocusComponent(UIComponent* component) {
    if (mDir) mDir->SetFocusComponent(component, Symbol());
}

// ---- Messages

DataNode UIPanel::Handle(DataArray* message, bool warn) {
    const ObjPtr<UIPanel> alive(nullptr, this);
    const Message kept(message);
    DataNode answer = Yrn::Object::Handle(message, false);
    if (answer.Type() != kDataUnhandled || !alive) return answer;
    if (mDir) {
        answer = mDir->Offer(message);
        if (answer.Type() != kDataUnhandled || !alive) return answer;
    }
    return Unanswered(message, warn);
}
