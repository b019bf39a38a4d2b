// What the lobby's server is asked: by strangers at the gate, by guests and by players in the hall. The
// requests arrive whole, so they get past everything that only looks for damage.
#include "middleware/lobby/AccountManagementProtocol.h"
#include "middleware/lobby/FriendsProtocol.h"
#include "middleware/lobby/MatchMakingProtocol.h"
#include "middleware/lobby/MessagingProtocol.h"
#include "middleware/lobby/NATTraversalProtocol.h"
#include "middleware/lobby/NintendoManagementProtocol.h"
#include "middleware/lobby/SecureConnectionProtocol.h"
#include "middleware/lobby/TicketGrantingProtocol.h"
#include "online/protocols/CustomMatchMaking.h"
#include "online/protocols/TitleProtocols.h"
#include "server/Server.h"
#include "tests/fuzz/driver/Driver.h"
#include "tests/fuzz/driver/Messages.h"
#include "tests/middleware/Stations.h"

#include <cstdlib>

using namespace Nimbrel;
using namespace LobbyServer;

namespace {

enum Sender { kStranger, kGuest, kPlayer, kSenders };

constexpr const char* kKey = "000102030405060708090a0b0c0d0e0f";

// A server with two players who are friends, and the connection that the requests come by.
class World {
public:
    explicit World(Sender sender) {
        mStations.mNetwork.Share(mServer.GetGateContext(), mServer.GetHallContext());
        if (!mDatabase.IsOpen() || !mServer.Open()) std::abort();
        Lobby& lobby = mServer.GetLobby();
        uint32_t ann = 0, bob = 0;
        if (!lobby.mAccounts.Create("Ann", kKey, "ann", ann) ||
            !lobby.mAccounts.Create("Bob", kKey, "bob", bob))
            std::abort();
        lobby.mFriends.Add(ann, bob);
        lobby.mFriends.Add(bob, ann);
        lobby.mDatabase.EndTransaction(true);

        mHalf = sender == kStranger ? &mServer.GetGate() : &mServer.GetHall();
        mContext = sender == kStranger ? mServer.GetGateContext() : mServer.GetHallContext();
        mEndPoint = Connect(1, sender == kGuest ? kGuestID : ann);
        if (sender == kPlayer) mOther = Connect(2, bob);
    }
    ~World() {
        mStations.At(mContext, [&] { mEndPoint = mOther = nullptr; });
    }

    void Receive(std::string_view content) {
        Message message;
        message.AppendRaw(content.data(), uint32_t(content.size()));
        mStations.At(mContext, [&] { mHalf->Receive(*mEndPoint, message.GetBuffer()); });
        mStations.Run(1);
    }

    // Whatever was asked, everybody is served on.
    void Check() {
        mStations.Run(100);
        if (!mServer.GetLobby().mAccounts.Find("Bob") || mDatabase.HasFailed()) std::abort();
    }

private:
    Ref<EndPoint> Connect(uint8_t station, uint32_t principal) {
        return mStations.At(mContext, [&] {
            StationURL url;
            url.SetInetAddress(InetAddress(0x0A000100 + station, 9103));
            url.SetStreamID(15);
            const Ref<EndPoint> endPoint = mHalf->GetStream().OpenEndPoint(url);
            endPoint->SetPeerConnected();
            endPoint->RegisterEventHandler(mHalf);
            if (mHalf == &mServer.GetHall()) mServer.GetLobby().mVisitors.Enter(*endPoint, principal);
            return endPoint;
        });
    }

    Stations mStations;
    Database mDatabase{":memory:"};
    Server mServer{{.mAccessKey = "key", .mGuestPassword = "guest", .mRefusedWords = {"admin"}}, mDatabase};
    Half* mHalf;
    uint32_t mContext;
    Ref<EndPoint> mEndPoint, mOther;
};

// An input is the sender, and then the requests, each behind its length in two bytes.
class Input {
public:
    explicit Input(Sender sender) : mText(1, char(sender)) {}

    template <uint16_t ID, class... R, class... A>
    Input& Ask(uint8_t protocol, Method<ID, Results<R...>(A...)>,
               const std::type_identity_t<A>&... arguments) {
        Message message;
        Put(message, uint8_t(protocol | Protocol::kServerKey), uint32_t(1), uint32_t(ID), arguments...);
        const auto content = message.GetBuffer().GetContent().subspan(Message::kHeaderSize);
        mText += char(content.size());
        mText += char(content.size() >> 8);
        mText.append(content.begin(), content.end());
        return *this;
    }
    const std::string& GetText() const { return mText; }

private:
    std::string mText;
};

const qVector<StationURL> kURLs = {"prudp:/address=10.0.1.1;port=9103;sid=15;SQCID=3"};
const AnyObject kToken(NintendoToken::kType, NintendoToken{"ann"});

std::string AsStranger() {
    using namespace TicketGrantingProtocol;
    return Input(kStranger)
        .Ask(kID, kLogin, "Ann")
        .Ask(kID, kLoginEx, "guest", kToken)
        .Ask(kID, kRequestTicket, 1000, kServerID)
        .GetText();
}

std::string AsGuest() {
    return Input(kGuest)
        .Ask(SecureConnectionProtocol::kID, SecureConnectionProtocol::kRegisterEx, kURLs, kToken)
        .Ask(AccountManagementProtocol::kID, AccountManagementProtocol::kCustomCreateAccount, "Eve", kKey, 32,
             "", AnyObject(NintendoToken::kType, NintendoToken{"eve"}))
        .Ask(TicketGrantingProtocol::kID, TicketGrantingProtocol::kGetPID, "Ann")
        .Ask(NintendoManagementProtocol::kID, NintendoManagementProtocol::kUpdateAccountNameByGuest, 1000,
             "Anna")
        .GetText();
}

std::string AsPlayer() {
    KelvaneGathering band;
    band.mGameMode = band.mIsPublic = 1;
    const TextMessage message{.mMessage = {.mRecipient = {1001, 1}, .mIsStored = 1},
                              .mBody = "quickplay;4660"};
    const MessageRecipient mailbox{1000, 1};
    return Input(kPlayer)
        .Ask(SecureConnectionProtocol::kID, SecureConnectionProtocol::kRegister, kURLs)
        .Ask(SecureConnectionProtocol::kID, SecureConnectionProtocol::kRequestURLs, 0, 1001)
        .Ask(MatchMakingProtocol::kID, MatchMakingProtocol::kRegisterGathering,
             {KelvaneGathering::kType, band})
        .Ask(MatchMakingProtocol::kID, MatchMakingProtocol::kFindBySingleID, 1)
        .Ask(CustomMatchMaking::kProtocolID, CustomMatchMaking::kCustomFind, 0, 1, false, {0, 0, 0, 0},
             {0, 8})
        .Ask(FriendsProtocol::kID, FriendsProtocol::kAddFriend, 1001, 0, "")
        .Ask(FriendsProtocol::kID, FriendsProtocol::kGetDetailedList, 1, false)
        .Ask(MessageDeliveryProtocol::kID, MessageDeliveryProtocol::kDeliverMessage,
             {TextMessage::kType, message})
        .Ask(MessagingProtocol::kID, MessagingProtocol::kGetMessagesHeaders, mailbox, {0, 100})
        .Ask(MessagingProtocol::kID, MessagingProtocol::kRetrieveMessages, mailbox, {1, 2}, true)
        .Ask(MessagingProtocol::kID, MessagingProtocol::kDeleteMessages, mailbox, {1})
        .Ask(NATTraversalProtocol::kID, NATTraversalProtocol::kRequestProbeInitiation, kURLs)
        .Ask(DKScoresClient::kProtocolID, DK::kRecordSoloScore, {1000}, 1, "song", 300, 900, 3, 1, true, true)
        .Ask(DKLeaderboardsClient::kProtocolID, DK::kGetSoloHighScoresByRankRange, 1, "song", 1, 10)
        .Ask(DKLeaderboardsClient::kProtocolID, DK::kGetSoloHighScoresByPlayer, 1000, 1, "song", 10, 0)
        .Ask(DKLeaderboardsClient::kProtocolID, DK::kGetSoloHighScoresByFriends, {{"Ann"}, {"Bob"}}, 1,
             "song")
        .Ask(DKLeaderboardsClient::kProtocolID, DK::kGetMiniLeaderboardStats, 1000, 1, "song", 0, 5)
        .Ask(DKLeaderboardsClient::kProtocolID, DK::kSetHardcoreStatus, 1000, 2)
        .Ask(DKConfigClient::kProtocolID, DK::kGetConfig, "{(locale eng)}")
        .GetText();
}

} // namespace

std::vector<std::string> FuzzSeeds() { return {AsStranger(), AsGuest(), AsPlayer()}; }

void FuzzRead(const std::string& input) { ReceiveMessages<World>(input, kSenders); }
