// How players get into the hall, and who does not.

#include "middleware/lobby/AccountManagementProtocol.h"
#include "middleware/lobby/FriendsProtocol.h"
#include "middleware/lobby/KerberosAuthentication.h"
#include "middleware/lobby/NintendoManagementProtocol.h"
#include "middleware/lobby/SecureConnectionProtocol.h"
#include "tests/server/TestServer.h"

using namespace Nimbrel;
using namespace LobbyServer;

namespace {

String KeyOf(const char* password) { return MD5KeyDerivation::InitializeKey(password).ToString(); }
AnyObject Token(const char* token) { return {NintendoToken::kType, NintendoToken{token}}; }

struct Login : testing::Test {
    Stations stations;
    TestServer server{stations};
    TestVisitor guest{server}, player{server};

    qResult CreateAccount(const String& name, const char* password, const char* token,
                          uint32_t* id = nullptr) {
        return guest.Call(AccountManagementProtocol::kID, AccountManagementProtocol::kCustomCreateAccount,
                          {id}, name, KeyOf(password), 0, "", Token(token));
    }
};

} // namespace

TEST_F(Login, NeedsAnAccountThatAGuestMakes) {
    EXPECT_EQ(player.Login("Ann", "secret"), kInvalidUsername);
    EXPECT_EQ(guest.Login("guest", "wrong"), kInvalidPassword);
    ASSERT_EQ(guest.Login("guest", "guest's password"), qResult::kSuccess);
    uint32_t id = 0;
    ASSERT_EQ(CreateAccount("Ann", "secret", "ann's token", &id), qResult::kSuccess);
    EXPECT_EQ(id, 1000u);

    EXPECT_EQ(player.Login("Ann", "other"), kInvalidPassword);
    ASSERT_EQ(player.Login("ann", "secret"), qResult::kSuccess);
    EXPECT_EQ(player.GetID(), id);
    EXPECT_TRUE(player.mBackEnd->IsConnected());
}

TEST_F(Login, RefusesNamesForThreeReasons) {
    ASSERT_EQ(guest.Login("guest", "guest's password"), qResult::kSuccess);
    ASSERT_EQ(CreateAccount("Ann", "secret", "ann's token"), qResult::kSuccess);
    struct Row {
        const char* mName;
        qResult mResult;
    };
    for (const auto& [name, result] : {Row{"Bob", qResult::kSuccess},
                                       {"Zo\xC3\xAB \xE9\x9F\xB3\xE6\xA5\xBD", qResult::kSuccess},
                                       {"0123456789abcdef", qResult::kSuccess},
                                       {"0123456789abcdefg", kInvalidUsername},
                                       {"", kInvalidUsername},
                                       {" Bob", kInvalidUsername},
                                       {"Bob ", kInvalidUsername},
                                       {"a|b", kInvalidUsername},
                                       {"a<b", kInvalidUsername},
                                       {"a\nb", kInvalidUsername},
                                       {"a\xC2\x85", kInvalidUsername},
                                       {"a\xC3", kInvalidUsername},
                                       {"a\xC0\xAF", kInvalidUsername},
                                       {"a\xED\xA0\x80", kInvalidUsername},
                                       {"a\xF4\x90\x80\x80", kInvalidUsername},
                                       {"Add Friend", kInvalidUsername},
                                       {"ANN", kInvalidPassword},
                                       {"Guest", kInvalidPassword},
                                       {"theAdmin", kNameIsRefused}})
        EXPECT_EQ(CreateAccount(name, "other", "bob's token"), result) << name;
}

TEST_F(Login, GivesOneAddressOnlySoManyAccounts) {
    ASSERT_EQ(guest.Login("guest", "guest's password"), qResult::kSuccess);
    const auto create = [&](int number) {
        const String name = Format("Ann%d", number);
        return CreateAccount(name, "secret", name.c_str());
    };
    for (int number = 0; number < 32; ++number) ASSERT_EQ(create(number), qResult::kSuccess) << number;
    EXPECT_EQ(create(32), kAccessDenied);
    EXPECT_EQ(create(0), qResult::kSuccess) << "which is there already";
}

// Whoever lost the answer, or his saved games, asks again.
TEST_F(Login, FindsTheAccountOfAnInstallationAgain) {
    ASSERT_EQ(guest.Login("guest", "guest's password"), qResult::kSuccess);
    uint32_t first = 0, again = 0, other = 0;
    ASSERT_EQ(CreateAccount("Ann", "secret", "ann's token", &first), qResult::kSuccess);
    EXPECT_EQ(CreateAccount("Anna", "secret", "ann's token", &again), qResult::kSuccess);
    EXPECT_EQ(again, first);
    EXPECT_EQ(CreateAccount("Eve", "eve's", "ann's token"), kAccessDenied); // a token alone is not enough
    EXPECT_EQ(CreateAccount("Ann", "secret", "bob's token", &other), qResult::kSuccess);
    EXPECT_EQ(other, first + 1);
    EXPECT_EQ(player.Login("Anna", "secret"), qResult::kSuccess);
}

TEST_F(Login, LetsGuestsRenameOnlyTheirOwnAccount) {
    TestPlayer ann(server, "Ann"), bob(server, "Bob");
    const auto rename = [&](uint32_t id, const char* name) {
        return guest.Call(NintendoManagementProtocol::kID,
                          NintendoManagementProtocol::kUpdateAccountNameByGuest, {}, id, name);
    };
    guest.At([] { BackEndServices::GetCustomData() = Token("Ann's token"); });
    ASSERT_EQ(guest.Login("guest", "guest's password"), qResult::kSuccess);
    EXPECT_EQ(rename(bob.GetID(), "Eve"), kAccessDenied);
    EXPECT_EQ(rename(ann.GetID(), "bob"), kInvalidPassword);
    EXPECT_EQ(rename(ann.GetID(), "ANN"), qResult::kSuccess);
    EXPECT_EQ(rename(ann.GetID(), "Anna"), qResult::kSuccess);
    EXPECT_EQ(player.Login("Ann", "Ann's password"), kInvalidUsername);
    EXPECT_EQ(player.Login("Anna", "Ann's password"), qResult::kSuccess);
}

TEST_F(Login, GivesGuestsAndPlayersRightsOfTheirOwn) {
    TestPlayer ann(server, "Ann");
    ASSERT_EQ(guest.Login("guest", "guest's password"), qResult::kSuccess);
    constexpr Method<77, Results<>()> kUnknown;
    const auto create = [&](TestVisitor& visitor) {
        return visitor.Call(AccountManagementProtocol::kID, AccountManagementProtocol::kCustomCreateAccount,
                            {}, "Bob", KeyOf("bob"), 0, "", Token("bob"));
    };
    const auto listFriends = [&](TestVisitor& visitor) {
        return visitor.Call(FriendsProtocol::kID, FriendsProtocol::kGetDetailedList, {}, 1, false);
    };
    const auto findPlayer = [&](TestVisitor& visitor) {
        return visitor.Call(SecureConnectionProtocol::kID, SecureConnectionProtocol::kRequestURLs, {}, 0,
                            ann.GetID());
    };
    EXPECT_EQ(create(ann), kAccessDenied);
    EXPECT_EQ(create(guest), qResult::kSuccess);
    EXPECT_EQ(listFriends(ann), qResult::kSuccess);
    EXPECT_EQ(listFriends(guest), kAccessDenied);
    EXPECT_EQ(findPlayer(guest), kAccessDenied);
    EXPECT_EQ(ann.Call(FriendsProtocol::kID, kUnknown, {}), qResult::kNotImplemented);
    EXPECT_EQ(ann.Call(99, kUnknown, {}), qResult::kNotImplemented);
}

// One ticket opens the hall once, and only to whoever asked for it.
TEST_F(Login, TakesEachTicketOnce) {
    TicketOffice office;
    const Key userKey = MakeRandomKey();
    const Buffer response = office.Issue(1000, userKey, {7, 1});
    const auto ticket = Ticket::FromResponse(response, KerberosEncryption(userKey), 1000, kServerID);
    ASSERT_TRUE(ticket);
    uint32_t check;
    const Buffer request = KerberosAuthentication::PrepareConnectionRequest(*ticket, 0, check);
    Buffer answer;
    EXPECT_FALSE(office.Redeem(request, answer, 8));
    const auto redeemed = office.Redeem(request, answer, 7);
    ASSERT_TRUE(redeemed);
    EXPECT_EQ(redeemed->GetSource(), 1000u);
    EXPECT_TRUE(KerberosAuthentication::ValidateConnectionResponse(answer, check));
    EXPECT_FALSE(office.Redeem(request, answer, 7));

    const Buffer late = office.Issue(1000, userKey, {7, 1});
    stations.Run(61'000);
    const auto expired = Ticket::FromResponse(late, KerberosEncryption(userKey), 1000, kServerID);
    EXPECT_FALSE(
        office.Redeem(KerberosAuthentication::PrepareConnectionRequest(*expired, 0, check), answer, 7));
}

TEST_F(Login, EndsAnEarlierOneOfTheSamePlayer) {
    TestPlayer ann(server, "Ann");
    ASSERT_EQ(player.Login("Ann", "Ann's password"), qResult::kSuccess);
    EXPECT_EQ(server.mServer.GetLobby().mVisitors.GetNumber(), 1u);
    EXPECT_TRUE(stations.RunUntil([&] { return !ann.mBackEnd->IsConnected(); }, 100'000));
    EXPECT_TRUE(player.mBackEnd->IsConnected());
}

// Those who share an address, and hold all connections that it may have: nobody in particular makes room for
// players, and players for nobody.
TEST_F(Login, LetsNobodyKeepOthersAtTheSameAddressOut) {
    for (const uint32_t half : {server.mServer.GetGateContext(), server.mServer.GetHallContext()})
        stations.At(half, [] { Stream::GetSettings(Stream::kSQSecure).mostConnectionsOfAddress = 3; });
    std::deque<TestVisitor> guests, players;
    const auto come = [&](std::deque<TestVisitor>& visitors, const String& name, const String& password) {
        TestVisitor& visitor = visitors.emplace_back(server);
        stations.mNetwork.Share(guests.front().mStation, visitor.mStation);
        return visitor.Login(name, password);
    };
    const auto countConnected = [](std::deque<TestVisitor>& visitors) {
        return std::ranges::count_if(visitors, [](auto& visitor) { return visitor.mBackEnd->IsConnected(); });
    };
    for (int i = 0; i < 5; ++i) EXPECT_EQ(come(guests, "guest", "guest's password"), qResult::kSuccess);
    for (const char* const name : {"Ann", "Bob", "Eve", "Zoe"}) {
        uint32_t id;
        ASSERT_TRUE(Accounts(server.mDatabase, {}).Create(name, KeyOf(name), name, id));
        const bool hasRoom = players.size() < 3;
        EXPECT_EQ(come(players, name, name) == qResult::kSuccess, hasRoom) << name;
    }
    EXPECT_TRUE(stations.RunUntil([&] { return countConnected(guests) == 0; }, 100'000));
    EXPECT_EQ(countConnected(players), 3);
}

TEST_F(Login, ForgetsWhoLeavesWithOrWithoutAWord) {
    const auto count = [&] { return server.mServer.GetLobby().mVisitors.GetNumber(); };
    TestPlayer ann(server, "Ann"), bob(server, "Bob");
    ASSERT_EQ(count(), 2u);
    ann.Await([&](CallContext& call) { return ann.mBackEnd->Logout(call); });
    EXPECT_EQ(count(), 1u);
    stations.mNetwork.Cut(server.mServer.GetGateContext(), bob.mStation);
    EXPECT_TRUE(stations.RunUntil([&] { return count() == 0; }, 100'000));
}

TEST(BadNetwork, KeepsNobodyOut) {
    for (const uint32_t seed : {1, 2, 3, 4, 5}) {
        Stations stations(seed);
        TestServer server(stations);
        stations.mNetwork.mLoss = 0.1f;
        stations.mNetwork.mDelay = 50;
        stations.mNetwork.mJitter = 100;
        TestPlayer ann(server, "Ann");
        EXPECT_TRUE(ann.mBackEnd->IsConnected()) << "seed " << seed;
        for (int i = 0; i < 20; i++)
            EXPECT_EQ(ann.Call(FriendsProtocol::kID, FriendsProtocol::kGetDetailedList, {}, 1, false),
                      qResult::kSuccess);
        EXPECT_EQ(server.mServer.GetLobby().mVisitors.GetNumber(), 1u);
    }
}
