#pragma once

// Whom a stream of connections tells about stations that it has no connection with.

#include "middleware/transport/StationURL.h"

namespace Nimbrel {

class Buffer;
class ConnectionOrientedStream;
class EndPoint;

class TransportEventHandler {
public:
    virtual ~TransportEventHandler() = default;

    // A message without a connection.
    virtual void Receive(ConnectionOrientedStream&, Buffer&, const StationURL&) {}

    // Whether a station may connect. The handler turns its request into the answer.
    virtual bool ConnectionRequest(ConnectionOrientedStream&, const StationURL&, Buffer&, EndPoint&) {
        return false;
    }
};

} // namespace Nimbrel
