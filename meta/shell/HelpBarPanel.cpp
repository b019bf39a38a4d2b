#include "meta/shell/HelpBarPanel.h"

#include "core/Config.h"
#include "core/Debug.h"
#include "core/MakeString.h"
#include "game/GameMode.h"
#include "game/GamePanel.h"
#include "meta/shell/InputMgr.h"
#include "meta/shell/RovuLabel.h"
#include "meta/shell/UIEventMgr.h"
#include "net/NetSync.h"
#include "net/SessionMgr.h"
#include "render/Rnd.h"
#include "system/PlatformMgr.h"
#include "ui/UI.h"

#include <algorithm>

HelpBarPanel* HelpBarPanel::sInstance = nullptr;

const Messages<HelpBarPanel> HelpBarPanel::kMessages = {
    {"update_icons", [](HelpBarPanel& bar) { bar.mIconsDirty = true; }},
    {"set_config", &HelpBarPanel::OnSetConfig},
    {"set_widget", &HelpBarPanel::OnSetWidget},
    {"fade_out", &HelpBarPanel::FadeOut},
    {"fade_in", &HelpBarPanel::FadeIn},
    {"input_status_changed", &HelpBarPanel::OnInputStatusChanged},
    {"event_dialog_dismiss", &HelpBarPanel::OnDialogDismissed},
};
const Properties<HelpBarPanel> HelpBarPanel::kProperties = {
    {"overflow_active", &HelpBarPanel::mOverflowActive},
};

static DataNode EmptyText() { return DataNode(Symbol()); }

HelpBarPanel::HelpBarPanel() {
    sInstance = this;
    if (const DataArray* const config = SystemConfig("helpbar")) {
        config->FindData("guitar_icon_width", mIcons.mWidths[HelpBarWidget::kFret]);
        config->FindData("drum_icon_width", mIcons.mWidths[HelpBarWidget::kDrum]);
        config->FindData("vocal_icon_width", mIcons.mWidths[HelpBarWidget::kVocal]);
        config->FindData("label_space", mIcons.mLabelSpace);
        config->FindData("anim_speed", HelpBarWidget::gAnimSpeed);
        config->FindData("switch_frames", HelpBarWidget::gSwitchFrames);
    }
    if (TheUIEventMgr) TheUIEventMgr->AddSink(this, EventDialogDismissMsg::Type());
}

HelpBarPanel::~HelpBarPanel() {
    if (sInstance == this) sInstance = nullptr;
}

void HelpBarPanel::SetTypeDef(DataArray* def) {
    UIPanel::SetTypeDef(def);
    if (!def) return;
    def->FindData("fade_anim_speed", HelpBarWidget::gAnimSpeed);
    def->FindData("switch_frames", HelpBarWidget::gSwitchFrames);
}

// Where confirm and cancel are swapped, so are their signs.
void HelpBarPanel::FinishLoad() {
    UIPanel::FinishLoad();
    if (!ThePlatformMgr.IsConfirmCancelSwapped() || !LoadedDir()) return;
    for (const char* family : {"drum", "fret", "vocal"}) {
        auto* const confirm = LoadedDir()->Find<RovuLabel>(MakeString("confirm_icon_%s.lbl", family));
        auto* const cancel = LoadedDir()->Find<RovuLabel>(MakeString("cancel_icon_%s.lbl", family));
        if (!confirm || !cancel) continue;
        const char confirms = *confirm->DisplayText();
        confirm->SetIcon(*cancel->DisplayText());
        cancel->SetIcon(confirms);
    }
}

// ---- While it is up

void HelpBarPanel::Enter() {
    UIPanel::Enter();
    const DataArray* const config = SystemConfig("helpbar");
    const DataArray* const widgets = config ? config->FindArray("widgets") : nullptr;
    if (!LoadedDir() || !widgets) return TheDebug.Notify("helpbar: it has no scene, or no widgets");
    if (auto* const aspect = LoadedDir()->Find<RndGroup>("aspect_ratio.grp"))
        aspect->SetFrame(TheRnd->GetAspect() == Rnd::kWidescreen ? 1 : 0, 1);
    mWidgets.clear();
    for (int i = 1; i < widgets->Size(); ++i) { // (name column single-icon)
        const DataArray* const entry = widgets->Array(i);
        if (!entry) continue;
        const Symbol name = entry->ForceSym(0);
        mWidgets.emplace_back(
            name, std::make_unique<HelpBarWidget>(name, entry->Int(1), entry->Int(2) != 0, *LoadedDir()));
    }
    mHeightGroup = LoadedDir()->TryFind<RndGroup>(config->FindStr("height_grp"));
    mBarFade = LoadedDir()->TryFind<RndAnimatable>(config->FindStr("bar_fade_grp"));
    if (TheInputMgr) TheInputMgr->AddSink(this, InputStatusChangedMsg::Type());
    Apply(nullptr, true);
    mMinHeight = 0;
    mHasContent = false;
}

void HelpBarPanel::Exit() {
    UIPanel::Exit();
    if (TheInputMgr) TheInputMgr->RemoveSink(this, InputStatusChangedMsg::Type());
    mWidgets.clear();
}

void HelpBarPanel::Poll() {
    if (std::exchange(mHeightDirty, false)) {
        int lines[HelpBarWidget::kFloating] = {};
        for (const auto& [name, widget] : mWidgets)
            if (widget->Shown() && widget->Column() >= 0 && widget->Column() < HelpBarWidget::kFloating)
                ++lines[widget->Column()];
        mTargetHeightFrame = 100 * std::ranges::max(lines);
        if (mHasContent) mTargetHeightFrame = std::max(mTargetHeightFrame, mMinHeight);
    }
    if (mBarFade) {
        constexpr float kStep = 0.1f;
        mFade =
            mFade < mFadeTarget ? std::min(mFade + kStep, mFadeTarget) : std::max(mFade - kStep, mFadeTarget);
        mBarFade->SetFrame(std::min(mFade, 1.0f), 1);
    }
    mHeightFrame = mHeightFrame < mTargetHeightFrame ? std::min(mHeightFrame + 10, mTargetHeightFrame)
                                                     : std::max(mHeightFrame - 10, mTargetHeightFrame);
    if (mHeightGroup) {
        mHeightGroup->SetFrame(static_cast<float>(mHeightFrame), 1);
        mHeightGroup->SetShowing(mHeightFrame != 0);
    }
    for (const auto& [name, widget] : mWidgets) mIconsDirty = widget->UpdateAnim() || mIconsDirty;
    // While the consoles wait for one another, nobody's keys count, and no controller would have its signs.
    if (mIconsDirty && !(TheNetSync && TheNetSync->IsBlockingTransition())) UpdateIcons();
    UIPanel::Poll();
}

void HelpBarPanel::Draw() {
    const bool floats = std::ranges::any_of(mWidgets, [](const auto& entry) {
        return entry.second->Column() == HelpBarWidget::kFloating && entry.second->Shown();
    });
    if (mHeightFrame != 0 || floats) UIPanel::Draw();
}

void HelpBarPanel::UpdateIcons() {
    constexpr ControllerType kTypes[] = {kControllerGuitar, kControllerDrum, kControllerMic};
    mIconsDirty = false;
    for (int family = 0; family < HelpBarWidget::kNumFamilies; ++family)
        mIcons.mShown[family] =
            mWantedIcons[family] && TheInputMgr && TheInputMgr->IsActiveAndConnected(kTypes[family]);
    for (const auto& [name, widget] : mWidgets) widget->PlaceIcons(mIcons);
    HandleType(Message("icons_updated", DataNode(ShownByColumn())));
}

DataArrayPtr HelpBarPanel::ShownByColumn() const {
    DataArrayPtr columns;
    for (int column = 0; column < HelpBarWidget::kFloating; ++column) {
        DataArrayPtr names;
        for (const auto& [name, widget] : mWidgets)
            if (widget->Shown() && widget->Enabled() && widget->Column() == column)
                names->Append(DataNode(name));
        columns->Append(DataNode(names));
    }
    return columns;
}

// ---- Configurations

bool HelpBarPanel::IsBlocked() const {
    const UIScreen* const screen = TheUI->CurrentScreen();
    return mBlockedByEvent && !(screen && screen->HasPanel(TheGamePanel));
}

bool HelpBarPanel::OnBottomScreen() const { return TheUI->CurrentScreen() == TheUI->BottomScreen(); }

static void SetEntry(DataArray* config, Symbol name, const DataNode& text) {
    DataArray* const entry = config->FindArray(name);
    if (!entry) return config->Append(DataNode(DataArrayPtr(DataNode(name), text)));
    entry->Resize(2); // without a text to alternate with
    entry->Node(1) = text;
}

// Where somebody at another console leads, the keys here do nothing but leave the band, and the bar names who
// is waited for.
static DataArrayPtr ForRemoteLeader(const DataArray* config) {
    const DataArrayPtr copy = config ? DataArrayPtr(config->Clone(true, false)) : DataArrayPtr();
    const RovuUser* const leader = TheInputMgr->GetLeader();
    for (const Symbol name : {Symbol("move"), Symbol("confirm"), Symbol("option1"), Symbol("option2")})
        if (copy->FindArray(name)) SetEntry(copy, name, EmptyText());
    SetEntry(copy, "cancel",
             DataNode(Symbol(TheGameMode->InMode("h2h") ? "leave_duel" : "endgame_hb_leave_session")));
    const bool remote = leader && !leader->GetLocalUser();
    SetEntry(
        copy, "waiting",
        remote ? DataNode(DataArrayPtr(DataNode(Symbol("helpbar_waiting_for")), DataNode(leader->UserName())))
               : DataNode(Symbol("waiting_for_remote_players")));
    return copy;
}

void HelpBarPanel::SetConfig(DataArray* config, bool remember) {
    if (IsBlocked()) return;
    if (config && !mOverflowActive) mConfig = config;
    mNamesLeader = TheInputMgr && TheInputMgr->AllowRemoteExit();
    remember = remember && OnBottomScreen();
    if (mNamesLeader)
        Apply(ForRemoteLeader(config), remember);
    else
        Apply(config, remember);
}

// A screen says who leads after it has been given its configuration, and players take turns leading. The keys
// of a screen that is being left stay as they are.
void HelpBarPanel::OnInputStatusChanged() {
    const bool follows = TheInputMgr->AllowRemoteExit() || (mNamesLeader && !TheUI->InTransition());
    if (mConfig && follows) return SetConfig(mConfig, true);
    if (!TheUI->InTransition()) mIconsDirty = true;
}

void HelpBarPanel::Apply(DataArray* config, bool remember) {
    mOverflowActive = false;
    mMinHeight = 0;
    const auto has = [&](const char* setting) { return config && config->FindArray(Symbol(setting)); };
    for (const auto& [name, widget] : mWidgets) {
        const DataArray* const entry = config ? config->FindArray(name) : nullptr;
        if (!entry)
            widget->Update(EmptyText(), EmptyText(), remember, FadedOut());
        else
            UpdateWidget(*widget, entry->Size() > 1 ? entry->Node(1) : EmptyText(),
                         entry->Size() > 2 ? entry->Node(2) : EmptyText(), remember);
    }
    if (config) config->FindData("min_height", mMinHeight);
    mWantedIcons = {!has("no_guitar_icon"), !has("no_drum_icon"), !has("no_vocal_icon")};
    if (remember) {
        mKeptMinHeight = mMinHeight;
        mKeptScreen = TheUI->CurrentScreen();
    }
    mHeightDirty = mIconsDirty = true;
}

void HelpBarPanel::UpdateWidget(HelpBarWidget& widget, const DataNode& text, const DataNode& alternate,
                                bool remember) {
    if (widget.Enabled() && !HelpBarWidget::IsEmpty(text)) mHasContent = true;
    widget.Update(text, alternate, remember && OnBottomScreen(), FadedOut());
    mHeightDirty = mIconsDirty = true;
}

HelpBarWidget* HelpBarPanel::FindWidget(Symbol name) const {
    const auto found = std::ranges::find(mWidgets, name, [](const auto& entry) { return entry.first; });
    return found != mWidgets.end() ? found->second.get() : nullptr;
}

// Dialogs and pushed screens leave their texts behind.
void HelpBarPanel::Restore() {
    const bool inDialog = TheUIEventMgr && TheUIEventMgr->HasActiveDialogEvent();
    if (inDialog || !mKeptScreen || TheUI->BottomScreen() != mKeptScreen) return;
    for (const auto& [name, widget] : mWidgets) widget->Restore();
    mMinHeight = mKeptMinHeight;
    mHeightDirty = mIconsDirty = true;
}

DataNode HelpBarPanel::OnDialogDismissed() {
    mBlockedByEvent = false;
    UIScreen* const screen = TheUI->CurrentScreen();
    const DataArray* const type = screen ? screen->TypeDef() : nullptr;
    if (screen && screen == mKeptScreen.Ptr())
        Restore();
    else if (const DataArray* const config = type ? type->FindArray("helpbar") : nullptr)
        SetConfig(config->Array(1), OnBottomScreen());
    else if (screen)
        screen->HandleType(Message("update_helpbar"));
    return DataNode(0);
}

// ---- For scripts

// {helpbar set_config ((confirm ...) ...) remember}
DataNode HelpBarPanel::OnSetConfig(Args args) {
    SetConfig(args.Array(0), args.Bool(1, true));
    return DataNode(0);
}

// {helpbar set_widget name text alternate remember}
DataNode HelpBarPanel::OnSetWidget(Args args) {
    HelpBarWidget* const widget = FindWidget(args.Sym(0));
    if (!widget || mBlockedByEvent) return DataNode(0);
    UpdateWidget(*widget, args.Has(1) ? args.Value(1) : EmptyText(),
                 args.Has(2) ? args.Value(2) : EmptyText(), args.Bool(3, true));
    return DataNode(0);
}
