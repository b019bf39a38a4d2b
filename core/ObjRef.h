#pragma once
// The reference protocol. Whatever points at an engine object registers an ObjRef with it; the object tells
// every registered reference when it dies or when another object takes its place, so nothing ever dangles.

namespace Yrn {
class Object;
}

class ObjRef {
public:
    virtual ~ObjRef() = default;

    // The object that holds this reference; null for a reference that nobody owns.
    virtual Yrn::Object* RefOwner() = 0;
    // `from`, which this reference points at, goes away (`to` is null) or gives its place to `to`.
    // The reference must let go of `from` before it returns.
    virtual void Replace(Yrn::Object* from, Yrn::Object* to) = 0;
    // Whether this reference keeps a directory loaded.
    virtual bool IsDirPtr() { return false; }
};
