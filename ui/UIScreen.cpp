#include "ui/UIScreen.h"

#include "core/DataUtl.h"
#include "core/Debug.h"
#include "system/JoypadMsgs.h"
#include "system/User.h"
#include "ui/UI.h"
#include "ui/UIComponent.h"
#include "ui/UIMsgs.h"
#include "ui/UIPanel.h"
#include "ui/Utl.h"

#include <algorithm>

UIScreen* UIScreen::sUnloadingScreen = nullptr;

const Messages<UIScreen> UIScreen::kMessages = {
    {"focus_panel", &UIScreen::FocusPanel},
    {"set_focus_panel", &UIScreen::SetFocusPanel},
    {"print", [](UIScreen& screen) { screen.Print(TheDebug); }},
    {"reenter_screen", &UIScreen::ReenterScreen},
    {"set_showing", &UIScreen::SetShowing},
    {"has_panel", &UIScreen::HasPanel},
    {"foreach_panel", [](UIScreen& screen, Args args) { screen.ForeachPanel(args); }},
    {"exiting", &UIScreen::Exiting},
};
const Properties<UIScreen> UIScreen::kProperties = {};

UIScreen::~UIScreen() {
    if (sUnloadingScreen == this) sUnloadingScreen = nullptr;
}

// ---- The type

void UIScreen::SetTypeDef(DataArray* def) {
    Yrn::Object::SetTypeDef(def);
    mPanels.clear();
    mFocusPanel = nullptr;
    mBack = nullptr;
    if (!def) return;
    const DataThisScope scope(this);
    const DataArray* const panels = def->FindArray("panels");
    for (int i = 1; panels && i < panels->Size(); ++i) AddPanel(panels->Node(i));
    if (const DataArray* const focus = def->FindArray("focus"))
        SetFocusPanel(dynamic_cast<UIPanel*>(focus->GetObj(1)));
    if (!mFocusPanel && !mPanels.empty()) SetFocusPanel(mPanels.front().mPanel);
    mBack = def->FindArray("back");
}

// A panel, or (panel (active 0) (always_load 0)).
void UIScreen::AddPanel(const DataNode& entry) {
    const DataArray* const settings = entry.Type() == kDataArray ? entry.LiteralArray() : nullptr;
    PanelRef ref(this);
    ref.mPanel = dynamic_cast<UIPanel*>(settings ? settings->GetObj(0) : entry.GetObj());
    if (!ref.mPanel) return;
    if (settings) {
        settings->FindData("active", ref.mActive);
        settings->FindData("always_load", ref.mAlwaysLoad);
    }
    mPanels.push_back(ref);
}

// ---- Panels

template <class F> void UIScreen::ForRunningPanels(F function) {
    for (std::size_t i = 0; i < mPanels.size(); ++i)
        if (mPanels[i].Runs()) function(*mPanels[i].mPanel);
}

template <class F> bool UIScreen::AnyRunningPanel(F test) const {
    return std::any_of(mPanels.begin(), mPanels.end(),
                       [&](const PanelRef& ref) { return ref.Runs() && test(*ref.mPanel); });
}

bool UIScreen::HasPanel(const UIPanel* panel) const {
    return panel && std::any_of(mPanels.begin(), mPanels.end(),
                                [=](const PanelRef& ref) { return ref.mPanel == panel; });
}

bool UIScreen::Uses(const UIPanel* panel) const {
    return AnyRunningPanel([=](const UIPanel& each) { return &each == panel; });
}

void UIScreen::SetFocusPanel(UIPanel* panel) {
    if (panel == mFocusPanel) return;
    if (mFocusPanel) mFocusPanel->FocusOut();
    mFocusPanel = panel;
    if (mFocusPanel) mFocusPanel->FocusIn();
}

bool UIScreen::AllPanelsDown() const {
    return !AnyRunningPanel([](const UIPanel& panel) { return panel.GetState() != UIPanel::kDown; });
}

void UIScreen::ReenterScreen() {
    ForRunningPanels([](UIPanel& panel) { panel.Exit(); });
    ForRunningPanels([](UIPanel& panel) { panel.Enter(); });
}

void UIScreen::ForeachPanel(Args args) {
    std::vector<ObjectId> panels;
    for (const PanelRef& ref : mPanels)
        if (ref.mActive && ref.mPanel) panels.emplace_back(ref.mPanel);
    args.ExecuteForEach(0, panels);
}

// ---- Loading

void UIScreen::LoadPanels() {
    for (std::size_t i = 0; i < mPanels.size(); ++i) {
        const ObjPtr<UIPanel> panel = mPanels[i].mPanel;
        const bool wanted = panel && (mPanels[i].mAlwaysLoad || panel->GetState() != UIPanel::kUnloaded) &&
                            panel->ShouldLoad();
        if (wanted) panel->CheckLoad();
        if (i < mPanels.size()) mPanels[i].mUsed = wanted;
    }
    HandleType(Message("load_panels"));
}

bool UIScreen::IsLoaded() const {
    return !AnyRunningPanel([](const UIPanel& panel) { return panel.GetState() == UIPanel::kUnloaded; });
}

bool UIScreen::CheckIsLoaded() {
    bool loaded = true;
    ForRunningPanels([&](UIPanel& panel) { loaded = loaded && panel.CheckIsLoaded(); });
    return loaded;
}

void UIScreen::UnloadPanels() {
    for (std::size_t i = mPanels.size(); i-- > 0;)
        if (i < mPanels.size() && mPanels[i].mUsed && mPanels[i].mPanel) mPanels[i].mPanel->CheckUnload();
}

bool UIScreen::Unloading() {
    return std::any_of(mPanels.begin(), mPanels.end(), [](const PanelRef& ref) {
        return ref.mUsed && ref.mPanel && ref.mPanel->Unloading();
    });
}

// ---- Entering and leaving

void UIScreen::Enter(UIScreen* from) {
    const ObjPtr<UIScreen> left(nullptr, from);
    if (from) sUnloadingScreen = from;
    if (from == this)
        ReleaseHeldPanels();
    else if (from)
        from->UnloadPanels();
    ForRunningPanels([](UIPanel& panel) {
        if (panel.GetState() == UIPanel::kDown) panel.Enter();
    });
    HandleType(Message("enter", DataNode(left.Ptr())));
    Poll();
}

bool UIScreen::Entering() {
    if (AnyRunningPanel([](UIPanel& panel) { return panel.Entering(); })) return true;
    if (sUnloadingScreen && sUnloadingScreen->Unloading()) return true;
    sUnloadingScreen = nullptr;
    return false;
}

void UIScreen::Exit(UIScreen* to) {
    const ObjPtr<UIScreen> next(nullptr, to);
    HandleType(Message("exit", DataNode(to)));
    if (TheUI && TheUI->TransitionScreen() != next) return; // the script has chosen another way
    // A screen that is entered anew loads its panels once more before it lets go of them, so that those that
    // are still wanted never unload.
    if (next == this)
        for (PanelRef& ref : mPanels) ref.mHeld = ref.mUsed;
    if (next) next->LoadPanels();
    for (std::size_t i = 0; i < mPanels.size(); ++i) {
        const PanelRef& ref = mPanels[i];
        const bool ran = next == this ? ref.mHeld : ref.mUsed;
        if (ran && ref.mActive && ref.mPanel && !StaysUp(ref, next)) ref.mPanel->Exit();
    }
}

// A screen beneath shows the panel on and would never enter it again.
bool UIScreen::StaysUp(const PanelRef& ref, UIScreen* to) const {
    if (TheUI && TheUI->IsUsedBelow(ref.mPanel)) return true;
    if (!to || !to->HasPanel(ref.mPanel) || ref.mPanel->ForceExit()) return false;
    return to != this || ref.mUsed;
}

void UIScreen::ReleaseHeldPanels() {
    for (std::size_t i = mPanels.size(); i-- > 0;) {
        if (i >= mPanels.size() || !mPanels[i].mHeld) continue;
        mPanels[i].mHeld = false;
        if (mPanels[i].mPanel) mPanels[i].mPanel->CheckUnload();
    }
}

bool UIScreen::Exiting() {
    return AnyRunningPanel([](UIPanel& panel) { return panel.Exiting(); });
}

// ---- Frames

void UIScreen::Poll() {
    HandleType(Message("poll"));
    ForRunningPanels([](UIPanel& panel) {
        if (panel.Paused())
            panel.PollSelecting();
        else
            panel.Poll();
    });
}

void UIScreen::Draw() {
    if (!mShowing) return;
    ForRunningPanels([](UIPanel& panel) {
        if (panel.Showing()) panel.Draw();
    });
}

// ---- Messages

DataNode UIScreen::Handle(DataArray* message, bool warn) {
    const ObjPtr<UIScreen> alive(nullptr, this);
    const Message kept(message);
    DataNode answer = Yrn::Object::Handle(message, false);
    if (answer.Type() != kDataUnhandled || !alive) return answer;
    if (mFocusPanel) {
        answer = mFocusPanel->Offer(message);
        if (answer.Type() != kDataUnhandled || !alive) return answer;
    }
    if (message->Sym(1) == ButtonDownMsg::Type()) OnMsg(ButtonDownMsg(message));
    return alive ? Unanswered(message, warn) : answer;
}

void UIScreen::OnMsg(const ButtonDownMsg& press) {
    if (!mBack || press.GetAction() != kActionCancel) return;
    const DataThisScope scope(this);
    const DataNode screen = mBack->Value(1);
    const char* const name =
        screen.Type() == kDataObject ? DataObjectName(screen.LiteralObj()) : screen.Str();
    if (*name)
        TellUI(Message("go_back_screen", DataNode(name), DataNode(static_cast<User*>(press.GetUser()))));
}

bool UIScreen::InComponentSelect() const {
    const UIComponent* const focus = TheUI ? TheUI->FocusComponent() : nullptr;
    return focus && focus->GetState() == UIComponent::kSelecting;
}

// ---- For notices

void UIScreen::Print() { Print(TheDebug); }

static void PrintPanelFile(TextStream& stream, const UIPanel& panel) {
    if (!panel.TypeDef()) {
        stream << " ";
        return;
    }
    const DataArray* const file = panel.TypeDef()->FindArray("file");
    const DataType type = file ? file->Type(1) : kDataInt;
    if (type == kDataSymbol || type == kDataString)
        stream << "(" << file->LiteralStr(1) << ") ";
    else
        stream << "(dynamic) ";
}

void UIScreen::Print(TextStream& stream) {
    stream << "{UIScreen " << Name() << "\n";
    if (!mPanels.empty()) stream << "   Panels:\n";
    for (const PanelRef& ref : mPanels) {
        if (!ref.mPanel) continue;
        stream << "      " << ref.mPanel->Name() << " ";
        if (!ref.mActive) stream << "(active " << ref.mActive << ") ";
        if (!ref.mAlwaysLoad) stream << "(always_load " << ref.mAlwaysLoad << ") ";
        PrintPanelFile(stream, *ref.mPanel);
        if (ref.mPanel == mFocusPanel) stream << "(focus)";
        stream << "\n";
    }
    stream << "}\n";
}
