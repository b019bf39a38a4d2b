#pragma once

// The lobby's server and its players in one process: each a station of a world in memory (Stations.h), with a
// database that is gone in the end.
//
//     Stations stations;
//     TestServer server(stations);
//     TestPlayer ann(server, "Ann"), bob(server, "Bob"); // logged in
//     bool added;
//     EXPECT_EQ(ann.Call(FriendsProtocol::kID, FriendsProtocol::kAddFriend, {&added}, bob.GetID(), 0, ""),
//               qResult::kSuccess);
//
// A client of the lobby's services is made, bound and destroyed at its player's station:
//
//     ann.At([&] { friends.emplace(); friends->Bind(ann.mCredentials.Get()); });

#include "middleware/duplication/ClientProtocol.h"
#include "middleware/lobby/BackEndServices.h"
#include "server/Server.h"
#include "tests/middleware/Stations.h"

#include <gtest/gtest.h>

class TestServer {
public:
    explicit TestServer(Stations& stations, const char* database = ":memory:")
        : mStations(stations), mDatabase(database), mServer(GetSettings(), mDatabase) {
        stations.mNetwork.Share(mServer.GetGateContext(), mServer.GetHallContext());
        EXPECT_TRUE(mServer.Open());
    }

    static LobbyServer::Settings GetSettings() {
        LobbyServer::Settings settings;
        settings.mAccessKey = "falwen";
        settings.mGuestPassword = "guest's password";
        settings.mRefusedWords = {"admin"};
        settings.mMessage = "Welcome";
        return settings;
    }

    // What a login asks for.
    Nimbrel::String GetHost() const {
        return Nimbrel::InetAddress(TestNetwork::AddressOf(mServer.GetGateContext()), 0).GetAddressText();
    }
    uint16_t GetPort() const { return GetSettings().mPort; }

    Stations& mStations;
    LobbyServer::Database mDatabase;
    LobbyServer::Server mServer;
};

// Somebody at a station of his own.
class TestVisitor {
public:
    template <class Work> auto At(Work work) { return mServer.mStations.At(mStation, work); }

    explicit TestVisitor(TestServer& server) : mServer(server), mStation(server.mStations.Add()) {
        At([&] { mBackEnd.emplace(); });
    }
    ~TestVisitor() {
        At([&] {
            mCredentials = nullptr;
            mBackEnd.reset();
        });
    }

    Nimbrel::qResult Login(const Nimbrel::String& name, const Nimbrel::String& password) {
        return Await([&](Nimbrel::CallContext& call) {
            return mBackEnd->LoginImpl(call, {mServer.GetHost(), mServer.GetPort(), name, password},
                                       &mCredentials);
        });
    }

    uint32_t GetID() const { return mCredentials->GetPrincipalID(); }

    // Begins a call at the station, and answers how it ended.
    template <class Work> Nimbrel::qResult Await(Work begin) {
        Nimbrel::ProtocolCallContext call;
        if (!At([&] { return begin(call); })) return call.GetOutcome();
        EXPECT_TRUE(mServer.mStations.RunUntil([&] { return call.CallIsComplete(); }, 100'000));
        return call.GetOutcome();
    }

    // Any method, whether or not there is a client for it.
    template <uint16_t ID, class... R, class... A>
    Nimbrel::qResult Call(uint8_t protocol, Nimbrel::Method<ID, Nimbrel::Results<R...>(A...)> method,
                          std::type_identity_t<std::tuple<R*...>> results,
                          const std::type_identity_t<A>&... arguments) {
        using namespace Nimbrel;
        ProtocolRequestBroker& broker = mCredentials->GetStreamManager()->GetProtocolRequestBroker();
        Ref<ClientProtocol> client = static_cast<ClientProtocol*>(broker.GetProtocol(protocol));
        if (!client) {
            client = MakeRef<ClientProtocol>(0);
            client->SetProtocolID(protocol);
            client->SetOutgoingConnection(mCredentials->GetSecureConnection());
            broker.RegisterProtocol(*client);
        }
        return Await(
            [&](ProtocolCallContext& call) { return client->Call(call, method, results, arguments...); });
    }

    TestServer& mServer;
    const uint32_t mStation;
    std::optional<Nimbrel::BackEndServices> mBackEnd;
    Nimbrel::Ref<Nimbrel::Credentials> mCredentials;
};

// One with an account, who is logged in.
class TestPlayer : public TestVisitor {
public:
    TestPlayer(TestServer& server, const Nimbrel::String& name) : TestVisitor(server) {
        const Nimbrel::String password = name + "'s password", token = name + "'s token";
        uint32_t id;
        EXPECT_TRUE(
            LobbyServer::Accounts(server.mDatabase, {})
                .Create(name, Nimbrel::MD5KeyDerivation::InitializeKey(password).ToString(), token, id));
        EXPECT_TRUE(server.mDatabase.EndTransaction(true));
        EXPECT_EQ(Login(name, password), Nimbrel::qResult::kSuccess);
    }
};
