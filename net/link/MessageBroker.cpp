#include "net/link/MessageBroker.h"

#include "middleware/duplication/Station.h"
#include "middleware/runtime/Scheduler.h"

#include <utility>

namespace Nimbrel {

DOHandle gMessageBroker;

const DOFace MessageBroker::kFace = {
    .mName = "MessageBroker",
    .mParent = &RootDO::kFace,
    .mCreate = DOFace::New<MessageBroker>,
    .mTraits = DOFace::kGlobal,
    .mDataSets = {},
    .mMethods = {Remote<&MessageBroker::ProcessMessage>("ProcessMessage")},
};

void MessageBroker::CreateMessageBroker() {
    if (DuplicatedObject* broker = CreateWellKnown(gMessageBroker)) broker->Publish(Time::kForever);
}

// ---- Sending

// 0 marks a packet that is never too late. All targets share the count.
static uint32_t NextStamp() {
    static PseudoGlobalVariable<uint32_t> stamp(1);
    if (*stamp == 0) *stamp = 1;
    return (*stamp)++;
}

void MessageBroker::Send(DOHandle station, const Buffer& packet, Way way, bool voice) {
    ScopedCS lock(Scheduler::GlobalSystemLock());
    auto* broker = Find<MessageBroker>(gMessageBroker);
    if (!broker) return;
    const auto call = MakeRef<RMCContext>(station);
    call->SetFlag(DOCallContext::kOneWay);
    if (way == kUnreliable) call->SetFlag(DOCallContext::kUnreliable);
    if (voice) call->SetFlag(DOCallContext::kMark);
    const uint32_t stamp = way == kUnreliable ? NextStamp() : 0;
    broker->Call<&MessageBroker::ProcessMessage>(*call, nullptr, Station::GetLocalStation().GetDOID(), packet,
                                                 stamp);
}

// ---- Receiving

void MessageBroker::ProcessMessage(const Caller& caller, uint32_t sender, const Buffer& packet,
                                   uint32_t stamp) {
    if (sender != caller.mStation.GetDOID()) return; // nobody speaks for others
    if (stamp != 0 && IsStale(sender, stamp)) return;
    PacketQueue* queue = PacketQueue::GetInstance();
    if (!queue || queue->Add({sender, packet})) return;
    if (Station* flooder = Station::Find(caller.mStation)) flooder->SignalFault(false);
}

// A stamp that lies far below the last one comes from a console that has begun to count anew.
bool MessageBroker::IsStale(uint32_t sender, uint32_t stamp) {
    constexpr uint32_t kNewCount = 5'000'000;
    uint32_t& last = mLastStamps[sender];
    if (last > stamp && last - stamp < kNewCount) return true;
    last = stamp;
    return false;
}

bool PacketQueue::Add(Packet packet) {
    constexpr uint32_t kMostPackets = 4096;
    constexpr uint32_t kMostBytes = 1 << 20;
    ScopedCS lock(mLock);
    Backlog& backlog = mBacklogs[packet.mSender];
    if (backlog.mPackets >= kMostPackets || backlog.mBytes >= kMostBytes) return false;
    backlog.mPackets++;
    backlog.mBytes += packet.mContent.GetContentSize();
    mPackets.push_back(std::move(packet));
    return true;
}

qDeque<PacketQueue::Packet> PacketQueue::TakeAll() {
    ScopedCS lock(mLock);
    mBacklogs.clear();
    return std::exchange(mPackets, {});
}

} // namespace Nimbrel
