#pragma once

// Several middleware instances may live in one process, each a station of its own: a lobby beside the game,
// or all the stations of a test. Each has a number, its instance context. Whatever exists once an instance is
// found through the context that is current on the calling thread; the game itself lives in context 0.

#include "middleware/runtime/CriticalSection.h"
#include "middleware/runtime/MemoryManager.h"

#include <cstdint>

namespace Nimbrel {

class InstanceControl {
public:
    static uint32_t GetCurrentContext();

    // False, with the system error "Invalid operation", for one that does not exist.
    static bool SetContext(uint32_t context);

    static qVector<uint32_t> GetContexts();
    static uint32_t CreateContext();
    static void DeleteContext(uint32_t context); // whose objects must be gone
};

// Makes a context current for a scope.
class ContextScope {
public:
    explicit ContextScope(uint32_t context) : mPrevious(InstanceControl::GetCurrentContext()) {
        InstanceControl::SetContext(context);
    }
    ~ContextScope() { InstanceControl::SetContext(mPrevious); }
    ContextScope(const ContextScope&) = delete;
    ContextScope& operator=(const ContextScope&) = delete;

private:
    uint32_t mPrevious;
};

class PseudoGlobalVariableRoot {
public:
    PseudoGlobalVariableRoot(const PseudoGlobalVariableRoot&) = delete;
    PseudoGlobalVariableRoot& operator=(const PseudoGlobalVariableRoot&) = delete;

protected:
    PseudoGlobalVariableRoot();
    ~PseudoGlobalVariableRoot();

    CriticalSection mLock;

private:
    friend InstanceControl;
    virtual void ForgetContext(uint32_t context) = 0;
};

// A global variable with a value for each instance, which begins as the one given here.
template <class T> class PseudoGlobalVariable : PseudoGlobalVariableRoot {
public:
    explicit PseudoGlobalVariable(T initial = T()) : mInitial(initial), mValue(initial) {}

    T& GetValue() {
        const uint32_t context = InstanceControl::GetCurrentContext();
        if (context == 0) return mValue;
        ScopedCS lock(mLock);
        return mOtherValues.try_emplace(context, mInitial).first->second;
    }
    T& operator*() { return GetValue(); }
    T* operator->() { return &GetValue(); }

private:
    void ForgetContext(uint32_t context) override {
        ScopedCS lock(mLock);
        mOtherValues.erase(context);
    }

    const T mInitial;
    T mValue;
    qMap<uint32_t, T> mOtherValues;
};

// The base of a class that has one object an instance:
//
//     class Network : public PseudoSingleton<Network> { ... };
//     Network* network = Network::GetInstance(); // null when this instance has none
template <class T> class PseudoSingleton {
public:
    static T* GetInstance() { return static_cast<T*>(*Current()); }

    PseudoSingleton(const PseudoSingleton&) = delete;
    PseudoSingleton& operator=(const PseudoSingleton&) = delete;

protected:
    PseudoSingleton() {
        if (!*Current()) *Current() = this;
    }
    ~PseudoSingleton() {
        if (IsRegistered()) *Current() = nullptr;
    }
    bool IsRegistered() const { return *Current() == this; } // false for a second object

private:
    static PseudoGlobalVariable<PseudoSingleton*>& Current() {
        static PseudoGlobalVariable<PseudoSingleton*> current;
        return current;
    }
};

} // namespace Nimbrel
