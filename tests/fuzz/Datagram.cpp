// Datagrams from a station that one is connected with. Whatever else is damaged, they bear the right address,
// signature, session and checksum, so they get past everything that keeps strangers out.
#include "middleware/transport/NATTraversalEngine.h"
#include "middleware/transport/Router.h"
#include "tests/fuzz/driver/Driver.h"
#include "tests/middleware/Party.h"

#include <cstdlib>

using namespace Nimbrel;

namespace {

using Bytes = std::vector<uint8_t>;

// An input is a row of datagrams, each behind its length in two bytes.
std::string Joined(const std::vector<Bytes>& datagrams) {
    std::string input;
    for (const Bytes& datagram : datagrams) {
        input += char(datagram.size());
        input += char(datagram.size() >> 8);
        input.append(datagram.begin(), datagram.end());
    }
    return input;
}

std::vector<Bytes> Split(std::string_view input) {
    std::vector<Bytes> datagrams;
    while (input.size() >= 2) {
        const size_t length = uint8_t(input[0]) | uint8_t(input[1]) << 8;
        const std::string_view datagram = input.substr(2, length);
        datagrams.emplace_back(datagram.begin(), datagram.end());
        input.remove_prefix(2 + datagram.size());
    }
    return datagrams;
}

class Relay : public NATRelayInterface {
    void RelayProbeRequest(std::span<const StationURL>) override {}
    void RelayProbeRequest(std::span<const StationURL>, const StationURL&) override {}
};

// Alice is connected with Bob, and so is Carol.
class World {
public:
    World() {
        mStations.mNetwork.mWatch = [this](const TestNetwork::Datagram& datagram) {
            if (datagram.mFrom == mAlice.GetURL().GetInetAddress()) mSent.push_back(datagram.mContent);
            return true;
        };
        mBob.At([&] {
            (*mBob.mNetwork)->GetNATTraversalEngine().RegisterRelay(mRelay);
            (*mBob.mNetwork)->GetNATTraversalEngine().SetLocalCID(2);
            Router& router = (*mBob.mNetwork)->GetTransport().GetRouter();
            router.EnableRouting(true);
            router.SetTrust([](const InetAddress&) { return true; });
        });
        mCarol.Connect(mBob);
        mAlice.Connect(mBob);
        if (!mStations.RunUntil([&] { return mAlice.mResult && mCarol.mResult; }, 1000)) std::abort();
        mAlice.Send("hello");
        mHonest = mSent.back();
    }
    ~World() {
        mBob.At([&] { (*mBob.mNetwork)->GetNATTraversalEngine().UnregisterRelay(); });
    }

    void Receive(Bytes datagram) {
        MakeRightAgain(datagram);
        mStations.mNetwork.Send({mAlice.GetURL().GetInetAddress(), mBob.GetURL().GetInetAddress(), datagram});
        mStations.Run(2);
    }

    // Whatever Alice has done, the others go on.
    void Check() {
        mStations.Run(50);
        mBob.mReceived.clear();
        mCarol.Send("are you there?");
        if (!mStations.RunUntil([&] { return !mBob.mReceived.empty(); }, 1000)) std::abort();
    }

    std::vector<Bytes> mSent; // by Alice

private:
    void MakeRightAgain(Bytes& datagram) const {
        constexpr size_t kSession = 3, kSequence = 8, kHeader = 10; // the signature is in between
        if (datagram.size() <= kHeader) return;
        datagram[1] = (datagram[1] & 15) | (datagram[0] & 0xF0);
        std::copy_n(&mHonest[kSession], kSequence - kSession, &datagram[kSession]);
        datagram.back() = Buffer::ComputeCheckSum(std::span(datagram).first(datagram.size() - 1), 0);
    }

    Bytes mHonest; // Alice's last packet before the others
    Stations mStations;
    Party mAlice{mStations}, mBob{mStations}, mCarol{mStations};
    Relay mRelay;
};

Bytes Packed(Stream::Type stream, Packet::Type type, const Bytes& payload) {
    auto packet = MakeRef<PacketOut>(nullptr, type, 0, MakeRef<Buffer>(std::span(payload)));
    packet->source = packet->destination = VirtualPort(stream, 1);
    ByteStream datagram;
    packet->Pack(datagram);
    const auto content = datagram.GetBuffer().GetContent();
    return {content.begin(), content.end()};
}

} // namespace

std::vector<std::string> FuzzSeeds() {
    World world;
    std::vector<Bytes> all = world.mSent;
    const Bytes routed = {2, 0, 0, 10, 0x8F, 0x23, 0x11, 0x11, 5, 0, 0, 0, 0, 0, 0, 0, 7, 0x2E};
    all.push_back(Packed(Stream::kRouting, Packet::ROUTE, routed));
    all.push_back(Packed(Stream::kRouting, Packet::DATA, routed));
    all.push_back(Packed(Stream::kNAT, Packet::USER, {0, 7, 0, 0, 0, 1, 2, 3, 4, 5, 6, 7, 8}));
    std::vector<std::string> seeds = {Joined(all)};
    for (const Bytes& datagram : all) seeds.push_back(Joined({datagram, datagram}));
    return seeds;
}

void FuzzRead(const std::string& input) {
    World world;
    for (const Bytes& datagram : Split(input)) world.Receive(datagram);
    world.Check();
}
