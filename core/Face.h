#pragma once
// A class's script face: the messages it answers and the properties it shows, each one line of a table.
//
//     const Messages<RndCam> RndCam::kMessages = {
//         {"set_frustum", &RndCam::SetFrustum},
//         {"far_plane", [](RndCam& cam, Args args) { return cam.FarPlane() * args.Float(0); }},
//     };
//     const Properties<RndCam> RndCam::kProperties = {
//         {"near_plane", &RndCam::mNearPlane, &RndCam::UpdateLocal},
//         {"y_fov", &RndCam::YFovDegrees, &RndCam::SetYFovDegrees},
//     };
//
// A message calls a member function, whose parameters are taken from the message's arguments in order, or a
// small function on the object and its arguments. A handler that answers DataNode::Unhandled() lets the
// search go on. A property is a field, optionally with a function to call after it changed; or a getter with
// a setter; or a getter alone, which makes it read-only; or a sync function that resolves the rest of the
// path. Bases answer what a class does not, in the order that OBJECT_CLASS lists them (core/Object.h).

#include "core/Args.h"
#include "core/PropSync.h"
#include "core/Str.h"
#include <cstddef>
#include <cstring>
#include <initializer_list>
#include <memory>
#include <string>
#include <tuple>
#include <utility>

// Finds a name's place in a table by identity, in constant time. Built on first use: the symbol table does
// not exist yet when the tables are made.
class FaceIndex {
public:
    // The first entry at or after `from` with this name, or -1.
    template <class Entry> int Find(const std::vector<Entry>& entries, Symbol name) const {
        if (!mSlots) Build(entries.empty() ? nullptr : &entries[0].name, sizeof(Entry), entries.size());
        return Lookup(name);
    }

private:
    struct Slot {
        const char* name;
        int entry;
    };
    void Build(const char* const* names, std::size_t stride, std::size_t count) const;
    int Lookup(Symbol name) const;

    mutable std::unique_ptr<Slot[]> mSlots;
    mutable unsigned mMask = 0;
};

namespace Face {

// Room for a pointer to a member of a type that only the code beside it knows.
struct Member {
    alignas(void*) std::byte bytes[2 * sizeof(void*)] = {};

    Member() = default;
    template <class M> explicit Member(M member) {
        static_assert(sizeof(M) <= sizeof(bytes) && std::is_trivially_copyable_v<M>);
        std::memcpy(bytes, &member, sizeof(M));
    }
    template <class M> M As() const {
        M member;
        std::memcpy(&member, bytes, sizeof(M));
        return member;
    }
};

template <class A> A Argument(Args args, int i) {
    using V = std::remove_cvref_t<A>;
    if constexpr (std::is_same_v<V, Args>)
        return args;
    else if constexpr (std::is_same_v<V, bool>)
        return args.Bool(i);
    else if constexpr (std::is_same_v<V, float>)
        return args.Float(i);
    else if constexpr (std::is_enum_v<V>)
        return EnumFrom<V>(args.Int(i));
    else if constexpr (std::is_integral_v<V>)
        return static_cast<V>(args.Int(i));
    else if constexpr (std::is_same_v<V, Symbol>)
        return args.Sym(i);
    else if constexpr (std::is_same_v<V, const char*>)
        return args.Str(i);
    else if constexpr (std::is_same_v<V, DataArray*>)
        return args.Array(i);
    else if constexpr (std::is_same_v<V, Yrn::Object*>)
        return args.Obj(i);
    else
        return args.template Obj<std::remove_pointer_t<V>>(i);
}

template <class R, class Call> DataNode Result(Call&& call) {
    if constexpr (std::is_void_v<R>) {
        call();
        return DataNode(0);
    } else if constexpr (std::is_same_v<R, bool> || std::is_enum_v<R> || std::is_integral_v<R>) {
        return DataNode(static_cast<int>(call()));
    } else if constexpr (std::is_same_v<R, double>) {
        return DataNode(static_cast<float>(call()));
    } else if constexpr (std::is_pointer_v<R> &&
                         !std::is_same_v<std::remove_cv_t<std::remove_pointer_t<R>>, char>) {
        return DataNode(static_cast<Yrn::Object*>(call()));
    } else {
        return DataNode(call());
    }
}

} // namespace Face

template <class T> struct MessageEntry {
    using Call = DataNode (*)(T& self, const MessageEntry& entry, Args args);

    const char* name;
    Call call;
    Face::Member method;

    template <class C, class R, class... A>
    MessageEntry(const char* n, R (C::*m)(A...))
        : name(n), call(&CallMethod<decltype(m), C, R, A...>), method(m) {}
    template <class C, class R, class... A>
    MessageEntry(const char* n, R (C::*m)(A...) const)
        : name(n), call(&CallMethod<decltype(m), C, R, A...>), method(m) {}
    template <class R>
    MessageEntry(const char* n, R (*function)(T&, Args))
        : name(n), call([](T& self, const MessageEntry& entry, Args args) {
              return Face::Result<R>(
                  [&]() -> R { return entry.method.template As<R (*)(T&, Args)>()(self, args); });
          }),
          method(function) {}
    template <class F>
    requires(std::is_class_v<F>&& std::is_invocable_v<F, T&, Args>) MessageEntry(const char* n, F)
        : name(n), call([](T& self, const MessageEntry&, Args args) {
              return Face::Result<std::invoke_result_t<F, T&, Args>>(
                  [&]() -> decltype(auto) { return F()(self, args); });
          }) {}
    template <class F>
    requires(std::is_class_v<F>&& std::is_invocable_v<F, T&>) MessageEntry(const char* n, F)
        : name(n), call([](T& self, const MessageEntry&, Args) {
              return Face::Result<std::invoke_result_t<F, T&>>([&]() -> decltype(auto) { return F()(self); });
          }) {}

private:
    template <class M, class C, class R, class... A>
    static DataNode CallMethod(T& self, const MessageEntry& entry, Args args) {
        return CallWith<M, C, R, A...>(self, entry, args, std::index_sequence_for<A...>());
    }
    template <class M, class C, class R, class... A, std::size_t... I>
    static DataNode CallWith(T& self, const MessageEntry& entry, [[maybe_unused]] Args args,
                             std::index_sequence<I...>) {
        const M m = entry.method.template As<M>();
        // Braces fix the order in which the arguments are evaluated: scripts may rely on it.
        std::tuple<A...> values{Face::Argument<A>(args, I)...};
        return Face::Result<R>([&]() -> R { return (static_cast<C&>(self).*m)(std::get<I>(values)...); });
    }
};

template <class T> class Messages {
public:
    Messages() = default;
    Messages(std::initializer_list<MessageEntry<T>> entries) : mEntries(entries) {}

    // Whether this class answered; the result is written only then.
    bool Answer(T& self, Args args, Symbol name, DataNode& result) const {
        const int i = mIndex.Find(mEntries, name);
        if (i < 0) return false;
        DataNode answer = mEntries[i].call(self, mEntries[i], args);
        if (answer.Type() == kDataUnhandled) return false;
        result = std::move(answer);
        return true;
    }

private:
    std::vector<MessageEntry<T>> mEntries;
    FaceIndex mIndex;
};

template <class T> struct PropertyEntry {
    using Sync = bool (*)(T& self, const PropertyEntry& entry, DataNode& value, DataArray* path, int index,
                          PropOp op);

    const char* name;
    Sync sync;
    Face::Member first;  // the field, or the getter
    Face::Member second; // the function called after a change, or the setter

    template <class C, class F>
    requires(!std::is_function_v<F>) PropertyEntry(const char* n, F C::*field)
        : name(n), sync(&SyncField<C, F>), first(field) {}

    template <class C, class F, class D>
    requires(!std::is_function_v<F>) PropertyEntry(const char* n, F C::*field, void (D::*changed)())
        : name(n), sync(&SyncWatchedField<C, F, D>), first(field), second(changed) {}

    template <class C, class G>
    PropertyEntry(const char* n, G (C::*get)() const)
        : name(n), sync(&SyncAccessors<C, G, C, void>), first(get) {}

    template <class C, class G, class D, class V>
    PropertyEntry(const char* n, G (C::*get)() const, void (D::*set)(V))
        : name(n), sync(&SyncAccessors<C, G, D, V>), first(get), second(set) {}

    // A getter, and a setter that takes the value node, as small functions on the object.
    template <class Get>
    requires(std::is_class_v<Get>&& std::is_invocable_v<Get, T&>) PropertyEntry(const char* n, Get)
        : name(n), sync(&SyncFunctions<Get, void>) {}
    template <class Get, class Set>
    requires(std::is_class_v<Get>&& std::is_invocable_v<Get, T&>&& std::is_class_v<Set>&&
                 std::is_invocable_v<Set, T&, const DataNode&>) PropertyEntry(const char* n, Get, Set)
        : name(n), sync(&SyncFunctions<Get, Set>) {}

    // Everything from here on.
    using Resolve = bool (*)(T& self, DataNode& value, DataArray* path, int index, PropOp op);
    PropertyEntry(const char* n, Resolve resolve)
        : name(n),
          sync([](T& self, const PropertyEntry& entry, DataNode& value, DataArray* path, int index,
                  PropOp op) { return entry.first.template As<Resolve>()(self, value, path, index, op); }),
          first(resolve) {}

private:
    static constexpr int kWrites = kPropSet | kPropInsert | kPropRemove;

    template <class C, class F>
    static bool SyncField(T& self, const PropertyEntry& entry, DataNode& value, DataArray* path, int index,
                          PropOp op) {
        return PropSync(static_cast<C&>(self).*entry.first.template As<F C::*>(), value, path, index, op);
    }

    template <class C, class F, class D>
    static bool SyncWatchedField(T& self, const PropertyEntry& entry, DataNode& value, DataArray* path,
                                 int index, PropOp op) {
        if (!SyncField<C, F>(self, entry, value, path, index, op)) return false;
        if (op & kWrites) (static_cast<D&>(self).*entry.second.template As<void (D::*)()>())();
        return true;
    }

    // A computed value syncs through a copy, so a path may also go on into one of its parts.
    template <class C, class G, class D, class V>
    static bool SyncAccessors(T& self, const PropertyEntry& entry, DataNode& value, DataArray* path,
                              int index, PropOp op) {
        auto copy = Owned((static_cast<C&>(self).*entry.first.template As<G (C::*)() const>())());
        const bool found = PropSync(copy, value, path, index, op);
        if constexpr (!std::is_void_v<V>) {
            if (found && (op & kWrites))
                (static_cast<D&>(self).*entry.second.template As<void (D::*)(V)>())(Given<V>(copy));
        }
        return found;
    }

    template <class Get, class Set>
    static bool SyncFunctions(T& self, const PropertyEntry&, DataNode& value, DataArray*, int, PropOp op) {
        if (op == kPropGet) {
            value =
                Face::Result<std::invoke_result_t<Get, T&>>([&]() -> decltype(auto) { return Get()(self); });
        } else if (op == kPropSet) {
            if constexpr (!std::is_void_v<Set>) Set()(self, value);
        }
        return true;
    }

    // Texts and objects are copied into something that a sync can write to.
    static String Owned(const char* text) { return String(text); }
    template <class V> static std::remove_cvref_t<V> Owned(V&& value) { return std::forward<V>(value); }
    template <class V, class Copy> static decltype(auto) Given(Copy& copy) {
        if constexpr (std::is_same_v<V, const char*>)
            return copy.c_str();
        else
            return static_cast<std::remove_cvref_t<V>&>(copy);
    }
};

template <class T> class Properties {
public:
    Properties() = default;
    Properties(std::initializer_list<PropertyEntry<T>> entries) : mEntries(entries) {}

    // Resolves node `index` of the path on the object; false when it names nothing here.
    bool Sync(T& self, DataNode& value, DataArray* path, int index, PropOp op) const {
        if (index == path->Size()) return true;
        const DataNode& node = path->Node(index);
        if (node.Type() != kDataSymbol) return false;
        const int i = mIndex.Find(mEntries, node.LiteralSym());
        return i >= 0 && mEntries[i].sync(self, mEntries[i], value, path, index + 1, op);
    }

private:
    std::vector<PropertyEntry<T>> mEntries;
    FaceIndex mIndex;
};

// The faces that answer after a class's own, in order.
template <class... Bases> struct FaceBases {};

template <class T> bool AnswerMessages(T& self, Args args, Symbol name, DataNode& result);
template <class T> bool AnswerProperties(T& self, DataNode& value, DataArray* path, int index, PropOp op);

template <class T, class... Bases>
bool AnswerBaseMessages(T& self, FaceBases<Bases...>, [[maybe_unused]] Args args,
                        [[maybe_unused]] Symbol name, [[maybe_unused]] DataNode& result) {
    return (AnswerMessages<Bases>(self, args, name, result) || ...);
}
template <class T, class... Bases>
bool AnswerBaseProperties(T& self, FaceBases<Bases...>, [[maybe_unused]] DataNode& value,
                          [[maybe_unused]] DataArray* path, [[maybe_unused]] int index,
                          [[maybe_unused]] PropOp op) {
    return (AnswerProperties<Bases>(self, value, path, index, op) || ...);
}

template <class T> bool AnswerMessages(T& self, Args args, Symbol name, DataNode& result) {
    return T::kMessages.Answer(self, args, name, result) ||
           AnswerBaseMessages(self, typename T::Bases(), args, name, result);
}
template <class T> bool AnswerProperties(T& self, DataNode& value, DataArray* path, int index, PropOp op) {
    return T::kProperties.Sync(self, value, path, index, op) ||
           AnswerBaseProperties(self, typename T::Bases(), value, path, index, op);
}
