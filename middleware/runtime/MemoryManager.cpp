#include "middleware/runtime/MemoryManager.h"

#include <cstdlib>

namespace Nimbrel {

namespace {

// Stands before every block and keeps its payload aligned.
struct alignas(std::max_align_t) Header {
    void (*mFree)(void* block); // null: the C library's
};

} // namespace

void* MemoryManager::Allocate(std::size_t size) {
    if (size > std::size_t(-1) - sizeof(Header)) return nullptr;
    void* block = s_fcnMalloc ? s_fcnMalloc(size + sizeof(Header)) : std::malloc(size + sizeof(Header));
    if (!block) return nullptr;
    return new (block) Header{s_fcnMalloc ? s_fcnFree : nullptr} + 1;
}

void MemoryManager::Free(void* block) {
    if (!block) return;
    Header* header = static_cast<Header*>(block) - 1;
    (header->mFree ? header->mFree : std::free)(header);
}

} // namespace Nimbrel
