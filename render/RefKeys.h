#pragma once
// Keys whose values are objects. Each refers to its object as an ObjPtr does, in the name of whoever holds
// the list; a key whose object died stays, and stands for none.

#include "core/Keys.h"
#include "core/ObjPtr.h"

// An object holds until the next key's frame.
template <class T> void Interp(const ObjPtr<T>& a, const ObjPtr<T>& b, float t, T*& out) {
    out = t < 1 ? a : b;
}

template <class T> class RefKeys : public Keys<ObjPtr<T>, T*> {
    using Base = Keys<ObjPtr<T>, T*>;

public:
    explicit RefKeys(Yrn::Object* owner) : mOwner(owner) {}
    RefKeys(const RefKeys&) = delete;
    RefKeys& operator=(const RefKeys& other) {
        if (this == &other) return *this;
        this->clear();
        this->reserve(other.size());
        for (const auto& key : other) Append(key.value, key.frame);
        return *this;
    }

    Yrn::Object* Owner() const { return mOwner; }
    int Add(T* object, float frame, bool replace) {
        return Base::Add(ObjPtr<T>(mOwner, object), frame, replace);
    }
    void Append(T* object, float frame) { this->push_back({ObjPtr<T>(mOwner, object), frame}); }

private:
    Yrn::Object* mOwner;
};

template <class T> TextStream& operator<<(TextStream& stream, const ObjPtr<T>& ref) {
    return stream << SafeName(ref.Object());
}

// In files, the object's name and the frame.
template <class T> BinStream& operator>>(BinStream& stream, RefKeys<T>& keys) {
    keys.clear();
    for (int count = stream.ReadCount(); count > 0 && !stream.Fail(); --count) {
        keys.Append(nullptr, 0);
        stream >> keys.back();
    }
    return stream;
}
