#pragma once

// The console's sockets: UDP over IPv4, never blocking. Addresses and ports are plain numbers here, so that
// 127.0.0.1 is 0x7F000001.
//
// FALWEN_ADDRESS gives a process an address of its own, such as 127.1.2.3. Then its sockets are bound to that
// one, and it is the only interface that the process knows of.

#include <cstdint>
#include <optional>
#include <span>
#include <string>
#include <vector>

struct SOAddress {
    uint32_t mAddress = 0;
    uint16_t mPort = 0;
};

enum class SOResult { Success, Error, WouldBlock };

int SOSocket(); // a socket that may broadcast; -1: the host has no more
void SOClose(int socket);

// False when somebody else has the port.
bool SOBind(int socket, uint16_t port);

SOResult SOSendTo(int socket, std::span<const uint8_t> datagram, SOAddress to);

// Shortens the span to what has arrived. A datagram that does not fit is an error, and is gone.
SOResult SORecvFrom(int socket, std::span<uint8_t>& datagram, SOAddress& from);

// Sleeps until a datagram waits at any socket of the process, or the time is over.
void SOPoll(int milliseconds);

// ---- Names

std::optional<uint32_t> SOInetPtoN(const char* dotted);
std::string SOInetNtoP(uint32_t address);
std::optional<uint32_t> SOGetHostByName(const char* name); // may take seconds

// ---- Interfaces

struct SOInterface {
    uint32_t mAddress;
    uint32_t mMask;
    uint32_t mBroadcast;
    bool mLoopback;
};
std::vector<SOInterface> SOGetInterfaces(); // those that are up
