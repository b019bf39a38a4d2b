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

#include "core/BinStream.h"

class Record {
public:
    enum Direction { kLoad, kSave };
    Record(BinStream& stream, Direction direction) : mStream(stream), mSaving(direction == kSave) {}

    bool Saving() const { return mSaving; }
    bool Loading() const { return !mSaving; }
    BinStream& Stream() { return mStream; }

    // The revision of the fields that follow: `current` when saving, the stored one when loading. A revision
    // of the future, or from before `oldest`, fails the stream: nothing that follows could be understood.
    int Revision(int current, int oldest = 0);

    template <class... Fields> void operator()(Fields&... fields) {
        if (mSaving)
            (void)(mStream << ... << fields);
        else
            (void)(mStream >> ... >> fields);
    }

    // A field that older revisions held and nobody needs any more.
    template <class T> void Skip() {
        T gone{};
        (*this)(gone);
    }

private:
    BinStream& mStream;
    bool mSaving;
};
