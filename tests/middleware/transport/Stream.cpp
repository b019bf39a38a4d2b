#include "middleware/transport/Stream.h"

#include "middleware/transport/ConnectionOrientedStream.h"
#include "middleware/transport/StationProbe.h"

#include <gtest/gtest.h>

using namespace Nimbrel;

namespace {

class Silent : public Stream {
public:
    Silent() : Stream(kNATEcho) {}
    bool ReceiveIncomingPacket(uint16_t, uint8_t, PacketIn&) override { return false; }
};

} // namespace

TEST(TransportStreamManager, GivesOutIdsFromTheHighestDown) {
    TransportStreamManager manager;
    Silent streams[15], another;
    EXPECT_EQ(manager.RegisterStream(streams[0], 14), 14);
    EXPECT_EQ(manager.RegisterStream(another, 14), 0);
    EXPECT_EQ(manager.GetStream(VirtualPort(Stream::kNATEcho, 14)), &streams[0]);
    EXPECT_EQ(manager.RegisterStream(streams[1], 0), 15);
    for (int id = 13; id > 0; id--) EXPECT_EQ(manager.RegisterStream(streams[15 - id], 0), id);
    EXPECT_EQ(manager.RegisterStream(another, 0), 0);

    EXPECT_TRUE(manager.UnregisterStream(Stream::kNATEcho, 7));
    EXPECT_FALSE(manager.UnregisterStream(Stream::kNATEcho, 7));
    EXPECT_EQ(manager.RegisterStream(another, 0), 7);
}

TEST(StationProbeList, SumsUpPingTimes) {
    constexpr uint32_t none = kNoPingTime;
    const struct {
        qVector<uint32_t> times;
        uint32_t minimum, maximum, average, median;
    } cases[] = {
        {{}, 0, 0, 0, 0},
        {{30, 10, 20}, 10, 30, 20, 20},
        {{10, 20, 30, 40}, 10, 40, 25, 25},
        {{10, 15}, 10, 15, 12, 12},
        {{none, 10}, 10, none, none, none},
        {{none, 10, 20, 40}, 10, none, none, 30},
    };
    for (const auto& c : cases) {
        const StationProbeList::PingStats stats(c.times);
        EXPECT_EQ(stats.minimum, c.minimum);
        EXPECT_EQ(stats.maximum, c.maximum);
        EXPECT_EQ(stats.average, c.average);
        EXPECT_EQ(stats.median, c.median);
    }
}
