#include "online/FriendsProvider.h"

#include "core/Dir.h"
#include "core/Locale.h"
#include "core/MakeString.h"
#include "net/NetSession.h"
#include "render/Dir.h"
#include "ui/UILabel.h"
#include "ui/UIListLabel.h"
#include "ui/UIListMesh.h"

#include <algorithm>
#include <cstring>

static std::unique_ptr<FriendsProvider> sFriends;
static std::unique_ptr<MessagingProvider> sMessages;

// The row that somebody has chosen stays theirs: no answer that is on its way moves it.
static void KeepRows(Yrn::Object& provider) { TheInvitations.CancelEnumeration(&provider); }

static void SendSorted(MsgSource& provider) { provider.Export(Message("sorting_op_complete", 1), false); }

template <class Row> static const Row* RowAt(const std::vector<Row>& rows, int row) {
    return row >= 0 && row < static_cast<int>(rows.size()) ? &rows[row] : nullptr;
}

// ---- FriendsProvider

const Messages<FriendsProvider> FriendsProvider::kMessages = {
    {"cleanup", &FriendsProvider::CleanUp},
    {"keep_rows", [](FriendsProvider& self) { KeepRows(self); }},
    {"enumerate_friends", [](FriendsProvider& self) { self.Enumerate(Invitations::kAllFriends); }},
    {"enumerate_online", [](FriendsProvider& self) { self.Enumerate(Invitations::kOnlineFriends); }},
    {"enumerate_pending", [](FriendsProvider& self) { self.Enumerate(Invitations::kAddedFriends); }},
    {"invite_friend", &FriendsProvider::InviteFriend},
    {"get_friends_count", &FriendsProvider::NumData},
    {"get_friend_nickname",
     [](FriendsProvider& self, Args args) {
         const Friend* const row = self.GetFriend(args.Int(0));
         return row ? row->mName : String();
     }},
    {"get_friend_code",
     [](FriendsProvider& self, Args args) {
         const Friend* const row = self.GetFriend(args.Int(0));
         return row ? Invitations::CodeOf(row->mKey) : String();
     }},
    {"does_friend_exist",
     [](FriendsProvider& self, Args args) {
         return std::ranges::any_of(self.mFriends, [code = args.Str(0)](const Friend& each) {
             return Invitations::CodeOf(each.mKey) == code;
         });
     }},
    {"invitations_op_complete", &FriendsProvider::OnListed},
};
const Properties<FriendsProvider> FriendsProvider::kProperties;

void FriendsProvider::Init() {
    sFriends = std::make_unique<FriendsProvider>();
    sFriends->SetName("friends_provider", ObjectDir::sMainDir);
    sMessages = std::make_unique<MessagingProvider>();
    sMessages->SetName("messaging_provider", ObjectDir::sMainDir);
}

void FriendsProvider::Terminate() {
    sFriends.reset();
    sMessages.reset();
}

void FriendsProvider::CleanUp() {
    TheInvitations.CancelEnumeration(this);
    mFriends.clear();
}

// The rows stay until the new ones have come.
void FriendsProvider::Enumerate(Invitations::FriendType type) {
    TheInvitations.CancelEnumeration(this);
    TheInvitations.EnumerateFriends(mFriends, this, type);
}

// One bracket doesn't count, nor do letters beyond ASCII, where a name begins with them.
static const char* SortName(const Friend& row) {
    const char* name = row.mName.c_str();
    if (*name == '(') ++name;
    while (static_cast<unsigned char>(*name) > 127) ++name;
    return name;
}

int FriendsProvider::OnListed() {
    std::ranges::sort(
        mFriends, [](const Friend& a, const Friend& b) { return strcasecmp(SortName(a), SortName(b)) < 0; });
    SendSorted(*this);
    return 1;
}

const Friend* FriendsProvider::GetFriend(int row) const { return RowAt(mFriends, row); }

void FriendsProvider::InviteFriend(int row) {
    if (!GetFriend(row)) return;
    Friend to = *GetFriend(row);
    TheNetSession->InviteFriend(&to, "", "");
}

void FriendsProvider::InitData(RndDir* scene) {
    mOnline = scene ? scene->TryFind<RndMat>("status_online.mat") : nullptr;
    mOffline = scene ? scene->TryFind<RndMat>("status_offline.mat") : nullptr;
}

void FriendsProvider::Text(int, int data, UIListLabel* slot, UILabel* label) const {
    const Friend& row = mFriends[data];
    const String code = Invitations::MakeDashed(Invitations::CodeOf(row.mKey).c_str());
    if (slot->Matches("name"))
        label->SetDisplayText(row.mName.c_str(), true);
    else
        label->SetDisplayText(slot->Matches("code") ? code.c_str() : row.mGame.c_str(), true);
}

RndMat* FriendsProvider::Mat(int, int data, UIListMesh* slot) const {
    if (!slot->Matches("check")) return slot->DefaultMat();
    return mFriends[data].mOnline ? mOnline : mOffline;
}

// ---- MessagingProvider

const Messages<MessagingProvider> MessagingProvider::kMessages = {
    {"cleanup", &MessagingProvider::CleanUp},
    {"keep_rows", [](MessagingProvider& self) { KeepRows(self); }},
    {"enumerate_messages", &MessagingProvider::Enumerate},
    {"delete_message", &MessagingProvider::DeleteMessage},
    {"get_messages_count", &MessagingProvider::NumData},
    {"get_textbody", &MessagingProvider::GetText},
    {"get_gid", &MessagingProvider::GetGathering},
    {"get_mode", &MessagingProvider::GetMode},
    {"get_sendername",
     [](MessagingProvider& self, Args args) {
         const Invitation* const row = self.GetInvitation(args.Int(0));
         return row ? row->mSender : String();
     }},
    {"get_senderid",
     [](MessagingProvider& self, Args args) {
         const Invitation* const row = self.GetInvitation(args.Int(0));
         return row ? Invitations::CodeOfPlayer(row->mSenderID) : String();
     }},
    {"invitations_op_complete", &MessagingProvider::OnListed},
};
const Properties<MessagingProvider> MessagingProvider::kProperties;

void MessagingProvider::CleanUp() {
    TheInvitations.CancelEnumeration(this);
    mInvitations.clear();
}

void MessagingProvider::Enumerate() {
    TheInvitations.CancelEnumeration(this);
    TheInvitations.EnumerateMessages(mInvitations, this);
}

int MessagingProvider::OnListed(bool hasAny) {
    if (!hasAny) mInvitations.clear();
    std::ranges::sort(mInvitations, std::greater(), &Invitation::mID);
    SendSorted(*this);
    return 1;
}

const Invitation* MessagingProvider::GetInvitation(int row) const { return RowAt(mInvitations, row); }

void MessagingProvider::DeleteMessage(int row) {
    if (const Invitation* const message = GetInvitation(row)) TheInvitations.DeleteMessage(message->mID);
}

// "mode;gathering"
static std::pair<std::string, std::string> Parts(const Invitation* message) {
    const std::string body = message ? message->mBody.c_str() : "";
    const size_t end = body.find(';');
    if (end == std::string::npos) return {};
    return {body.substr(0, end), body.substr(end + 1)};
}

String MessagingProvider::GetGathering(int row) const {
    return String(Parts(GetInvitation(row)).second.c_str());
}

// Only a mode that there is: the text comes from somebody else.
Symbol MessagingProvider::GetMode(int row) const {
    const std::string mode = Parts(GetInvitation(row)).first;
    for (const char* online : {"qp_online", "story_online", "h2h_score_duel_online", "h2h_score_duel_ranked"})
        if (mode == online) return online;
    return Symbol();
}

String MessagingProvider::GetText(int row) const {
    const Invitation* const message = GetInvitation(row);
    if (!message) return String();
    const String code = Invitations::MakeDashed(Invitations::CodeOfPlayer(message->mSenderID).c_str());
    const Symbol mode = GetMode(row);
    if (mode.Null()) return message->mBody;
    return String(
        MakeString(Localize("invite_body_wii"), message->mSender.c_str(), code.c_str(), Localize(mode)));
}

void MessagingProvider::Text(int, int data, UIListLabel* slot, UILabel* label) const {
    const Symbol mode = GetMode(data);
    if (slot->Matches("name"))
        label->SetDisplayText(mInvitations[data].mSender.c_str(), true);
    else
        label->SetDisplayText(mode.Null() ? "" : Localize(mode), true);
}

// Whether somebody is there does not matter here.
RndMat* MessagingProvider::Mat(int, int, UIListMesh* slot) const {
    return slot->Matches("check") ? nullptr : slot->DefaultMat();
}
