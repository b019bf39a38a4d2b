#pragma once

// What stations say to each other about duplicated objects. A message is its type (1), the record of that
// type and whatever its comment names as the rest, which the sender appends and the handler reads.
// ObjDupProtocol has the table of who may send each, and of what happens then.

#include "middleware/duplication/DOHandle.h"
#include "middleware/duplication/ProcessAuthentication.h"
#include "middleware/duplication/StationDataSets.h"

namespace Nimbrel {

struct JoinRequestMsg {
    static constexpr uint8_t kType = 0;
    ProcessAuthentication mAuthentication;
    StationIdentification mIdentification;
};

struct JoinResponseMsg { // and what belongs to the response
    static constexpr uint8_t kType = 1;
    enum Response : uint8_t { kNone, kWelcome, kRedirect, kDenied, kParticipants, kNoParticipants };
    Response mResponse = kNone; // the last two are never sent: they stand for a GetParticipantsResponseMsg
};

struct UpdateMsg { // and the dataset
    static constexpr uint8_t kType = 2;
    DOHandle mObject;
    uint8_t mDataSet = 0;
};

struct DeleteMsg {
    static constexpr uint8_t kType = 4;
    DOHandle mObject;
};

struct ActionMsg { // and the arguments
    static constexpr uint8_t kType = 5;
    DOHandle mObject;
    uint16_t mMethod = 0;
};

struct CallOutcomeMsg {
    static constexpr uint8_t kType = 8;
    uint16_t mCall = 0;
    qResult mOutcome;
};

struct RMCCallMsg { // and the arguments
    static constexpr uint8_t kType = 10;
    uint16_t mCall = 0;
    uint32_t mFlags = 0; // of the DOCallContext
    StationHandle mSource;
    DOHandle mObject;
    uint16_t mMethod = 0;
};

struct RMCResponseMsg { // and, after a success, the results
    static constexpr uint8_t kType = 11;
    uint16_t mCall = 0;
    qResult mOutcome;
};

struct FetchMsg {
    static constexpr uint8_t kType = 13;
    uint16_t mCall = 0;
    DOHandle mObject;
    StationHandle mStation; // that wants a duplica
};

struct BundleMsg { // whole messages, and an empty one as their end
    static constexpr uint8_t kType = 15;
};

struct GetParticipantsRequestMsg {
    static constexpr uint8_t kType = 20;
    qVector<StationURL> mURLs; // of the station that asks
};

struct GetParticipantsResponseMsg { // and, when joins are allowed, the pretendants
    static constexpr uint8_t kType = 21;
    bool mJoinIsAllowed = false;
};

// The end of what a station that is being disconnected has sent: queued here, never sent.
struct EndOfStreamMsg {
    static constexpr uint8_t kType = 255;
    StationHandle mStation;
};

// ---- Remote calls that create duplicas and move masters. They share the type 16, which is followed by a
// call's number that nobody reads (4) and the method's (4). A Buffer holds a Message with all datasets.

struct MigrateObjectMsg {
    static constexpr uint8_t kType = 16;
    static constexpr uint32_t kMethod = 1;
    uint16_t mCall = 0;
    StationHandle mOldMaster;
    DOHandle mObject;
    StationHandle mNewMaster;
    uint8_t mClock = 0;
    qVector<StationHandle> mDuplicationSet;
};

struct CreateDuplicaMsg {
    static constexpr uint8_t kType = 16;
    static constexpr uint32_t kMethod = 2;
    DOHandle mObject;
    StationHandle mMaster;
    uint8_t mClock = 0;
    Buffer mDataSets{0};
};

struct CreateAndPromoteDuplicaMsg {
    static constexpr uint8_t kType = 16;
    static constexpr uint32_t kMethod = 3;
    uint16_t mCall = 0;
    DOHandle mObject;
    StationHandle mMaster;
    uint8_t mClock = 0;
    Buffer mDataSets{0};
    qVector<StationHandle> mDuplicationSet;
};

// A message that begins with that record; the caller appends the rest.
template <class Record> Message CreateMessage(const Record& record) {
    Message message;
    message << Record::kType;
    if constexpr (requires { Record::kMethod; }) Put(message, uint32_t(0), Record::kMethod);
    if constexpr (!std::is_empty_v<Record>) Put(message, record);
    return message;
}

} // namespace Nimbrel
