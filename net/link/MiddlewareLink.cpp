#include "net/link/MiddlewareLink.h"

#include "core/DataArray.h"
#include "core/Debug.h"
#include "core/MakeString.h"
#include "middleware/duplication/Session.h"
#include "middleware/duplication/SessionClock.h"
#include "middleware/duplication/Station.h"
#include "middleware/runtime/Log.h"
#include "middleware/runtime/Platform.h"
#include "middleware/runtime/Thread.h"
#include "middleware/transport/RootTransport.h"
#include "net/NetMessenger.h"
#include "platform/Clock.h"
#include "system/PlatformMgr.h"

#include <utility>

using Nimbrel::Scheduler;
using Nimbrel::ScopedCS;
using Nimbrel::Station;

static constexpr uint32_t kDispatchMs = 2; // at a time, so that nobody waits long for the middleware's lock

// ---- The middleware's service

MiddlewareLink::Service::Service() {
    if (ClockIsStepped()) return;
    mThread = std::make_unique<Nimbrel::ObjectThread>("network", [this] {
        while (!mStop) {
            Scheduler::GlobalSingleThreadDispatch(kDispatchMs);
            Nimbrel::Platform::Sleep(1);
        }
    });
    mThread->Launch();
}

MiddlewareLink::Service::~Service() {
    mStop = true;
    mThread.reset();
}

void MiddlewareLink::Serve() {
    if (mService && !mService->mThread) Scheduler::GlobalSingleThreadDispatch(kDispatchMs);
}

void MiddlewareLink::Wait() {
    Nimbrel::Platform::Sleep(1);
    Serve();
}

MiddlewareLink::MiddlewareLink() { TheNetLink.Provide(this); }

MiddlewareLink::~MiddlewareLink() {
    constexpr int kPatience = 500; // ms; the others notice the silence later on
    CloseSession();
    for (int waited = 0; mDeparting && !mDeparting->HasLeft() && waited < kPatience; ++waited) Wait();
    mService.reset();
    if (mDeparting && !mDeparting->HasLeft())
        Nimbrel::Log::s_pfDevice = [](const char*) {}; // as good as gone
    mDeparting.reset();
    TheNetLink.Provide(nullptr);
}

void MiddlewareLink::SetTimeouts(int connectionMs, int silenceMs) {
    Nimbrel::RootTransport::s_uiDefaultConnectionTimeout = connectionMs;
    Nimbrel::StreamSettings& settings = Nimbrel::Stream::GetSettings(Nimbrel::Stream::kDO);
    settings.SetMaxSilenceTime(silenceMs);
    // A player has some ten messages a second. With the usual eight packets on their way at once, they would
    // come ever later on a line that loses a fifth of them.
    settings.windowSize = 128;
    // A band has a few other machines. Strangers shall not keep many messages waiting for their ends here.
    settings.mostConnections = 64;
}

// ---- The session

bool MiddlewareLink::OpenSession(bool own) {
    if (!mService) return true; // without a connection there is none
    if (mDeparting && !mDeparting->HasLeft()) return false;
    mDeparting.reset();
    mPackets.TakeAll();
    mFlushed.clear();
    mSession = std::make_unique<NimbrelSession>(own ? NimbrelSession::kOwn : NimbrelSession::kToJoin);
    return true;
}

// What has come from its stations goes with it.
void MiddlewareLink::CloseSession() {
    mToDispatch.clear();
    if (!mSession) return;
    mDeparting = std::move(mSession);
    mDeparting->Leave();
}

bool MiddlewareLink::IsMaster() const {
    ScopedCS lock(Scheduler::GlobalSystemLock());
    return Nimbrel::Session::GetRole() != Nimbrel::Session::kDuplica;
}

unsigned MiddlewareLink::LocalStation() const {
    ScopedCS lock(Scheduler::GlobalSystemLock());
    const unsigned station = Station::GetLocalStation().GetDOID();
    return mSession && station != 0 ? station : NetLink::LocalStation();
}

unsigned MiddlewareLink::MasterStation() const {
    ScopedCS lock(Scheduler::GlobalSystemLock());
    const Nimbrel::Session* session = mSession ? Nimbrel::Session::GetInstance() : nullptr;
    return session ? session->GetMasterID() : NetLink::MasterStation();
}

unsigned long long MiddlewareLink::SessionTime() const {
    ScopedCS lock(Scheduler::GlobalSystemLock());
    return mSession ? Nimbrel::SessionClock::GetTime().GetMilliseconds() : NetLink::SessionTime();
}

std::vector<unsigned> MiddlewareLink::TakeDepartedStations() {
    return mSession ? mSession->TakeDepartedStations() : std::vector<unsigned>();
}

// ---- Packets

void MiddlewareLink::Deliver(unsigned station, const void* packet, int size, PacketType type, bool voice) {
    if (!mSession) return;
    mBytesOut += size;
    const Nimbrel::Buffer content(std::span(static_cast<const uint8_t*>(packet), size));
    const auto way =
        type == kPacketReliable ? Nimbrel::MessageBroker::kReliable : Nimbrel::MessageBroker::kUnreliable;
    Nimbrel::MessageBroker::Send(Station::ConvertIDToDOHandle(station), content, way, voice);
}

// What a packet brings about may end the session, and with it all packets that are left.
void MiddlewareLink::Poll() {
    if (!mService && ThePlatformMgr.IsConnected()) mService = std::make_unique<Service>();
    Serve();
    if (!mSession) return;
    mToDispatch = mPackets.TakeAll();
    while (!mToDispatch.empty()) {
        const Nimbrel::PacketQueue::Packet packet = std::move(mToDispatch.front());
        mToDispatch.pop_front();
        if (mFlushed.contains(packet.mSender)) continue;
        const int size = static_cast<int>(packet.mContent.GetContentSize());
        mBytesIn += size;
        TheNetMessenger.DispatchMsg(packet.mSender, packet.mContent.GetContentPtr(), size);
    }
    ReportBandwidth();
}

void MiddlewareLink::FlushStation(unsigned id) { mFlushed.insert(id); }

void MiddlewareLink::LogBandwidth(bool log) {
    mLogsBandwidth = log;
    mBytesIn = mBytesOut = 0;
    mBandwidthTimer.Restart();
}

void MiddlewareLink::ReportBandwidth() {
    mBandwidthTimer.Split();
    if (!mLogsBandwidth || mBandwidthTimer.Ms() < 1000) return;
    TheDebug << MakeString("network: %i bytes in, %i out\n", mBytesIn, mBytesOut);
    LogBandwidth(true);
}
