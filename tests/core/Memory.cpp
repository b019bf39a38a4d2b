#include "core/Config.h"
#include "core/DataFile.h"
#include "core/DataFunc.h"
#include "core/Dir.h"
#include "core/Heap.h"
#include "core/MemMgr.h"
#include "core/MemTrack.h"
#include "core/MemTracker.h"
#include "core/PoolAlloc.h"
#include "core/Str.h"

#include "tests/TempFolder.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <array>
#include <cstring>
#include <memory>
#include <numeric>
#include <random>
#include <thread>

// ---- One heap

struct HeapTest : testing::Test {
    static constexpr int kBytes = 1 << 20;

    void Make(Heap::Strategy strategy, int debugLevel = 0) {
        mMemory.reset(static_cast<char*>(std::aligned_alloc(64, kBytes)));
        mHeap = Heap("test", mMemory.get(), kBytes, strategy, debugLevel);
    }
    void* Alloc(int bytes, int align = 4) { return mHeap.Alloc(bytes, align, mHeap.DefaultStrategy()); }
    int FreeBlocks() const {
        int count, total, largest;
        mHeap.FreeBlockStats(count, total, largest);
        return count;
    }
    int FreeBytes() const {
        int count, total, largest;
        mHeap.FreeBlockStats(count, total, largest);
        return total;
    }

    std::unique_ptr<char, decltype(&std::free)> mMemory{nullptr, std::free};
    Heap mHeap;
};

TEST_F(HeapTest, SizesAndAlignments) {
    struct {
        int bytes, align, expectedAlign, usable;
    } cases[] = {{0, 4, 4, 8},    {1, 0, 32, 8},      {100, 6, 8, 100},     {100, 12, 16, 100}, {5, 1, 4, 8},
                 {9, 64, 64, 12}, {33, 256, 256, 36}, {64, 4096, 4096, 64}, {9, 16, 16, 12}};
    for (const Heap::Strategy strategy : {Heap::kFirstFit, Heap::kBestFit, Heap::kLeastRecentlyFreed}) {
        Make(strategy);
        for (const auto& c : cases) {
            void* block = Alloc(c.bytes, c.align);
            ASSERT_NE(block, nullptr);
            EXPECT_EQ(reinterpret_cast<uintptr_t>(block) % c.expectedAlign, 0u) << c.bytes << ' ' << c.align;
            EXPECT_GE(mHeap.AllocSize(block), c.usable);
        }
    }
    EXPECT_EQ(Alloc(-1), nullptr);
    EXPECT_EQ(Alloc(kBytes), nullptr);
}

TEST_F(HeapTest, FreedNeighboursJoin) {
    std::array order = {0, 1, 2};
    do {
        Make(Heap::kFirstFit);
        const int before = FreeBytes();
        void* blocks[] = {Alloc(100), Alloc(200), Alloc(300)};
        for (const int i : order) mHeap.Free(blocks[i]);
        EXPECT_EQ(FreeBlocks(), 1);
        EXPECT_EQ(FreeBytes(), before);
    } while (std::next_permutation(order.begin(), order.end()));
}

TEST_F(HeapTest, StrategiesChooseTheirBlock) {
    // Free blocks of 20, 12 and 12 words between allocated ones, freed in the order 12, 20, 12.
    const auto chosen = [this](Heap::Strategy strategy) {
        Make(strategy);
        void* holes[3];
        for (const int i : {0, 1, 2}) {
            holes[i] = Alloc(i == 0 ? 76 : 44);
            Alloc(4);
        }
        Alloc(FreeBytes() - 4); // leaves nothing behind them
        for (const int i : {1, 0, 2}) mHeap.Free(holes[i]);
        void* block = Alloc(36);
        return std::find(holes, holes + 3, block) - holes;
    };
    EXPECT_EQ(chosen(Heap::kFirstFit), 0);
    EXPECT_EQ(chosen(Heap::kBestFit), 1);
    EXPECT_EQ(chosen(Heap::kLeastRecentlyFreed), 1);

    Make(Heap::kFirstFit);
    void* low = Alloc(100);
    void* high = mHeap.Alloc(100, 4, Heap::kLastFit);
    void* higher = Alloc(100);
    EXPECT_LT(low, higher);
    EXPECT_GT(high, static_cast<char*>(low) + kBytes / 2);
}

TEST_F(HeapTest, TruncationKeepsHardlyWorthwhileRests) {
    Make(Heap::kFirstFit);
    void* block = Alloc(400);
    Alloc(4);
    mHeap.Truncate(block, 400 - 32);
    EXPECT_EQ(mHeap.AllocSize(block), 400);
    mHeap.Truncate(block, 400 - 36);
    EXPECT_EQ(mHeap.AllocSize(block), 364);
    mHeap.Truncate(block, 1);
    EXPECT_EQ(mHeap.AllocSize(block), 8);
    EXPECT_EQ(FreeBlocks(), 2);
}

TEST_F(HeapTest, DebugLevelFillsWithPatterns) {
    Make(Heap::kFirstFit, 1);
    auto* words = static_cast<uint32_t*>(Alloc(64));
    EXPECT_EQ(std::count(words, words + 16, 0xABCDABCD), 16);
    mHeap.Free(words);
    EXPECT_EQ(std::count(words, words + 16, 0xDEADDEAD), 14) << "all but the links";
}

TEST_F(HeapTest, BlocksNeverOverlap) {
    for (const Heap::Strategy strategy :
         {Heap::kFirstFit, Heap::kBestFit, Heap::kLeastRecentlyFreed, Heap::kLastFit}) {
        Make(strategy);
        const int allFree = FreeBytes();
        std::minstd_rand random(strategy + 1);
        std::vector<std::pair<unsigned char*, int>> blocks;
        const auto release = [&](size_t i) {
            const auto [block, bytes] = blocks[i];
            const auto mark = static_cast<unsigned char>(bytes);
            ASSERT_EQ(std::count(block, block + bytes, mark), bytes) << "strategy " << strategy;
            mHeap.Free(block);
            blocks[i] = blocks.back();
            blocks.pop_back();
        };
        for (int step = 0; step < 20000; ++step) {
            const int bytes = 1 + static_cast<int>(random() % (random() % 8 == 0 ? 20000 : 500));
            void* block = Alloc(bytes, 1 << random() % 9);
            if (block) {
                std::memset(block, static_cast<unsigned char>(bytes), bytes);
                blocks.emplace_back(static_cast<unsigned char*>(block), bytes);
            }
            if (!block || random() % 2) release(random() % blocks.size());
        }
        while (!blocks.empty()) release(blocks.size() - 1);
        EXPECT_EQ(FreeBlocks(), 1);
        EXPECT_EQ(FreeBytes(), allFree);
    }
}

// ---- Pools

TEST(Pools, NodesComeInChunksAndAreReused) {
    struct Source : FixedSizeAlloc {
        Source() : FixedSizeAlloc(32) {}
        void* RawAlloc(int bytes) override { return chunks.emplace_back(new char[bytes]).get(); }
        std::vector<std::unique_ptr<char[]>> chunks;
    } pool;
    void* nodes[21];
    for (void*& node : nodes) node = pool.Alloc();
    EXPECT_EQ(pool.chunks.size(), 2u);
    pool.Free(nodes[4]);
    int nodeBytes, allocations, peak, capacity, wasted;
    pool.GetStats(nodeBytes, allocations, peak, capacity, wasted);
    EXPECT_EQ(std::tuple(nodeBytes, allocations, peak, capacity, wasted), std::tuple(32, 20, 21, 40, 640));
    EXPECT_EQ(pool.Alloc(), nodes[4]);
}

TEST(Pools, BufferOfNodes) {
    alignas(8) char buffer[100];
    Pool pool(30, buffer, sizeof buffer); // rounded to 32
    void* nodes[] = {pool.Alloc(), pool.Alloc(), pool.Alloc()};
    EXPECT_EQ(nodes[2], buffer + 64);
    EXPECT_EQ(pool.Alloc(), nullptr);
    pool.Free(nodes[1]);
    EXPECT_EQ(pool.Alloc(), nodes[1]);
}

// ---- The manager

struct MemoryTest : testing::Test {
    static void SetUpTestSuite() {
        if (MemNumHeaps() > 0) return;
        const DataArrayPtr config(
            DataReadString("(mem (enable_tracking 0) (disable_mgr 0) (pool (big_hunk 100000))"
                           "(heaps (main (size 20000000)) (small (size 4000) (region 1))))",
                           ScriptTrust::kDisc));
        SetSystemConfig(config);
        MemInit();
        SetSystemConfig(nullptr);
    }
    void SetUp() override {
        if (MemNumHeaps() == 0) GTEST_SKIP() << "the manager is off in this build";
    }
    static bool IsIn(int heap, const void* block) {
        const char* start = static_cast<char*>(MemHeapStartAddr(heap));
        return block >= start && block < start + MemHeapSize(heap);
    }
};

TEST_F(MemoryTest, BlocksComeFromTheCurrentHeap) {
    const int small = MemFindHeap("small");
    EXPECT_EQ(MemFindHeap("missing"), -1);
    ASSERT_EQ(small, 1);
    for (const int heap : {0, small, -1}) {
        MemHeapScope scope(heap);
        void* block = MemAlloc(200, 0);
        EXPECT_EQ(IsIn(0, block), heap == 0);
        EXPECT_EQ(IsIn(small, block), heap == small);
        EXPECT_EQ(MemAllocSize(block) >= 200, heap >= 0);
        std::memset(block, 7, 200);
        char* larger = static_cast<char*>(MemRealloc(block, 1000, 0));
        EXPECT_EQ(std::count(larger, larger + 200, 7), 200);
        EXPECT_EQ(MemTruncate(larger, 100), larger);
        EXPECT_EQ(MemTruncate(larger, 0), nullptr);
    }
}

TEST_F(MemoryTest, HandlesAndArenaBlocksGoBackWhereTheyCameFrom) {
    MemHeapScope scope(0);
    int before, after, bytesBefore, bytesAfter, largest;
    MemFreeBlockStats(0, before, bytesBefore, largest);
    MemHandle* const handle = MemAllocH(100);
    EXPECT_TRUE(IsIn(0, handle->Lock()));
    std::memset(handle->Lock(), 7, 100);
    handle->Unlock();
    MemFreeH(handle);
    MemFreeH(nullptr);
    MemFreeBlockStats(0, after, bytesAfter, largest);
    EXPECT_EQ(bytesAfter, bytesBefore);

    void* const block = WiiMalloc(1000);
    EXPECT_EQ(reinterpret_cast<uintptr_t>(block) % 32, 0u);
    WiiFree(block);
    EXPECT_EQ(WiiMalloc(1000), block) << "it was free again";
    WiiFree(block);
}

TEST_F(MemoryTest, AFullHeapGoesOnElsewhere) {
    MemHeapScope scope(MemFindHeap("small"));
    std::vector<void*> blocks;
    for (int i = 0; i < 10; ++i) blocks.push_back(MemAlloc(1000, 16));
    EXPECT_TRUE(IsIn(1, blocks.front()));
    EXPECT_FALSE(IsIn(1, blocks.back()));
    ASSERT_NE(blocks.back(), nullptr);
    for (void* block : blocks) MemFree(block);
    int count, total, largest;
    MemFreeBlockStats(1, count, total, largest);
    EXPECT_EQ(count, 1);
}

TEST_F(MemoryTest, TemporaryBlocksComeFromTheTop) {
    void* lasting = MemAlloc(1000, 0);
    void* temporary = MemAllocTemp(1000, 0);
    void* next = MemAlloc(1000, 0);
    EXPECT_GT(temporary, next);
    EXPECT_GT(temporary, lasting);
    for (void* block : {lasting, temporary, next}) MemFree(block);
}

TEST_F(MemoryTest, SmallBlocksComeFromPools) {
    EXPECT_EQ(MemOrPoolAlloc(0), nullptr);
    struct {
        int a, b;
        bool sameClass;
    } cases[] = {{1, 16, true}, {16, 17, false}, {113, 128, true}};
    for (const auto& c : cases) {
        void* first = MemOrPoolAlloc(c.a);
        MemOrPoolFree(c.a, first);
        void* second = MemOrPoolAlloc(c.b);
        EXPECT_EQ(first == second, c.sameClass) << c.a << ' ' << c.b;
        MemOrPoolFree(c.b, second);
    }
    std::unique_ptr<int> made = std::make_unique<int>(3);
    EXPECT_TRUE(IsIn(0, made.get())) << "new takes them too";
    String report;
    PoolReport(report);
    EXPECT_NE(std::strstr(report.c_str(), "*** POOL REPORT (Total Capacity: "), nullptr);
}

TEST_F(MemoryTest, ThreadsFreeEachOthersBlocks) {
    constexpr int kBlocks = 20000;
    const auto make = [] {
        std::vector<std::unique_ptr<std::vector<int>>> made;
        for (int i = 0; i < kBlocks; ++i) made.push_back(std::make_unique<std::vector<int>>(i % 200, i));
        return made;
    };
    auto ours = make();
    decltype(ours) theirs;
    std::thread other([&] {
        theirs = make();
        for (int i = 0; i < kBlocks; ++i) {
            ASSERT_EQ(std::accumulate(ours[i]->begin(), ours[i]->end(), 0LL), 1LL * i * (i % 200));
        }
        ours.clear();
    });
    for (int i = 0; i < 5; ++i) make();
    other.join();
    for (int i = 0; i < kBlocks; ++i) ASSERT_EQ(theirs[i]->size(), i % 200u);
    theirs.clear();
    ours = make();
    for (int i = 0; i < kBlocks; ++i) ASSERT_EQ(ours[i]->size(), i % 200u);
}

TEST_F(MemoryTest, HeapReportListsEveryBlock) {
    MemHeapScope scope(MemFindHeap("small"));
    void* blocks[] = {MemAlloc(100, 4), MemAlloc(100, 4), MemAlloc(300, 4)};
    MemFree(blocks[1]);
    String report;
    MemPrint(1, report, false);
    const char* text = report.c_str();
    for (const char* expected :
         {"; HEAP: 1 (small), starts ", " ALLOC (size    104))\n", " FREE  (size    104) ",
          " ALLOC (size    304))\n", ";   Num Free Blocks =         2\n"}) {
        text = std::strstr(text, expected);
        ASSERT_NE(text, nullptr) << expected << "\nin order in\n" << report.c_str();
    }
    MemFree(blocks[0]);
    MemFree(blocks[2]);
}

// ---- Tracking

TEST(MemTracker, ReportsWhatChanged) {
    static MemTracker* const tracker = MemTracker::New(); // trackers stay
    ASSERT_NE(tracker, nullptr);
    char blocks[64];
    const auto report = [] {
        String text;
        tracker->Report(1000, text);
        return text;
    };
    const auto diff = [] {
        String text;
        tracker->DiffDump(text);
        return text;
    };
    const auto has = [](const String& text, const char* part) {
        return std::strstr(text.c_str(), part) != nullptr;
    };

    tracker->Alloc(900, 912, "Mesh", blocks + 0, -1, false, 0);
    tracker->Alloc(200, 208, "Mesh", blocks + 8, -1, false, 0);
    tracker->Alloc(30, 32, "Node", blocks + 16, -1, true, 0);
    String text = report();
    EXPECT_TRUE(has(text, "  Bytes Requested    =           1100\n")) << text.c_str();
    EXPECT_TRUE(has(text, "     2       1100       1120\n")) << "both meshes in one row\n" << text.c_str();
    EXPECT_TRUE(has(text, "        1       30\n")) << "changes are listed whatever their size\n"
                                                   << text.c_str();
    EXPECT_STREQ(diff().c_str(), "");

    tracker->Free(blocks + 0);
    tracker->Alloc(50, 64, "Brief", blocks + 24, -1, false, 0);
    tracker->Free(blocks + 24);
    tracker->Realloc(blocks + 8, 150, -1, blocks + 32);
    EXPECT_EQ(tracker->GetInfo(blocks + 8), nullptr);
    EXPECT_EQ(tracker->GetInfo(blocks + 32)->GetReportedSize(), 208);
    text = report();
    EXPECT_TRUE(has(text, "       -1     -950\n")) << text.c_str();
    text = diff();
    EXPECT_TRUE(has(text, "(com alloc) (rep 1 ) (heap -1) (type \"Mesh\") (bytes 150) )\n")) << text.c_str();
    EXPECT_TRUE(has(text, "(com free) (rep 1 ) (heap -1) (type \"Mesh\") (bytes 900) )\n")) << text.c_str();
    EXPECT_FALSE(has(text, "Brief")) << text.c_str();
    for (const int i : {16, 32}) tracker->Free(blocks + i);
}

TEST_F(MemoryTest, TrackedObjectsAreReportedByName) {
    DataInitFuncs();
    Yrn::Object::Register<ObjectDir>();
    TempFolder folder;
    folder.Write("mem_report_000.txt", "earlier run");
    MemTrackInit();
    ObjectDir scene;
    Yrn::Object* dir = Yrn::Object::NewObject("ObjectDir");
    dir->SetName("stage left", &scene);
    const AllocInfo* info = MemTrackGetInfo(dynamic_cast<void*>(dir));
    ASSERT_NE(info, nullptr);
    EXPECT_GE(info->GetReportedSize(), static_cast<int>(sizeof(ObjectDir)));

    const DataArrayPtr objects(DataNode(dir), DataNode("no object"));
    const DataArrayPtr command(DataNode(0), DataNode(objects));
    EXPECT_EQ(DataFindFunc("mem_object_log")(command).Int(), info->GetReportedSize());

    MemTrackReport(0);
    const std::string report = folder.Read("mem_report_001.txt");
    EXPECT_NE(report.find("  stage left  "), std::string::npos) << report;
    EXPECT_NE(report.find("*** POOL REPORT"), std::string::npos);
    EXPECT_EQ(folder.Read("mem_diff_000.txt"), "");
    delete dir;
    MemTrackReport(0);
    EXPECT_NE(folder.Read("mem_diff_001.txt").find("(com free) (rep 1 ) (heap 0) (type \"ObjectDir\")"),
              std::string::npos);
    gMemTracker = nullptr;
}
