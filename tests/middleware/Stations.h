#pragma once

// A world of stations for tests: each is a middleware instance of this process, in stepped time, on a network
// in memory. Nothing waits and no port is taken. One seed always gives one history, so a failure repeats.
//
//     Stations stations(seed);
//     const uint32_t alice = stations.Add(), bob = stations.Add(); // 10.0.0.1 and 10.0.0.2
//     stations.mNetwork.mLoss = 0.2f;
//     stations.At(alice, [&] { ... });                             // runs there
//     EXPECT_TRUE(stations.RunUntil([&] { return ...; }, 5000));
//
// Whatever a test makes at a station must be gone, from there, before the station is.

#include "middleware/runtime/Core.h"
#include "middleware/runtime/Platform.h"
#include "middleware/runtime/Socket.h"

#include "platform/Clock.h"

#include <deque>
#include <functional>
#include <map>
#include <optional>
#include <set>
#include <vector>

class TestNetwork : public Nimbrel::SocketDriver {
public:
    using InetAddress = Nimbrel::InetAddress;

    struct Datagram {
        InetAddress mFrom;
        InetAddress mTo;
        std::vector<uint8_t> mContent;
    };

    explicit TestNetwork(uint32_t seed) : mRandom(seed) {}

    // ---- What happens to datagrams on their way

    float mLoss = 0;      // the share of them that is lost
    uint32_t mDelay = 0;  // in milliseconds
    uint32_t mJitter = 0; // up to that much more, so that some overtake others

    // Sees every datagram that is sent, may change it, and says whether it goes on.
    std::function<bool(Datagram&)> mWatch;

    void Cut(uint32_t station, uint32_t other) { mCut.insert(Cable(AddressOf(station), AddressOf(other))); }
    void Mend(uint32_t station, uint32_t other) { mCut.erase(Cable(AddressOf(station), AddressOf(other))); }

    // Puts a station behind an address translator: others see it at the public address, at a port of the
    // translator's choice, and reach it only after it has sent to them from there.
    void Translate(uint32_t station, uint32_t publicAddress) {
        mTranslators[AddressOf(station)].mAddress = publicAddress;
    }

    // Makes two stations one machine: both are at the first one's address.
    void Share(uint32_t station, uint32_t other) { mSharedAddresses[other] = AddressOf(station); }

    // ---- A peer that sends what it likes, at an address of its own

    void Send(Datagram datagram) {
        if (!mWatch || mWatch(datagram)) Dispatch(std::move(datagram));
    }
    std::optional<Datagram> Receive(const InetAddress& at) {
        Deliver();
        const auto inbox = mInboxes.find(at);
        if (inbox == mInboxes.end() || inbox->second.empty()) return std::nullopt;
        Datagram datagram = std::move(inbox->second.front());
        inbox->second.pop_front();
        return datagram;
    }
    bool Listen(const InetAddress& at) { return mInboxes.try_emplace(at).second; }
    void StopListening(const InetAddress& at) { mInboxes.erase(at); }

    // Changes with every datagram's time, size and way: equal for equal histories.
    uint64_t GetHistory() const { return mHistory; }

    // ---- The stations' side

    static uint32_t AddressOf(uint32_t station) { return 0x0A000000 + station; }

    std::unique_ptr<SocketDriver::Socket> Create() override { return std::make_unique<Socket>(*this); }
    Nimbrel::qVector<Nimbrel::InterfaceInfo> GetInterfaces() override {
        return {{GetCurrentAddress(), 0xFFFFFF00, 0x0A0000FF, false}};
    }

private:
    uint32_t GetCurrentAddress() const {
        const uint32_t station = Nimbrel::InstanceControl::GetCurrentContext();
        const auto shared = mSharedAddresses.find(station);
        return shared != mSharedAddresses.end() ? shared->second : AddressOf(station);
    }

    class Socket : public SocketDriver::Socket {
    public:
        explicit Socket(TestNetwork& network) : mNetwork(network) {}
        ~Socket() override { mNetwork.StopListening(mAddress); }

        bool Bind(uint16_t port) override {
            const InetAddress address(mNetwork.GetCurrentAddress(), port);
            if (!mNetwork.Listen(address)) return false;
            mAddress = address;
            return true;
        }
        Result SendTo(std::span<const uint8_t> datagram, const InetAddress& to) override {
            mNetwork.Send({mAddress, to, {datagram.begin(), datagram.end()}});
            return Success;
        }
        Result RecvFrom(std::span<uint8_t>& datagram, InetAddress& from) override {
            const auto received = mNetwork.Receive(mAddress);
            if (!received) return WouldBlock;
            if (received->mContent.size() > datagram.size()) return Error;
            datagram = datagram.first(received->mContent.size());
            std::copy(received->mContent.begin(), received->mContent.end(), datagram.begin());
            from = received->mFrom;
            return Success;
        }

    private:
        TestNetwork& mNetwork;
        InetAddress mAddress;
    };

    static std::pair<uint32_t, uint32_t> Cable(uint32_t one, uint32_t other) {
        return std::minmax(one, other);
    }

    struct Translator {
        uint32_t mAddress = 0;
        std::vector<InetAddress> mInside;                     // by public port, from kFirstPort on
        std::set<std::pair<uint16_t, InetAddress>> mContacts; // who may answer, by public port
    };
    static constexpr uint16_t kFirstPort = 40000;

    void Dispatch(Datagram datagram) {
        const InetAddress to = datagram.mTo;
        if (to.GetAddress() == InetAddress::kBroadcast) {
            for (const auto& [at, inbox] : mInboxes) {
                if (at.GetPortNumber() == to.GetPortNumber())
                    Dispatch({datagram.mFrom, at, datagram.mContent});
            }
            return;
        }
        const bool cut = mCut.contains(Cable(datagram.mFrom.GetAddress(), to.GetAddress()));
        if (cut || mRandom.GetRealRandomNumber(1) < mLoss || !Translate(datagram)) return;

        const uint32_t jitter = mJitter ? mRandom.GetRandomNumber(mJitter) : 0;
        const Nimbrel::Time arrival = Nimbrel::Time::GetTime() + mDelay + jitter;
        for (const uint64_t fact : {uint64_t(arrival - mStart), Number(datagram.mFrom), Number(datagram.mTo),
                                    uint64_t(datagram.mContent.size())})
            mHistory = (mHistory ^ fact) * 0x100000001B3;
        mUnderWay.emplace(arrival, std::move(datagram));
    }

    static uint64_t Number(const InetAddress& address) {
        return uint64_t(address.GetAddress()) << 16 | address.GetPortNumber();
    }

    // Into the outer world and back; false for what the translator knows nothing of.
    bool Translate(Datagram& datagram) {
        const auto source = mTranslators.find(datagram.mFrom.GetAddress());
        if (source != mTranslators.end()) {
            auto& [address, inside, contacts] = source->second;
            const auto known = std::find(inside.begin(), inside.end(), datagram.mFrom);
            const auto port = uint16_t(kFirstPort + (known - inside.begin()));
            if (known == inside.end()) inside.push_back(datagram.mFrom);
            contacts.emplace(port, datagram.mTo);
            datagram.mFrom = InetAddress(address, port);
        }
        for (const auto& [station, translator] : mTranslators) {
            if (datagram.mTo.GetAddress() == station) return false; // nobody outside can reach that address
            if (datagram.mTo.GetAddress() != translator.mAddress) continue;
            const uint16_t port = datagram.mTo.GetPortNumber();
            if (!translator.mContacts.contains({port, datagram.mFrom})) return false;
            datagram.mTo = translator.mInside[port - kFirstPort];
            return true;
        }
        return true;
    }

    void Deliver() {
        while (!mUnderWay.empty() && mUnderWay.begin()->first <= Nimbrel::Time::GetTime()) {
            Datagram datagram = std::move(mUnderWay.extract(mUnderWay.begin()).mapped());
            const auto inbox = mInboxes.find(datagram.mTo);
            if (inbox != mInboxes.end()) inbox->second.push_back(std::move(datagram));
        }
    }

    Nimbrel::RandomNumberGenerator mRandom;
    const Nimbrel::Time mStart = Nimbrel::Time::GetTime();
    std::set<std::pair<uint32_t, uint32_t>> mCut; // between two addresses
    std::map<uint32_t, Translator> mTranslators;  // by the station's own address
    std::map<uint32_t, uint32_t> mSharedAddresses;
    std::multimap<Nimbrel::Time, Datagram> mUnderWay;
    std::map<InetAddress, std::deque<Datagram>> mInboxes;
    uint64_t mHistory = 0xCBF29CE484222325;
};

class Stations {
    // Some of what the middleware sends depends on the low bits of the time, so every world begins at round
    // ones.
    struct SteppedClock {
        SteppedClock() {
            ClockSetStepped(true);
            constexpr uint32_t kRound = 1 << 16;
            Nimbrel::Platform::Sleep(kRound - uint32_t(Nimbrel::Time::GetTime().GetMilliseconds() % kRound));
        }
        ~SteppedClock() { ClockSetStepped(false); }
    } mClock; // first: the others read the time

public:
    explicit Stations(uint32_t seed = 1) : mNetwork(seed) {
        Nimbrel::Core::s_bUsesThreads = false;
        Nimbrel::Platform::CreateInstance();
        Nimbrel::Platform::SetRandomNumberSeed(seed);
        Nimbrel::SocketDriver::Install(&mNetwork);
    }
    ~Stations() {
        while (!mStations.empty()) Remove(*mStations.begin());
        Nimbrel::SocketDriver::Install(nullptr);
        Nimbrel::Platform::DeleteInstance();
    }

    uint32_t Add() { return *mStations.insert(Nimbrel::InstanceControl::CreateContext()).first; }
    void Remove(uint32_t station) {
        Nimbrel::InstanceControl::DeleteContext(station);
        mStations.erase(station);
    }

    template <class Work> auto At(uint32_t station, Work work) {
        const Nimbrel::ContextScope scope(station);
        return work();
    }

    void Run(uint32_t milliseconds) {
        RunUntil([] { return false; }, milliseconds);
    }
    template <class Condition> bool RunUntil(Condition condition, uint32_t milliseconds) {
        for (; !condition(); milliseconds--) {
            if (milliseconds == 0) return false;
            Nimbrel::Platform::Sleep(1);
            Nimbrel::Scheduler::GlobalSingleThreadDispatch(1);
        }
        return true;
    }

    TestNetwork mNetwork;

private:
    std::set<uint32_t> mStations;
};
