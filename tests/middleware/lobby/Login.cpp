// Players come to the lobby and leave it again.

#include "middleware/lobby/AccountManagementClient.h"
#include "middleware/lobby/AuthenticationClient.h"
#include "middleware/lobby/NATTraversalClient.h"
#include "middleware/lobby/SecureStream.h"
#include "middleware/transport/Packet.h"
#include "middleware/transport/TransportResult.h"
#include "tests/middleware/Party.h"
#include "tests/middleware/lobby/TestLobby.h"

#include <gtest/gtest.h>

using namespace Nimbrel;

namespace {

class Visitor {
public:
    template <class Work> auto At(Work work) { return mStations.At(mStation, work); }

    explicit Visitor(Stations& stations) : mStations(stations), mStation(stations.Add()) {
        At([&] { mBackEnd.emplace(); });
    }
    ~Visitor() {
        At([&] {
            mCredentials = nullptr;
            mBackEnd.reset();
        });
    }

    // How the call ended that the work begins.
    template <class Work> qResult Await(Work work) {
        EXPECT_TRUE(At(work));
        EXPECT_TRUE(mStations.RunUntil([&] { return mCall.CallIsComplete(); }, 100'000));
        return mCall.GetOutcome();
    }
    qResult Login(const HostCredentials& as) {
        return Await([&] { return mBackEnd->LoginImpl(mCall, as, &mCredentials, &mMessage); });
    }
    qResult Logout() {
        return Await([&] { return mBackEnd->Logout(mCall); });
    }

    Stations& mStations;
    const uint32_t mStation;
    std::optional<BackEndServices> mBackEnd;
    ProtocolCallContext mCall;
    Ref<Credentials> mCredentials;
    String mMessage;
};

class Login : public testing::Test {
protected:
    Login() {
        lobby.mAccounts["ann"] = {1000, "secret"};
        lobby.mAccounts["bob"] = {1001, "other"};
    }

    Stations stations;
    TestLobby lobby{stations};
    Visitor ann{stations}, bob{stations};
};

// The title's own.
constexpr Method<1, Results<String>(String)> kGreet;
class Greeter : public ServerProtocol {
public:
    Greeter() {
        SetProtocolID(110);
        Serve(kGreet, &Greeter::Greet);
    }

private:
    String Greet(const String& name) { return "hello " + name; }
};

// Notes what it is sent.
class AccountService : public ServerProtocol {
public:
    AccountService() {
        using namespace AccountManagementProtocol;
        SetProtocolID(kID);
        Serve(kCreateAccount, &AccountService::CreateAccount);
        Serve(kCreateAccountWithCustomData, &AccountService::CreateAccountWithCustomData);
        Serve(kChangePasswordByGuest, &AccountService::ChangePasswordByGuest);
    }

    qResult mAnswer = qResult::kSuccess;
    String mNoted;

private:
    qResult CreateAccount(const String& name, const String& key, uint32_t value, const String& email) {
        mNoted = name + " " + key + " " + Format("%u ", value) + email;
        return mAnswer;
    }
    void CreateAccountWithCustomData(const String& name, const String& key, uint32_t value,
                                     const String& email, const AnyObject& one, const AnyObject& other) {
        CreateAccount(name, key, value, email);
        mNoted += " " + one.GetType() + " " + other.GetType();
    }
    void ChangePasswordByGuest(const String& name, const String& other, const String& key) {
        mNoted = name + " " + other + " " + key;
    }
};

} // namespace

TEST_F(Login, LeadsPastTheDoorIntoTheHall) {
    EXPECT_FALSE(ann.mBackEnd->IsConnected());
    ann.At([] { BackEndServices::GetCustomData() = AnyObject("Ticket stub", 7); });
    EXPECT_EQ(ann.Login(lobby.As("ann", "secret")), qResult::kSuccess);
    EXPECT_EQ(ann.mMessage, "welcome ann");
    ASSERT_TRUE(ann.mCredentials);
    EXPECT_EQ(ann.mCredentials->GetPrincipalID(), 1000u);
    EXPECT_TRUE(ann.mBackEnd->IsConnected());
    EXPECT_EQ(lobby.mDoor->mLeft, 1);
    EXPECT_EQ(lobby.mHall->mLeft, 0);

    // What the hall knows of her, and she of it.
    const uint32_t connection = ann.mCredentials->GetConnectionID();
    ASSERT_TRUE(lobby.mRegistered.contains(connection));
    EXPECT_GT(lobby.mRegistered[connection].front().GetStreamID(), 0);
    EXPECT_TRUE(lobby.mCustomData.Is("Ticket stub"));
    const auto countLobbyURLs = [&] {
        return std::ranges::count(ann.At([] { return Network::GetInstance()->GetLocalURLs(); }), connection,
                                  &StationURL::GetSQConnectionID);
    };
    EXPECT_EQ(countLobbyURLs(), 1);

    EXPECT_EQ(ann.Logout(), qResult::kSuccess);
    EXPECT_FALSE(ann.mBackEnd->IsConnected());
    EXPECT_FALSE(ann.mBackEnd->GetCredentials());
    EXPECT_EQ(lobby.mHall->mLeft, 1);
    EXPECT_EQ(countLobbyURLs(), 0);
    EXPECT_EQ(ann.Logout(), qResult::kSuccess); // there is nothing left to do
}

TEST_F(Login, LeavesNothingBehindWhenItFails) {
    struct Row {
        const char* mName;
        const char* mPassword;
        qResult mResult;
        std::function<void()> mBefore = [] {};
    };
    const StationURL hall = lobby.mHallURL;
    const Row kRows[] = {
        {"eve", "secret", kInvalidUsername},
        {"ann", "other", kInvalidPassword},
        {"", "secret", qResult::kInvalidArgument},
        {"ann", "", qResult::kInvalidArgument},
        {"ann", "secret", qResult::kUnknown, [&] { lobby.mIsAsleep = true; }},
        {"ann", "secret", kConnectionFailure, [&] { lobby.mTicketTarget = 1001; }},
        {"ann", "secret", kConnectionFailure, [&] { lobby.mHallURL.SetPortNumber(1); }},
        {"ann", "secret", kInvalidPID, [&] { lobby.mRegistrationResult = kInvalidPID; }},
    };
    for (const auto& [name, password, result, before] : kRows) {
        before();
        EXPECT_EQ(ann.Login(lobby.As(name, password)), result) << name << " " << password;
        EXPECT_FALSE(ann.mCredentials);
        EXPECT_FALSE(ann.mBackEnd->GetCredentials());

        lobby.mIsAsleep = false;
        lobby.mTicketTarget = 0;
        lobby.mHallURL = hall;
        lobby.mRegistrationResult = qResult::kSuccess;
        const Time start = Time::GetTime();
        EXPECT_EQ(ann.Login(lobby.As("ann", "secret")), qResult::kSuccess) << "after " << name << password;
        EXPECT_LT(Time::GetTime() - start, 2000);
        EXPECT_EQ(ann.Logout(), qResult::kSuccess);
    }
    EXPECT_EQ(lobby.mDoor->mLost, 0);
}

TEST_F(Login, KeepsTheFirstOfTwo) {
    EXPECT_TRUE(
        ann.At([&] { return ann.mBackEnd->LoginImpl(ann.mCall, lobby.As("ann", "secret"), nullptr); }));
    CallContext other;
    EXPECT_FALSE(ann.At([&] { return ann.mBackEnd->LoginImpl(other, lobby.As("bob", "other"), nullptr); }));
    EXPECT_FALSE(ann.At([&] { return ann.mBackEnd->Logout(other); }));
    ASSERT_TRUE(stations.RunUntil([&] { return ann.mCall.CallIsComplete(); }, 10'000));

    EXPECT_EQ(ann.Login(lobby.As("bob", "other")), kAlreadyLoggedIn);
    EXPECT_TRUE(ann.mBackEnd->IsConnected());
    EXPECT_EQ(ann.mBackEnd->GetCredentials()->GetName(), "ann");
}

TEST_F(Login, MakesAccountsAsTheGuest) {
    lobby.mAccounts["guest"] = {100, "come in"};
    const auto service = MakeRef<AccountService>();
    stations.At(lobby.mHallStation, [&] { lobby.mHall->Add(service); });
    const HostCredentials host = lobby.As("", "");
    const auto create = [&](const char* guestPassword) {
        return ann.Await([&] {
            return AccountManagementClient::CreateAccount(ann.mCall, {host.mHost, host.mPort, guestPassword},
                                                          {"carol", "her secret", 7, "carol@example.org"});
        });
    };
    const String key = MD5KeyDerivation::InitializeKey("her secret").ToString();
    EXPECT_EQ(create("come in"), qResult::kSuccess);
    EXPECT_EQ(service->mNoted, "carol " + key + " 7 carol@example.org");
    EXPECT_EQ(lobby.mHall->mLeft, 1) << "the guest";

    service->mAnswer = kInvalidUsername;
    EXPECT_EQ(create("come in"), kInvalidUsername);
    EXPECT_EQ(lobby.mHall->mLeft, 2);
    service->mNoted = "";
    EXPECT_EQ(create("let me in"), kInvalidPassword);
    EXPECT_EQ(service->mNoted, "");
}

TEST_F(Login, SendsAKeyForEveryPassword) {
    const auto service = MakeRef<AccountService>();
    stations.At(lobby.mHallStation, [&] { lobby.mHall->Add(service); });
    ASSERT_EQ(ann.Login(lobby.As("ann", "secret")), qResult::kSuccess);
    std::optional<AccountManagementClient> client;
    ann.At([&] { client.emplace().Bind(ann.mCredentials.Get()); });
    const String key = MD5KeyDerivation::InitializeKey("new secret").ToString();

    EXPECT_EQ(ann.Await([&] { return client->ChangePassword(ann.mCall, "ann", "other", "new secret"); }),
              qResult::kSuccess);
    EXPECT_EQ(service->mNoted, "ann other " + key);
    EXPECT_EQ(ann.Await([&] {
        return client->CreateAccount(ann.mCall, {"carol", "new secret", 7, "mail"}, AnyObject("One", 1),
                                     AnyObject("Other", 2));
    }),
              qResult::kSuccess);
    EXPECT_EQ(service->mNoted, "carol " + key + " 7 mail One Other");
    ann.At([&] { client.reset(); });
}

TEST_F(Login, TellsAClientWhetherItsServiceIsThere) {
    ASSERT_EQ(ann.Login(lobby.As("ann", "secret")), qResult::kSuccess);
    std::optional<AccountManagementClient> client;
    ann.At([&] { client.emplace().Bind(ann.mCredentials.Get()); });
    EXPECT_TRUE(client->IsConnected() && !client->IsFaulty());
    stations.mNetwork.Cut(ann.mStation, lobby.mHallStation);
    stations.Run(120'000);
    EXPECT_TRUE(client->IsFaulty());
    EXPECT_FALSE(client->IsConnected());
    ann.At([&] { client->Unbind(); });
    EXPECT_FALSE(client->IsFaulty() || client->IsConnected());
    ann.At([&] { client.reset(); });
}

// The lobby finds out by it what an address translator does.
TEST_F(Login, PreparesAnEchoForTheLobby) {
    std::optional<NATTraversalClient> client;
    const auto echo = [&] {
        return ann.At([&] {
            Buffer datagram;
            StationURL to;
            static_cast<NATEchoInterface&>(*client).PrepareMessage(*BufferOf("hello"), datagram, to);
            ByteStream stream(&datagram);
            PacketIn packet;
            EXPECT_TRUE(packet.Unpack(stream));
            EXPECT_EQ(packet.source, VirtualPort(Stream::kNATEcho, 1));
            EXPECT_EQ(TextOf(*packet.payload), "hello");
            return to.GetInetAddress();
        });
    };
    ann.At([&] { client.emplace(); });
    EXPECT_EQ(echo(), InetAddress()) << "there is no lobby yet";
    ASSERT_EQ(ann.Login(lobby.As("ann", "secret")), qResult::kSuccess);
    ann.At([&] { client->Bind(ann.mCredentials.Get()); });
    EXPECT_EQ(echo(), lobby.mHallURL.GetInetAddress());
    ann.At([&] { client.reset(); });
}

TEST_F(Login, CanBeTerminatedAtAnyTime) {
    for (const uint32_t after : {0, 20, 100, 200, 300, 400, 500, 1000}) {
        CallContext termination;
        ann.At([&] { return ann.mBackEnd->LoginImpl(ann.mCall, lobby.As("ann", "secret"), nullptr); });
        stations.Run(after);
        EXPECT_TRUE(ann.At([&] { return ann.mBackEnd->Terminate(termination); }));
        ASSERT_TRUE(stations.RunUntil([&] { return termination.CallIsComplete(); }, 10'000));
        EXPECT_EQ(ann.mCall.GetOutcome(), qResult::kSuccess);
        EXPECT_EQ(termination.GetOutcome(), qResult::kSuccess);
        EXPECT_FALSE(ann.mBackEnd->GetCredentials());
    }
}

TEST_F(Login, EndsCallsThatStillWaitWhenThePlayerLeaves) {
    ASSERT_EQ(ann.Login(lobby.As("ann", "secret")), qResult::kSuccess);
    ProtocolCallContext call;
    uint32_t id = 0;
    lobby.mIsAsleep = true;
    EXPECT_TRUE(ann.At([&] { return ann.mBackEnd->GetAuthenticationClient()->GetPID(call, "bob", &id); }));
    stations.Run(1000);
    EXPECT_EQ(call.GetState(), CallContext::CallInProgress);
    EXPECT_EQ(ann.Logout(), qResult::kSuccess);
    EXPECT_EQ(call.GetOutcome(), qResult::kOperationAborted);
}

TEST_F(Login, GivesUpConnectionsThatAreBeingMadeWhenThePlayerLeaves) {
    ASSERT_EQ(ann.Login(lobby.As("ann", "secret")), qResult::kSuccess);
    CallContext calls[2];
    Ref<EndPoint> endPoints[2];
    const StationURL urls[] = {"prudp:/address=10.0.0.99;port=1;sid=1",
                               "prudps:/address=10.0.0.99;port=1;sid=1;PID=1001;CID=1"};
    for (int i = 0; i < 2; i++) {
        EXPECT_TRUE(ann.At([&] {
            return ann.mCredentials->GetStreamManager()->GetConnectionManager().Connect(
                calls[i], urls[i], &endPoints[i], 60'000);
        }));
    }
    stations.Run(500);
    EXPECT_EQ(ann.Logout(), qResult::kSuccess);
    for (const CallContext& call : calls) EXPECT_TRUE(call.CallIsComplete() && !call.GetOutcome());
    stations.Run(1000);
    EXPECT_EQ(ann.Login(lobby.As("ann", "secret")), qResult::kSuccess);
}

TEST_F(Login, SendsSomeProtocolsToAServerOfTheirOwn) {
    lobby.mOtherProtocols = {110, TicketGrantingProtocol::kID};
    stations.At(lobby.mOtherHallStation, [&] { lobby.mOtherHall->Add(MakeRef<Greeter>()); });
    ASSERT_EQ(ann.Login(lobby.As("ann", "secret")), qResult::kSuccess);

    SecureConnectionClient& client = *ann.mBackEnd->GetSecureConnectionClient();
    const auto protocol = MakeRef<ClientProtocol>();
    EXPECT_FALSE(ann.At([&] { return client.RegisterExtraProtocol(protocol, 99); }));
    EXPECT_TRUE(ann.At([&] { return client.RegisterExtraProtocol(protocol, 110); }));
    EXPECT_FALSE(ann.At([&] { return client.RegisterExtraProtocol(protocol, 110); }));
    String answer;
    EXPECT_EQ(ann.Await([&] { return protocol->Call(ann.mCall, kGreet, {&answer}, "ann"); }),
              qResult::kSuccess);
    EXPECT_EQ(answer, "hello ann");

    // Tickets always come by the main way.
    EXPECT_EQ(ann.mCredentials->GetConnection(TicketGrantingProtocol::kID),
              ann.mCredentials->GetSecureConnection());
    EXPECT_EQ(ann.Logout(), qResult::kSuccess);
    EXPECT_EQ(lobby.mOtherHall->mLeft, 1);
}

// By tickets that the lobby gives them for each other.
TEST_F(Login, LetsPlayersConnectToEachOther) {
    ASSERT_EQ(ann.Login(lobby.As("ann", "secret")), qResult::kSuccess);
    ASSERT_EQ(bob.Login(lobby.As("bob", "other")), qResult::kSuccess);
    const StationURL url = bob.mBackEnd->GetSecureStream()->GetLocalURLs().at(0);
    Ref<EndPoint> toBob;
    const auto connect = [&] {
        return ann.Await([&] {
            return ann.mCredentials->GetStreamManager()->GetConnectionManager().Connect(ann.mCall, url,
                                                                                        &toBob, 10'000);
        });
    };
    const int tickets = lobby.mTickets;
    ASSERT_EQ(connect(), qResult::kSuccess);
    EXPECT_EQ(lobby.mTickets, tickets + 1);
    EXPECT_TRUE(toBob->IsConnected());
    EXPECT_EQ(toBob->GetPrincipalID(), 1001u);
    const auto fromAnn = bob.At([&] {
        return Ref<EndPoint>(bob.mCredentials->GetStreamManager()->GetStream().FindEndPointByPID(1000));
    });
    ASSERT_TRUE(fromAnn);

    // He answers none of her requests: only the lobby may ask.
    const auto greeter = MakeRef<Greeter>();
    bob.At(
        [&] { bob.mCredentials->GetStreamManager()->GetProtocolRequestBroker().RegisterProtocol(*greeter); });
    const auto protocol = MakeRef<ClientProtocol>();
    protocol->SetProtocolID(110);
    protocol->SetOutgoingConnection(toBob.Get());
    ann.At([&] {
        ann.mCredentials->GetStreamManager()->GetProtocolRequestBroker().RegisterProtocol(*protocol);
    });
    ProtocolCallContext call;
    EXPECT_TRUE(ann.At([&] { return protocol->Call(call, kGreet, {}, "ann"); }));
    stations.Run(5000);
    EXPECT_EQ(call.GetState(), CallContext::CallInProgress);
    EXPECT_EQ(ann.Await([&] {
        return ann.mCredentials->GetStreamManager()->GetConnectionManager().Disconnect(ann.mCall, toBob);
    }),
              qResult::kSuccess);
}

TEST(StreamManagers, ShareAPortButNoStream) {
    Stations stations;
    const uint32_t station = stations.Add();
    stations.At(station, [] {
        ClientStreamManager first(Stream::kSQSecure), second(Stream::kSQSecure), third(Stream::kSQSecure);
        EXPECT_TRUE(first.Initialize(9103, 1, 0));
        EXPECT_FALSE(first.Initialize(9104, 2, 0));
        EXPECT_FALSE(second.Initialize(9103, 1, StreamManager::kInsists));
        EXPECT_TRUE(third.Initialize(9103, 1, 0));
        EXPECT_EQ(third.GetPort(), 9103);
        EXPECT_NE(third.GetStream().GetStreamID(), 1);
    });
}

TEST(LobbyResult, IsNamedWhereItHasAName) {
    EXPECT_EQ(FormatQErrorCodeString("Login", kInvalidUsername),
              "Login - (Facility:Sombrai, ErrorCode:InvalidUsername) = 0x80030064");
    EXPECT_EQ(FormatQErrorCodeString("Login", 0x80030003), "Login - 0x80030003");
    EXPECT_EQ(FormatQErrorCodeString("Login", qResult::kSuccess), "Login - 0x10001");
}
