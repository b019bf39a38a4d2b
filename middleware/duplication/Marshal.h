#pragma once

// How values travel in remote calls and between duplicated objects. The C++ type is the wire type, and a
// record is a plain aggregate, whose fields follow each other in their order:
//
//     struct Range {
//         uint32_t mFirst = 0;
//         uint32_t mLast = 0;
//     };
//     Put(message, Range{1, 8}, String("abc")); // 01 00 00 00  08 00 00 00  04 00 'a' 'b' 'c' 00
//     if (Get(message, range, text)) ...
//
// A failed Get leaves the message failed and its destinations half read: whoever acts on a message decodes it
// into values of its own first. A type that is no aggregate says how it travels in a specialisation of Wire.

#include "middleware/transport/Message.h"
#include "middleware/transport/StationURL.h"

#include <array>
#include <tuple>
#include <vector>

namespace Nimbrel {

template <class... T> void Put(Message& message, const T&... values);
template <class... T> bool Get(Message& message, T&... values); // false when the message ends before

// ---- The fields of an aggregate

struct AnyField {
    template <class T> operator T() const;
};

// Its number of fields, up to 16; a field may be a std::array, but not a C array.
template <class T, class... Fields> constexpr std::size_t CountFields() {
    if constexpr (sizeof...(Fields) < 16 && requires { T{AnyField(), Fields()...}; })
        return CountFields<T, AnyField, Fields...>();
    else
        return sizeof...(Fields);
}

// References to them, in their order.
template <class T> constexpr auto TieFields(T& t) {
    constexpr std::size_t count = CountFields<std::remove_const_t<T>>();
    static_assert(count > 0, "a record has between 1 and 16 fields");
    // clang-format off
    if constexpr (count == 1) { auto& [a] = t; return std::tie(a); }
    else if constexpr (count == 2) { auto& [a, b] = t; return std::tie(a, b); }
    else if constexpr (count == 3) { auto& [a, b, c] = t; return std::tie(a, b, c); }
    else if constexpr (count == 4) { auto& [a, b, c, d] = t; return std::tie(a, b, c, d); }
    else if constexpr (count == 5) { auto& [a, b, c, d, e] = t; return std::tie(a, b, c, d, e); }
    else if constexpr (count == 6) { auto& [a, b, c, d, e, f] = t; return std::tie(a, b, c, d, e, f); }
    else if constexpr (count == 7) { auto& [a, b, c, d, e, f, g] = t; return std::tie(a, b, c, d, e, f, g); }
    else if constexpr (count == 8) { auto& [a, b, c, d, e, f, g, h] = t;
        return std::tie(a, b, c, d, e, f, g, h); }
    else if constexpr (count == 9) { auto& [a, b, c, d, e, f, g, h, i] = t;
        return std::tie(a, b, c, d, e, f, g, h, i); }
    else if constexpr (count == 10) { auto& [a, b, c, d, e, f, g, h, i, j] = t;
        return std::tie(a, b, c, d, e, f, g, h, i, j); }
    else if constexpr (count == 11) { auto& [a, b, c, d, e, f, g, h, i, j, k] = t;
        return std::tie(a, b, c, d, e, f, g, h, i, j, k); }
    else if constexpr (count == 12) { auto& [a, b, c, d, e, f, g, h, i, j, k, l] = t;
        return std::tie(a, b, c, d, e, f, g, h, i, j, k, l); }
    else if constexpr (count == 13) { auto& [a, b, c, d, e, f, g, h, i, j, k, l, m] = t;
        return std::tie(a, b, c, d, e, f, g, h, i, j, k, l, m); }
    else if constexpr (count == 14) { auto& [a, b, c, d, e, f, g, h, i, j, k, l, m, n] = t;
        return std::tie(a, b, c, d, e, f, g, h, i, j, k, l, m, n); }
    else if constexpr (count == 15) { auto& [a, b, c, d, e, f, g, h, i, j, k, l, m, n, o] = t;
        return std::tie(a, b, c, d, e, f, g, h, i, j, k, l, m, n, o); }
    else { auto& [a, b, c, d, e, f, g, h, i, j, k, l, m, n, o, p] = t;
        return std::tie(a, b, c, d, e, f, g, h, i, j, k, l, m, n, o, p); }
    // clang-format on
}

// ---- Each type's own way

template <class T> struct Wire {
    static void Put(Message& message, const T& record) {
        std::apply([&](const auto&... fields) { Nimbrel::Put(message, fields...); }, TieFields(record));
    }
    static void Get(Message& message, T& record) {
        std::apply([&](auto&... fields) { Nimbrel::Get(message, fields...); }, TieFields(record));
    }
};

template <class T>
requires WireValue<T> || std::same_as<T, Time>
struct Wire<T> {
    static void Put(Message& message, T value) { message << value; }
    static void Get(Message& message, T& value) { message >> value; }
};

template <> struct Wire<qResult> {
    static void Put(Message& message, qResult result) { message << result.GetCode(); }
    static void Get(Message& message, qResult& result) { result = message.Extract<uint32_t>(); }
};

template <> struct Wire<DateTime> {
    static void Put(Message& message, DateTime date) { message << uint64_t(date); }
    static void Get(Message& message, DateTime& date) { date = DateTime(message.Extract<uint64_t>()); }
};

// A 16-bit count, which includes the terminating zero. A count of 0 stands for a text that was never set; it
// is only read, and leaves the destination as it is.
template <> struct Wire<String> {
    static void Put(Message& message, const String& text) { message.AppendString(text.c_str()); }
    static void Get(Message& message, String& text);
};

// A text that has to fit N characters with its terminating zero, and is cut if it does not.
template <std::size_t N> struct Text {
    Text& operator=(std::string_view text) {
        mText = text.substr(0, N - 1);
        return *this;
    }
    String mText;
};
template <std::size_t N> struct Wire<Text<N>> {
    static void Put(Message& message, const Text<N>& text) { Wire<String>::Put(message, text.mText); }
    static void Get(Message& message, Text<N>& text) {
        Wire<String>::Get(message, text.mText);
        text = String(text.mText);
    }
};

template <> struct Wire<StationURL> {
    static void Put(Message& message, const StationURL& url) { Wire<String>::Put(message, url.GetURL()); }
    static void Get(Message& message, StationURL& url);
};

// Plain bytes: a Buffer has a 32-bit count, a qBuffer one of 16 bits.
template <> struct Wire<Buffer> {
    static void Put(Message& message, const Buffer& buffer);
    static void Get(Message& message, Buffer& buffer);
};
template <> struct Wire<qBuffer> {
    static void Put(Message& message, const qBuffer& buffer);
    static void Get(Message& message, qBuffer& buffer);
};

// All that is left of a message, without a count: only as its last value.
struct BufferTail {
    qBuffer mBytes;
};
template <> struct Wire<BufferTail> {
    static void Put(Message& message, const BufferTail& tail);
    static void Get(Message& message, BufferTail& tail);
};

// Lists have a 32-bit count. It is believed only as far as the elements are there.
template <class List> struct WireList {
    static void Put(Message& message, const List& list) {
        message << uint32_t(list.size());
        for (const auto& element : list) Nimbrel::Put(message, element);
    }
    static void Get(Message& message, List& list) {
        list.clear();
        const auto count = message.Extract<uint32_t>();
        for (uint32_t i = 0; i < count && !message.HasFailed(); i++) {
            typename List::value_type element{};
            if (Nimbrel::Get(message, element)) list.push_back(std::move(element));
        }
    }
};
template <class T, class A> struct Wire<std::vector<T, A>> : WireList<std::vector<T, A>> {};
template <class T, class A> struct Wire<std::list<T, A>> : WireList<std::list<T, A>> {};

// A fixed number of values, without a count.
template <class Tuple> struct WireTuple {
    static void Put(Message& message, const Tuple& tuple) {
        std::apply([&](const auto&... elements) { Nimbrel::Put(message, elements...); }, tuple);
    }
    static void Get(Message& message, Tuple& tuple) {
        std::apply([&](auto&... elements) { Nimbrel::Get(message, elements...); }, tuple);
    }
};
template <class T, std::size_t N> struct Wire<std::array<T, N>> : WireTuple<std::array<T, N>> {};
template <class... T> struct Wire<std::tuple<T...>> : WireTuple<std::tuple<T...>> {};

template <class... T> void Put(Message& message, const T&... values) { (Wire<T>::Put(message, values), ...); }
template <class... T> bool Get(Message& message, T&... values) {
    (Wire<T>::Get(message, values), ...);
    return !message.HasFailed();
}

// ---- A record of any type, with the name of that type in front. Whoever does not know the type keeps the
// record as it came.
//
//     AnyObject details("GameDetails", GameDetails{...});
//     if (GameDetails read; details.Is("GameDetails") && details.Read(read)) ...
//
// Surplus fields are left alone, so that the beginning of a longer record can be read as a shorter one.

class AnyObject {
public:
    AnyObject() = default; // holds nothing, and travels as an empty record without a name
    template <class Record> AnyObject(String type, const Record& record) : mType(std::move(type)) {
        Message message;
        Put(message, record);
        SetRecord(message);
    }

    bool IsEmpty() const { return mType.empty(); }
    const String& GetType() const { return mType; }
    bool Is(std::string_view type) const { return mType == type; }
    template <class Record> bool Read(Record& record) const {
        Message message(MakeRef<Buffer>(mRecord));
        Record read = record;
        if (!Get(message, read)) return false;
        record = std::move(read);
        return true;
    }

private:
    friend Wire<AnyObject>;
    void SetRecord(Message& message) { mRecord = message.GetBuffer(); }

    String mType;
    Buffer mRecord{std::span(kEmptyMessage)}; // a message of its own, with its size in front
    static constexpr std::array<uint8_t, Message::kHeaderSize> kEmptyMessage{};
};
template <> struct Wire<AnyObject> {
    static void Put(Message& message, const AnyObject& object);
    static void Get(Message& message, AnyObject& object);
};

} // namespace Nimbrel
