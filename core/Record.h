#pragma once
// One description of an object's binary record serves writing and reading:
//
//     void RndCam::SyncRecord(Record& record) {
//         const int revision = record.Revision(12);
//         RndTransformable::SyncRecord(record);
//         record(mNearPlane, mFarPlane, mYFov);
//         if (revision > 1) record(mScreenRect);
//     }
//
// A record is always written in its current revision, so what stands under `if (revision < n)` only reads.
//
// The same description can also copy one object's fields to another (CopyFields): see OBJECT_RECORD in
// core/Object.h.

#include "core/BinStream.h"

#include <any>
#include <deque>

class Record {
public:
    enum Direction { kLoad, kSave };
    Record(BinStream& stream, Direction direction) : mStream(&stream), mSaving(direction == kSave) {}

    // Gives `to` what `sync(from, record)` describes, by running `sync` on both.
    template <class T, class Sync> static void CopyFields(const T& from, T& to, Sync sync) {
        Record record;
        sync(const_cast<T&>(from), record); // which is only read: the record is saving
        record.mSaving = false;
        sync(to, record);
    }

    // Whether the fields are read, by a stream or a copy, or written.
    bool Saving() const { return mSaving; }
    bool Loading() const { return !mSaving; }
    bool Copying() const { return !mStream; }
    BinStream& Stream() { return *mStream; } // there is none while copying

    // The revision of the fields that follow: `current` when saving, the stored one when loading. A revision
    // of the future, or from before `oldest`, fails the stream: nothing that follows could be understood.
    int Revision(int current, int oldest = 0);

    template <class... Fields> void operator()(Fields&... fields) {
        if (Copying())
            (Pass(fields), ...);
        else if (mSaving)
            (void)(*mStream << ... << fields);
        else
            (void)(*mStream >> ... >> fields);
    }

    // While copying, a list whose elements describe themselves one by one to a stream.
    template <class T> void CopyWhole(T& items) { Pass(items); }

    // A field that older revisions held and nobody needs any more.
    template <class T> void Skip() {
        T gone{};
        (*this)(gone);
    }

private:
    Record() : mStream(nullptr), mSaving(true) {}

    template <class T> void Pass(T& field) {
        // A value may have been computed for the record. What only an object can hold stays where it is.
        constexpr bool byValue = std::is_copy_constructible_v<T>;
        if (mSaving) {
            if constexpr (byValue)
                mCopied.emplace_back(std::in_place_type<T>, field);
            else
                mCopied.emplace_back(&field);
            return;
        }
        if constexpr (byValue)
            field = std::any_cast<const T&>(mCopied.front());
        else
            field = *std::any_cast<T*>(mCopied.front());
        mCopied.pop_front();
    }

    BinStream* mStream;
    bool mSaving;
    std::deque<std::any> mCopied; // on its way from one object to the other
};
