#pragma once

// Makes a fast network behave like the Internet, to try online play at home: datagrams pass a modem of
// limited bandwidth, then take a while, and some never arrive.

#include "middleware/runtime/Buffer.h"
#include "middleware/runtime/InetAddress.h"
#include "middleware/runtime/Time.h"

#include <optional>

namespace Nimbrel {

// What one direction of a transport suffers.
class EmulationDevice {
public:
    static constexpr uint32_t kUnlimited = 0xFFFFFFFF;

    void Enable() { mIsEnabled = true; } // for good
    bool IsEnabled() const { return mIsEnabled; }

    uint32_t GetBandwidth() const { return mBandwidth; } // bits a second
    void SetBandwidth(uint32_t bandwidth) { mBandwidth = bandwidth; }
    uint32_t GetLatency() const { return mLatency; } // milliseconds
    void SetLatency(uint32_t latency) { mLatency = latency; }
    uint32_t GetJitter() const { return mJitter; } // up to that much is added, at random
    void SetJitter(uint32_t jitter) { mJitter = jitter; }
    float GetPacketDropProbability() const { return mDropProbability; }
    void SetPacketDropProbability(float probability) { mDropProbability = probability; }

private:
    bool mIsEnabled = false;
    uint32_t mBandwidth = kUnlimited;
    uint32_t mLatency = 0;
    uint32_t mJitter = 0;
    float mDropProbability = 0;
};

class NetworkEmulator {
public:
    struct Datagram {
        Ref<Buffer> content;
        InetAddress address; // the other side's
    };

    explicit NetworkEmulator(const EmulationDevice& device) : mDevice(device) {}

    void Queue(Datagram datagram);
    std::optional<Datagram> Dequeue(); // the next one that is due

private:
    Time PassModem(const Buffer& datagram);

    const EmulationDevice& mDevice;
    Time mModemIsFree;
    qMultiMap<Time, Datagram> mUnderWay; // by arrival
};

} // namespace Nimbrel
