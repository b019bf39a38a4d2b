#pragma once
// The arguments of a script message, counted from 0 and evaluated as they are read. An argument that the
// sender left out, or that is of another kind, reads as 0, an empty text or null, so a handler needs no tests of
// its own.

#include "core/DataArray.h"
#include "core/Interp.h"

#include <vector>

class Args {
public:
    explicit Args(DataArray* message) : mMessage(message) {}

    DataArray* Message() const { return mMessage; }
    Symbol Name() const { return mMessage->Sym(1); }
    int Size() const { return mMessage->Size() - kFirst; }
    bool Has(int i) const { return i < Size(); }

    int Int(int i, int absent = 0) const { return Has(i) ? Whole(*mMessage->Evaluate(i + kFirst)) : absent; }
    float Float(int i, float absent = 0.0f) const {
        return Has(i) ? Real(*mMessage->Evaluate(i + kFirst)) : absent;
    }
    bool Bool(int i, bool absent = false) const { return Has(i) ? mMessage->NotNull(i + kFirst) : absent; }
    const char* Str(int i) const { return Has(i) ? mMessage->Str(i + kFirst) : ""; }
    Symbol Sym(int i) const { return Has(i) ? mMessage->ForceSym(i + kFirst) : Symbol(); }
    DataArray* Array(int i) const { return Has(i) ? mMessage->Array(i + kFirst) : nullptr; }
    Yrn::Object* Obj(int i) const { return Has(i) ? mMessage->GetObj(i + kFirst) : nullptr; }
    template <class T> T* Obj(int i) const;

    // The argument's value, and the argument as it was written.
    DataNode Value(int i) const { return Has(i) ? *Literal(i).Evaluate() : DataNode(0); }
    const DataNode& Literal(int i) const { return std::as_const(*mMessage).Node(i + kFirst); }
    // Where the sender passed a variable, it receives the value.
    void Store(int i, const DataNode& value) const {
        if (DataNode* variable = Has(i) ? mMessage->Var(i + kFirst) : nullptr) *variable = value;
    }
    // For messages that iterate: runs the commands behind the variable of argument i once for each object,
    // which the variable holds meanwhile. Objects that die before their turn are passed over.
    void ExecuteForEach(int i, const std::vector<ObjectId>& objects) const;

private:
    static constexpr int kFirst = 2; // after the target and the message's name

    static float Real(const DataNode& value) {
        return value.Type() == kDataInt || value.Type() == kDataFloat ? value.LiteralFloat() : 0;
    }
    static int Whole(const DataNode& value) {
        return value.Type() == kDataInt ? value.LiteralInt() : Truncate(Real(value));
    }

    DataArray* mMessage;
};

template <class T> T* Args::Obj(int i) const { return dynamic_cast<T*>(Obj(i)); }
