#include "ui/UI.h"

#include "core/Config.h"
#include "core/DataUtl.h"
#include "core/Debug.h"
#include "core/Dir.h"
#include "core/FileUtil.h"
#include "core/Loader.h"
#include "core/MakeString.h"
#include "core/Task.h"
#include "core/Trig.h"
#include "render/Cam.h"
#include "render/Env.h"
#include "system/JoypadClient.h"
#include "system/Keyboard.h"
#include "system/PlatformMgr.h"
#include "ui/PanelDir.h"
#include "ui/Screenshot.h"
#include "ui/UIButton.h"
#include "ui/UIColor.h"
#include "ui/UIComponent.h"
#include "ui/UIList.h"
#include "ui/UIMsgs.h"
#include "ui/UIPanel.h"
#include "ui/UIPicture.h"
#include "ui/UIProxy.h"
#include "ui/UIResource.h"
#include "ui/UIScreen.h"
#include "ui/UISlider.h"
#include "ui/UITrigger.h"
#include "ui/Utl.h"

#include <algorithm>

UIManager* TheUI = nullptr;

static void TerminateCallback() { TheUI->Terminate(); }

// A screen that a message names. Only an empty name, or none at all, means no screen; one that doesn't exist
// (a script's slip, or another console's) asks for nothing.
static bool FindScreen(Args args, int i, UIScreen*& screen) {
    const DataNode value = args.Value(i);
    screen = dynamic_cast<UIScreen*>(value.GetObj());
    if (screen || !value.NotNull()) return true;
    TheDebug.Notify(MakeString("ui: there is no screen %s", DataArrayPtr(value)->Str(0)));
    return false;
}

template <void (UIManager::*Act)(UIScreen*)> static void WithScreen(UIManager& ui, Args args) {
    UIScreen* screen;
    if (FindScreen(args, 0, screen)) (ui.*Act)(screen);
}

static constexpr int kDirections = 1 << kPadUp | 1 << kPadRight | 1 << kPadDown | 1 << kPadLeft;

const Messages<UIManager> UIManager::kMessages = {
    {"use_joypad", [](UIManager& ui, Args args) { ui.UseJoypad(args.Bool(0), true); }},
    {"set_auto_repeat", // of directions that are held
     [](UIManager& ui, Args args) {
         if (ui.mJoypadClient) ui.mJoypadClient->SetRepeatMask(args.Bool(0) ? kDirections : 0);
     }},
    {"set_virtual_dpad",
     [](UIManager& ui, Args args) {
         if (ui.mJoypadClient) ui.mJoypadClient->SetVirtualDpad(args.Bool(0));
     }},
    {"push_screen", WithScreen<&UIManager::PushScreen>},
    {"pop_screen", WithScreen<&UIManager::PopScreen>},
    {"pushed_screens", [](UIManager& ui) { return ui.mPushedScreens.size(); }},
    {"goto_screen", &UIManager::OnGotoScreen},
    {"go_back_screen", &UIManager::OnGoBackScreen},
    {"reset_screen", WithScreen<&UIManager::ResetScreen>},
    {"focus_panel", &UIManager::FocusPanel},
    {"current_screen", &UIManager::CurrentScreen},
    {"transition_screen", &UIManager::TransitionScreen},
    {"bottom_screen", &UIManager::BottomScreen},
    {"in_transition", &UIManager::InTransition},
    {"is_resource", &UIManager::OnIsResource},
    {"foreach_screen", &UIManager::OnForeachScreen},
    {"set_low_frame_rate", [](UIManager& ui, Args args) { ui.mLowFrameRate = args.Bool(0); }},
};
const Properties<UIManager> UIManager::kProperties = {};

UIManager::UIManager()
    : mPushedScreens(nullptr, kObjListKeepNull), mCurrentScreen(nullptr), mTransitionScreen(nullptr),
      mCam(nullptr), mEnv(nullptr) {}
UIManager::~UIManager() = default;

// ---- Start and end

void UIManager::Init() {
    SetName("ui", ObjectDir::sMainDir);
    SetTypeDef(SystemConfig("ui"));
    if (!TypeDef()) return TheDebug.Fail("The configuration has no block ui");
    UseJoypad(TypeDef()->FindInt("use_joypad") != 0, TypeDef()->FindInt("enable_auto_repeat") != 0);
    KeyboardSubscribe(this);
    mTransitionState = kTransitionNone;
    mWentBack = false;
    mCurrentScreen = nullptr;
    mTransitionScreen = nullptr;
    MakeCamAndEnv();
    ReadSettings();
    RegisterClasses();
    TheDebug.AddExitCallback(TerminateCallback);
    ThePlatformMgr.GetHomeMenu().SetAllowedTest([] { return TheUI->GetHomeMenuAllowed(); });

    // Fonts and looks that are used everywhere stay loaded while the script sets up its screens.
    std::vector<ObjDirPtr<ObjectDir>> shared;
    if (const DataArray* const files = TypeDef()->FindArray("frontload_subdirs")) {
        shared.resize(files->Size() - 1);
        for (std::size_t i = 0; i < shared.size(); ++i)
            shared[i].LoadFile(FilePath(files->Str(static_cast<int>(i) + 1)), false, true, kLoadFront);
    }
    Yrn::Object::Handle(Message("init"), false);
    mTimer.Restart();
}

void UIManager::ReadSettings() {
    const DataArray* const config = TypeDef();
    config->FindData("default_allow_edit_text", mDefaultAllowEditText);
    config->FindData("overload_horizontal_nav", mOverloadHorizontalNav);
}

void UIManager::MakeCamAndEnv() {
    mCam = New<RndCam>();
    mEnv = New<RndEnviron>();
    const DataArray* const cam = TypeDef()->FindArray("cam");
    const DataArray* const env = TypeDef()->FindArray("env");
    if (!cam || !env || !mCam || !mEnv) return TheDebug.Fail("The block ui needs cam and env");
    mCam->SetName("[ui.cam]", ObjectDir::sMainDir);
    mCam->SetFrustum(cam->FindFloat("near"), cam->FindFloat("far"),
                     cam->FindFloat("fov") * kRadiansPerDegree);
    mCam->SetLocalPos(Vector3(0, cam->FindFloat("y"), 0));
    if (const DataArray* const range = cam->FindArray("z-range"))
        mCam->SetZRange(Vector2(range->Float(1), range->Float(2)));
    Yrn::Color ambient = mEnv->AmbientColor();
    env->FindData("ambient", ambient);
    ambient.a = mEnv->AmbientColor().a;
    mEnv->AmbientColor() = ambient;
}

void UIManager::RegisterClasses() {
    Register<UIScreen>();
    Register<UIPanel>();
    Register<PanelDir>();
    UIComponent::Init();
    UIButton::Init();
    Register<UIColor>();
    UILabel::Init();
    UIList::Init();
    Register<UIPicture>();
    Register<UIProxy>();
    UISlider::Init();
    Register<UITrigger>();
    Register<Screenshot>();
}

// Components may outlive this; their looks are gone then.
void UIManager::Terminate() {
    UILabel::Terminate();
    SetName(nullptr, nullptr);
    KeyboardUnsubscribe(this);
    delete mCam.Ptr();
    delete mEnv.Ptr();
    mJoypadClient.reset();
    for (const auto& resource : mResources) resource->ForceRelease();
    mResources.clear();
    ThePlatformMgr.GetHomeMenu().SetAllowedTest(nullptr);
    TheDebug.RemoveExitCallback(TerminateCallback);
}

// ---- Frames

void UIManager::Poll() {
    mTimer.Split();
    TheTaskMgr.SetUISeconds(mTimer.Ms() / 1000, false);
    for (auto next = mPushedScreens.begin(); next != mPushedScreens.end();) {
        UIScreen* const screen = *next++;
        if (screen) screen->Poll();
    }
    if (mCurrentScreen) mCurrentScreen->Poll();
    if (ThePlatformMgr.IsHomeMenuShown()) return;

    // In this order, so that a change that has nothing to wait for is complete in one frame.
    if (mTransitionState == kTransitionTo) PollTransitionTo();
    if (mTransitionState == kTransitionPop) PollTransitionPop();
    if (mTransitionState == kTransitionEnter) PollTransitionEnter();
}

void UIManager::Draw() {
    for (UIScreen* screen : mPushedScreens)
        if (screen) screen->Draw();
    if (mCurrentScreen) mCurrentScreen->Draw();
}

void UIManager::PollTransitionTo() {
    if (mTransitionScreen && !mTransitionScreen->CheckIsLoaded()) return;
    if ((mCurrentScreen && mCurrentScreen->Exiting()) || IsBlockingTransition()) return;
    mTransitionState = kTransitionEnter;
    UIScreen* const left = mCurrentScreen;
    mCurrentScreen = mTransitionScreen;
    mTransitionScreen = left;
    if (!mCurrentScreen) return;
    if (mCurrentScreen->AllPanelsDown() && mPushedScreens.empty() && IsTimelineResetAllowed()) StartClock();
    mCurrentScreen->Enter(left);
}

void UIManager::StartClock() {
    mTimer.Restart();
    TheTaskMgr.ResetUITime();
    TheTaskMgr.SetUISeconds(0, true);
}

void UIManager::PollTransitionPop() {
    if (mCurrentScreen && mCurrentScreen->Exiting()) return;
    const ObjPtr<UIScreen> left(nullptr, mCurrentScreen);
    const ObjPtr<UIScreen> wanted(nullptr, mTransitionScreen);
    if (left) left->UnloadPanels();
    mTransitionState = kTransitionNone;
    mTransitionScreen = nullptr;
    if (!mPushedScreens.empty()) {
        mCurrentScreen = mPushedScreens.back();
        mPushedScreens.pop_back();
    }
    if (wanted.Ptr() == mCurrentScreen.Ptr())
        Offer(UITransitionCompleteMsg(mCurrentScreen, left));
    else if (!mPushedScreens.empty())
        UIManager::PopScreen(wanted); // which leaves nothing beneath
    else
        GotoScreenImpl(wanted, false, false);
}

void UIManager::PollTransitionEnter() {
    if (mCurrentScreen && mCurrentScreen->Entering()) return;
    const UITransitionCompleteMsg message(mCurrentScreen, mTransitionScreen);
    mTransitionState = kTransitionNone;
    mTransitionScreen = nullptr;
    Offer(message);
}

// ---- Changes of screens. Handlers run in nearly every step and may ask for another change.

void UIManager::GotoScreen(UIScreen* screen, bool force, bool back) {
    mLowFrameRate = false;
    GotoScreenImpl(screen, force, back);
}

void UIManager::GotoScreenImpl(UIScreen* screen, bool force, bool back) {
    if (!force && mTransitionState == kTransitionNone && screen == mCurrentScreen) return;
    const bool leaving = mTransitionState == kTransitionTo || mTransitionState == kTransitionPop;
    if (leaving && screen == mTransitionScreen) return;
    CancelTransition();
    mWentBack = back;
    Offer(UIScreenChangeMsg(screen, mCurrentScreen, back));
    CancelTransition(); // of a handler's own
    mTransitionState = kTransitionTo;
    mTransitionScreen = screen;
    if (mCurrentScreen)
        mCurrentScreen->Exit(screen);
    else if (screen)
        screen->LoadPanels();
}

void UIManager::PushScreen(UIScreen* screen) {
    CancelTransition();
    // Without a current screen there is nothing to return to but what is beneath already.
    if (mCurrentScreen || mPushedScreens.empty()) mPushedScreens.push_back(mCurrentScreen);
    mCurrentScreen = nullptr;
    GotoScreenImpl(screen, false, false);
}

void UIManager::PopScreen(UIScreen* screen) {
    if (mPushedScreens.empty()) return;
    if (mTransitionState == kTransitionPop) { // it is on its way out, and only leads elsewhere
        if (screen) mTransitionScreen = screen;
        return;
    }
    GotoScreenImpl(nullptr, false, false);
    if (mTransitionScreen) return; // a handler has chosen another way
    mTransitionState = kTransitionPop;
    mTransitionScreen = screen ? screen : mPushedScreens.back();
}

void UIManager::ResetScreen(UIScreen* screen) {
    if (mTransitionState == kTransitionTo || mTransitionState == kTransitionPop) CancelTransition();
    if (mPushedScreens.empty())
        GotoScreen(screen, false, false);
    else
        PopScreen(screen);
}

// The current screen was on its way out and comes back; the other one lets go of what it began to load.
void UIManager::CancelTransition() {
    const TransitionState state = std::exchange(mTransitionState, kTransitionNone);
    UIScreen* const abandoned = mTransitionScreen;
    mTransitionScreen = nullptr;
    if (state == kTransitionTo && mCurrentScreen)
        mCurrentScreen->Enter(abandoned);
    else if (state == kTransitionTo && abandoned)
        abandoned->UnloadPanels();
    else if (state == kTransitionPop && mCurrentScreen)
        mCurrentScreen->Enter(nullptr);
}

// ---- What is up

UIScreen* UIManager::BottomScreen() const {
    return mPushedScreens.empty() ? mCurrentScreen.Ptr() : mPushedScreens.front();
}

UIPanel* UIManager::FocusPanel() const { return mCurrentScreen ? mCurrentScreen->FocusPanel() : nullptr; }

UIComponent* UIManager::FocusComponent() const {
    const UIPanel* const panel = FocusPanel();
    return panel ? panel->FocusComponent() : nullptr;
}

bool UIManager::InComponentSelect() const { return mCurrentScreen && mCurrentScreen->InComponentSelect(); }

bool UIManager::IsUsedBelow(const UIPanel* panel) const {
    return std::any_of(mPushedScreens.begin(), mPushedScreens.end(),
                       [=](const UIScreen* screen) { return screen && screen->Uses(panel); });
}

bool UIManager::GetHomeMenuAllowed() const {
    if (!mCurrentScreen || mCurrentScreen->Panels().empty()) return false;
    const auto& panels = mCurrentScreen->Panels();
    return std::all_of(panels.begin(), panels.end(), [](const UIScreen::PanelRef& ref) {
        return ref.mPanel && ref.mPanel->HomeMenuAllowed();
    });
}

// ---- Messages

DataNode UIManager::Handle(DataArray* message, bool warn) {
    const Message kept(message);
    const bool busy = InTransition() || InComponentSelect();
    if (busy && BlockHandlerDuringTransition(message->Sym(1), message)) return DataNode(0);
    const DataNode answer = Yrn::Object::Handle(message, false);
    if (answer.Type() != kDataUnhandled) return answer;
    if (mCurrentScreen) {
        const DataNode screenAnswer = mCurrentScreen->Offer(message);
        if (screenAnswer.Type() != kDataUnhandled) return screenAnswer;
    }
    return Unanswered(message, warn);
}

// Keys and buttons, unless the panel that has the focus lists the action as one that never hurts.
bool UIManager::BlockHandlerDuringTransition(Symbol name, DataArray* message) const {
    if (name == KeyboardKeyMsg::Type()) return true;
    if (name != ButtonDownMsg::Type() && name != ButtonUpMsg::Type()) return false;
    UIPanel* const panel = FocusPanel();
    const DataNode* const allowed = panel ? panel->TryProperty("allowed_transition_actions") : nullptr;
    const DataArray* const actions = allowed ? allowed->Array() : nullptr;
    if (!actions) return true;
    const int action = message->Int(4);
    return std::none_of(actions->begin(), actions->end(),
                        [=](const DataNode& each) { return each.Int() == action; });
}

DataNode UIManager::OnGotoScreen(Args args) {
    UIScreen* screen;
    if (FindScreen(args, 0, screen)) GotoScreen(screen, args.Bool(1), args.Bool(2));
    return DataNode(0);
}

// The script and the screen hear of it as well.
DataNode UIManager::OnGoBackScreen(Args args) {
    UIScreen* screen;
    if (FindScreen(args, 0, screen)) GotoScreen(screen, false, true);
    return DataNode::Unhandled();
}

void UIManager::OnForeachScreen(Args args) {
    std::vector<ObjectId> screens(mPushedScreens.begin(), mPushedScreens.end());
    screens.emplace_back(mCurrentScreen);
    args.ExecuteForEach(0, screens);
}

// ---- Input

void UIManager::UseJoypad(bool use, bool autoRepeat) {
    if (!use) return mJoypadClient.reset();
    if (mJoypadClient) return;
    mJoypadClient = std::make_unique<JoypadClient>(this);
    mJoypadClient->SetVirtualDpad(true);
    if (autoRepeat) mJoypadClient->SetRepeatMask(kDirections);
}

bool UIManager::OverloadHorizontalNav(JoypadAction action, JoypadButton button, Symbol controllerType) const {
    if (!mOverloadHorizontalNav) return false;
    const bool dpad = button >= kPadUp && button <= kPadLeft;
    if (action != (dpad ? kActionUp + (button - kPadUp) : kActionNone)) return true;
    return controllerType != Symbol("none") && JoypadTypeHasLeftyFlip(controllerType);
}

// ---- Looks

// The file that a type names, beside the script that says so.
static FilePath ResourceFile(const DataArray* typeDef) {
    const DataArray* const file = typeDef ? typeDef->FindArray("resource_file") : nullptr;
    return file ? FilePath(FileGetPath(file->File().Str()), file->Str(1)) : FilePath();
}

template <class F> static void ForTypes(Symbol className, F function) {
    const DataArray* const types = SystemConfig("objects", className, "types");
    for (int i = 1; types && i < types->Size(); ++i) function(types->Array(i));
}

void UIManager::InitResources(Symbol className) {
    ForTypes(className, [this](const DataArray* type) {
        const FilePath file = ResourceFile(type);
        if (file.empty() || FindResource(type)) return;
        mResources.push_back(std::make_shared<UIResource>(file));
        std::sort(mResources.begin(), mResources.end(),
                  [](const auto& a, const auto& b) { return UIResource::Compare(*a, *b); });
    });
}

std::shared_ptr<UIResource> UIManager::FindResource(const DataArray* typeDef) const {
    const FilePath file = ResourceFile(typeDef);
    if (file.empty()) return nullptr;
    const auto found = std::lower_bound(mResources.begin(), mResources.end(), UIResource(file),
                                        [](const auto& resource, const UIResource& wanted) {
                                            return UIResource::Compare(*resource, wanted);
                                        });
    return found != mResources.end() && (*found)->File() == file ? *found : nullptr;
}

std::shared_ptr<UIResource> UIManager::Resource(const UIComponent* component) const {
    return FindResource(component->TypeDef());
}

DataNode UIManager::OnIsResource(Args args) {
    const FilePath file(args.Str(0));
    bool found = false;
    ForTypes(args.Sym(1), [&](const DataArray* type) { found = found || ResourceFile(type) == file; });
    return DataNode(found);
}
