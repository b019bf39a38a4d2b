#pragma once

// Records that several of the lobby's protocols share.

#include "middleware/duplication/Marshal.h"

namespace Nimbrel {

// Which part of a long list an answer shall hold.
struct ResultRange {
    static constexpr uint32_t kNoOffset = 0xFFFFFFFF;

    uint32_t mOffset = kNoOffset;
    uint32_t mSize = 0;
};

// A record of any class, such as a title's own gathering or a kind of message, with the name of that class in
// front. Whoever does not know the class keeps the record as it came.
//
//     AnyRecord record("TextMessage", TextMessage{...});
//     if (TextMessage read; record.Is("TextMessage") && record.Read(read)) ...
class AnyRecord {
public:
    AnyRecord() = default; // holds nothing, and travels as an empty record without a name
    template <class Record> AnyRecord(String type, const Record& record) : mType(std::move(type)) {
        Message message;
        Put(message, record);
        const auto fields = message.GetBuffer().GetContent().subspan(Message::kHeaderSize);
        mFields.assign(fields.begin(), fields.end());
    }

    bool IsEmpty() const { return mType.empty(); }
    const String& GetType() const { return mType; }
    bool Is(std::string_view type) const { return mType == type; }

    // What follows the record's fields, as those of a class derived from it do, is left alone. False, with
    // the record as it was, when the fields end before.
    template <class Record> bool Read(Record& record) const {
        Message message;
        message.AppendRaw(mFields.data(), uint32_t(mFields.size()));
        Record read = record;
        if (!Get(message, read)) return false;
        record = std::move(read);
        return true;
    }

private:
    friend Wire<AnyRecord>;

    String mType;
    qBuffer mFields;
};
template <> struct Wire<AnyRecord> {
    static void Put(Message& message, const AnyRecord& record) {
        Nimbrel::Put(message, record.mType, Buffer(std::span(record.mFields)));
    }
    static void Get(Message& message, AnyRecord& record) {
        Buffer fields;
        if (!Nimbrel::Get(message, record.mType, fields)) return;
        record.mFields.assign(fields.GetContent().begin(), fields.GetContent().end());
    }
};

} // namespace Nimbrel
