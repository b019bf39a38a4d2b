#pragma once

// A connection of the reliable datagram protocol.
//
//     caller                                  listener
//     SYN                              ->     answered by its stream, which remembers nothing
//                                      <-     SYN, with the signature that the caller must use
//     CONNECT, signed, with a request  ->     its event handler decides; only now is there an end point
//                                      <-     CONNECT, with the answer
//
// Then the caller is Connected, and the listener's peer is. Either may send, and the listener may connect
// back over the same end point. All of it happens under the network lock.

#include "middleware/transport/EndPoint.h"
#include "middleware/transport/PacketDispatchQueue.h"
#include "middleware/transport/SlidingWindow.h"
#include "middleware/transport/TransportPerfCounters.h"

namespace Nimbrel {

class PRUDPStream;

class PRUDPEndPoint : public EndPoint {
public:
    static constexpr uint32_t kLongestPayload = 963;     // of one packet, in bytes
    static constexpr uint32_t kLongestMessage = 1 << 20; // in any number of packets

    PRUDPEndPoint(PRUDPStream& stream, const StationURL& url, uint16_t localPort);
    ~PRUDPEndPoint() override;

    _ConnectionState GetConnectionState() const override { return mState; }
    void SetConnectionState(_ConnectionState state) override;
    bool PeerIsConnected() const override { return mPeerIsConnected; }
    void SetPeerConnected() override { mPeerIsConnected = true; }
    void SetPeerDisconnected() override { mPeerIsConnected = false; }

    qResult _Connect(Ref<Buffer> request, Ref<Buffer> reply, Callback callback, uint32_t timeout) override;
    qResult _Disconnect(Callback callback, uint32_t timeout) override;
    qResult _Send(Ref<Buffer> message, uint32_t options) override;

    uint32_t GetKeepAliveTimeout() const override { return mKeepAliveTimeout; }
    void SetKeepAliveTimeout(uint32_t timeout) override;
    uint32_t GetMaxSilenceTime() const override { return mMaxSilenceTime; }
    void SetMaxSilenceTime(uint32_t time) override { mMaxSilenceTime = time; }
    uint32_t GetRTT() const override { return mRTT.GetLastSample(); }
    uint32_t GetRTTAverage() const override { return mRTT.GetAverage(); }
    void SignalFaultEvent(uint32_t event, bool now) override;

    // ---- For the stream

    uint32_t GetSignatureForPeer() const { return mSignatureForPeer; } // what the peer's packets must bear
    bool CanBeginWith(const PacketIn& request) const; // a connection would come of it, if the peer is let in
    // Whether the peer's connection may end for another one's; and how little is lost with it: those that say
    // nothing go first, and then the oldest.
    bool GivesWay() const;
    std::pair<bool, Time> GetClaim() const { return {!IsMute(), mConversation.start}; }
    void ServiceIncomingPacket(PacketIn& packet);
    void ServiceTimeout(PacketOut& packet);
    void CancelTimeouts();

private:
    // What both sides count and know of each other. It starts again with every new connection.
    struct Conversation {
        explicit Conversation(const StreamSettings& settings)
            : sent(settings.windowSize, settings.patience) {}

        SlidingWindow sent;
        PacketDispatchQueue received;
        SequenceId nextUnreliable, expectedUnreliable;
        uint32_t peerSignature = 0; // what this side signs its packets with
        uint8_t peerSessionID = 0;  // 0: not known yet
        Time start = Time::GetTime();
        bool hasHeard = false; // a message

        Ref<Buffer> message; // whose fragments are arriving
        uint8_t expectedFragment = 1;
        bool isBroken = false; // a fragment was missing: what is left of the message is thrown away
    };

    PRUDPStream& GetPRUDPStream() const;
    const StreamSettings& GetSettings() const;

    // ---- Connecting, and watching the peer
    void BeginAfresh();
    void WaitWhile(_ConnectionState state, uint32_t timeout);
    void ProcessFaultEvent(uint32_t event);
    bool HasPings() const { return mKeepAliveTimeout != 0 && mKeepAliveTimeout != Time::kForever; }
    void StartPing();
    void StopPing();
    void TimeToPing();

    // ---- Receiving
    bool BelongsToSession(const PacketIn& packet);
    void ProcessSynAnswer(const PacketIn& answer);
    void ProcessAnswer(const PacketIn& answer);
    void PeerArrives(const PacketIn& request);
    void PeerLeaves();
    bool IsMute() const; // the peer: it has had time to say something
    void Acknowledge(const PacketIn& packet);
    bool PacketAcknowledged(const PacketIn& answer);
    void DispatchUnreliable(const PacketIn& packet);
    void DispatchReliable();
    Ref<Buffer> Defrag(const PacketIn& packet);
    void Deliver(Buffer& message);

    // ---- Sending
    static uint8_t FragmentAfter(uint8_t id) { return id == 255 ? 1 : id + 1; } // 0 ends a message
    bool SendData(Ref<Buffer> payload, uint8_t fragmentID, uint32_t options);
    bool Send(PacketOut& packet);
    void SendNextReliable();
    void SendReliable(PacketOut& packet);
    void GiveUp(const PacketOut& packet);
    void Count(TransportPerfCounterType counter, int amount = 1);

    const uint16_t mLocalPort;
    const uint32_t mSignatureForPeer;
    uint8_t mSessionID = 0;
    std::atomic<_ConnectionState> mState = NotConnected; // others wait for it
    bool mPeerIsConnected = false;
    Conversation mConversation;
    RTT mRTT;

    // The pending connect or disconnect.
    Ref<PacketOut> mSyn; // until it is answered
    Ref<Buffer> mRequest, mReply;
    Callback mCallback;

    Ref<Buffer> mAnswer; // to the peer's request, for when it asks again

    Ref<PacketOut> mPing;
    uint32_t mKeepAliveTimeout, mMaxSilenceTime;
    uint32_t mPendingFault = 0;
    Time mLastSendTime; // of a new reliable packet
    Time mLastReceiveTime = Time::GetTime();
};

} // namespace Nimbrel
