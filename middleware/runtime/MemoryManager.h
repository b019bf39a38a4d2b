#pragma once

// Where the middleware's memory comes from: the two hooks that the game's network layer installs before the
// first middleware object exists, or the C library when there are none.

#include <cstddef>
#include <deque>
#include <list>
#include <map>
#include <new>
#include <set>
#include <vector>

namespace Nimbrel {

class MemoryManager {
public:
    // A block aligned for any type, distinct even for size 0; null when memory has run out.
    static void* Allocate(std::size_t size);

    // A block goes back the way it came, whichever hooks are installed by then.
    static void Free(void* block);

    static inline void* (*s_fcnMalloc)(std::size_t size) = nullptr;
    static inline void (*s_fcnFree)(void* block) = nullptr;
};

// For standard containers.
template <class T> struct MemAllocator {
    using value_type = T;

    MemAllocator() = default;
    template <class U> MemAllocator(const MemAllocator<U>&) {}

    T* allocate(std::size_t count) {
        if (count > std::size_t(-1) / sizeof(T)) throw std::bad_array_new_length();
        void* block = MemoryManager::Allocate(count * sizeof(T));
        if (!block) throw std::bad_alloc();
        return static_cast<T*>(block);
    }
    void deallocate(T* block, std::size_t) { MemoryManager::Free(block); }

    template <class U> bool operator==(const MemAllocator<U>&) const { return true; }
};

template <class T> using qList = std::list<T, MemAllocator<T>>;
template <class T> using qDeque = std::deque<T, MemAllocator<T>>;
template <class T> using qVector = std::vector<T, MemAllocator<T>>;
template <class T> using qSet = std::set<T, std::less<T>, MemAllocator<T>>;
template <class K, class T> using qMap = std::map<K, T, std::less<K>, MemAllocator<std::pair<const K, T>>>;
template <class K, class T>
using qMultiMap = std::multimap<K, T, std::less<K>, MemAllocator<std::pair<const K, T>>>;

} // namespace Nimbrel
