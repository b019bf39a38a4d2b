#pragma once

// A stream of single messages, without connections. It listens while it exists.

#include "middleware/runtime/Buffer.h"
#include "middleware/transport/StationURL.h"
#include "middleware/transport/Stream.h"

namespace Nimbrel {

class RootTransport;

class HighLevelStream : public Stream {
public:
    // Without a transport: that of the current middleware instance.
    HighLevelStream(Type type, uint8_t id, RootTransport* transport = nullptr);
    ~HighLevelStream() override;

    bool IsListening() const { return mStreamID != 0; } // false when another stream has that id

    // To the stream of this kind that the URL names. Local port 0: the transport's default.
    bool Send(const StationURL& to, Ref<Buffer> message, uint16_t localPort = 0);

    bool ReceiveIncomingPacket(uint16_t localPort, uint8_t peerStreamID, PacketIn& packet) override;

protected:
    virtual void ReceiveIncomingMsg(const StationURL& from, Buffer& message, uint16_t localPort) = 0;

private:
    RootTransport* mTransport;
    uint8_t mStreamID;
};

} // namespace Nimbrel
