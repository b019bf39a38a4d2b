#pragma once

// The base of the middleware's objects, and of those that several owners share by counting.
//
//     Ref<Buffer> buffer = MakeRef<Buffer>(1024); // this holder's reference; copies of it count too
//     Ref<Job> self = this;                       // one more, from a plain pointer

#include "middleware/runtime/MemoryManager.h"

#include <atomic>
#include <cstdint>
#include <utility>

namespace Nimbrel {

// Allocated from the middleware's memory.
class RootObject {
public:
    static void* operator new(std::size_t size) { return MemAllocator<std::byte>().allocate(size); }
    static void operator delete(void* block) { MemoryManager::Free(block); }
};

// Born with one reference, which belongs to the creator.
class RefCountedObject : public RootObject {
public:
    RefCountedObject() = default;
    RefCountedObject(const RefCountedObject&) {} // a copy has owners of its own
    RefCountedObject& operator=(const RefCountedObject&) { return *this; }
    virtual ~RefCountedObject() = default;

    void AcquireRef() const { mReferences.fetch_add(1, std::memory_order_relaxed); }

    // The last one deletes the object. Its count stays 1 meanwhile, so that the destructor may still lend the
    // object to others, who then cannot delete it again.
    void ReleaseRef() const {
        uint32_t references = mReferences.load(std::memory_order_acquire);
        while (references > 1) {
            if (mReferences.compare_exchange_weak(references, references - 1, std::memory_order_acq_rel))
                return;
        }
        delete this;
    }

    uint32_t GetRefCount() const { return mReferences; }

private:
    mutable std::atomic<uint32_t> mReferences = 1;
};

// One reference to a counted object, or none.
template <class T> class Ref {
public:
    Ref() = default;
    Ref(std::nullptr_t) {}
    Ref(T* object) : mObject(object) {
        if (mObject) mObject->AcquireRef();
    }
    Ref(const Ref& other) : Ref(other.mObject) {}
    Ref(Ref&& other) noexcept : mObject(std::exchange(other.mObject, nullptr)) {}
    template <class U> Ref(const Ref<U>& other) : Ref(other.Get()) {}
    template <class U> Ref(Ref<U>&& other) : mObject(other.Release()) {}
    ~Ref() {
        if (mObject) mObject->ReleaseRef();
    }
    Ref& operator=(Ref other) noexcept {
        std::swap(mObject, other.mObject);
        return *this;
    }

    // Takes over a reference that the caller holds.
    static Ref Adopt(T* object) {
        Ref reference;
        reference.mObject = object;
        return reference;
    }
    // Hands the reference to the caller, who must release it.
    T* Release() { return std::exchange(mObject, nullptr); }

    T* Get() const { return mObject; }
    T* operator->() const { return mObject; }
    T& operator*() const { return *mObject; }
    explicit operator bool() const { return mObject != nullptr; }
    bool operator==(const Ref& other) const = default;
    bool operator==(const T* other) const { return mObject == other; }

private:
    T* mObject = nullptr;
};

template <class T, class... Arguments> Ref<T> MakeRef(Arguments&&... arguments) {
    return Ref<T>::Adopt(new T(std::forward<Arguments>(arguments)...));
}

} // namespace Nimbrel
