#pragma once

// Something that is being done to a duplicated object: an event for its states, and news for whoever
// registered to hear of operations as they begin and end.

#include "middleware/runtime/RootObject.h"
#include "middleware/runtime/StateMachine.h"

namespace Nimbrel {

class Operation : public RootObject, public StateMachine::QEvent {
public:
    explicit Operation(uint32_t origin) : mOrigin(origin) {}

    virtual uint32_t GetType() const = 0;
    uint16_t GetSignal() const override { return uint16_t(GetType()); }

    uint32_t GetOrigin() const { return mOrigin; } // the handle of the station that it comes from
    void* GetUserData() const { return mUserData; }
    void SetUserData(void* data) { mUserData = data; }

private:
    uint32_t mOrigin;
    void* mUserData = nullptr;
};

class OperationCallback : public RootObject {
public:
    // Below 0: called when an operation begins. Above: when it ends. The lowest comes first.
    explicit OperationCallback(int priority) : mPriority(priority) {}
    virtual ~OperationCallback() = default;
    int GetPriority() const { return mPriority; }
    virtual void CallMethod(Operation& operation) = 0;

private:
    int mPriority;
};

class OperationManager : public RootObject {
public:
    void RegisterCallback(OperationCallback& callback);
    bool UnregisterCallback(OperationCallback& callback); // false for one that is not registered

    void OperationBegins(Operation& operation);
    void OperationEnds(Operation& operation);

    // The same, for whoever invokes the callbacks himself.
    void Push(Operation& operation) { mCurrent.push_back(&operation); }
    void Pop() { mCurrent.pop_back(); }

    Operation* GetCurrentOperation() const { return mCurrent.empty() ? nullptr : mCurrent.back(); }

    // The callbacks of a moment are those whose priorities lie in its range, both ends included.
    struct Moment {
        int lowest, highest;
    };
    static constexpr Moment kBeginning{-1024, -1}, kEnding{1, 1024};
    void InvokeCallbacks(Moment moment, Operation& operation);

private:
    qMultiMap<int, OperationCallback*> mCallbacks; // by priority
    qVector<Operation*> mCurrent;                  // operations nest
};

} // namespace Nimbrel
