#pragma once

// What other stations see of a class of duplicated objects: its datasets, and the methods that they can call.
//
//     const DOFace Lamp::kFace = {
//         .mName = "Lamp",
//         .mParent = &RootDO::kFace,
//         .mCreate = DOFace::New<Lamp>,
//         .mTraits = DOFace::kGlobal,
//         .mDataSets = {DataSet<&Lamp::mLight>("Light"), DataSet<&Lamp::mMaker>("Maker", kConstant)},
//         .mMethods = {Remote<&Lamp::Dim>("Dim", {.mOn = kOnMaster})},
//     };
//
// A dataset is a plain aggregate (Marshal.h); its number is its place, from 1. If it names its fields in
// kNames, traces show them, and it may have hooks:
//
//     bool IsFor(const Station& station) const; // whether that one gets it
//     void Refresh(Time now);                   // before a duplica's values are needed here
//
// A method's signature is what travels. If its first parameter is a Caller, that one does not: it says who
// calls.

#include "middleware/duplication/DOCallContext.h"
#include "middleware/duplication/DOHandle.h"

#include <vector>

namespace Nimbrel {

class CallMethodOperation;
class DuplicatedObject;
class DuplicationSpace;
class Station;

struct Caller {
    DOHandle mStation;
    Time mIOTime;                              // when the call arrived
    CallMethodOperation* mOperation = nullptr; // to refuse or postpone it; null for an action
};

// Who may call a method, and where it runs.
enum MethodFrom {
    kAnyStation,
    kObjectsMaster,
    kSessionMaster,
    kNamedStation, // the one that the first argument names
};
enum MethodOn { kAnywhere, kOnMaster };
struct MethodRights {
    MethodFrom mFrom = kAnyStation;
    MethodOn mOn = kAnywhere;
};

// The fields of a dataset, as traces show them.
struct FieldText {
    const char* mName;
    String mValue;
};
using FieldTexts = qVector<FieldText>;

struct DataSetFace {
    const char* mName;
    bool mIsConstant; // travels only with a new duplica
    void (*mPut)(const DuplicatedObject& object, Message& message);
    bool (*mGet)(DuplicatedObject* object,
                 Message& message); // without an object: only whether it can be read
    const void* (*mAddress)(const DuplicatedObject& object);
    bool (*mIsFor)(const DuplicatedObject& object, const Station& station);
    void (*mRefresh)(DuplicatedObject& object, Time now);
    FieldTexts (*mFormat)(const DuplicatedObject& object);
};

struct MethodFace {
    const char* mName;
    MethodRights mRights;
    uint16_t* mID; // the same on all stations, once the class is declared
    qResult (*mRun)(DuplicatedObject& object, const Caller& caller, MethodFrom from, Message& arguments,
                    Message& results);
};

struct DOFace {
    enum Traits : uint32_t {
        kGlobal = 0x1,     // every station of the session has a duplica
        kBootstrap = 0x2,  // also while it still joins
        kRecovers = 0x4,   // outlives the station that masters it
        kUserObject = 0x8, // of the game, not of the middleware
    };

    const char* mName;
    const DOFace* mParent = nullptr;
    DuplicatedObject* (*mCreate)() = nullptr; // null: only its children exist
    uint32_t mTraits = 0;
    std::vector<DataSetFace> mDataSets = {};
    std::vector<MethodFace> mMethods = {};
    std::vector<std::pair<const DuplicationSpace*, uint8_t>> mSpaceRoles =
        {}; // some of DuplicationSpace::_Role

    mutable uint32_t mClassID = 0; // from its declaration

    template <class T> static DuplicatedObject* New() { return new T; }

    static const DOFace* Find(uint32_t classID); // null: no such class

    bool IsAKindOf(uint32_t classID) const;
    const MethodFace* FindMethod(uint16_t id) const; // its own or inherited

    // Datasets are numbered from 1, those of the parent first. Null: there is none of that number.
    const DataSetFace* FindDataSet(uint8_t number) const;
    std::size_t CountDataSets() const { return mDataSets.size() + (mParent ? mParent->CountDataSets() : 0); }

    // ---- All datasets, as a new duplica gets them. Each may be left out.

    void PutDataSets(const DuplicatedObject& object, const Station& station, Message& message) const;
    bool GetDataSets(DuplicatedObject* object, Message& message) const;
};

// ---- What the lines of a face are made of

inline constexpr bool kConstant = true;

template <class Member> struct MemberTraits;
template <class C, class T> struct MemberTraits<T C::*> {
    using Class = C;
    using Type = T;
};

String FormatField(const String& text);
String FormatField(DOHandle object);
String FormatField(int64_t number);
template <class T, std::size_t N> String FormatField(const std::array<T, N>& values) {
    String text;
    for (const T& value : values) text += (text.empty() ? "" : ", ") + FormatField(value);
    return text;
}

template <class T> FieldTexts FormatFields(const T& dataset) {
    FieldTexts texts;
    if constexpr (requires { T::kNames; }) {
        static_assert(T::kNames.size() == CountFields<T>(), "each field has a name");
        const auto format = [&](const auto&... field) {
            (texts.push_back({T::kNames[texts.size()], FormatField(field)}), ...);
        };
        std::apply(format, TieFields(dataset));
    }
    return texts;
}

template <auto kMember> DataSetFace DataSet(const char* name, bool isConstant = false) {
    using Class = typename MemberTraits<decltype(kMember)>::Class;
    using Type = typename MemberTraits<decltype(kMember)>::Type;
    return {name,
            isConstant,
            [](const DuplicatedObject& object, Message& message) {
                Put(message, static_cast<const Class&>(object).*kMember);
            },
            [](DuplicatedObject* object, Message& message) {
                Type value = object ? static_cast<Class&>(*object).*kMember : Type{};
                if (!Get(message, value)) return false;
                if (object) static_cast<Class&>(*object).*kMember = std::move(value);
                return true;
            },
            [](const DuplicatedObject& object) -> const void* {
                return &(static_cast<const Class&>(object).*kMember);
            },
            [](const DuplicatedObject& object, const Station& station) {
                if constexpr (requires(const Type& dataset) { dataset.IsFor(station); })
                    return (static_cast<const Class&>(object).*kMember).IsFor(station);
                else
                    return true;
            },
            [](DuplicatedObject& object, Time now) {
                if constexpr (requires(Type & dataset) { dataset.Refresh(now); })
                    (static_cast<Class&>(object).*kMember).Refresh(now);
            },
            [](const DuplicatedObject& object) {
                return FormatFields(static_cast<const Class&>(object).*kMember);
            }};
}

template <class Function> struct RemoteTraits;
template <class C, class R, class... P> struct RemoteTraits<R (C::*)(P...)> {
    using Class = C;
    using Result = R;
    using Arguments = std::tuple<std::decay_t<P>...>;
    static constexpr bool kTakesCaller = false;
};
template <class C, class R, class... P> struct RemoteTraits<R (C::*)(const Caller&, P...)> {
    using Class = C;
    using Result = R;
    using Arguments = std::tuple<std::decay_t<P>...>;
    static constexpr bool kTakesCaller = true;
};

template <auto kMethod> inline uint16_t gMethodID = 0;

// Whether the first argument is that station.
template <class First, class... Rest>
bool NamesStation(const std::tuple<First, Rest...>& arguments, DOHandle station) {
    if constexpr (std::is_convertible_v<First, DOHandle>) return std::get<0>(arguments) == station;
    return false;
}
inline bool NamesStation(const std::tuple<>&, DOHandle) { return false; }

template <auto kMethod> MethodFace Remote(const char* name, MethodRights rights = {}) {
    using Traits = RemoteTraits<decltype(kMethod)>;
    return {name, rights, &gMethodID<kMethod>,
            [](DuplicatedObject& object, const Caller& caller, MethodFrom from, Message& message,
               Message& results) -> qResult {
                typename Traits::Arguments arguments;
                if (!Get(message, arguments)) return DOCallContext::ErrorInvalidParameters;
                if (from == kNamedStation && !NamesStation(arguments, caller.mStation))
                    return DOCallContext::ErrorAccessDenied;
                const auto call = [&](auto&... argument) {
                    auto& target = static_cast<typename Traits::Class&>(object);
                    if constexpr (Traits::kTakesCaller)
                        return (target.*kMethod)(caller, argument...);
                    else
                        return (target.*kMethod)(argument...);
                };
                if constexpr (std::is_void_v<typename Traits::Result>)
                    std::apply(call, arguments);
                else
                    Put(results, std::apply(call, arguments));
                return DOCallContext::Success;
            }};
}

} // namespace Nimbrel
