#pragma once

// A lobby for tests of its clients: a door and two halls behind it, stations that know some accounts and do
// just what a login needs.
//
//     TestLobby lobby(stations);
//     lobby.mAccounts["ann"] = {1000, "secret"};
//     backEnd.LoginImpl(call, lobby.As("ann", "secret"), &credentials);

#include "middleware/duplication/ServerProtocol.h"
#include "middleware/lobby/BackEndServices.h"
#include "middleware/lobby/KerberosAuthentication.h"
#include "middleware/lobby/LobbyResult.h"
#include "middleware/lobby/SecureConnectionProtocol.h"
#include "middleware/lobby/StreamManager.h"
#include "middleware/lobby/TicketGrantingProtocol.h"
#include "tests/middleware/Stations.h"

namespace Nimbrel {

class TestLobby {
public:
    static constexpr uint16_t kPort = 9200;
    static constexpr uint32_t kPrincipal = 2;

    explicit TestLobby(Stations& stations)
        : mStations(stations), mDoorStation(stations.Add()), mHallStation(stations.Add()),
          mOtherHallStation(stations.Add()) {
        stations.At(mDoorStation, [&] {
            mDoor.emplace();
            mDoor->Add(MakeRef<TicketService>(*this));
        });
        mHallURL = Open(mHallStation, mHall);
        mOtherHallURL = Open(mOtherHallStation, mOtherHall);
    }
    ~TestLobby() {
        mStations.At(mOtherHallStation, [&] { mOtherHall.reset(); });
        mStations.At(mHallStation, [&] { mHall.reset(); });
        mStations.At(mDoorStation, [&] { mDoor.reset(); });
    }

    HostCredentials As(String name, String password) const {
        return {AddressOf(mDoorStation), kPort, std::move(name), std::move(password)};
    }

    // A principal's own key.
    Key KeyOf(uint32_t principal) const {
        for (const auto& [name, account] : mAccounts)
            if (account.mID == principal) return MD5KeyDerivation::CreateKey(principal, account.mPassword);
        return mHallKey;
    }

    // ---- What a test may change

    struct Account {
        uint32_t mID = 0;
        String mPassword;
    };
    std::map<String, Account> mAccounts;
    StationURL mHallURL, mOtherHallURL;
    qList<uint8_t> mOtherProtocols; // for which the other hall is; none: nobody goes there
    uint32_t mTicketTarget = 0;     // for whom tickets are; 0: for whom they were asked
    qResult mRegistrationResult = qResult::kSuccess;
    bool mIsAsleep = false; // hears calls, and answers them when it wakes up

    // ---- What has happened

    int mTickets = 0;
    std::map<uint32_t, qVector<StationURL>> mRegistered; // by connection
    AnyObject mCustomData;                               // of the last registration

    // One of its stations.
    class Server : public StreamManager {
    public:
        Server() : StreamManager(Stream::kSQSecure, nullptr) {
            Initialize(kPort, 1, kAcceptsConnections | kInsists);
        }
        void Add(Ref<ServerProtocol> service) {
            GetProtocolRequestBroker().RegisterProtocol(*service);
            mServices.push_back(std::move(service));
        }

        void Receive(EndPoint& endPoint, Buffer& message) override {
            if (!mAnswer || !mAnswer(endPoint, message))
                GetProtocolRequestBroker().Receive(endPoint, message);
        }
        void PeerDisconnected(EndPoint&) override { mLeft++; }
        void FaultDetection(EndPoint&, uint32_t) override { mLost++; }

        // Answers a request itself, or leaves it to the services.
        std::function<bool(EndPoint&, Buffer&)> mAnswer;

        int mLeft = 0, mLost = 0; // players, with and without a word

    private:
        std::vector<Ref<ServerProtocol>> mServices;
    };

    Stations& mStations;
    const uint32_t mDoorStation, mHallStation, mOtherHallStation;
    std::optional<Server> mDoor, mHall, mOtherHall;

private:
    static String AddressOf(uint32_t station) {
        return InetAddress(TestNetwork::AddressOf(station), 0).GetAddressText();
    }

    StationURL Open(uint32_t station, std::optional<Server>& hall) {
        mStations.At(station, [&] {
            hall.emplace();
            hall->Add(MakeRef<TicketService>(*this));
            hall->Add(MakeRef<ConnectionService>(*this));
            hall->GetConnectionManager().RegisterConnectionFilter(
                [this](const Buffer& request, Buffer& reply, EndPoint& endPoint) {
                    return LetIn(request, reply, endPoint);
                });
        });
        return StationURL(Format("prudps:/address=%s;port=%d;stream=3;sid=1;PID=%u;CID=1",
                                 AddressOf(station).c_str(), kPort, kPrincipal));
    }

    bool LetIn(const Buffer& request, Buffer& reply, EndPoint& endPoint) {
        uint32_t connection = 0;
        const auto ticket = KerberosAuthentication::ValidateConnectionRequest(
            request, reply, KerberosEncryption(mHallKey), kPrincipal, connection);
        if (!ticket) return false;
        endPoint.SetPrincipalID(ticket->GetSource());
        endPoint.SetConnectionID(++mConnections);
        return true;
    }

    class Service : public ServerProtocol {
    public:
        Service(TestLobby& lobby, uint8_t id) : mLobby(lobby) { SetProtocolID(id); }

    protected:
        void WaitForTheLobby() {
            if (mLobby.mIsAsleep) GetCurrentOperation()->Postpone(1000);
        }
        TestLobby& mLobby;
    };

    class TicketService : public Service {
    public:
        explicit TicketService(TestLobby& lobby) : Service(lobby, TicketGrantingProtocol::kID) {
            Serve(TicketGrantingProtocol::kLogin, &TicketService::Login);
            Serve(TicketGrantingProtocol::kRequestTicket, &TicketService::RequestTicket);
            Serve(TicketGrantingProtocol::kGetPID, &TicketService::GetPID);
        }

    private:
        std::tuple<qResult, uint32_t, Buffer, SQConnectionData, String> Login(const String& name) {
            WaitForTheLobby();
            const auto account = mLobby.mAccounts.find(name);
            if (account == mLobby.mAccounts.end()) return {kInvalidUsername, 0, Buffer(), {}, ""};
            const auto& [id, password] = account->second;
            SQConnectionData data{mLobby.mHallURL, mLobby.mOtherProtocols, {}};
            if (!mLobby.mOtherProtocols.empty()) data.mSpecialProtocolsURL = mLobby.mOtherHallURL;
            Buffer response;
            KerberosEncryption::Encrypt(Buffer(), response, MD5KeyDerivation::CreateKey(id, password));
            return {qResult::kSuccess, id, response, data, "welcome " + name};
        }

        std::tuple<qResult, Buffer> RequestTicket(uint32_t source, uint32_t target) {
            mLobby.mTickets++;
            const Key session(std::array<uint8_t, 16>{uint8_t(mLobby.mTickets), 1, 2, 3});
            const Buffer ticket = Ticket::Seal(source, session, mLobby.KeyOf(target));
            const uint32_t named = mLobby.mTicketTarget ? mLobby.mTicketTarget : target;
            return {qResult::kSuccess, Ticket::MakeResponse(ticket, named, session, mLobby.KeyOf(source))};
        }

        uint32_t GetPID(const String& name) {
            WaitForTheLobby();
            return mLobby.mAccounts[name].mID;
        }
    };

    class ConnectionService : public Service {
    public:
        explicit ConnectionService(TestLobby& lobby) : Service(lobby, SecureConnectionProtocol::kID) {
            Serve(SecureConnectionProtocol::kRegister, &ConnectionService::Register);
            Serve(SecureConnectionProtocol::kRegisterEx, &ConnectionService::RegisterEx);
            Serve(SecureConnectionProtocol::kRequestConnectionData,
                  &ConnectionService::RequestConnectionData);
        }

    private:
        std::tuple<qResult, uint32_t, StationURL> Register(const qVector<StationURL>& urls) {
            return RegisterEx(urls, {});
        }
        std::tuple<qResult, uint32_t, StationURL> RegisterEx(const qVector<StationURL>& urls,
                                                             const AnyObject& customData) {
            mLobby.mRegistered[GetCallerCID()] = urls;
            mLobby.mCustomData = customData;
            return {mLobby.mRegistrationResult, GetCallerCID(), GetIncomingConnection()->GetURL()};
        }
        std::tuple<bool, qVector<ConnectionData>> RequestConnectionData(uint32_t connection, uint32_t) {
            const auto station = mLobby.mRegistered.find(connection);
            if (station == mLobby.mRegistered.end()) return {false, {}};
            return {true, {{station->second.front(), connection}}};
        }
    };

    const Key mHallKey = MD5KeyDerivation::CreateKey(kPrincipal, "hall");
    uint32_t mConnections = 100;
};

} // namespace Nimbrel
