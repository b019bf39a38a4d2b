// Two stations on real sockets of the loopback interface, dispatched by threads as the game and the lobby do
// it. Worth running under the thread sanitizer.

#include "middleware/runtime/Platform.h"
#include "middleware/runtime/Thread.h"
#include "middleware/transport/Network.h"
#include "middleware/transport/PRUDPStream.h"
#include "middleware/transport/RootTransport.h"
#include "middleware/transport/TransportEventHandler.h"

#include "platform/Clock.h"

#include <gtest/gtest.h>

#include <unistd.h>

#include <cstdlib>

using namespace Nimbrel;

namespace {

// Sends every message back.
class Echo : public EndPointEventHandler, public TransportEventHandler {
public:
    Echo() {
        Stream::GetSettings(Stream::kDO).maxSilenceTime = 60'000; // the machine may be busy with other tests
        mNetwork->GetTransport().StartListen(0, &mPort, true, 0);
        mStream.RegisterEventHandler(this);
        mStream.StartListen(1);
    }

    void Receive(EndPoint& endPoint, Buffer& message) override {
        mReceived++;
        if (mAnswers) endPoint._Send(&message, EndPoint::kReliable);
    }
    void FaultDetection(EndPoint&, uint32_t) override {}
    void PeerDisconnected(EndPoint&) override {}
    bool ConnectionRequest(ConnectionOrientedStream&, const StationURL&, Buffer&,
                           EndPoint& endPoint) override {
        mAnswers = true;
        return bool(endPoint.RegisterEventHandler(this));
    }

    Network::Reference mNetwork;
    PRUDPStream mStream{Stream::kDO};
    uint16_t mPort = 0;
    bool mAnswers = false;
    int mReceived = 0;
};

class RealTime : public testing::TestWithParam<bool> {
protected:
    RealTime() {
        mAddress.SetAddress(0x7F000000u | (uint32_t(getpid()) % 0xFFFF00 + 16));
        setenv("FALWEN_ADDRESS", mAddress.GetAddressText().c_str(), 1);
        ClockSetStepped(false);
        Core::s_bUsesThreads = GetParam();
    }
    ~RealTime() override {
        Core::s_bUsesThreads = false;
        unsetenv("FALWEN_ADDRESS");
    }
    InetAddress mAddress;
};

TEST_P(RealTime, StationsTalk) {
    const uint32_t context = InstanceControl::CreateContext();
    {
        // Without threads of its own the middleware is dispatched by the game's.
        std::atomic<bool> stop = GetParam();
        ObjectThread network("network", [&stop] {
            while (!stop) {
                Scheduler::GlobalSingleThreadDispatch(2);
                Platform::Sleep(1);
            }
        });
        network.Launch();

        std::optional<Echo> there;
        {
            const ContextScope scope(context);
            there.emplace();
        }
        Echo here;
        StationURL url;
        url.SetInetAddress(InetAddress(mAddress.GetAddress(), there->mPort));
        url.SetStreamID(1);
        for (int round = 1; round <= 3; round++) {
            const Ref<EndPoint> endPoint = here.mStream.OpenEndPoint(url);
            endPoint->RegisterEventHandler(&here);
            ASSERT_TRUE(endPoint->_Connect(nullptr, nullptr, nullptr, 10'000));
            for (int i = 0; i < 50; i++) {
                const auto message = MakeRef<Buffer>();
                message->SetContentSize(uint32_t(i) * 100);
                EXPECT_TRUE(endPoint->_Send(message, EndPoint::kReliable));
            }
            EXPECT_TRUE(Scheduler::WaitUntil([&] { return here.mReceived == 50 * round; }, 20'000));
            EXPECT_TRUE(endPoint->_Disconnect(nullptr, 10'000));
        }
        {
            const ContextScope scope(context);
            there.reset();
        }
        stop = true;
    }
    InstanceControl::DeleteContext(context);
}

INSTANTIATE_TEST_SUITE_P(WithItsOwnThreads, RealTime, testing::Bool());

} // namespace
