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
// MessageEntry and PropertyEntry below list what a line can be. A handler that answers DataNode::Unhandled()
// lets the search go on. Bases answer what a class does not, in the order that OBJECT_CLASS lists them
// (core/Object.h).

#include "core/FaceTable.h"
#include "core/Str.h"

#include <initializer_list>
#include <utility>

// ---- Between script values and C++

namespace Face {

template <class F, class... A>
concept SmallFunction = std::is_class_v<F> && std::is_invocable_v<F, A...>;

// Argument i of a message, as a parameter of type A.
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

// What a call returns, as a script value; 0 for nothing.
template <class Call> DataNode Result(Call call) {
    using R = decltype(call());
    if constexpr (std::is_void_v<R>) {
        call();
        return DataNode(0);
    } else if constexpr (std::is_pointer_v<R> && !std::is_convertible_v<R, const char*>) {
        return DataNode(static_cast<Yrn::Object*>(call()));
    } else {
        return DataNode(call());
    }
}

// Calls a member function with a message's arguments. They are evaluated in their order, which scripts may
// rely on: C++ promises that for a list in braces, but not for a call.
template <class... A> struct CallInOrder {
    template <class T, class Method>
    CallInOrder(T& self, Method method, A... values)
        : result(Result([&]() -> decltype(auto) { return (self.*method)(values...); })) {}
    DataNode result;
};

} // namespace Face

// ---- Messages

template <class T> struct MessageEntry : MessageLine {
    // A member function, whose parameters are taken from the message's arguments in order.
    template <class C, class R, class... A>
    MessageEntry(const char* name, R (C::*method)(A...))
        : MessageLine{name, &CallMethod<decltype(method), C, A...>, Face::Member(method)} {}
    template <class C, class R, class... A>
    MessageEntry(const char* name, R (C::*method)(A...) const)
        : MessageLine{name, &CallMethod<decltype(method), C, A...>, Face::Member(method)} {}

    // A function on the object and its arguments.
    template <class R>
    MessageEntry(const char* name, R (*function)(T&, Args))
        : MessageLine{name, &CallFunction<decltype(function)>, Face::Member(function)} {}

    // A small function on the object, with the arguments or without.
    template <Face::SmallFunction<T&, Args> F>
    MessageEntry(const char* name, F) : MessageLine{name, &CallSmall<F>, {}} {}
    template <Face::SmallFunction<T&> F>
    MessageEntry(const char* name, F) : MessageLine{name, &CallSmallAlone<F>, {}} {}

private:
    static T& Self(void* object) { return *static_cast<T*>(object); }

    template <class Method, class C, class... A>
    static DataNode CallMethod(void* object, const MessageLine& line, [[maybe_unused]] Args args) {
        C& self = Self(object);
        return [&]<std::size_t... I>(std::index_sequence<I...>) {
            return Face::CallInOrder<A...>{self, line.function.As<Method>(), Face::Argument<A>(args, I)...}
                .result;
        }
        (std::index_sequence_for<A...>());
    }
    template <class Function> static DataNode CallFunction(void* object, const MessageLine& line, Args args) {
        return Face::Result(
            [&]() -> decltype(auto) { return line.function.As<Function>()(Self(object), args); });
    }
    template <class F> static DataNode CallSmall(void* object, const MessageLine&, Args args) {
        return Face::Result([&]() -> decltype(auto) { return F()(Self(object), args); });
    }
    template <class F> static DataNode CallSmallAlone(void* object, const MessageLine&, Args) {
        return Face::Result([&]() -> decltype(auto) { return F()(Self(object)); });
    }
};

template <class T> class Messages : private MessageTable {
public:
    Messages() {}
    Messages(std::initializer_list<MessageEntry<T>> lines) {
        for (const MessageLine& line : lines) Add(line);
    }

    // Whether this class answered; the result is written only then.
    bool Answer(T& self, Args args, Symbol name, DataNode& result) const {
        return MessageTable::Answer(&self, args, name, result);
    }
};

// ---- Properties

template <class T> struct PropertyEntry : PropertyLine {
    // A field, of any type that has a PropSync; optionally with a member function to call after it changed.
    template <class C, class F>
    requires(!std::is_function_v<F>) PropertyEntry(const char* name, F C::*field)
        : PropertyLine{name, &SyncField<C, F>, Face::Member(field), {}} {}
    template <class C, class F, class D>
    requires(!std::is_function_v<F>) PropertyEntry(const char* name, F C::*field, void (D::*changed)())
        : PropertyLine{name, &SyncWatchedField<C, F, D>, Face::Member(field), Face::Member(changed)} {}

    // A getter, with a setter unless the property is read-only.
    template <class C, class G>
    PropertyEntry(const char* name, G (C::*get)() const)
        : PropertyLine{name, &SyncAccessors<C, G, C, void>, Face::Member(get), {}} {}
    template <class C, class G, class D, class V>
    PropertyEntry(const char* name, G (C::*get)() const, void (D::*set)(V))
        : PropertyLine{name, &SyncAccessors<C, G, D, V>, Face::Member(get), Face::Member(set)} {}

    // The same as small functions on the object; the setter takes the value's node.
    template <Face::SmallFunction<T&> Get>
    PropertyEntry(const char* name, Get) : PropertyLine{name, &SyncFunctions<Get, void>, {}, {}} {}
    template <Face::SmallFunction<T&> Get, Face::SmallFunction<T&, const DataNode&> Set>
    PropertyEntry(const char* name, Get, Set) : PropertyLine{name, &SyncFunctions<Get, Set>, {}, {}} {}

    // A function that resolves the rest of the path itself.
    using Resolve = bool (*)(T& self, DataNode& value, DataArray* path, int index, PropOp op);
    PropertyEntry(const char* name, Resolve resolve)
        : PropertyLine{name, &SyncResolved, Face::Member(resolve), {}} {}

private:
    template <class C = T> static C& Self(void* object) { return *static_cast<T*>(object); }

    template <class C, class F>
    static bool SyncField(void* object, const PropertyLine& line, PropAccess& at) {
        return PropSync(Self<C>(object).*line.first.As<F C::*>(), at.value, at.path, at.index, at.op);
    }

    template <class C, class F, class D>
    static bool SyncWatchedField(void* object, const PropertyLine& line, PropAccess& at) {
        if (!SyncField<C, F>(object, line, at)) return false;
        if (at.op & kPropWrites) (Self<D>(object).*line.second.As<void (D::*)()>())();
        return true;
    }

    // A computed value syncs through a copy, so a path may also go on into one of its parts.
    template <class C, class G, class D, class V>
    static bool SyncAccessors(void* object, const PropertyLine& line, PropAccess& at) {
        using Copy = std::conditional_t<std::is_same_v<G, const char*>, String, std::remove_cvref_t<G>>;
        Copy copy((Self<C>(object).*line.first.As<G (C::*)() const>())());
        if (!PropSync(copy, at.value, at.path, at.index, at.op)) return false;
        if constexpr (!std::is_void_v<V>) {
            if (at.op & kPropWrites) (Self<D>(object).*line.second.As<void (D::*)(V)>())(Given<V>(copy));
        }
        return true;
    }
    template <class V, class Copy> static decltype(auto) Given(Copy& copy) {
        if constexpr (std::is_same_v<V, const char*>)
            return copy.c_str();
        else
            return static_cast<std::remove_cvref_t<V>&>(copy);
    }

    template <class Get, class Set>
    static bool SyncFunctions(void* object, const PropertyLine&, PropAccess& at) {
        if (at.op == kPropGet)
            at.value = Face::Result([&]() -> decltype(auto) { return Get()(Self(object)); });
        if constexpr (!std::is_void_v<Set>) {
            if (at.op == kPropSet) Set()(Self(object), at.value);
        }
        return true;
    }

    static bool SyncResolved(void* object, const PropertyLine& line, PropAccess& at) {
        return line.first.As<Resolve>()(Self(object), at.value, at.path, at.index, at.op);
    }
};

template <class T> class Properties : private PropertyTable {
public:
    Properties() {}
    Properties(std::initializer_list<PropertyEntry<T>> lines) {
        for (const PropertyLine& line : lines) Add(line);
    }

    // Resolves node `index` of the path on the object; false when it names nothing here.
    bool Sync(T& self, DataNode& value, DataArray* path, int index, PropOp op) const {
        return PropertyTable::Sync(&self, value, path, index, op);
    }
};

// ---- A class's own tables, then those of its bases

template <class T, class... Bases> struct FaceOf {
    static bool Answer(T& self, Args args, Symbol name, DataNode& result) {
        return T::kMessages.Answer(self, args, name, result) ||
               (Bases::ScriptFace::Answer(self, args, name, result) || ...);
    }
    static bool Sync(T& self, DataNode& value, DataArray* path, int index, PropOp op) {
        return T::kProperties.Sync(self, value, path, index, op) ||
               (Bases::ScriptFace::Sync(self, value, path, index, op) || ...);
    }
};
