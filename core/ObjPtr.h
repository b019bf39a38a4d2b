#pragma once
// References to one object that empty themselves when it dies and follow it when another takes its place.
//
// An ObjPtr registers itself with its target. An ObjOwnerPtr registers its owner instead, whose Replace must
// then give every ObjOwnerPtr on the old target a new one (or null); that is for classes that have more to do
// than letting go. Neither keeps its target alive. A reference that an object holds on itself registers
// nowhere.

#include "core/Object.h"

// What both kinds share. The target is remembered as an object too: while it dies, the way from T to its base
// is already gone.
class ObjPtrBase : public ObjRef {
public:
    Yrn::Object* RefOwner() override { return mOwner; }
    Yrn::Object* Object() const { return mObject; }

protected:
    explicit ObjPtrBase(Yrn::Object* owner) : mOwner(owner) {}
    ~ObjPtrBase() override = default;

    void Bind(Yrn::Object* object, ObjRef* ref) {
        if (mObject) mObject->Release(ref);
        mObject = object;
        if (mObject) mObject->AddRef(ref);
    }

    Yrn::Object* mOwner;
    Yrn::Object* mObject = nullptr;
};

// A reference as it stands in a record: the target's name, looked up in `dir`, or in the owner's directory
// when none is given. `found` is false when a name was stored and nothing carries it.
Yrn::Object* ReadObjectName(BinStream& stream, Yrn::Object* owner, ObjectDir* dir, bool& found);
void WriteObjectName(BinStream& stream, const Yrn::Object* object);

template <class T> class ObjPtr : public ObjPtrBase {
public:
    explicit ObjPtr(Yrn::Object* owner, T* target = nullptr) : ObjPtrBase(owner) { Set(target); }
    ObjPtr(const ObjPtr& other) : ObjPtrBase(other.mOwner) { Set(other.mTarget); }
    ~ObjPtr() override { Bind(nullptr, this); }

    // The owner is never assigned.
    ObjPtr& operator=(const ObjPtr& other) { return *this = other.mTarget; }
    ObjPtr& operator=(T* target) {
        if (target != mTarget) Set(target);
        return *this;
    }

    T* Ptr() const { return mTarget; }
    operator T*() const { return mTarget; }
    T* operator->() const { return mTarget; }

    void Replace(Yrn::Object* from, Yrn::Object* to) override {
        if (from == mObject) Set(dynamic_cast<T*>(to));
    }

    // Reads a name; false when it was stored and names no T.
    bool Load(BinStream& stream, bool /*warn*/ = true, ObjectDir* dir = nullptr) {
        bool found;
        Yrn::Object* object = ReadObjectName(stream, mOwner, dir, found);
        *this = dynamic_cast<T*>(object);
        return found && (!object || mTarget);
    }

private:
    void Set(T* target) {
        mTarget = target;
        Bind(target, this);
    }

    T* mTarget = nullptr;
};

template <class T> class ObjOwnerPtr : public ObjPtrBase {
public:
    explicit ObjOwnerPtr(Yrn::Object* owner, T* target = nullptr) : ObjPtrBase(owner) { Set(target); }
    ObjOwnerPtr(const ObjOwnerPtr& other) : ObjPtrBase(other.mOwner) { Set(other.mTarget); }
    ~ObjOwnerPtr() override { Bind(nullptr, mOwner); }

    ObjOwnerPtr& operator=(const ObjOwnerPtr& other) { return *this = other.mTarget; }
    ObjOwnerPtr& operator=(T* target) {
        if (target != mTarget) Set(target);
        return *this;
    }

    T* Ptr() const { return mTarget; }
    operator T*() const { return mTarget; }
    T* operator->() const { return mTarget; }

    void Replace(Yrn::Object*, Yrn::Object*) override {} // never registered; see the owner's

private:
    void Set(T* target) {
        mTarget = target;
        Bind(target, mOwner);
    }

    T* mTarget = nullptr;
};

template <class T> BinStream& operator<<(BinStream& stream, const ObjPtr<T>& ref) {
    WriteObjectName(stream, ref.Object());
    return stream;
}
template <class T> BinStream& operator>>(BinStream& stream, ObjPtr<T>& ref) {
    ref.Load(stream);
    return stream;
}
template <class T> BinStream& operator<<(BinStream& stream, const ObjOwnerPtr<T>& ref) {
    WriteObjectName(stream, ref.Object());
    return stream;
}
template <class T> BinStream& operator>>(BinStream& stream, ObjOwnerPtr<T>& ref) {
    bool found;
    ref = dynamic_cast<T*>(ReadObjectName(stream, ref.RefOwner(), nullptr, found));
    return stream;
}

template <class T> bool PropSync(ObjPtr<T>& ref, DataNode& value, DataArray* path, int index, PropOp op) {
    T* target = ref;
    const bool found = PropSync(target, value, path, index, op);
    ref = target;
    return found;
}
template <class T>
bool PropSync(ObjOwnerPtr<T>& ref, DataNode& value, DataArray* path, int index, PropOp op) {
    T* target = ref;
    const bool found = PropSync(target, value, path, index, op);
    ref = target;
    return found;
}
