#include "middleware/transport/LANSessionDiscovery.h"

#include "middleware/runtime/Scheduler.h"
#include "middleware/transport/RootTransport.h"

namespace Nimbrel {

namespace {

String& DiscoveryKeyText() {
    static String text = "Who plays here tonight?";
    return text;
}

} // namespace

void LANSessionDiscovery::SetDiscoveryKey(std::string_view text) { DiscoveryKeyText() = text; }

LANSessionDiscovery::LANSessionDiscovery() {
    constexpr uint32_t kRounds = 1000;
    mCipher.SetKey(MD5Checksum::MD5DerivedKey(DiscoveryKeyText(), kRounds));
    TryListenOnWellKnown();
}

LANSessionDiscovery::~LANSessionDiscovery() { StopListen(); }

// ---- Listening

bool LANSessionDiscovery::TryListenOnWellKnown() {
    ScopedCS lock(Scheduler::GlobalSystemLock());
    if (!s_bEnabled || mPort == s_ui16DefaultPort) return false;
    StopListen();
    constexpr uint16_t kAnyPort = 0;
    return StartListen(s_ui16DefaultPort) || StartListen(kAnyPort);
}

bool LANSessionDiscovery::StartListen(uint16_t port) {
    constexpr uint32_t kTrafficType = 1;
    if (!mNetwork->GetTransport().StartListen(port, &mPort, false, kTrafficType)) return false;
    mStream = std::make_unique<DiscoveryStream>(*this);
    if (!mStream->IsListening()) StopListen();
    return mStream != nullptr;
}

void LANSessionDiscovery::StopListen() {
    ScopedCS lock(Scheduler::GlobalSystemLock());
    if (mPort == 0) return;
    mStream = nullptr;
    mNetwork->GetTransport().StopListen(std::exchange(mPort, 0));
}

// ---- Messages

void LANSessionDiscovery::SendMessage(ByteStream& message, const InetAddress& to) {
    if (!mStream) return;
    Buffer& content = message.GetBuffer();
    mDigest.AppendChecksum(content);
    mCipher.Encrypt(content);
    StationURL url;
    url.SetInetAddress(to);
    url.SetStreamID(DiscoveryStream::kStreamID);
    mStream->Send(url, &content, mPort);
}

bool LANSessionDiscovery::ReceiveMessage(const Buffer& message, const StationURL& from) {
    ScopedCS lock(Scheduler::GlobalSystemLock());
    const auto content = MakeRef<Buffer>(message);
    mCipher.Decrypt(*content);
    if (!mDigest.RemoveChecksum(*content)) return false;

    ByteStream stream(content);
    const auto type = stream.Extract<uint32_t>(), probeID = stream.Extract<uint32_t>();
    if (stream.HasFailed()) return true;
    if (type == kProbeRequest) ProcessProbeRequest(probeID, from);
    if (type == kProbeResponse && probeID == mProbeID) ProcessProbeResponse(stream, from);
    return true;
}

void LANSessionDiscovery::ProbeSessions() {
    ScopedCS lock(Scheduler::GlobalSystemLock());
    mProbeID = uint32_t(Time::GetTime().GetMilliseconds());
    ByteStream message;
    message << kProbeRequest << mProbeID;
    InetAddress everybody;
    everybody.SetAddress(s_broadcastAddress);
    everybody.SetPortNumber(s_ui16DefaultPort);
    SendMessage(message, everybody);
}

void LANSessionDiscovery::ProcessProbeRequest(uint32_t probeID, const StationURL& from) {
    SessionDiscoveryTable* table = GetTable();
    if (!table || !table->IsInSession() || !(table->IsMaster() || s_bLetDuplicasRespond)) return;
    ByteStream message;
    message << kProbeResponse << probeID;
    table->GetLocalSessionDescription().AddSourceTo(message);
    SendMessage(message, from.GetInetAddress());
}

// The station tells its port; its address is the one that it is seen at from here.
void LANSessionDiscovery::ProcessProbeResponse(ByteStream& message, const StationURL& from) {
    SessionDescription description;
    if (!GetTable() || !description.ExtractFrom(message) || !description.stationURL) return;
    StationURL url = StationURL::FromStation(*description.stationURL);
    if (!url.IsValid()) return;
    url.SetInetAddress(InetAddress(from.GetInetAddress().GetAddress(), url.GetPortNumber()));
    description.stationURL = url.GetURL();
    description.discoveryType = GetType();
    GetTable()->AddSessionDescription(description);
}

} // namespace Nimbrel
