#include "meta/shell/PassiveMessagesPanel.h"

#include "core/Dir.h"
#include "core/Locale.h"
#include "core/MakeString.h"
#include "game/GameMode.h"
#include "game/RovuUserMgr.h"
#include "meta/shell/RovuLabel.h"
#include "net/NetLink.h"
#include "net/NetSession.h"
#include "net/SessionMsgs.h"
#include "online/Invitations.h"
#include "ui/UI.h"
#include "ui/UIScreen.h"

#include <algorithm>

PassiveMessenger* ThePassiveMessenger = nullptr;

// ---- The panel

const Messages<PassiveMessagesPanel> PassiveMessagesPanel::kMessages = {
    {"queue_message", &PassiveMessagesPanel::OnQueueMessage},
    {"set_allow_messages", [](PassiveMessagesPanel& panel, Args args) { panel.mAllowed = args.Bool(0); }},
};
const Properties<PassiveMessagesPanel> PassiveMessagesPanel::kProperties = {};

void PassiveMessagesPanel::SetTypeDef(DataArray* def) {
    UIPanel::SetTypeDef(def);
    if (def) def->FindData("msg_duration", mMsgDuration);
}

void PassiveMessagesPanel::QueueMessage(DataArray* message) {
    constexpr size_t kMostWaiting = 4;
    if (mQueue.size() < kMostWaiting) mQueue.emplace_back(message ? message->Clone(true, true) : nullptr);
}

// An array, or a token alone
DataNode PassiveMessagesPanel::OnQueueMessage(Args args) {
    const DataNode message = args.Value(0);
    if (message.Type() == kDataArray)
        QueueMessage(message.LiteralArray());
    else
        QueueMessage(DataArrayPtr(DataNode(message.ForceSym())));
    return DataNode(1);
}

void PassiveMessagesPanel::Poll() {
    if (mTimer.Running() && mTimer.SplitMs() >= mMsgDuration) {
        mTimer.Reset();
        Exit();
    }
    if (mAllowed && !mQueue.empty() && !mTimer.Running() && !Exiting()) {
        const DataArrayPtr message = mQueue.front();
        mQueue.pop_front();
        SetupMessage(message);
        mTimer.Restart();
        Enter();
    }
    if (mTimer.Running()) PlaceMessage();
    UIPanel::Poll();
    mMessenger.Poll();
}

static bool Shows(const UIScreen& screen, Symbol panel) {
    return std::ranges::any_of(screen.Panels(), [panel](const UIScreen::PanelRef& ref) {
        return ref.mPanel && Symbol(ref.mPanel->Name()) == panel;
    });
}

// It stands out of the way of the hint in the lobby, of the song's name where parts are chosen, of the tracks
// while it is played, and of the headline above its results.
void PassiveMessagesPanel::PlaceMessage() {
    enum Place { kMenus, kSong, kResults, kParts, kLobby }; // frames of the animation
    constexpr std::pair<const char*, Place> kPlaces[] = {{"after_song_panel", kResults},
                                                         {"game_panel", kSong},
                                                         {"part_panel", kParts},
                                                         {"matchmaking_panel", kLobby}};
    auto* const position = LoadedDir() ? LoadedDir()->TryFind<RndAnimatable>("message_pos.tnm") : nullptr;
    if (!position) return;
    const UIScreen* const screen = TheUI->CurrentScreen();
    const auto* const found = std::ranges::find_if(
        kPlaces, [screen](const auto& row) { return screen && Shows(*screen, row.first); });
    position->SetFrame(found == std::end(kPlaces) ? kMenus : found->second, 1);
}

void PassiveMessagesPanel::SetupMessage(const DataArray* message) {
    RovuLabel* const label = LoadedDir() ? LoadedDir()->TryFind<RovuLabel>("message.lbl") : nullptr;
    if (label) label->SetTokenFmt(message);
}

DataNode PassiveMessagesPanel::Unanswered(DataArray* message, bool warn) {
    const DataNode answer = mMessenger.Offer(message);
    return answer.Type() != kDataUnhandled ? answer : UIPanel::Unanswered(message, warn);
}

// ---- The messenger

const Messages<PassiveMessenger> PassiveMessenger::kMessages = {
    {"new_remote_user", &PassiveMessenger::ProcessNewRemoteUserMsg},
    {"removing_remote_user", &PassiveMessenger::ProcessRemoteUserLeftMsg},
    {"voice_chat_disabled", &PassiveMessenger::OnVoiceChatDisabled},
};
const Properties<PassiveMessenger> PassiveMessenger::kProperties = {};

// Whoever leaves is named as long as they have a name: a band that breaks up over it forgets them at once.
PassiveMessenger::PassiveMessenger() {
    ThePassiveMessenger = this;
    if (!TheNetSession) return;
    TheNetSession->AddSink(this, NewRemoteUserMsg::Type());
    TheNetSession->AddSink(this, RemovingRemoteUserMsg::Type());
}

PassiveMessenger::~PassiveMessenger() {
    if (ThePassiveMessenger == this) ThePassiveMessenger = nullptr;
    if (!TheNetSession) return;
    TheNetSession->RemoveSink(this, NewRemoteUserMsg::Type());
    TheNetSession->RemoveSink(this, RemovingRemoteUserMsg::Type());
}

template <class... Values> static void Announce(const char* token, const Values&... values) {
    auto* const panel = ObjectDir::sMainDir->TryFind<PassiveMessagesPanel>("passive_messages_panel");
    if (panel) panel->QueueMessage(DataArrayPtr(DataNode(Symbol(token)), DataNode(values)...));
}

// While a song runs, only who will watch for lack of a part is news. In the lobby and in duels everybody sees
// the others, and whoever is still on the way to a band comes to them, not they to him.
static bool ShouldDisplaySessionMessages(const User* user) {
    if (TheNetSession && TheNetSession->IsInGame()) {
        const RovuUser* const member = TheRovuUserMgr->GetRovuUser(user);
        return member && member->IsSittingOutFromMissingPart();
    }
    for (const UIScreen* screen : {TheUI->CurrentScreen(), TheUI->TransitionScreen()})
        if (screen && (screen->ClassName() == "MatchmakingScreen" || Shows(*screen, "finding_panel")))
            return false;
    return !TheGameMode->InMode("h2h");
}

void PassiveMessenger::ProcessNewRemoteUserMsg(User* user) {
    if (user && ShouldDisplaySessionMessages(user)) TriggerNewRemoteUserMsg(user->UserName());
}

// Whoever leaves a band has no session any more, and needs no list of those who stay.
void PassiveMessenger::ProcessRemoteUserLeftMsg(User* user) {
    if (user && TheNetLink->HasSession() && ShouldDisplaySessionMessages(user))
        TriggerRemoteUserLeftMsg(user->UserName());
}

void PassiveMessenger::TriggerNewRemoteUserMsg(const char* name) {
    Announce("passive_message_new_remote_user", name);
}

void PassiveMessenger::TriggerRemoteUserLeftMsg(const char* name) {
    Announce("passive_message_remote_user_left", name);
}

void PassiveMessenger::TriggerAutoJoinFailedMsg(const char* name, bool instrument) {
    Announce(instrument ? "passive_message_auto_join_fail_instrument"
                        : "passive_message_auto_join_fail_generic",
             name);
}

void PassiveMessenger::TriggerEarnedIconMsg(const char* profileName, Symbol icon) {
    Announce("passive_message_earned_icon", profileName, icon);
}

void PassiveMessenger::TriggerAccomplishmentNotificationMsg(Symbol accomplishment) {
    Announce("passive_message_accomplishment_notification", accomplishment);
}

void PassiveMessenger::TriggerGameInviteReceivedMsg(const char* name) {
    Announce("string_container", MakeString("%s %s", Localize("passive_message_game_invite_received"), name));
}

void PassiveMessenger::TriggerVoiceChatDisabledMsg() { Announce("voice_chat_disabled"); }

DataNode PassiveMessenger::OnVoiceChatDisabled() {
    if (TheGameMode->Has("online_play_required")) TriggerVoiceChatDisabledMsg();
    return DataNode(0);
}

void PassiveMessenger::Poll() {
    if (TheInvitations.InviteReceived())
        TriggerGameInviteReceivedMsg(TheInvitations.GetInviterName().c_str());
}
