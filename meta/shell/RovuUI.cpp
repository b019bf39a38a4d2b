#include "meta/shell/RovuUI.h"

#include "core/Debug.h"
#include "core/Dir.h"
#include "core/MakeString.h"
#include "game/GameHost.h"
#include "game/GameMode.h"
#include "game/RovuUserMgr.h"
#include "game/SongMgr.h"
#include "game/WiiContentMgr.h"
#include "meta/shell/ContentLoadingPanel.h"
#include "meta/shell/EventDialogPanel.h"
#include "meta/shell/HelpBarPanel.h"
#include "meta/shell/InputMgr.h"
#include "meta/shell/NetworkBusyPanel.h"
#include "meta/shell/PassiveMessagesPanel.h"
#include "meta/shell/UIEventMgr.h"
#include "meta/songselect/MetaPerformer.h"
#include "meta/story/Achievements.h"
#include "net/Net.h"
#include "net/NetSync.h"
#include "net/SessionMgr.h"
#include "net/screens/MatchmakingScreen.h"
#include "net/screens/MultiFocusScreen.h"
#include "online/Server.h"
#include "online/Vessary.h"
#include "platform/OS.h"
#include "system/PlatformMgr.h"
#include "ui/UIMsgs.h"
#include "ui/UIScreen.h"

RovuUI* TheRovuUI = nullptr;

const Messages<RovuUI> RovuUI::kFirstMessages = {
    {"set_disband_status", &RovuUI::SetDisbandStatus},
    {"content_file_read_failed", &RovuUI::OnContentFileReadFailed},
    {"set_invite_accepted", &RovuUI::SetInviteAccepted},
    {"get_invite_accepted", &RovuUI::GetInviteAccepted},
    {"trigger_disband_event", &RovuUI::TriggerDisbandEvent},
    {"transition_complete", &RovuUI::OnTransitionComplete},
    {"remote_user_left", &RovuUI::OnRemoteUserLeft},
    {"processed_join_request", [](RovuUI&) { return 0; }},
    {"connection_status_changed", &RovuUI::OnConnectionStatusChanged},
    {"disk_error", &RovuUI::OnDiskError},
    {"overflow_gone", &RovuUI::OnOverflowGone},
};

RovuUI::RovuUI()
    : mHelpBar(nullptr), mEventDialog(nullptr), mNetworkBusy(nullptr), mContentLoading(nullptr),
      mPassiveMessages(nullptr) {
    TheRovuUI = this;
    TheUI = this;
    TheMenus.Provide(this);
}

RovuUI::~RovuUI() {
    TheMenus.Provide(nullptr);
    TheUI = nullptr;
    TheRovuUI = nullptr;
}

// ---- Start and end

void RovuUI::Init() {
    if (TheNetSession) {
        TheNetSession->AddSink(this, RemoteUserLeftMsg::Type());
        TheNetSession->AddSink(this, ProcessedJoinRequestMsg::Type());
    }
    if (TheNet.GetSearcher()) TheNet.GetSearcher()->AddSink(this, InviteAcceptedMsg::Type());
    ThePlatformMgr.AddSink(this, ConnectionStatusChangedMsg::Type());
    ThePlatformMgr.AddSink(this, DiskErrorMsg::Type());
    UIEventMgr::Init();
    InputMgr::Init(); // which goes by the events
    UIManager::Init();
}

void RovuUI::Terminate() {
    UIManager::Terminate();
    InputMgr::Terminate();
    UIEventMgr::Terminate();
    if (TheNetSession) TheNetSession->RemoveSink(this);
    if (TheNet.GetSearcher()) TheNet.GetSearcher()->RemoveSink(this);
    ThePlatformMgr.RemoveSink(this);
}

// The script has loaded them.
template <class T> static T* FindOverlay(const char* name) {
    T* const panel = ObjectDir::sMainDir->TryFind<T>(name);
    if (!panel || !panel->CheckIsLoaded())
        TheDebug.Notify(MakeString("ui: %s is missing or not loaded", name));
    return panel;
}

void RovuUI::InitPanels() {
    if (mHelpBar) return;
    mHelpBar = FindOverlay<HelpBarPanel>("helpbar");
    mEventDialog = FindOverlay<EventDialogPanel>("event_dialog_panel");
    mNetworkBusy = FindOverlay<NetworkBusyPanel>("network_busy_panel");
    mContentLoading = FindOverlay<ContentLoadingPanel>("content_loading_panel");
    mPassiveMessages = FindOverlay<PassiveMessagesPanel>("passive_messages_panel");
}

// ---- Frames

static bool IsUp(const UIPanel* panel) { return panel && panel->GetState() == UIPanel::kUp; }
static bool IsUpOrExiting(UIPanel* panel) { return IsUp(panel) || (panel && panel->Exiting()); }

void RovuUI::Poll() {
    UIManager::Poll();
    if (mDiscErrorPending && !InTransition()) {
        mDiscErrorPending = false;
        TheUIEventMgr->TriggerEvent("disc_error");
    }
    if (mHelpBar) PollPanels();
}

void RovuUI::PollPanels() {
    mHelpBar->Poll();
    if (mPassiveMessages) mPassiveMessages->Poll();
    if (mContentLoading && mContentLoading->IsShowing()) mContentLoading->Poll();
    if (mEventDialog && HasActiveDialogEvent() && !InTransition()) mEventDialog->Show();
    if (IsUp(mEventDialog)) mEventDialog->Poll();
    if (IsUp(mNetworkBusy)) mNetworkBusy->Poll();
    if (std::exchange(mLogoutPending, false)) {
        TheServer.Logout();
        OSSleepTicks(kOSTicksPerMillisecond); // for the word to get out
    }
}

void RovuUI::Draw() {
    UIManager::Draw();
    if (!mHelpBar) return;
    if (HasActiveDialogEvent() && !InTransition() && mEventDialog)
        mEventDialog->Draw();
    else
        mHelpBar->Draw();
    if (!InTransition() && IsUpOrExiting(mNetworkBusy)) {
        mNetworkBusy->SetHeightFrame(mHelpBar->GetHeightFrame());
        mNetworkBusy->Draw();
    }
    if (IsUpOrExiting(mPassiveMessages)) mPassiveMessages->Draw();
    if (InTransition() && mContentLoading && mContentLoading->IsShowing()) mContentLoading->Draw();
}

bool RovuUI::IsTimelineResetAllowed() const { return !IsUpOrExiting(mPassiveMessages); }

// ---- Changes of screens, here and then at the other consoles

// What is still under way when the leader calls elsewhere has to end first.
bool RovuUI::IsBlockingTransition() {
    return TheNetSync->IsBlockingTransition() && !TheNetSync->HasPendingScreen();
}

// What lies beneath a pushed screen is left as well: nobody would ever come back to it.
void RovuUI::GotoScreen(UIScreen* screen, bool force, bool back) {
    if (!TheNetSync->IsTransitionAllowed(screen)) return;
    if (CurrentScreen() == BottomScreen() || CurrentScreen() == screen)
        UIManager::GotoScreen(screen, force, back);
    else
        UIManager::PopScreen(screen);
    NetGotoScreenMsg message(screen, force, back);
    TheNetSync->SendStartTransitionMsg(message);
}

void RovuUI::PushScreen(UIScreen* screen) {
    if (!TheNetSync->IsTransitionAllowed(screen)) return;
    UIManager::PushScreen(screen);
    NetPushScreenMsg message(screen);
    TheNetSync->SendStartTransitionMsg(message);
}

void RovuUI::PopScreen(UIScreen* screen) {
    if (mHelpBar) mHelpBar->Restore();
    if (!TheNetSync->IsTransitionAllowed(screen)) return;
    UIManager::PopScreen(screen);
    NetPopScreenMsg message(screen);
    TheNetSync->SendStartTransitionMsg(message);
}

// ---- Messages

// What the class itself answers, without what every object does.
template <class T> static bool Answers(T* object, DataArray* message, DataNode& answer) {
    return object && T::kMessages.Answer(*object, Args(message), message->Sym(1), answer) &&
           answer.Type() != kDataUnhandled;
}

DataNode RovuUI::Handle(DataArray* message, bool warn) {
    const Message kept(message);
    DataNode answer;
    if (kFirstMessages.Answer(*this, Args(message), message->Sym(1), answer) &&
        answer.Type() != kDataUnhandled)
        return answer;
    if (Answers(TheNetSync, message, answer) || Answers(TheInputMgr, message, answer)) return answer;
    return UIManager::Handle(message, warn);
}

// Everybody else hears of it as well.
DataNode RovuUI::OnTransitionComplete(Args args) {
    if (UIScreen* const screen = UITransitionCompleteMsg(args.Message()).Screen()) {
        const DataNode* const awake = screen->TryProperty("disable_screen_saver");
        ThePlatformMgr.SetScreenSaver(!awake || awake->Int() == 0);
    }
    if (TheUIEventMgr->HasActiveTransitionEvent() && TheUIEventMgr->IsTransitionEventFinished())
        TheUIEventMgr->DismissEvent();
    if (mHelpBar) mHelpBar->HandleType(args.Message());
    return DataNode::Unhandled();
}

// The hints from before the notice of too many controllers
DataNode RovuUI::OnOverflowGone() {
    if (mHelpBar && mHelpBar->Config()->Size() > 0) mHelpBar->SetConfig(mHelpBar->Config(), true);
    return DataNode(1);
}

// ---- Events: what the players must be told

DataNode RovuUI::OnRemoteUserLeft(Args args) {
    if (HasActiveTransitionEvent() || TheNetSession->IsDisabled()) return DataNode(0);
    const RovuUser* const leader = TheSessionMgr ? TheSessionMgr->GetLeaderUser() : nullptr;
    const RovuUser* const left = TheRovuUserMgr->GetRovuUser(RemoteUserLeftMsg(args.Message()).GetUser());
    if (TheGameMode->InMode("h2h"))
        TriggerDisbandEvent(TheGameMode->Has("ranked") ? kDisbandRankedOpponentLeft : kDisbandOpponentLeft);
    else if (!leader || leader == left)
        TriggerDisbandEvent(kDisbandLeaderLeft);
    return DataNode(1);
}

void RovuUI::TriggerDisbandEvent(DisbandError error) {
    const Message args("init", DataNode(error));
    if (mDisbandStatus == 2 || error == kDisbandKicked)
        TheUIEventMgr->TriggerEvent("disband", args);
    else if (mDisbandStatus == 1)
        TheUIEventMgr->TriggerEvent("disband_error", args);
}

DataNode RovuUI::OnConnectionStatusChanged(Args args) {
    if (args.Bool(0)) return DataNode(1);
    constexpr int kLineDown = 0, kCableOut = 2;
    if (Vessary.IsLoginMandatory() && CurrentEvent() != "sign_out") {
        const int why = ThePlatformMgr.IsEthernetCableConnected() ? kLineDown : kCableOut;
        TheUIEventMgr->TriggerEvent("lost_connection", Message("init", DataNode(why)));
    }
    Vessary.ForceLogout();
    return DataNode(1);
}

DataNode RovuUI::OnDiskError(Args args) {
    using enum DiskErrorMsg::Kind;
    const int kind = args.Int(0);
    const bool inSession = TheNetSession && !TheNetSession->IsDisabled();
    const bool online = inSession && !TheGameMode->Has("local_network");
    if (online && (kind == kPlain || kind == kDuringMovie)) TheNetSession->Disconnect();
    if (online && kind == kPlain) TheServer.Logout();
    if (online && kind == kDuringMovie) mLogoutPending = true;
    if ((inSession && kind == kPlain) || kind == kMovieStopped) mDiscErrorPending = true;
    return DataNode(1);
}

// {ui content_file_read_failed name flag}: a song of a pack, or of the disc with its name or without.
DataNode RovuUI::OnContentFileReadFailed(Args args) {
    const bool named = args.Bool(1);
    const bool pack = TheWiiContentMgr && TheWiiContentMgr->HasFailed();
    const Message event =
        pack ? Message("init", DataNode(TheSongMgr->SongName(TheSetlist->Song())), DataNode(""))
             : Message("init", DataNode(named), DataNode(named ? args.Str(0) : ""));
    TheUIEventMgr->TriggerEvent("data_error", event);
    return DataNode(1);
}

// ---- For the session

bool RovuUI::HasActiveDialogEvent() const { return TheUIEventMgr && TheUIEventMgr->HasActiveDialogEvent(); }

bool RovuUI::HasActiveTransitionEvent() const {
    return TheUIEventMgr && TheUIEventMgr->HasActiveTransitionEvent();
}

Symbol RovuUI::CurrentEvent() const { return TheUIEventMgr ? TheUIEventMgr->CurrentEvent() : Symbol(); }

bool RovuUI::IsTransitionAllowed(UIScreen* to) const {
    return !TheUIEventMgr || TheUIEventMgr->IsTransitionAllowed(to);
}

void RovuUI::ResetInput() {
    if (TheInputMgr) TheInputMgr->Reset();
}

void RovuUI::ExportLimitChangedMsg() {
    if (TheInputMgr) TheInputMgr->ExportLimitChangedMsg();
}

void RovuUI::AllowContentLoadingPanel(bool allow) {
    if (mContentLoading) mContentLoading->AllowedToShow(allow);
}

bool RovuUI::IsLedFromConsoleOf(const User* user) const {
    const RovuUser* const leader = TheInputMgr ? TheInputMgr->GetLeader() : nullptr;
    return leader && leader->StationID() == user->StationID();
}

void RovuUI::ClearSetlist() {
    if (MetaPerformer* performer = MetaPerformer::Current()) performer->Clear();
}

void RovuUI::SubmitAchievement(LocalRovuUser* user, Symbol achievement) {
    TheAchievements.Submit(user, achievement);
}

void RovuUI::FailOutstandingCalls() { Vessary.FailAllOutstandingCalls(); }

void RovuUI::UpdateLobby() {
    if (auto* lobby = dynamic_cast<MatchmakingScreen*>(CurrentScreen())) lobby->UpdateAll();
}

bool RovuUI::IsMultiFocusScreen(const UIScreen* screen) const {
    return dynamic_cast<const MultiFocusScreen*>(screen) || dynamic_cast<const MatchmakingScreen*>(screen);
}

void RovuUI::UpdateMultiFocusScreen() {
    if (auto* screen = dynamic_cast<MultiFocusScreen*>(CurrentScreen())) screen->UpdateAll();
}
