// A session over real sockets of the loopback interface, while the network has a thread of its own. Worth
// running under the thread sanitizer.

#include "middleware/duplication/ObjDupProtocol.h"
#include "middleware/duplication/ProductFacade.h"
#include "middleware/duplication/Session.h"
#include "middleware/duplication/SessionClock.h"
#include "middleware/duplication/Station.h"
#include "middleware/runtime/Platform.h"
#include "middleware/runtime/Thread.h"

#include "platform/Clock.h"

#include <gtest/gtest.h>

#include <unistd.h>

#include <cstdlib>

using namespace Nimbrel;

TEST(RealTimeSession, OfTwoStations) {
    const InetAddress address(0x7F000000u | (uint32_t(getpid()) % 0xFFFF00 + 16), 0);
    setenv("FALWEN_ADDRESS", address.GetAddressText().c_str(), 1);
    ClockSetStepped(false);
    Core::s_bUsesThreads = false;
    const uint32_t context = InstanceControl::CreateContext();
    {
        std::atomic<bool> stop = false;
        ObjectThread network("network", [&stop] {
            while (!stop) {
                Scheduler::GlobalSingleThreadDispatch(2);
                Platform::Sleep(1);
            }
        });
        struct Stop { // even if the test ends early
            ~Stop() { mFlag = true; }
            std::atomic<bool>& mFlag;
        } const end{stop};
        std::optional<Fenlo> host, joiner;
        host.emplace();
        {
            const ContextScope scope(context);
            joiner.emplace();
        }
        network.Launch();
        Session::s_bUseDynamicPort = true; // a game in another test may have the well-known one everywhere
        ASSERT_TRUE(Session::CreateSession("real", true));
        StationURL url;
        url.SetInetAddress(
            InetAddress(address.GetAddress(), ObjDupProtocol::GetInstance()->GetListeningPort()));
        {
            const ContextScope scope(context);
            EXPECT_TRUE(Session::JoinSessionImpl({&url, 1}));
        }
        int64_t difference = SessionClock::GetTime().GetMilliseconds();
        {
            const ContextScope scope(context);
            difference -= SessionClock::GetTime().GetMilliseconds();
            EXPECT_TRUE(joiner->Terminate());
            joiner.reset();
        }
        EXPECT_LT(std::abs(difference), 100);
        EXPECT_TRUE(host->Terminate());
        host.reset();
    }
    Session::s_bUseDynamicPort = false;
    InstanceControl::DeleteContext(context);
    unsetenv("FALWEN_ADDRESS");
}
