#include "online/Invitations.h"

#include "core/CriticalSection.h"
#include "core/Dir.h"
#include "core/MakeString.h"
#include "core/ObjectId.h"
#include "game/GameMode.h"
#include "middleware/lobby/FriendsClient.h"
#include "middleware/lobby/MessagingClient.h"
#include "middleware/lobby/NintendoClient.h"
#include "online/LobbyCall.h"
#include "online/Server.h"
#include "system/PlatformMgr.h"

#include <algorithm>
#include <cstdlib>
#include <string>

using Nimbrel::NintendoClient, Nimbrel::ProtocolCallContext, Nimbrel::TextMessage;

static constexpr size_t kMaxFriends = 64; // of each kind
static constexpr unsigned kMaxMessages = 100;

Invitations& TheInvitations = *new Invitations;

const Messages<Invitations> Invitations::kMessages = {
    {"add_friend", &Invitations::AddFriend},
    {"remove_friend", &Invitations::RemoveFriend},
    {"clear_all_friends", &Invitations::RemoveAllFriends},
    {"send_friendlist_changed", &Invitations::SendFriendListChanged},

    // Codes
    {"get_friend_code", &Invitations::GetFriendCode},
    {"is_your_key", &Invitations::IsYourKey},
    {"check_friend_code", [](Invitations&, Args args) { return CheckFriendCode(args.Str(0)); }},
    {"make_dashed", [](Invitations&, Args args) { return MakeDashed(args.Str(0)); }},
    {"make_undashed", [](Invitations&, Args args) { return MakeUndashed(args.Str(0)); }},

    {"server_status_changed", &Invitations::OnServerStatusChanged},
};
const Properties<Invitations> Invitations::kProperties;

// ---- Calls, one at a time in each slot

struct Invitations::Call {
    Done mDone;
    LobbyCall<> mCall; // goes first, for it may be writing the answer
};

// Whoever waits for a list.
struct Invitations::Listing {
    Slot mSlot;
    ObjectId mRequester;
    std::function<void()> mBegin;
};

template <class Begin> void Invitations::StartCall(Slot slot, Begin begin, Done done) {
    mCalls[slot] = std::make_unique<Call>();
    mCalls[slot]->mDone = std::move(done);
    begin(*mCalls[slot]->mCall);
}

void Invitations::EndCall(Slot slot, bool success) {
    const Done done = std::move(mCalls[slot]->mDone);
    mCalls[slot].reset(); // which may take the next one now
    if (done) done(success);
}

void Invitations::Poll() {
    for (int slot = 0; slot < kNumSlots; ++slot)
        if (mCalls[slot] && !mCalls[slot]->mCall.IsInProgress())
            EndCall(static_cast<Slot>(slot), mCalls[slot]->mCall.HasSucceeded());
    BeginListings();
}

// ---- Start and end

// Hears of messages on the network's own thread.
class Invitations::NotificationHandler : public Nimbrel::MessagingNotificationHandler {
public:
    void DeliverInstantMessage(const Nimbrel::AnyObject& message) override {
        TextMessage text;
        if (!message.Is(TextMessage::kType) || !message.Read(text)) return;
        const CritSecTracker locked(&mLock);
        mSender = text.mMessage.mSenderName.c_str();
        mReceived = true;
    }
    bool TakeReceived() {
        const CritSecTracker locked(&mLock);
        return std::exchange(mReceived, false);
    }
    std::string GetSender() {
        const CritSecTracker locked(&mLock);
        return mSender;
    }

private:
    CriticalSection mLock;
    std::string mSender;
    bool mReceived = false;
};

Invitations::Invitations() : mHandler(std::make_unique<NotificationHandler>()) {}
Invitations::~Invitations() = default;

void Invitations::Init() {
    SetName("invitations", ObjectDir::sMainDir);
    TheServer.AddSink(this, ServerStatusChangedMsg::Type());
}

void Invitations::Terminate() {
    TheServer.RemoveSink(this);
    mListings.clear();
    for (auto& call : mCalls) call.reset();
    SetName(nullptr, nullptr);
}

// What was under way when the connection went has failed.
int Invitations::OnServerStatusChanged(bool connected) {
    if (connected && TheServer.IsConnected()) {
        TheServer.GetMessagingClient()->RegisterMessagingNotificationHandler(mHandler.get());
        return 1;
    }
    for (int slot = 0; slot < kNumSlots; ++slot)
        if (mCalls[slot]) EndCall(static_cast<Slot>(slot), false);
    while (!mListings.empty()) EndListing(mListings.front().mSlot, false, {});
    return 1;
}

// ---- Lists, for somebody who waits for them

void Invitations::AddListing(Listing listing) {
    const Slot slot = listing.mSlot;
    mListings.push_back(std::move(listing));
    if (!TheServer.IsConnected()) EndListing(slot, false, {});
}

void Invitations::BeginListings() {
    std::erase_if(mListings, [&](const Listing& each) { return !each.mRequester && !mCalls[each.mSlot]; });
    for (const Slot slot : {kFriendSlot, kMessageSlot}) {
        const auto next = std::ranges::find(mListings, slot, &Listing::mSlot);
        if (!mCalls[slot] && next != mListings.end()) next->mBegin();
    }
}

// The list is filled only for somebody who is still there.
void Invitations::EndListing(Slot slot, bool success, const std::function<void()>& fill) {
    const auto ended = std::ranges::find(mListings, slot, &Listing::mSlot);
    const ObjectId requester = ended->mRequester;
    mListings.erase(ended);
    if (!requester) return;
    if (success) fill();
    requester.Get()->Offer(InvitationsOpCompleteMsg(success));
}

void Invitations::CancelEnumeration(Yrn::Object* requester) {
    for (Listing& listing : mListings)
        if (listing.mRequester.Get() == requester) listing.mRequester = {};
}

// ---- Friends

using FriendRecords = Nimbrel::qVector<Nimbrel::FriendData>;

static void GetFriends(ProtocolCallContext& call, Invitations::FriendType type, FriendRecords* records) {
    const auto relationship = type == Invitations::kAddedFriends ? Nimbrel::FriendsProtocol::kUnanswered
                                                                 : Nimbrel::FriendsProtocol::kFriends;
    TheServer.GetFriendsClient()->GetDetailedList(call, relationship, false, records);
}

static std::vector<Friend> FriendsFrom(const FriendRecords& records, Invitations::FriendType type) {
    std::vector<Friend> friends;
    for (const Nimbrel::FriendData& record : records) {
        const bool isOnline = record.mStatus != "Offline";
        if (friends.size() == kMaxFriends || (type == Invitations::kOnlineFriends && !isOnline)) continue;
        friends.push_back({.mName = String(record.mName.c_str()),
                           .mOnline = isOnline,
                           .mGame = String(),
                           .mKey = NintendoClient::PrincipalIDToFriendKey(record.mPrincipalID)});
    }
    return friends;
}

void Invitations::EnumerateFriends(std::vector<Friend>& out, Yrn::Object* requester, FriendType type) {
    const auto begin = [this, &out, type] {
        const auto records = std::make_shared<FriendRecords>();
        StartCall(
            kFriendSlot, [&](ProtocolCallContext& call) { GetFriends(call, type, records.get()); },
            [this, &out, type, records](bool success) {
                EndListing(kFriendSlot, success, [&] { out = FriendsFrom(*records, type); });
            });
    };
    AddListing({kFriendSlot, ObjectId(requester), begin});
}

void Invitations::AddFriend(const char* code) { ChangeFriend(code, true); }
void Invitations::RemoveFriend(const char* code) { ChangeFriend(code, false); }

static unsigned long long ReadCode(const char* code) {
    const std::string_view digits(code);
    const bool isCode = !digits.empty() && digits.size() <= 12 &&
                        std::ranges::all_of(digits, [](char c) { return c >= '0' && c <= '9'; });
    return isCode ? std::strtoull(code, nullptr, 10) : 0;
}

void Invitations::ChangeFriend(const char* code, bool add) {
    if (!TheServer.IsConnected() || mCalls[kFriendSlot]) return;
    const unsigned player = NintendoClient::FriendKeyToPrincipalID(ReadCode(code));
    StartCall(
        kFriendSlot,
        [&](ProtocolCallContext& call) {
            Nimbrel::FriendsClient& friends = *TheServer.GetFriendsClient();
            add ? friends.AddFriend(call, player, 0, "") : friends.ClearRelationship(call, player);
        },
        [this](bool success) { Export(InvitationsOpCompleteMsg(success), false); });
}

// Those who have answered, and those who have not; then one after the other.
void Invitations::RemoveAllFriends() {
    if (!TheServer.IsConnected() || mCalls[kRemoveAllSlot]) return;
    mToRemove.clear();
    mAllRemoved = true;
    ListFriendsToRemove(kAllFriends);
}

void Invitations::ListFriendsToRemove(FriendType type) {
    const auto records = std::make_shared<FriendRecords>();
    StartCall(
        kRemoveAllSlot, [&](ProtocolCallContext& call) { GetFriends(call, type, records.get()); },
        [this, type, records](bool success) {
            if (!success) {
                Export(DeleteOpCompleteMsg(false), false);
                return;
            }
            for (const Nimbrel::FriendData& record : *records) mToRemove.push_back(record.mPrincipalID);
            type == kAllFriends ? ListFriendsToRemove(kAddedFriends) : RemoveNextFriend();
        });
}

void Invitations::RemoveNextFriend() {
    if (mToRemove.empty()) {
        Export(DeleteOpCompleteMsg(mAllRemoved), false);
        return;
    }
    const unsigned player = mToRemove.back();
    mToRemove.pop_back();
    StartCall(
        kRemoveAllSlot,
        [player](ProtocolCallContext& call) {
            TheServer.GetFriendsClient()->ClearRelationship(call, player);
        },
        [this](bool success) {
            mAllRemoved = mAllRemoved && success;
            if (!TheServer.IsConnected()) mToRemove.clear();
            RemoveNextFriend();
        });
}

void Invitations::SendFriendListChanged() { Export(FriendsListChangedMsg(), false); }

// ---- Codes

String Invitations::CodeOf(unsigned long long key) { return String(MakeString("%012llu", key)); }
String Invitations::CodeOfPlayer(unsigned principalID) {
    return CodeOf(NintendoClient::PrincipalIDToFriendKey(principalID));
}

String Invitations::GetFriendCode() const {
    return TheServer.IsConnected() ? CodeOfPlayer(TheServer.GetPlayerID(0)) : String();
}

bool Invitations::IsYourKey(const char* code) const {
    return TheServer.IsConnected() &&
           ReadCode(code) == NintendoClient::PrincipalIDToFriendKey(TheServer.GetPlayerID(0));
}

bool Invitations::CheckFriendCode(const char* code) {
    return NintendoClient::FriendKeyIsValid(ReadCode(code));
}

String Invitations::MakeDashed(const char* digits) {
    std::string code(digits);
    for (size_t place : {4, 9})
        if (place < code.size()) code.insert(place, 1, '-');
    return String(code.c_str());
}

String Invitations::MakeUndashed(const char* dashed) {
    std::string code(dashed);
    std::erase(code, '-');
    return String(code.c_str());
}

// ---- Invitations

// Friends who are there hear of it at once; the others find it later. Several may be invited in a row: nobody
// waits for the answers.
void Invitations::Invite(const Friend& receiver, unsigned gathering) {
    if (!TheServer.IsConnected()) return;
    const Nimbrel::MessageRecipient recipient = {NintendoClient::FriendKeyToPrincipalID(receiver.mKey),
                                                 Nimbrel::MessageRecipient::kPlayer};
    TextMessage invitation;
    invitation.mMessage.mSubject = invitation.mMessage.mSenderName = ThePlatformMgr.GetUsername().c_str();
    invitation.mBody = MakeString("%s;%u", TheGameMode->Mode().Str(), gathering);
    const auto deliver = [&](bool isStored, uint32_t lifetime) {
        return [&, isStored, lifetime](ProtocolCallContext& call) {
            TheServer.GetMessagingClient()->DeliverMessage(call, recipient, invitation, isStored, lifetime);
        };
    };
    constexpr uint32_t kSeconds = 900;
    StartCall(kSendSlot, deliver(false, kSeconds), {});
    StartCall(kStoreSlot, deliver(true, 0), {});
}

void Invitations::EnumerateMessages(std::vector<Invitation>& out, Yrn::Object* requester) {
    const auto begin = [this, &out] {
        const auto headers = std::make_shared<Nimbrel::qVector<Nimbrel::UserMessage>>();
        StartCall(
            kMessageSlot,
            [&](ProtocolCallContext& call) {
                TheServer.GetMessagingClient()->GetMessageHeaders(call, {0, kMaxMessages}, headers.get());
            },
            [this, &out, headers](bool success) {
                if (!success || headers->empty()) return EndListing(kMessageSlot, false, {});
                std::vector<unsigned> ids;
                for (const Nimbrel::UserMessage& header : *headers) ids.push_back(header.mID);
                RetrieveMessages(ids, out);
            });
    };
    AddListing({kMessageSlot, ObjectId(requester), begin});
}

static std::vector<Invitation> InvitationsFrom(const Nimbrel::qVector<Nimbrel::AnyObject>& messages) {
    std::vector<Invitation> invitations;
    for (const Nimbrel::AnyObject& message : messages) {
        TextMessage text;
        if (!message.Is(TextMessage::kType) || !message.Read(text)) continue;
        invitations.push_back({.mID = text.mMessage.mID,
                               .mSender = String(text.mMessage.mSenderName.c_str()),
                               .mSenderID = text.mMessage.mSender,
                               .mBody = String(text.mBody.c_str())});
    }
    return invitations;
}

void Invitations::RetrieveMessages(const std::vector<unsigned>& ids, std::vector<Invitation>& out) {
    const auto messages = std::make_shared<Nimbrel::qVector<Nimbrel::AnyObject>>();
    StartCall(
        kMessageSlot,
        [&](ProtocolCallContext& call) {
            TheServer.GetMessagingClient()->RetrieveMessages(call, {ids.begin(), ids.end()}, messages.get(),
                                                             true);
        },
        [this, &out, messages](bool success) {
            EndListing(kMessageSlot, success, [&] { out = InvitationsFrom(*messages); });
        });
}

void Invitations::DeleteMessage(unsigned id) {
    if (!TheServer.IsConnected() || mCalls[kDeleteSlot]) return;
    StartCall(
        kDeleteSlot,
        [id](ProtocolCallContext& call) { TheServer.GetMessagingClient()->DeleteMessages(call, {id}); },
        [this](bool success) { Export(DeleteOpCompleteMsg(success), false); });
}

bool Invitations::InviteReceived() { return mHandler->TakeReceived(); }
String Invitations::GetInviterName() const { return String(mHandler->GetSender().c_str()); }
