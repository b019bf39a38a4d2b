#include "core/Heap.h"

#include "core/MakeString.h"
#include "core/MemTrack.h"
#include "core/MemTracker.h"
#include "core/TextStream.h"

#include <algorithm>
#include <bit>

constexpr uint32_t kFreshPattern = 0xABCDABCD;
constexpr uint32_t kFreedPattern = 0xDEADDEAD;

// Counts up whenever a block becomes free, in all heaps.
static uint32_t sStamp;

// The header: the whole block's words above 8 bits, the gap's in the upper half of those.
static uint32_t Header(uint32_t size, uint32_t gap) { return size << 8 | gap << 4; }
static uint32_t HeaderSize(uint32_t header) { return header >> 8; }
static uint32_t HeaderGap(uint32_t header) { return header >> 4 & 15; }

static uint32_t WordsFor(int bytes) { return (static_cast<uint32_t>(bytes) + 3) / 4; }

Heap::Heap(const char* name, void* memory, int bytes, Strategy strategy, int debugLevel)
    : mName(name), mStrategy(strategy), mDebugLevel(debugLevel) {
    const uintptr_t low = (reinterpret_cast<uintptr_t>(memory) + 15) & ~uintptr_t(15);
    const uintptr_t high = (reinterpret_cast<uintptr_t>(memory) + bytes) & ~uintptr_t(15);
    const uint32_t words = high > low ? static_cast<uint32_t>((high - low) / 4) : 0;
    const uint32_t pages = (words + kPageWords - 1) / kPageWords;
    const uint32_t indexWords = (pages * sizeof(Page) / 4 + 3) & ~3u;
    mStart = reinterpret_cast<uint32_t*>(low);
    if (words < indexWords + kMinBlock) return;

    mSize = words - indexWords;
    mPages = reinterpret_cast<Page*>(mStart + mSize);
    std::fill_n(mPages, pages, Page{kNone, 0});
    Link(kNone, 0, mSize, ++sStamp);
    Fill(kMinBlock, mSize, kFreedPattern);
}

// ---- Free list

// The last free block below an address.
uint32_t Heap::FreeBefore(uint32_t block) const {
    const Page* page = &PageOf(block);
    if (page->first >= block) { // includes kNone
        do {
            if (page == mPages) return kNone;
            --page;
        } while (page->first == kNone);
    }
    uint32_t before = page->first;
    while (At(before).next < block) before = At(before).next;
    return before;
}

void Heap::Link(uint32_t prev, uint32_t block, uint32_t size, uint32_t stamp) {
    At(block) = {size, stamp, Next(prev)};
    (prev == kNone ? mFirst : At(prev).next) = block;
    Page& page = PageOf(block);
    page.first = std::min(page.first, block);
    page.largest = std::max(page.largest, size);
}

void Heap::Unlink(uint32_t prev, uint32_t block) {
    const uint32_t next = At(block).next;
    (prev == kNone ? mFirst : At(prev).next) = next;
    Page& page = PageOf(block);
    if (page.first != block) return;
    const bool empty = next == kNone || &PageOf(next) != &page;
    page.first = empty ? kNone : next;
    if (empty) page.largest = 0;
}

// Makes one free block of two neighbours in the list if they touch.
void Heap::Join(uint32_t block, uint32_t next) {
    if (block == kNone || next == kNone || block + At(block).size != next) return;
    const FreeBlock absorbed = At(next);
    Unlink(block, next);
    FreeBlock& joined = At(block);
    joined.size += absorbed.size;
    joined.stamp = std::max(joined.stamp, absorbed.stamp);
    PageOf(block).largest = std::max(PageOf(block).largest, joined.size);
    Fill(next, next + kMinBlock, kFreedPattern);
}

void Heap::Release(uint32_t start, uint32_t size) {
    const uint32_t prev = FreeBefore(start);
    Link(prev, start, size, ++sStamp);
    Fill(start + kMinBlock, start + size, kFreedPattern);
    Join(start, At(start).next);
    Join(prev, start);
}

void Heap::Fill(uint32_t from, uint32_t to, uint32_t pattern) {
    if (mDebugLevel >= 1) std::fill(mStart + from, mStart + to, pattern);
}

// ---- Allocation

// Whether so many words, the header among them, fit a free block, and how far from its start. Last fit puts
// them as high as it can.
bool Heap::Place(uint32_t block, uint32_t words, uint32_t alignWords, Strategy strategy,
                 uint32_t& pad) const {
    const uint32_t size = At(block).size;
    if (size < words) return false;
    const uintptr_t firstData = reinterpret_cast<uintptr_t>(mStart + block) / 4 + 1;
    if (strategy == kLastFit) {
        const uintptr_t data = (firstData - 1 + size - words) & ~uintptr_t(alignWords - 1);
        pad = static_cast<uint32_t>(data - firstData);
        return data >= firstData;
    }
    pad = static_cast<uint32_t>(-firstData & (alignWords - 1));
    return size >= words + pad;
}

bool Heap::IsBetter(uint32_t block, uint32_t best, Strategy strategy) const {
    switch (strategy) {
    case kBestFit:
        return At(block).size < At(best).size;
    case kLeastRecentlyFreed:
        return static_cast<int32_t>(At(block).stamp - At(best).stamp) < 0;
    default:
        return strategy == kLastFit;
    }
}

Heap::Fit Heap::Find(uint32_t words, uint32_t alignWords, Strategy strategy) {
    Fit best = {kNone, 0};
    const int pages = static_cast<int>((mSize + kPageWords - 1) / kPageWords);
    const bool fromTop = strategy == kLastFit;
    for (int i = 0; i < pages; ++i) {
        Page& page = mPages[fromTop ? pages - 1 - i : i];
        if (page.largest < words) continue;

        uint32_t largest = 0;
        for (uint32_t block = page.first; block != kNone && &PageOf(block) == &page; block = At(block).next) {
            largest = std::max(largest, At(block).size);
            uint32_t pad;
            if (!Place(block, words, alignWords, strategy, pad)) continue;
            if (best.block != kNone && !IsBetter(block, best.block, strategy)) continue;
            best = {block, pad};
            if (strategy == kFirstFit) return best;
        }
        page.largest = largest;
        if (fromTop && best.block != kNone) break;
    }
    return best;
}

void* Heap::Take(Fit fit, uint32_t words) {
    uint32_t prev = FreeBefore(fit.block);
    const uint32_t stamp = At(fit.block).stamp;
    uint32_t start = fit.block, size = At(start).size, gap = fit.pad;
    Unlink(prev, start);
    if (gap > kMaxRest) {
        Link(prev, start, gap, stamp);
        prev = start;
        start += gap;
        size -= gap;
        gap = 0;
    }
    const uint32_t used = words + gap;
    if (size - used > kMaxRest) {
        Link(prev, start + used, size - used, stamp);
        size = used;
    }
    std::fill_n(mStart + start, gap, 0);
    mStart[start + gap] = Header(size, gap);
    Fill(start + gap + 1, start + size, kFreshPattern);
    return mStart + start + gap + 1;
}

void* Heap::Alloc(int bytes, int align, Strategy strategy) {
    if (bytes < 0 || bytes > kMaxBytes) return nullptr;
    const uint32_t words = std::max(WordsFor(bytes) + 1, kMinBlock);
    const uint32_t alignBytes = align <= 0 ? 32 : std::bit_ceil(static_cast<uint32_t>(align));
    const Fit fit = Find(words, std::max(alignBytes / 4, 1u), strategy);
    return fit.block != kNone ? Take(fit, words) : nullptr;
}

void Heap::Free(void* data) {
    const uint32_t word = static_cast<uint32_t>(static_cast<uint32_t*>(data) - mStart) - 1;
    const uint32_t header = mStart[word];
    Release(word - HeaderGap(header), HeaderSize(header));
}

void Heap::Truncate(void* data, int bytes) {
    uint32_t& header = static_cast<uint32_t*>(data)[-1];
    const uint32_t size = HeaderSize(header), gap = HeaderGap(header);
    const uint32_t kept = std::max(gap + 1 + WordsFor(bytes), kMinBlock);
    if (kept + kMaxRest >= size) return;
    header = Header(kept, gap);
    Release(static_cast<uint32_t>(&header - mStart) - gap + kept, size - kept);
}

int Heap::AllocSize(const void* data) const {
    const uint32_t header = static_cast<const uint32_t*>(data)[-1];
    return static_cast<int>((HeaderSize(header) - HeaderGap(header) - 1) * 4);
}

// ---- Reports

void Heap::FreeBlockStats(int& count, int& totalBytes, int& largestBytes) const {
    count = totalBytes = largestBytes = 0;
    for (uint32_t block = mFirst; block != kNone; block = At(block).next) {
        const int bytes = static_cast<int>(At(block).size * 4);
        ++count;
        totalBytes += bytes;
        largestBytes = std::max(largestBytes, bytes);
    }
}

// Allocated blocks of one size that follow each other are printed as one.
struct BlockRun {
    const void* data = nullptr;
    int bytes = 0, count = 0;

    void Print(TextStream& out) {
        if (count == 0) return;
        out.Print(
            MakeString(count == 1 ? "(%p ALLOC (size %6i)" : "(%p ALLOC (size %6i %i)", data, bytes, count));
        if (const AllocInfo* info = MemTrackGetInfo(data)) info->Print(out);
        out.Print(")\n");
        count = 0;
    }
};

void Heap::Print(int number, TextStream& out, bool freeOnly) const {
    out.Print(";---------------------------------------\n");
    out.Print(MakeString("; HEAP: %i (%s), starts %p, %d bytes\n", number, mName, Start(), Bytes()));
    out.Print("\n");

    BlockRun run;
    uint32_t free = mFirst;
    for (uint32_t block = 0; block < mSize;) {
        if (block == free) {
            run.Print(out);
            const FreeBlock found = At(block);
            const int bytes = static_cast<int>(found.size * 4);
            out.Print(MakeString("(%p FREE  (size %6d) (time %5d))%s\n", static_cast<void*>(mStart + block),
                                 bytes, found.stamp, bytes >= 100000 ? " ; **** big free block!" : ""));
            free = found.next;
            block += found.size;
            continue;
        }
        uint32_t header = block;
        while (mStart[header] == 0) ++header;
        const int bytes = static_cast<int>(HeaderSize(mStart[header]) * 4);
        if (!freeOnly) {
            if (run.count > 0 && run.bytes != bytes) run.Print(out);
            if (run.count++ == 0) run = {mStart + header + 1, bytes, 1};
        }
        block += static_cast<uint32_t>(bytes) / 4;
    }
    run.Print(out);

    int count, totalBytes, largestBytes;
    FreeBlockStats(count, totalBytes, largestBytes);
    out.Print(
        MakeString("\n;   Num Free Blocks =  %8d\n;   Total Free Bytes=  %8d\n\n\n", count, totalBytes));
}
