// The pieces that make a connection reliable, each by itself.

#include "middleware/transport/PacketDispatchQueue.h"
#include "middleware/transport/RTT.h"
#include "middleware/transport/SlidingWindow.h"

#include <gtest/gtest.h>

using namespace Nimbrel;

namespace {

Ref<PacketOut> MakeData() { return MakeRef<PacketOut>(nullptr, Packet::DATA, Packet::FLAG_RELIABLE); }

int Push(SlidingWindow& window) {
    const auto packet = MakeData();
    return window.Push(*packet) ? packet->sequenceID.GetValue() : -1;
}

// The ids that the window lets out now.
std::vector<int> LetOut(SlidingWindow& window) {
    std::vector<int> ids;
    while (const PacketOut* packet = window.GetNextToSend()) ids.push_back(packet->sequenceID.GetValue());
    return ids;
}

} // namespace

TEST(SequenceId, ComparesAcrossTheWrap) {
    EXPECT_EQ(SequenceId(1) - SequenceId(65535), 2);
    EXPECT_EQ(SequenceId(65535) - SequenceId(1), -2);
    EXPECT_EQ(SequenceId(32767) - SequenceId(0), 32767);
    EXPECT_EQ(SequenceId(32768) - SequenceId(0), -32768);
    EXPECT_EQ(SequenceId(0) - SequenceId(32768), 32768);
    EXPECT_TRUE(SequenceId(1) > SequenceId(65535));
    EXPECT_EQ(SequenceId(65535) + 1, SequenceId(0));
    EXPECT_EQ(LogicalClockTmpl<uint8_t>(1) - LogicalClockTmpl<uint8_t>(255), 2);
}

TEST(SlidingWindow, MovesWithItsOldestPacket) {
    SlidingWindow window(8);
    for (int id = 1; id <= 10; id++) EXPECT_EQ(Push(window), id);
    EXPECT_EQ(LetOut(window), (std::vector{1, 2, 3, 4, 5, 6, 7, 8}));
    window.Acknowledged(3);
    EXPECT_EQ(LetOut(window), std::vector<int>());
    window.Acknowledged(1);
    EXPECT_EQ(LetOut(window), std::vector{9});
    window.Acknowledged(2);
    EXPECT_EQ(LetOut(window), std::vector{10});
}

TEST(SlidingWindow, IgnoresAnswersToWhatWasNotSent) {
    SlidingWindow window(1);
    Push(window);
    Push(window);
    LetOut(window);
    for (int id : {0, 2, 3, 65535}) window.Acknowledged(id);
    EXPECT_EQ(LetOut(window), std::vector<int>());
    window.Acknowledged(1);
    EXPECT_EQ(LetOut(window), std::vector{2});
    EXPECT_TRUE(window.DataPending());
    window.Acknowledged(2);
    EXPECT_FALSE(window.DataPending());
}

TEST(SlidingWindow, RefusesAPacketOnlyWhenEveryIdIsTaken) {
    SlidingWindow window(8);
    for (int i = 0; i < 65536; i++) ASSERT_GE(Push(window), 0);
    EXPECT_EQ(Push(window), -1);
    LetOut(window);
    window.Acknowledged(1);
    EXPECT_EQ(Push(window), 1);
}

TEST(PacketDispatchQueue, DeliversOnceAndInOrder) {
    const auto queue = [](PacketDispatchQueue& queue, int id) {
        const auto packet = MakeRef<PacketIn>();
        packet->sequenceID = id;
        queue.Queue(*packet);
        std::vector<int> delivered;
        while (const auto next = queue.GetNextToDispatch()) delivered.push_back(next->sequenceID.GetValue());
        return delivered;
    };
    PacketDispatchQueue packets;
    EXPECT_EQ(queue(packets, 1), std::vector{1});
    EXPECT_EQ(queue(packets, 3), std::vector<int>());
    EXPECT_EQ(queue(packets, 3), std::vector<int>());
    EXPECT_EQ(queue(packets, 2), (std::vector{2, 3}));
    EXPECT_EQ(queue(packets, 2), std::vector<int>());
    for (int id = 4; id < 65535; id++) ASSERT_EQ(queue(packets, id), std::vector{id});
    EXPECT_EQ(queue(packets, 0), std::vector<int>());
    EXPECT_EQ(queue(packets, 65535), (std::vector{65535, 0}));

    EXPECT_TRUE(packets.Accepts(257));
    EXPECT_FALSE(packets.Accepts(258));  // what waits for a gap takes memory
    EXPECT_TRUE(packets.Accepts(65535)); // an old one, which is answered again
}

TEST(RTT, FollowsItsSamples) {
    RTT rtt(250);
    EXPECT_EQ(rtt.GetTimeout(), 250u);
    rtt.Adjust(330); // the average moves by an eighth of 80, the deviation by a quarter
    EXPECT_EQ(rtt.GetAverage(), 260u);
    EXPECT_EQ(rtt.GetTimeout(), 260u + 80);
    for (int i = 0; i < 100; i++) rtt.Adjust(0);
    EXPECT_EQ(rtt.GetAverage(), 0u);
    EXPECT_EQ(rtt.GetTimeout(), 25u); // never shorter than the timers can tell
}
