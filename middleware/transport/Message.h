#pragma once

// What remote calls and duplicated objects send to each other: values behind the size of them all. Messages
// nest: a bundle is a message made of whole messages.
//
//     Message message; // 01 00 00 00 07
//     message << uint8_t(7);
//     endPoint._Send(message.GetBuffer(), EndPoint::kReliable);

#include "middleware/runtime/ByteStream.h"
#include "middleware/transport/EndPoint.h"

namespace Nimbrel {

class Message : public RootObject, public ByteStream {
public:
    static constexpr uint32_t kHeaderSize = 4;

    Message();
    explicit Message(Ref<Buffer> received); // reading begins behind the header

    // ---- Writing

    void Clear();
    Buffer& GetBuffer(); // ready to be sent
    uint32_t GetSize() const { return ByteStream::GetBuffer().GetContentSize() - kHeaderSize; }

    void AppendMessage(Message& inner);              // whole, for ExtractMessage
    void AddDataFromMessage(const Message& message); // what it says, without its header

    // ---- Reading

    // Whether a received message is as long as its header says.
    bool IsValid() const { return mIsValid; }
    void SetToBegining();
    bool ExtractMessage(Message& inner); // appends the next inner message to one that is empty
    qResult GetLastError() const { return HasFailed() ? qResult::kBufferOverflow : qResult::kSuccess; }

    // ---- Where it came from. The message keeps its end point open.

    void SetIOTime(Time time) { mIOTime = time; } // when it was queued
    Time GetIOTime() const { return mIOTime; }
    void SetSourceStation(uint32_t station) { mSourceStation = station; }
    uint32_t GetSourceStation() const { return mSourceStation; }
    void SetSourceEndPoint(EndPoint* endPoint) { mSourceEndPoint = endPoint; }
    EndPoint* GetSourceEndPoint() const { return mSourceEndPoint.Get(); }

private:
    Time mIOTime;
    uint32_t mSourceStation = 0;
    Ref<EndPoint> mSourceEndPoint;
    bool mIsValid = true;
};

} // namespace Nimbrel
