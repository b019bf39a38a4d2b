#pragma once

// UDP sockets that never block, on whatever driver is installed: the console's, or one that a test makes up.

#include "middleware/runtime/InetAddress.h"
#include "middleware/runtime/RootObject.h"

#include <memory>
#include <span>

namespace Nimbrel {

struct InterfaceInfo {
    uint32_t mAddress;
    uint32_t mMask;
    uint32_t mBroadcastAddress;
    bool mIsLoopback; // reaches nobody but this machine
};

class SocketDriver : public RootObject {
public:
    enum Result { Success, Error, WouldBlock };

    class Socket : public RootObject {
    public:
        virtual ~Socket() = default;
        virtual bool Bind(uint16_t port) = 0;
        virtual Result SendTo(std::span<const uint8_t> datagram, const InetAddress& to) = 0;
        virtual Result RecvFrom(std::span<uint8_t>& datagram,
                                InetAddress& from) = 0; // shortens it to what came
    };

    virtual ~SocketDriver() = default;
    virtual std::unique_ptr<Socket> Create() = 0; // null when there are no more
    virtual qVector<InterfaceInfo> GetInterfaces() = 0;

    // The one in use. Install another before the first socket opens; null brings the console's back.
    static SocketDriver& GetInstance();
    static void Install(SocketDriver* driver);
};

class Socket : public RootObject {
public:
    static constexpr uint16_t kFirstFreePort = 9104;
    static constexpr uint16_t kLastFreePort = 9199;

    Socket() : mSocket(SocketDriver::GetInstance().Create()) {}

    // Port 0 takes the first of the range above that is free. False when nothing could be bound.
    bool Bind(uint16_t port);
    uint16_t GetPortNumber() const { return mPort; } // 0 until it is bound

    SocketDriver::Result Send(std::span<const uint8_t> datagram, const InetAddress& to);
    SocketDriver::Result Recv(std::span<uint8_t>& datagram, InetAddress& from);

private:
    std::unique_ptr<SocketDriver::Socket> mSocket;
    uint16_t mPort = 0;
};

} // namespace Nimbrel
