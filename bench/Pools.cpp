// Small blocks from the pools against the same blocks from the C library.

#include "core/Config.h"
#include "core/DataFile.h"
#include "core/MemMgr.h"
#include "core/PoolAlloc.h"

#include <benchmark/benchmark.h>

#include <cstdlib>
#include <random>
#include <vector>

struct CLibrary {
    static void* Alloc(int size) { return std::malloc(size); }
    static void Free(int, void* block) { std::free(block); }
};
struct Pools {
    static void* Alloc(int size) { return MemOrPoolAlloc(size); }
    static void Free(int size, void* block) { MemOrPoolFree(size, block); }
};
struct NewDelete {
    static void* Alloc(int size) { return operator new(size); }
    static void Free(int, void* block) { operator delete(block); }
};

// One block at a time, taken and given back.
template <class Source> static void OneBlock(benchmark::State& state) {
    const int size = static_cast<int>(state.range(0));
    for (auto _ : state) {
        void* block = Source::Alloc(size);
        benchmark::DoNotOptimize(block);
        Source::Free(size, block);
    }
}

// A game's worth of blocks of all sizes up to the largest, of which a random one is replaced each time.
template <class Source> static void ManyBlocks(benchmark::State& state) {
    struct Block {
        void* memory;
        int size;
    };
    std::minstd_rand random(1);
    const int largest = static_cast<int>(state.range(0));
    const auto make = [&] {
        const int size = 1 + static_cast<int>(random() % largest);
        return Block{Source::Alloc(size), size};
    };
    std::vector<Block> blocks(20000);
    for (Block& block : blocks) block = make();
    for (auto _ : state) {
        Block& block = blocks[random() % blocks.size()];
        Source::Free(block.size, block.memory);
        block = make();
        *static_cast<char*>(block.memory) = 1;
    }
    for (const Block& block : blocks) Source::Free(block.size, block.memory);
}

BENCHMARK(OneBlock<CLibrary>)->Arg(16)->Arg(128);
BENCHMARK(OneBlock<Pools>)->Arg(16)->Arg(128);
BENCHMARK(OneBlock<NewDelete>)->Arg(16)->Arg(128);
BENCHMARK(ManyBlocks<CLibrary>)->Arg(128)->Arg(4096);
BENCHMARK(ManyBlocks<Pools>)->Arg(128)->Arg(4096);
BENCHMARK(ManyBlocks<NewDelete>)->Arg(128)->Arg(4096);

int main(int argc, char** argv) {
    const DataArrayPtr config(
        DataReadString("(mem (enable_tracking 0) (disable_mgr 0) (pool (big_hunk 1000000))"
                       "(heaps (main (size 100000000))))",
                       ScriptTrust::kDisc));
    SetSystemConfig(config);
    MemInit();
    benchmark::Initialize(&argc, argv);
    benchmark::RunSpecifiedBenchmarks();
}
