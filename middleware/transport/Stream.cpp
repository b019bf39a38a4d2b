#include "middleware/transport/Stream.h"

#include "middleware/runtime/Instance.h"
#include "middleware/runtime/Scheduler.h"
#include "middleware/transport/Packet.h"
#include "middleware/transport/RTT.h"

#include <algorithm>
#include <numeric>

namespace Nimbrel {

StreamSettings& Stream::GetSettings(Type type) {
    constexpr size_t kNibbles = 16; // a virtual port has room for more types than there are
    static PseudoGlobalVariable<std::array<StreamSettings, kNibbles>> settings;
    return (*settings)[type];
}

void StreamSettings::SetKey(std::string_view key) {
    checksumKey = std::accumulate(key.begin(), key.end(), uint8_t(0));
}

void StreamSettings::SetMaxSilenceTime(uint32_t time) {
    maxSilenceTime = time;
    uint32_t retransmissions = 0;
    for (float spent = 0; spent < float(time);)
        spent += retransmitTimeoutMultiplier * float(RTT::kShortestTimeout * ++retransmissions);
    maxRetransmission = std::max(maxRetransmission, retransmissions);
}

// ---- Bundling

void StreamBundling::Enable(int flushDelay) {
    mEnabled = true;
    mFlushDelay = flushDelay;
    Flush();
}

void StreamBundling::Flush() { mLastFlushTime = Time::GetTime(); }

Time StreamBundling::GetLastFlushTime() {
    if (Time::GetTime() - mLastFlushTime > mFlushDelay) Flush();
    return mLastFlushTime;
}

// ---- Who listens where

uint8_t TransportStreamManager::RegisterStream(Stream& stream, uint8_t id) {
    ScopedCS lock(Scheduler::GlobalSystemLock());
    constexpr uint8_t kHighestID = 15;
    const auto isFree = [&](uint8_t id) { return !GetStream(VirtualPort(stream.GetType(), id)); };
    if (id == 0)
        for (id = kHighestID; id > 0 && !isFree(id); --id) {
        }
    if (id == 0 || id > kHighestID || !isFree(id)) return 0;
    mStreams[VirtualPort(stream.GetType(), id).GetPort()] = &stream;
    return id;
}

bool TransportStreamManager::UnregisterStream(Stream::Type type, uint8_t id) {
    ScopedCS lock(Scheduler::GlobalSystemLock());
    return std::exchange(mStreams[VirtualPort(type, id).GetPort()], nullptr) != nullptr;
}

void TransportStreamManager::DemuxIncomingPacket(PacketIn& packet) {
    if (Stream* stream = GetStream(packet.destination))
        stream->ReceiveIncomingPacket(packet.localPort, packet.source.GetStreamID(), packet);
}

// A stream may remove others, or itself.
void TransportStreamManager::DoWork() {
    for (Stream*& stream : mStreams)
        if (stream) stream->DoWork();
}

} // namespace Nimbrel
