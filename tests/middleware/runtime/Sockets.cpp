// Sockets on the loopback interface. Each process that runs these tests takes an address of its own, so that
// none finds its ports in use.

#include "middleware/runtime/Socket.h"

#include <gtest/gtest.h>

#include <unistd.h>

#include <array>
#include <cstdlib>

using namespace Nimbrel;

namespace {

class Sockets : public testing::Test {
protected:
    Sockets() {
        mAddress.SetAddress(0x7F000000u | (uint32_t(getpid()) % 0xFFFF00 + 16));
        setenv("FALWEN_ADDRESS", mAddress.GetAddressText().c_str(), 1);
    }
    ~Sockets() override { unsetenv("FALWEN_ADDRESS"); }

    InetAddress At(uint16_t port) const { return InetAddress(mAddress.GetAddress(), port); }

    // The datagram that arrives within a second.
    std::string Receive(Socket& socket, InetAddress& from) {
        std::array<uint8_t, 8> room;
        std::span<uint8_t> datagram = room;
        for (int i = 0; i < 1000 && socket.Recv(datagram, from) == SocketDriver::WouldBlock; i++)
            usleep(1000);
        return std::string(datagram.begin(), datagram.end());
    }

    InetAddress mAddress;
};

TEST_F(Sockets, CarryDatagramsBetweenTheirPorts) {
    Socket here, there;
    ASSERT_TRUE(here.Bind(0));
    ASSERT_TRUE(there.Bind(0));
    // A game that is open to the network has some of them on every address.
    EXPECT_GE(here.GetPortNumber(), Socket::kFirstFreePort);
    EXPECT_GT(there.GetPortNumber(), here.GetPortNumber());
    EXPECT_LT(there.GetPortNumber(), Socket::kFirstFreePort + 100);
    EXPECT_FALSE(Socket().Bind(here.GetPortNumber()));

    std::array<uint8_t, 4> room;
    std::span<uint8_t> datagram = room;
    InetAddress from;
    EXPECT_EQ(there.Recv(datagram, from), SocketDriver::WouldBlock);

    constexpr std::array<uint8_t, 5> kHello = {'h', 'e', 'l', 'l', 'o'};
    ASSERT_EQ(here.Send(kHello, At(there.GetPortNumber())), SocketDriver::Success);
    EXPECT_EQ(Receive(there, from), "hello");
    EXPECT_EQ(from, At(here.GetPortNumber()));
}

TEST_F(Sockets, KnowOnlyTheAddressThatTheProcessWasGiven) {
    const auto interfaces = SocketDriver::GetInstance().GetInterfaces();
    ASSERT_EQ(interfaces.size(), 1u);
    EXPECT_EQ(interfaces[0].mAddress, mAddress.GetAddress());

    setenv("FALWEN_ADDRESS", "elsewhere", 1);
    EXPECT_TRUE(SocketDriver::GetInstance().GetInterfaces().empty());
    EXPECT_FALSE(Socket().Bind(0));
}

TEST(InetAddress, IsReadFromText) {
    const struct {
        const char* text;
        uint32_t address;
    } cases[] = {
        {"10.0.0.2", 0x0A000002}, {"localhost", 0x7F000001}, {"255.255.255.255", InetAddress::kBroadcast}};
    for (const auto& c : cases) {
        InetAddress address;
        EXPECT_TRUE(address.SetAddress(c.text));
        EXPECT_EQ(address.GetAddress(), c.address);
        EXPECT_TRUE(InetAddress::IsNumeric(c.text));
    }
    EXPECT_FALSE(InetAddress::IsNumeric("10.0.0"));
    EXPECT_FALSE(InetAddress::IsNumeric("falwen.example"));
}

} // namespace
