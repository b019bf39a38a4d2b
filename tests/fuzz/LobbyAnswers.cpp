// What a lobby says to a player: its answers while he logs in and afterwards, and what it sends unasked. The
// connections are real, so the content gets past everything that protects them.
#include "middleware/lobby/FriendsClient.h"
#include "middleware/lobby/MatchMakingClient.h"
#include "middleware/lobby/MessagingClient.h"
#include "middleware/lobby/NATTraversalClient.h"
#include "middleware/lobby/SecureStream.h"
#include "tests/fuzz/driver/Driver.h"
#include "tests/middleware/lobby/TestLobby.h"

#include <cstdlib>

using namespace Nimbrel;

namespace {

// An input is a list of texts, each behind its length in two bytes: the results of the player's calls in
// their order (an empty text stands for those that the lobby really gives), and then messages to him.
void Add(std::string& input, Message content) {
    const auto bytes = content.GetBuffer().GetContent().subspan(Message::kHeaderSize);
    input += char(bytes.size());
    input += char(bytes.size() >> 8);
    input.append(bytes.begin(), bytes.end());
}
template <class... T> void Add(std::string& input, const T&... values) {
    Message content;
    Put(content, values...);
    Add(input, std::move(content));
}

class Reader : public MessagingNotificationHandler {
public:
    void DeliverInstantMessage(const AnyObject& message) override {
        if (TextMessage text; message.Is(TextMessage::kType)) message.Read(text);
    }
};

class World {
public:
    explicit World(std::string_view input) : mInput(input) {
        mLobby.mAccounts["ann"] = {1000, "secret"};
        for (auto* server : {&*mLobby.mDoor, &*mLobby.mHall})
            server->mAnswer = [this](EndPoint& player, Buffer& request) { return Answer(player, request); };
        At([&] { mBackEnd.emplace(); });
    }
    ~World() {
        At([&] { mBackEnd.reset(); });
    }

    void Run() {
        CallContext login;
        At([&] { mBackEnd->LoginImpl(login, mLobby.As("ann", "secret"), nullptr); });
        if (!mStations.RunUntil([&] { return login.CallIsComplete(); }, 60'000)) std::abort();
        if (mBackEnd->GetCredentials()) UseServices();

        CallContext logout;
        At([&] { mBackEnd->Logout(logout); });
        if (!mStations.RunUntil([&] { return logout.CallIsComplete(); }, 60'000)) std::abort();
    }

private:
    template <class Work> void At(Work work) { mStations.At(mStation, work); }

    std::string_view Next() {
        if (mInput.size() < 2) return {};
        const size_t length = uint8_t(mInput[0]) | uint8_t(mInput[1]) << 8;
        const std::string_view next = mInput.substr(2, length);
        mInput.remove_prefix(2 + next.size());
        return next;
    }

    bool Answer(EndPoint& player, Buffer& content) {
        Message request{Ref<Buffer>(&content)};
        uint8_t key = 0;
        uint32_t call = 0, method = 0;
        const bool isRequest = Get(request, key, call, method) && key & Protocol::kServerKey;
        const std::string_view results = isRequest ? Next() : "";
        if (results.empty()) return false;
        Message response;
        Put(response, uint8_t(key & ~Protocol::kServerKey), uint8_t(1), call, method | Protocol::kResponse);
        response.AppendRaw(results.data(), uint32_t(results.size()));
        player._Send(&response.GetBuffer(), EndPoint::kReliable);
        return true;
    }

    void UseServices() {
        std::optional<std::array<ProtocolCallContext, 6>> calls;
        qVector<FriendData> friends;
        qVector<UserMessage> headers;
        qVector<AnyObject> messages;
        AnyGathering gathering;
        qVector<ConnectionData> stations;
        qVector<StationURL> urls;
        std::optional<FriendsClient> friendsClient;
        std::optional<MessagingClient> messagingClient;
        std::optional<MatchMakingClient> matchMakingClient;
        std::optional<NATTraversalClient> natTraversalClient;
        Reader reader;
        At([&] {
            calls.emplace();
            Credentials* credentials = mBackEnd->GetCredentials();
            friendsClient.emplace().Bind(credentials);
            messagingClient.emplace(true).Bind(credentials);
            messagingClient->RegisterMessagingNotificationHandler(&reader);
            matchMakingClient.emplace().Bind(credentials);
            natTraversalClient.emplace().Bind(credentials);
            friendsClient->GetDetailedFriends((*calls)[0], &friends);
            messagingClient->GetMessageHeaders((*calls)[1], {0, 10}, &headers);
            messagingClient->RetrieveMessages((*calls)[2], {1}, &messages, false);
            matchMakingClient->FindByID((*calls)[3], 1, &gathering);
            SecureConnectionClient& connections = *mBackEnd->GetSecureConnectionClient();
            connections.RequestConnectionData((*calls)[4], 1, 1, &stations);
            connections.RequestURLs((*calls)[5], 1, &urls);
        });
        mStations.Run(50);
        for (Gathering base; gathering.Read(base);) break;
        Push();
        At([&] {
            natTraversalClient.reset();
            matchMakingClient.reset();
            messagingClient.reset();
            friendsClient.reset();
            calls.reset();
        });
    }

    void Push() {
        mStations.At(mLobby.mHallStation, [&] {
            const Ref<EndPoint> player = mLobby.mHall->GetStream().FindEndPointByPID(1000);
            while (player && !mInput.empty()) {
                const std::string_view content = Next();
                Message message;
                message.AppendRaw(content.data(), uint32_t(content.size()));
                player->_Send(&message.GetBuffer(), EndPoint::kReliable);
                if (mInput.size() < 2) break;
            }
        });
        mStations.Run(200);
    }

    std::string_view mInput;
    Stations mStations;
    TestLobby mLobby{mStations};
    const uint32_t mStation = mStations.Add();
    std::optional<BackEndServices> mBackEnd;
};

// A call of one of the player's own services.
template <uint16_t ID, class R, class... A>
void AddRequest(std::string& input, uint8_t protocol, Method<ID, R(A...)>,
                const std::type_identity_t<A>&... arguments) {
    Add(input, uint8_t(protocol | Protocol::kServerKey), uint32_t(1), uint32_t(ID), arguments...);
}

} // namespace

std::vector<std::string> FuzzSeeds() {
    Stations stations;
    TestLobby lobby(stations);
    lobby.mAccounts["ann"] = {1000, "secret"};
    const Key own = lobby.KeyOf(1000), session(std::array<uint8_t, 16>{1, 2, 3});
    Buffer proof;
    KerberosEncryption::Encrypt(Buffer(), proof, own);
    const Buffer ticket = Ticket::MakeResponse(Ticket::Seal(1000, session, lobby.KeyOf(2)), 2, session, own);

    std::string login;
    Add(login, qResult(qResult::kSuccess), 1000u, proof, SQConnectionData{lobby.mHallURL, {110}, {}},
        String("hello"));
    Add(login, qResult(qResult::kSuccess), ticket);
    Add(login, qResult(qResult::kSuccess), 101u,
        StationURL("prudp:/address=10.0.0.4;port=9103;sid=15;type=3"));

    std::string services(6, '\0'); // an undisturbed login
    for (std::string* input : {&login, &services}) {
        const UserMessage header{1,  {1000, 1}, 1001,      0,    DateTime(2026, 1, 2, 3, 4, 5),
                                 60, 1,         "subject", "bob"};
        const AnyObject text(TextMessage::kType, TextMessage{header, "hello"});
        Add(*input, qVector<FriendData>{{1001, "bob", 1, 0, "Online"}});
        Add(*input, qVector<UserMessage>{header});
        Add(*input, qVector<AnyObject>{text});
        Add(*input, true, AnyGathering(Gathering::kType, Gathering{1, 1001, 1001, 1, 4, {}, "band"}));
        Add(*input, true, qVector<ConnectionData>{{"prudp:/address=10.0.0.9;port=1;sid=1", 102}});
        Add(*input, true, qVector<StationURL>{"prudp:/address=10.0.0.9;port=1;sid=1"});
        AddRequest(*input, MessageDeliveryProtocol::kID, MessageDeliveryProtocol::kDeliverMessage, text);
        AddRequest(*input, NATTraversalProtocol::kID, NATTraversalProtocol::kInitiateProbe,
                   "prudp:/address=10.0.0.9;port=1;sid=1;SQCID=102");
        AddRequest(*input, 14, Method<1, Results<>(NotificationEvent)>(), {{1, 2, 3, 4}, "event"});
    }
    return {login, services};
}

void FuzzRead(const std::string& input) { World(input).Run(); }
