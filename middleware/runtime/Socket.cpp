#include "middleware/runtime/Socket.h"

#include "platform/SO.h"

namespace Nimbrel {

// ---- The console's sockets

namespace {

SocketDriver::Result Told(SOResult result) {
    switch (result) {
    case SOResult::Success:
        return SocketDriver::Success;
    case SOResult::WouldBlock:
        return SocketDriver::WouldBlock;
    case SOResult::Error:
        break;
    }
    return SocketDriver::Error;
}

class ConsoleSocket : public SocketDriver::Socket {
public:
    explicit ConsoleSocket(int socket) : mSocket(socket) {}
    ~ConsoleSocket() override { SOClose(mSocket); }

    bool Bind(uint16_t port) override { return SOBind(mSocket, port); }
    SocketDriver::Result SendTo(std::span<const uint8_t> datagram, const InetAddress& to) override {
        return Told(SOSendTo(mSocket, datagram, {to.GetAddress(), to.GetPortNumber()}));
    }
    SocketDriver::Result RecvFrom(std::span<uint8_t>& datagram, InetAddress& from) override {
        SOAddress sender;
        const SOResult result = SORecvFrom(mSocket, datagram, sender);
        from = InetAddress(sender.mAddress, sender.mPort);
        return Told(result);
    }

private:
    int mSocket;
};

class ConsoleSocketDriver : public SocketDriver {
public:
    std::unique_ptr<Socket> Create() override {
        const int socket = SOSocket();
        if (socket < 0) return nullptr;
        return std::make_unique<ConsoleSocket>(socket);
    }
    qVector<InterfaceInfo> GetInterfaces() override {
        qVector<InterfaceInfo> interfaces;
        for (const SOInterface& i : SOGetInterfaces())
            interfaces.push_back({i.mAddress, i.mMask, i.mBroadcast, i.mLoopback});
        return interfaces;
    }
};

ConsoleSocketDriver sConsoleDriver;
SocketDriver* sDriver = &sConsoleDriver;

} // namespace

SocketDriver& SocketDriver::GetInstance() { return *sDriver; }
void SocketDriver::Install(SocketDriver* driver) { sDriver = driver ? driver : &sConsoleDriver; }

// ---- Socket

bool Socket::Bind(uint16_t port) {
    if (!mSocket) return false;
    const uint16_t first = port ? port : kFirstFreePort;
    const uint16_t last = port ? port : kLastFreePort;
    for (uint32_t candidate = first; candidate <= last; candidate++) {
        if (!mSocket->Bind(uint16_t(candidate))) continue;
        mPort = uint16_t(candidate);
        return true;
    }
    return false;
}

SocketDriver::Result Socket::Send(std::span<const uint8_t> datagram, const InetAddress& to) {
    return mSocket ? mSocket->SendTo(datagram, to) : SocketDriver::Error;
}

SocketDriver::Result Socket::Recv(std::span<uint8_t>& datagram, InetAddress& from) {
    return mSocket ? mSocket->RecvFrom(datagram, from) : SocketDriver::Error;
}

} // namespace Nimbrel
