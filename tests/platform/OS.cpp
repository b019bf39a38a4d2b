#include "platform/OS.h"

#include "platform/Clock.h"
#include "platform/MEM.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cstring>
#include <random>
#include <vector>

namespace {

TEST(Clock, SteppedTimeMovesOnlyWithTheFrames) {
    ClockSetStepped(true);
    const int64_t start = OSGetTime();
    OSSleepTicks(kOSTicksPerSecond);
    EXPECT_EQ(OSGetTime(), start);
    for (int frame = 0; frame < 90; frame++) ClockNextFrame();
    EXPECT_EQ(OSGetTime() - start, kOSTicksPerSecond * 3 / 2);
    ClockSetStepped(false);
}

TEST(Clock, TimeIsALocalDate) {
    std::time_t now = std::time(nullptr);
    tm local;
    localtime_r(&now, &local);
    const OSCalendarTime date = OSTicksToCalendarTime(OSGetTime() + kOSTicksPerSecond / 2);
    EXPECT_EQ(date.mYear, local.tm_year + 1900);
    EXPECT_EQ(date.mMonth, local.tm_mon);
    const OSCalendarTime leapDay = OSTicksToCalendarTime((31 + 28) * 86400ll * kOSTicksPerSecond);
    EXPECT_EQ(leapDay.mMonth, 1);
    EXPECT_EQ(leapDay.mDay, 29);
}

struct Exchange {
    OSThreadQueue mQueue;
    int mSent = 0;
    int mTaken = 0;
};

void* TakeAll(void* argument) {
    auto& exchange = *static_cast<Exchange*>(argument);
    for (int i = 0; i < 1000; i++) {
        OSInterruptLock lock;
        while (exchange.mTaken == exchange.mSent) OSSleepThread(exchange.mQueue);
        exchange.mTaken++;
        OSWakeupThread(exchange.mQueue);
    }
    return argument;
}

TEST(Threads, NoWakeupIsLostBetweenTestAndSleep) {
    Exchange exchange;
    OSThread thread;
    OSCreateThread(thread, TakeAll, &exchange);
    ASSERT_TRUE(OSResumeThread(thread));
    for (int i = 0; i < 1000; i++) {
        OSInterruptLock lock;
        exchange.mSent++;
        OSWakeupThread(exchange.mQueue);
        while (exchange.mTaken < exchange.mSent) OSSleepThread(exchange.mQueue);
    }
    EXPECT_EQ(OSJoinThread(thread), &exchange);
    EXPECT_EQ(exchange.mTaken, 1000);
}

struct Block {
    char* mData;
    int mSize;
    char mFill;
};

TEST(ExpandedHeap, BlocksNeverOverlapAndAllMemoryComesBack) {
    std::vector<char> memory(1 << 20);
    MEMHeap* heap = MEMCreateExpHeapEx(memory.data(), memory.size(), 0);
    ASSERT_NE(heap, nullptr);
    const int whole = MEMGetAllocatableSizeForExpHeapEx(heap, 4);

    std::mt19937 random(1);
    std::vector<Block> blocks;
    for (int i = 0; i < 5000; i++) {
        if (blocks.empty() || random() % 5 < 3) {
            const int size = random() % 9000;
            const int align = 4 << random() % 8;
            auto* data = static_cast<char*>(MEMAllocFromExpHeapEx(heap, size, align));
            if (!data) continue;
            ASSERT_EQ(reinterpret_cast<uintptr_t>(data) % align, 0u);
            std::memset(data, i, size);
            blocks.push_back({data, size, char(i)});
        } else {
            std::swap(blocks[random() % blocks.size()], blocks.back());
            const Block block = blocks.back();
            ASSERT_EQ(std::count(block.mData, block.mData + block.mSize, block.mFill), block.mSize);
            MEMFreeToExpHeap(heap, block.mData);
            blocks.pop_back();
        }
    }
    for (const Block& block : blocks) MEMFreeToExpHeap(heap, block.mData);
    EXPECT_EQ(MEMGetAllocatableSizeForExpHeapEx(heap, 4), whole);
    void* all = MEMAllocFromExpHeapEx(heap, whole, 4);
    EXPECT_NE(all, nullptr);
    EXPECT_EQ(MEMAllocFromExpHeapEx(heap, 0, 4), nullptr);
}

TEST(Reports, NamesGiveTheTerminalNoCommands) {
    testing::internal::CaptureStderr();
    OSReport("%s\n", "L\u00E4rm \x1B[31m\x07 \u009B2J\x7F\t%s");
    EXPECT_EQ(testing::internal::GetCapturedStderr(), "L\u00E4rm ?[31m? \xC2?2J?\t%s\n");
}

} // namespace
