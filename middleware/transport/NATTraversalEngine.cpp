#include "middleware/transport/NATTraversalEngine.h"

#include "middleware/runtime/ByteStream.h"
#include "middleware/runtime/Scheduler.h"

#include <algorithm>

namespace Nimbrel {

void NATRelayInterface::RequestProbe(const StationURL& station) {
    if (mEngine) mEngine->AddURLToProbe(station, false);
}

// ---- One URL

bool URLProbe::IsFor(const StationURL& url) const {
    return mURL.GetInetAddress().GetAddress() == url.GetInetAddress().GetAddress() &&
           mURL.GetSQConnectionID() == url.GetSQConnectionID();
}

void URLProbe::Prolong() {
    constexpr int kLifetime = 60000;
    mExpiry = Time::GetTime() + kLifetime;
}

void URLProbe::TryAgain(bool needsRelay) {
    Prolong();
    if (mPingTime != kNoPingTime) return;
    mProbesSent = 0;
    mNeedsRelay |= needsRelay;
}

void URLProbe::Update(const StationURL& from, Time sent) {
    mURL.SetPortNumber(from.GetPortNumber());
    mLastAnswer = Time::GetTime();
    // The time comes back from the station, which may tell anything.
    if (sent && sent <= mLastAnswer) mPingTime = uint32_t(mLastAnswer - sent);
}

bool URLProbe::UpdateIsNeeded(Time now) const {
    constexpr int kMostUnanswered = 10, kFreshness = 60000;
    return mPingTime == kNoPingTime ? mProbesSent < kMostUnanswered : now - mLastAnswer > kFreshness;
}

// ---- Who takes part

bool NATTraversalEngine::RegisterRelay(NATRelayInterface& relay) {
    ScopedCS lock(Scheduler::GlobalSystemLock());
    if (mRelay) return false;
    mRelay = &relay;
    relay.mEngine = this;
    mNextRun = Time::GetTime() + kPeriod;
    mStream = std::make_unique<NATTraversalStream>(*this);
    return true;
}

bool NATTraversalEngine::UnregisterRelay() {
    ScopedCS lock(Scheduler::GlobalSystemLock());
    if (!mRelay) return false;
    mStream = nullptr;
    std::exchange(mRelay, nullptr)->mEngine = nullptr;
    return true;
}

bool NATTraversalEngine::RegisterEcho(NATEchoInterface& echo) {
    if (mEcho) return false;
    mEcho = &echo;
    return true;
}

bool NATTraversalEngine::UnregisterEcho() { return std::exchange(mEcho, nullptr) != nullptr; }

// ---- What is probed

bool NATTraversalEngine::PrepareNATTraversal(const StationURL& url) {
    ScopedCS lock(Scheduler::GlobalSystemLock());
    if (!mRelay || url.GetSQConnectionID() == 0) return false;
    AddURLToProbe(url, true);
    return true;
}

bool NATTraversalEngine::PrepareNATTraversal(std::span<const StationURL> urls) {
    ScopedCS lock(Scheduler::GlobalSystemLock());
    if (!mRelay) return false;
    for (const StationURL& url : urls) PrepareNATTraversal(url);
    return true;
}

bool NATTraversalEngine::AddURLToProbe(const StationURL& url, bool needsRelay) {
    ScopedCS lock(Scheduler::GlobalSystemLock());
    if (!mRelay) return false;
    if (URLProbe* probe = FindProbe(url)) {
        probe->TryAgain(needsRelay);
        return false;
    }
    mProbes.emplace_back(url, needsRelay);
    return true;
}

URLProbe* NATTraversalEngine::FindProbe(const StationURL& url) {
    const auto probe = std::ranges::find_if(mProbes, [&](const URLProbe& probe) { return probe.IsFor(url); });
    return probe != mProbes.end() ? &*probe : nullptr;
}

bool NATTraversalEngine::GetUpdatedURL(const StationURL& url, StationURL& updated) {
    ScopedCS lock(Scheduler::GlobalSystemLock());
    const URLProbe* probe = FindProbe(url);
    if (!probe || probe->GetURL().GetPortNumber() == url.GetPortNumber()) return false;
    updated = probe->GetURL();
    return true;
}

uint32_t NATTraversalEngine::GetURLPingTime(const StationURL& url) {
    ScopedCS lock(Scheduler::GlobalSystemLock());
    const URLProbe* probe = FindProbe(url);
    return probe ? probe->GetPingTime() : kNoPingTime;
}

// ---- Probing

void NATTraversalEngine::Execute() {
    const Time now = Time::GetTime();
    if (now <= mNextRun) return;
    mNextRun = now + kPeriod;

    qVector<StationURL> toRelay;
    for (auto next = mProbes.begin(); next != mProbes.end();) {
        URLProbe& probe = *next;
        if (probe.TakeRelayRequest()) {
            if (probe.GetURL().GetURLType() == StationURL::kPRUDP) toRelay.push_back(probe.GetURL());
        } else if (probe.IsExpired(now)) {
            next = mProbes.erase(next);
            continue;
        } else if (probe.UpdateIsNeeded(now) && mLocalCID != 0) {
            SendProbe(kProbeRequest, probe.GetURL(), now);
            probe.CountProbe();
        }
        ++next;
    }
    if (!toRelay.empty()) mRelay->RelayProbeRequest(toRelay);
}

void NATTraversalEngine::SendProbe(Msg type, const StationURL& to, Time time) {
    if (to.GetURLType() == StationURL::kUDP) return;
    ByteStream message;
    message << type << mLocalCID << time;
    StationURL target = to;
    target.SetStreamID(NATTraversalStream::kStreamID);
    mStream->Send(target, &message.GetBuffer());
}

void NATTraversalEngine::ReceiveMessage(const StationURL& from, Buffer& message) {
    ByteStream stream(&message);
    const auto type = stream.Extract<uint8_t>();
    const auto senderCID = stream.Extract<uint32_t>();
    Time time;
    stream >> time;
    if (stream.HasFailed() || type > kProbeReply || senderCID == 0) return;

    StationURL sender = from;
    sender.SetSQConnectionID(senderCID);
    URLProbe* probe = FindProbe(sender);
    if (probe) probe->Update(sender, type == kProbeReply ? time : Time());
    if (type == kProbeRequest && mLocalCID != 0) SendProbe(kProbeReply, sender, time);
}

} // namespace Nimbrel
