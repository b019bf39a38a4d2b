// Players come to the lobby and leave it again.

#include "middleware/lobby/AuthenticationClient.h"
#include "middleware/lobby/SecureStream.h"
#include "middleware/transport/TransportResult.h"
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

    // How it ended.
    qResult Login(const HostCredentials& as) {
        return Run([&] { return mBackEnd->LoginImpl(mCall, as, &mCredentials, &mMessage); });
    }
    qResult Logout() {
        return Run([&] { return mBackEnd->Logout(mCall); });
    }
    template <class Work> qResult Run(Work work) {
        EXPECT_TRUE(At(work));
        EXPECT_TRUE(mStations.RunUntil([&] { return mCall.CallIsComplete(); }, 100'000));
        return mCall.GetOutcome();
    }

    Stations& mStations;
    const uint32_t mStation;
    std::optional<BackEndServices> mBackEnd;
    CallContext mCall;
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
    Visitor ann{stations};
};

} // namespace

TEST_F(Login, LeadsPastTheDoorIntoTheHall) {
    EXPECT_FALSE(ann.mBackEnd->IsConnected());
    EXPECT_EQ(ann.Login(lobby.As("ann", "secret")), qResult::kSuccess);
    EXPECT_EQ(ann.mMessage, "welcome ann");
    ASSERT_TRUE(ann.mCredentials);
    EXPECT_EQ(ann.mCredentials->GetPrincipalID(), 1000u);
    EXPECT_EQ(ann.mCredentials->GetConnectionID(), 101u);
    EXPECT_TRUE(ann.At([&] { return ann.mBackEnd->IsConnected(); }));
    EXPECT_EQ(lobby.mDoor->mLeft, 1);
    EXPECT_EQ(lobby.mHall->mLeft, 0);

    EXPECT_EQ(ann.Logout(), qResult::kSuccess);
    EXPECT_FALSE(ann.mBackEnd->IsConnected());
    EXPECT_FALSE(ann.mBackEnd->GetCredentials());
    EXPECT_EQ(lobby.mHall->mLeft, 1);
}
