#pragma once

// Finds sessions on the local network: a broadcast question, which every station that masters a session
// answers with its description. A message is
//
//     1 (4), probe id 4                         a question
//     2 (4), probe id 4, session description    the answer
//
// followed by its MD5 digest, and all of it enciphered with a key that every station has. That keeps out
// other programs and damage, nobody else: an answer is as good as its sender.

#include "middleware/runtime/Checksum.h"
#include "middleware/runtime/RC4Encryption.h"
#include "middleware/transport/HighLevelStream.h"
#include "middleware/transport/Network.h"
#include "middleware/transport/SessionDiscoveryTable.h"

#include <memory>

namespace Nimbrel {

class LANSessionDiscovery : public SessionDiscoveryProtocol {
public:
    static inline uint16_t s_ui16DefaultPort = 9100;
    static inline bool s_bEnabled = true; // whether to listen at all
    static inline const char* s_broadcastAddress = "255.255.255.255";
    static inline bool s_bLetDuplicasRespond = false; // also stations that do not master their session answer

    // The text that the key is made of, for every discovery made from now on. Stations need the same one.
    static void SetDiscoveryKey(std::string_view text);

    LANSessionDiscovery();
    ~LANSessionDiscovery() override;

    const char* GetType() const override { return "LAN"; }
    void ProbeSessions() override;
    void GatherProbeResults() override {} // they come by themselves

    void Create(SessionDescription&) override {} // stations answer by themselves
    void UpdateDescription(SessionDescription&) override { TryListenOnWellKnown(); }
    void Delete(SessionDescription&) override {}
    void TearDown() override {}

    bool ReceiveMessage(const Buffer& message, const StationURL& from) override;

    // The port may have been taken when the discovery began, and be free now.
    bool TryListenOnWellKnown();
    uint16_t GetPort() const { return mPort; } // 0: does not listen

private:
    enum MessageType : uint32_t { kProbeRequest = 1, kProbeResponse = 2 };

    class DiscoveryStream : public HighLevelStream {
    public:
        explicit DiscoveryStream(LANSessionDiscovery& discovery)
            : HighLevelStream(kSessionDiscovery, kStreamID), mDiscovery(discovery) {}
        static constexpr uint8_t kStreamID = 1;

    protected:
        void ReceiveIncomingMsg(const StationURL& from, Buffer& message, uint16_t) override {
            mDiscovery.ReceiveMessage(message, from);
        }

    private:
        LANSessionDiscovery& mDiscovery;
    };

    bool StartListen(uint16_t port);
    void StopListen();
    void SendMessage(ByteStream& message, const InetAddress& to);
    void ProcessProbeRequest(uint32_t probeID, const StationURL& from);
    void ProcessProbeResponse(ByteStream& message, const StationURL& from);

    Network::Reference mNetwork;
    RC4Encryption mCipher;
    MD5Checksum mDigest;
    std::unique_ptr<DiscoveryStream> mStream;
    uint16_t mPort = 0;
    uint32_t mProbeID = 0; // of the latest question: answers to others come too late
};

} // namespace Nimbrel
