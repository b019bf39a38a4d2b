#include "middleware/transport/NetworkEmulator.h"

#include "middleware/runtime/Platform.h"

#include <algorithm>

namespace Nimbrel {

// One datagram after the other: says when this one leaves.
Time NetworkEmulator::PassModem(const Buffer& datagram) {
    const Time departure = std::max(mModemIsFree, Time::GetTime());
    const uint32_t bandwidth = mDevice.GetBandwidth();
    const bool isLimited = bandwidth != EmulationDevice::kUnlimited && bandwidth != 0;
    mModemIsFree = departure + (isLimited ? int64_t(datagram.GetContentSize()) * 8000 / bandwidth : 0);
    return departure;
}

void NetworkEmulator::Queue(Datagram datagram) {
    const Time departure = PassModem(*datagram.content);
    if (Platform::GetRealRandomNumber(1) < mDevice.GetPacketDropProbability()) return;
    const uint32_t jitter = mDevice.GetJitter() > 0 ? Platform::GetRandomNumber(mDevice.GetJitter()) : 0;
    mUnderWay.emplace(departure + mDevice.GetLatency() + jitter, std::move(datagram));
}

std::optional<NetworkEmulator::Datagram> NetworkEmulator::Dequeue() {
    if (mUnderWay.empty() || mUnderWay.begin()->first > Time::GetTime()) return std::nullopt;
    return std::move(mUnderWay.extract(mUnderWay.begin()).mapped());
}

} // namespace Nimbrel
