// A session over real sockets of the loopback interface, while the network has a thread of its own. Worth
// running under the thread sanitizer.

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
        std::optional<Fenlo> host, joiner;
        host.emplace();
        {
            const ContextScope scope(context);
            joiner.emplace();
        }
        network.Launch();
        ASSERT_TRUE(Session::CreateSession("real", true));
        StationURL url;
        url.SetInetAddress(InetAddress(address.GetAddress(), 9103));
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
        stop = true;
    }
    InstanceControl::DeleteContext(context);
    unsetenv("FALWEN_ADDRESS");
}
