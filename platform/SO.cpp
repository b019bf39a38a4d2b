#include "platform/SO.h"

#include "platform/Settings.h"

#include <arpa/inet.h>
#include <ifaddrs.h>
#include <net/if.h>
#include <netdb.h>
#include <netinet/in.h>
#include <poll.h>
#include <sys/socket.h>
#include <unistd.h>

#include <cerrno>
#include <mutex>

namespace {

sockaddr_in HostAddress(SOAddress address) {
    sockaddr_in host{};
    host.sin_family = AF_INET;
    host.sin_addr.s_addr = htonl(address.mAddress);
    host.sin_port = htons(address.mPort);
    return host;
}

uint32_t Number(const sockaddr* address) {
    return address ? ntohl(reinterpret_cast<const sockaddr_in*>(address)->sin_addr.s_addr) : 0;
}

bool HasOwnAddress() { return *SettingText(Setting::Address) != '\0'; }

// The one to bind to; none when the setting is no address.
std::optional<uint32_t> OwnAddress() {
    return HasOwnAddress() ? SOInetPtoN(SettingText(Setting::Address)) : INADDR_ANY;
}

SOResult Failure() {
    const bool later = errno == EAGAIN || errno == EWOULDBLOCK || errno == EINTR;
    return later ? SOResult::WouldBlock : SOResult::Error;
}

// All sockets of the process. Some may close while it ends, so the list outlives everything.
std::mutex sOpenLock;
std::vector<pollfd>& sOpen = *new std::vector<pollfd>;

} // namespace

int SOSocket() {
    const int socket = ::socket(AF_INET, SOCK_DGRAM | SOCK_NONBLOCK | SOCK_CLOEXEC, 0);
    if (socket < 0) return socket;
    const int on = 1;
    setsockopt(socket, SOL_SOCKET, SO_BROADCAST, &on, sizeof on);
    const std::scoped_lock lock(sOpenLock);
    sOpen.push_back({socket, POLLIN, 0});
    return socket;
}

void SOClose(int socket) {
    const std::scoped_lock lock(sOpenLock);
    std::erase_if(sOpen, [socket](const pollfd& open) { return open.fd == socket; });
    close(socket);
}

void SOPoll(int milliseconds) {
    std::unique_lock lock(sOpenLock);
    std::vector<pollfd> open = sOpen;
    lock.unlock();
    poll(open.data(), open.size(), milliseconds);
}

bool SOBind(int socket, uint16_t port) {
    const auto own = OwnAddress();
    if (!own) return false;
    const sockaddr_in host = HostAddress({*own, port});
    return bind(socket, reinterpret_cast<const sockaddr*>(&host), sizeof host) == 0;
}

SOResult SOSendTo(int socket, std::span<const uint8_t> datagram, SOAddress to) {
    const sockaddr_in host = HostAddress(to);
    const auto sent = sendto(socket, datagram.data(), datagram.size(), 0,
                             reinterpret_cast<const sockaddr*>(&host), sizeof host);
    return sent >= 0 ? SOResult::Success : Failure();
}

SOResult SORecvFrom(int socket, std::span<uint8_t>& datagram, SOAddress& from) {
    sockaddr_in host{};
    socklen_t size = sizeof host;
    const auto length = recvfrom(socket, datagram.data(), datagram.size(), MSG_TRUNC,
                                 reinterpret_cast<sockaddr*>(&host), &size);
    if (length < 0) return Failure();
    if (std::size_t(length) > datagram.size()) return SOResult::Error;
    datagram = datagram.first(std::size_t(length));
    from = {ntohl(host.sin_addr.s_addr), ntohs(host.sin_port)};
    return SOResult::Success;
}

// ---- Names

std::optional<uint32_t> SOInetPtoN(const char* dotted) {
    in_addr address;
    if (inet_pton(AF_INET, dotted, &address) != 1) return std::nullopt;
    return ntohl(address.s_addr);
}

std::string SOInetNtoP(uint32_t address) {
    const in_addr host = {htonl(address)};
    char text[INET_ADDRSTRLEN];
    return inet_ntop(AF_INET, &host, text, sizeof text);
}

std::optional<uint32_t> SOGetHostByName(const char* name) {
    addrinfo hints{};
    hints.ai_family = AF_INET;
    addrinfo* found = nullptr;
    if (getaddrinfo(name, nullptr, &hints, &found) != 0) return std::nullopt;
    const uint32_t address = Number(found->ai_addr);
    freeaddrinfo(found);
    return address;
}

// ---- Interfaces

std::vector<SOInterface> SOGetInterfaces() {
    std::vector<SOInterface> interfaces;
    if (HasOwnAddress()) {
        if (const auto own = OwnAddress()) interfaces.push_back({*own, 0xFFFFFFFF, *own, false});
        return interfaces;
    }
    ifaddrs* first = nullptr;
    if (getifaddrs(&first) != 0) return interfaces;
    for (const ifaddrs* i = first; i; i = i->ifa_next) {
        const bool usable = i->ifa_addr && i->ifa_addr->sa_family == AF_INET && i->ifa_flags & IFF_UP;
        if (!usable) continue;
        const uint32_t broadcast = i->ifa_flags & IFF_BROADCAST ? Number(i->ifa_broadaddr) : 0;
        interfaces.push_back(
            {Number(i->ifa_addr), Number(i->ifa_netmask), broadcast, (i->ifa_flags & IFF_LOOPBACK) != 0});
    }
    freeifaddrs(first);
    return interfaces;
}
