#include "server/Server.h"

#include "server/AccountService.h"
#include "server/BandService.h"
#include "server/ConfigService.h"
#include "server/ConnectionService.h"
#include "server/FriendService.h"
#include "server/MailService.h"
#include "server/ProbeService.h"
#include "server/ScoreService.h"
#include "server/TicketService.h"

namespace LobbyServer {

using namespace Nimbrel;

// ---- Half

Half::~Half() {
    for (const Ref<Protocol>& protocol : mProtocols) GetProtocolRequestBroker().UnregisterProtocol(*protocol);
}

bool Half::Open(uint16_t port) {
    constexpr uint8_t kStreamID = 1; // where players look for it
    StreamSettings& settings = Stream::GetSettings(Stream::kSQSecure);
    settings.longestMessage = 32768; // of a call
    settings.patience = 64;
    return Initialize(port, kStreamID, kAcceptsConnections | kInsists);
}

void Half::Add(Ref<Protocol> protocol) {
    GetProtocolRequestBroker().RegisterProtocol(*protocol);
    mProtocols.push_back(std::move(protocol));
}

void Half::Receive(EndPoint& endPoint, Buffer& message) {
    GetProtocolRequestBroker().Receive(endPoint, message);
}
void Half::PeerDisconnected(EndPoint& endPoint) {
    GetProtocolRequestBroker().PeerDisconnected(endPoint);
    if (mOnLeave) mOnLeave(endPoint);
}
void Half::FaultDetection(EndPoint& endPoint, uint32_t event) {
    GetProtocolRequestBroker().FaultDetection(endPoint, event);
    if (mOnLeave) mOnLeave(endPoint);
}

bool Half::GivesWay(const EndPoint& endPoint) const {
    const uint32_t principal = endPoint.GetPrincipalID();
    return principal == 0 || principal == kGuestID;
}

// ---- Server

Server::Server(const Settings& settings, Database& database)
    : mLobby(settings, database), mGateContext(InstanceControl::CreateContext()),
      mHallContext(InstanceControl::CreateContext()) {
    StreamManager::SetSandboxAccessKey(settings.mAccessKey);
    RC4Encryption::SetDefaultKey(settings.mCipherKey); // refuses an empty one
}

Server::~Server() {
    for (auto& [half, context] : {std::tie(mHall, mHallContext), std::tie(mGate, mGateContext)}) {
        {
            const ContextScope scope(context);
            half.reset();
        }
        InstanceControl::DeleteContext(context);
    }
}

bool Server::Open() { return OpenGate() && OpenHall(); }

bool Server::OpenGate() {
    const ContextScope scope(mGateContext);
    mGate.emplace();
    mGate->Add(MakeRef<GateTicketService>(mLobby));
    return mGate->Open(mLobby.mSettings.mPort);
}

bool Server::OpenHall() {
    const ContextScope scope(mHallContext);
    mHall.emplace();
    mHall->mOnLeave = [this](EndPoint& endPoint) { Leave(endPoint); };
    mHall->GetConnectionManager().RegisterConnectionFilter(
        [this](const Buffer& request, Buffer& answer, EndPoint& endPoint) {
            return Admit(request, answer, endPoint);
        });

    // What the server calls itself.
    const auto makeMessenger = [this](uint8_t id) {
        auto messenger = MakeRef<ClientProtocol>(0);
        messenger->SetProtocolID(id);
        mHall->Add(messenger);
        return messenger;
    };
    mHall->Add(MakeRef<DeliveryService>(mLobby, *makeMessenger(MessageDeliveryProtocol::kID)));
    mHall->Add(MakeRef<ProbeService>(mLobby, *makeMessenger(NATTraversalProtocol::kID)));

    mHall->Add(MakeRef<HallTicketService>(mLobby));
    mHall->Add(MakeRef<ConnectionService>(mLobby));
    mHall->Add(MakeRef<AccountService>(mLobby));
    mHall->Add(MakeRef<RenameService>(mLobby));
    mHall->Add(MakeRef<BandService>(mLobby));
    mHall->Add(MakeRef<BandSearchService>(mLobby));
    mHall->Add(MakeRef<FriendService>(mLobby));
    mHall->Add(MakeRef<MailboxService>(mLobby));
    mHall->Add(MakeRef<ScoreService>(mLobby));
    mHall->Add(MakeRef<LeaderboardService>(mLobby));
    mHall->Add(MakeRef<ConfigService>(mLobby));
    return mHall->Open(mLobby.mSettings.mPort + 1);
}

// Only with a ticket.
bool Server::Admit(const Buffer& request, Buffer& answer, EndPoint& endPoint) {
    const Ref<Ticket> ticket =
        mLobby.mTickets.Redeem(request, answer, endPoint.GetURL().GetInetAddress().GetAddress());
    if (!ticket) return false;
    mLobby.mVisitors.Enter(endPoint, ticket->GetSource());
    mLobby.mBands.DoubtThoseOf(ticket->GetSource());
    return true;
}

void Server::Leave(EndPoint& endPoint) {
    const uint32_t principal = endPoint.GetPrincipalID();
    if (mLobby.mVisitors.Leave(endPoint)) mLobby.mBands.Leave(principal);
}

} // namespace LobbyServer
