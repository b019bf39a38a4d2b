// A console's way into the lobby: from its own online service to an account that it never typed a password
// for.

#include "middleware/lobby/NintendoClient.h"
#include "platform/DWC.h"
#include "platform/NWC24.h"
#include "tests/server/TestServer.h"

using namespace Nimbrel;

namespace {

class Console {
public:
    template <class Work> auto At(Work work) { return mServer.mStations.At(mStation, work); }

    Console(TestServer& server, uint64_t userID)
        : mServer(server),
          mStation(server.mStations.Add()), mIdentity{userID, "token of " + std::to_string(userID)},
          mLobby{server.GetHost(), server.GetPort(), server.GetSettings().mGuestPassword} {
        At([&] { mClient.emplace(); });
    }
    ~Console() {
        At([&] {
            mCredentials = nullptr;
            mClient.reset();
        });
        NWC24SetIdentity(std::nullopt);
    }

    template <class Work> qResult Await(Work begin) {
        NWC24SetIdentity(mIdentity);
        CallContext call;
        EXPECT_TRUE(At([&] { return begin(call); }));
        EXPECT_TRUE(mServer.mStations.RunUntil([&] { return call.CallIsComplete(); }, 100'000));
        return call.GetOutcome();
    }
    qResult Login(const String& name) {
        return Await([&](CallContext& call) { return mClient->Login(call, name, mLobby, &mCredentials); });
    }
    qResult Logout() {
        return Await([&](CallContext& call) { return mClient->Logout(call); });
    }
    qResult Rename(const String& from, const String& to) {
        return Await(
            [&](CallContext& call) { return mClient->UpdateAccountNameByGuest(call, mLobby, from, to); });
    }

    TestServer& mServer;
    const uint32_t mStation;
    const NWC24Identity mIdentity;
    const SandboxConnectionInfo mLobby;
    std::optional<NintendoClient> mClient;
    Ref<Credentials> mCredentials;
};

class ConsoleLogin : public testing::Test {
protected:
    ~ConsoleLogin() override { DWCSetBehaviour({}); }

    Stations stations;
    TestServer server{stations};
    Console ann{server, 1}, bob{server, 2};
};

} // namespace

TEST_F(ConsoleLogin, MakesTheAccountAtTheFirstTime) {
    ASSERT_EQ(ann.Login("Ann"), qResult::kSuccess);
    const uint32_t id = ann.mCredentials->GetPrincipalID();
    EXPECT_GE(id, 1000u);
    EXPECT_TRUE(ann.mClient->IsConnected());
    EXPECT_EQ(ann.Logout(), qResult::kSuccess);
    EXPECT_FALSE(ann.mClient->IsConnected());

    ASSERT_EQ(ann.Login("Ann"), qResult::kSuccess);
    EXPECT_EQ(ann.mCredentials->GetPrincipalID(), id);
    EXPECT_EQ(bob.Login("Ann"), kInvalidPassword); // which is how a name that is taken shows
    EXPECT_EQ(bob.Login("a|b"), kInvalidUsername);
    EXPECT_EQ(bob.Login("Bob"), qResult::kSuccess);
    EXPECT_NE(bob.mCredentials->GetPrincipalID(), id);
}

TEST_F(ConsoleLogin, RenamesItsOwnAccountAlone) {
    ASSERT_EQ(ann.Login("Ann"), qResult::kSuccess);
    const uint32_t id = ann.mCredentials->GetPrincipalID();
    ASSERT_EQ(bob.Login("Bob"), qResult::kSuccess);
    ann.Logout();
    bob.Logout();

    EXPECT_EQ(bob.Rename("Ann", "Eve"), kAccessDenied);
    EXPECT_EQ(ann.Rename("Nobody", "Anna"), kInvalidUsername);
    EXPECT_EQ(ann.Rename("Ann", "Bob"), kInvalidPassword);
    ASSERT_EQ(ann.Login("Ann"), qResult::kSuccess); // and stays so, whatever the guest does beside her
    ASSERT_EQ(ann.Rename("Ann", "Anna"), qResult::kSuccess);
    EXPECT_TRUE(ann.mClient->IsConnected());
    ann.Logout();
    ASSERT_EQ(ann.Login("Anna"), qResult::kSuccess);
    EXPECT_EQ(ann.mCredentials->GetPrincipalID(), id);
}

TEST_F(ConsoleLogin, SaysWhyTheConsoleCannotEvenBegin) {
    struct Row {
        DWCBehaviour mBehaviour;
        uint32_t mResult;
    };
    using enum DWCState;
    for (const auto& [behaviour, result] : {
             Row{{.loginStarts = false}, 0x80010005},
             Row{{.requestStarts = false}, 0x80010005},
             Row{{.login = Error, .error = -20100}, 0x80094E84},
             Row{{.login = Cancelled}, qResult::kOperationAborted},
             Row{{.login = Busy}, qResult::kTimeout},
             Row{{.request = Error}, 0x80010005},
             Row{{.request = Cancelled}, qResult::kOperationAborted},
             Row{{.request = Busy}, qResult::kTimeout},
         }) {
        DWCSetBehaviour(behaviour);
        EXPECT_EQ(ann.Login("Ann").GetCode(), result);
        EXPECT_FALSE(ann.mCredentials);
    }
    DWCSetBehaviour({});
    EXPECT_EQ(ann.Login("Ann"), qResult::kSuccess);
}

TEST_F(ConsoleLogin, IsWaitedForByATermination) {
    for (const uint32_t after : {0, 200, 500, 1000, 1500, 2000, 3000}) {
        CallContext login, termination;
        NWC24SetIdentity(ann.mIdentity);
        EXPECT_TRUE(ann.At([&] { return ann.mClient->Login(login, "Ann", ann.mLobby, nullptr); }));
        stations.Run(after);
        EXPECT_TRUE(ann.At([&] { return ann.mClient->Terminate(termination); }));
        ASSERT_TRUE(stations.RunUntil([&] { return termination.CallIsComplete(); }, 40'000)) << after;
        EXPECT_TRUE(login.CallIsComplete());
        EXPECT_EQ(termination.GetOutcome(), qResult::kSuccess);
        EXPECT_FALSE(ann.mClient->GetCredentials());
    }
}

TEST(FriendKeys, NameAPrincipalAndShowMistakes) {
    StreamManager::SetSandboxAccessKey("falwen");
    for (const uint32_t id : {1u, 2u, 1000u, 1001u, 0x7FFFFFFFu, 0xFFFFFFFFu}) {
        const uint64_t key = NintendoClient::PrincipalIDToFriendKey(id);
        EXPECT_EQ(NintendoClient::FriendKeyToPrincipalID(key), id);
        EXPECT_LT(key, 1'000'000'000'000u); // 12 digits on the screen
        EXPECT_FALSE(NintendoClient::FriendKeyIsValid(key ^ 1ull << 32));
    }
    EXPECT_FALSE(NintendoClient::FriendKeyIsValid(NintendoClient::PrincipalIDToFriendKey(0)));
}
