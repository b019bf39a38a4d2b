#pragma once

// Opens the way to stations behind address translators. Both sides must send first, so the lobby's relay asks
// the other station to probe this one while this one probes it. The answers tell at which port the station is
// really seen, and how far away it is.
//
// A probe is 13 bytes: 0 for a request or 1 for a reply, the sender's connection id at the lobby, and the
// request's time in milliseconds.

#include "middleware/transport/HighLevelStream.h"
#include "middleware/transport/StationProbe.h"

#include <memory>

namespace Nimbrel {

class NATTraversalEngine;

// The way to the lobby's relay, for whoever is connected to it.
class NATRelayInterface {
public:
    virtual ~NATRelayInterface() = default;

    // Asks these stations to probe this one, or the one given.
    virtual void RelayProbeRequest(std::span<const StationURL> stations) = 0;
    virtual void RelayProbeRequest(std::span<const StationURL> stations, const StationURL& target) = 0;

    // Another station has asked to be probed.
    void RequestProbe(const StationURL& station);

private:
    friend NATTraversalEngine;
    NATTraversalEngine* mEngine = nullptr;
};

// Takes part in the lobby's test of what an address translator does.
class NATEchoInterface {
public:
    virtual ~NATEchoInterface() = default;
    virtual void PrepareMessage(const Buffer& received, Buffer& answer, StationURL& to) = 0;
};

// What probing one URL has found.
class URLProbe {
public:
    URLProbe(const StationURL& url, bool needsRelay) : mURL(url), mNeedsRelay(needsRelay) { Prolong(); }

    const StationURL& GetURL() const { return mURL; } // with the port that the station was last seen at
    uint32_t GetPingTime() const { return mPingTime; }
    bool IsFor(const StationURL& url) const; // the port does not matter

    void Prolong();
    void TryAgain(bool needsRelay); // somebody wants to reach a station that has not answered
    bool IsExpired(Time now) const { return now > mExpiry; }

    // The station was heard. The time is that of the request it answers, if it does.
    void Update(const StationURL& from, Time sent);

    // Whether to send it another request.
    bool UpdateIsNeeded(Time now) const;
    void CountProbe() { ++mProbesSent; }

    // True once, for a station that the relay must ask first.
    bool TakeRelayRequest() { return std::exchange(mNeedsRelay, false); }

private:
    StationURL mURL;
    Time mExpiry;
    uint32_t mPingTime = kNoPingTime;
    Time mLastAnswer;
    int mProbesSent = 0;
    bool mNeedsRelay;
};

class NATTraversalEngine : public RootObject {
public:
    // This station's connection id at the lobby. Without one nothing is sent.
    void SetLocalCID(uint32_t id) { mLocalCID = id; }
    uint32_t GetLocalCID() const { return mLocalCID; }

    // The engine works while there is a relay. Each of these refuses a second one.
    bool RegisterRelay(NATRelayInterface& relay);
    bool UnregisterRelay();
    bool RegisterEcho(NATEchoInterface& echo);
    bool UnregisterEcho();

    // False for a station that the relay cannot reach.
    bool PrepareNATTraversal(const StationURL& url);
    bool PrepareNATTraversal(std::span<const StationURL> urls);
    bool AddURLToProbe(const StationURL& url, bool needsRelay);

    // False while the station was not seen anywhere else than where the URL says.
    bool GetUpdatedURL(const StationURL& url, StationURL& updated);
    uint32_t GetURLPingTime(const StationURL& url); // milliseconds, or kNoPingTime

private:
    static constexpr int kPeriod = 500; // milliseconds between two rounds of probes
    enum Msg : uint8_t { kProbeRequest, kProbeReply };

    class NATTraversalStream : public HighLevelStream {
    public:
        explicit NATTraversalStream(NATTraversalEngine& engine)
            : HighLevelStream(kNAT, kStreamID), mEngine(engine) {}
        static constexpr uint8_t kStreamID = 1;

        void DoWork() override { mEngine.Execute(); }

    protected:
        void ReceiveIncomingMsg(const StationURL& from, Buffer& message, uint16_t) override {
            mEngine.ReceiveMessage(from, message);
        }

    private:
        NATTraversalEngine& mEngine;
    };

    void Execute();
    void SendProbe(Msg type, const StationURL& to, Time time);
    void ReceiveMessage(const StationURL& from, Buffer& message);
    URLProbe* FindProbe(const StationURL& url);

    uint32_t mLocalCID = 0;
    std::unique_ptr<NATTraversalStream> mStream;
    qList<URLProbe> mProbes;
    Time mNextRun;
    NATRelayInterface* mRelay = nullptr;
    NATEchoInterface* mEcho = nullptr;
};

} // namespace Nimbrel
