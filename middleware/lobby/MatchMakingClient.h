#pragma once

// Publishes the games that players host, and finds those of others. A call's results must have a place until
// it is over. Where nothing can come of a call it is not made, and the answer is false.

#include "middleware/lobby/MatchMakingProtocol.h"
#include "middleware/lobby/ServiceClient.h"

namespace Nimbrel {

class MatchMakingClient : public ServiceClient {
public:
    MatchMakingClient() : ServiceClient(12) {}

    // ---- The host's side

    bool RegisterGathering(ProtocolCallContext& call, const AnyGathering& gathering, uint32_t* id) {
        return !gathering.IsEmpty() && Call(call, MatchMakingProtocol::kRegisterGathering, {id}, gathering);
    }
    bool UpdateGathering(ProtocolCallContext& call, const AnyGathering& gathering) {
        return !gathering.IsEmpty() && Call(call, MatchMakingProtocol::kUpdateGathering, {}, gathering);
    }
    bool UnregisterGathering(ProtocolCallContext& call, uint32_t id) {
        return Call(call, MatchMakingProtocol::kUnregisterGathering, {}, id);
    }
    bool LaunchSession(ProtocolCallContext& call, uint32_t id, const String& message) { // others may find it
        return id && Call(call, MatchMakingProtocol::kLaunchSession, {}, id, message);
    }
    bool SetState(ProtocolCallContext& call, uint32_t id, uint32_t state) {
        return id && Call(call, MatchMakingProtocol::kSetState, {}, id, state);
    }

    // ---- The participants'

    bool FindByID(ProtocolCallContext& call, uint32_t id, AnyGathering* gathering) {
        return Call(call, MatchMakingProtocol::kFindBySingleID, {nullptr, gathering}, id);
    }
    bool Participate(ProtocolCallContext& call, uint32_t id, const String& message) {
        return id && Call(call, MatchMakingProtocol::kParticipate, {}, id, message);
    }
    bool CancelParticipation(ProtocolCallContext& call, uint32_t id, const String& message) {
        return id && Call(call, MatchMakingProtocol::kCancelParticipation, {}, id, message);
    }
    bool UpdateSessionHost(ProtocolCallContext& call, uint32_t id) { // this player takes over
        return Call(call, MatchMakingProtocol::kUpdateSessionHost, {}, id);
    }

private:
    template <uint16_t ID, class... R, class... A>
    bool Call(ProtocolCallContext& call, Method<ID, Results<R...>(A...)> method,
              std::type_identity_t<std::tuple<R*...>> results, const std::type_identity_t<A>&... arguments) {
        return mProtocol->Call(call, method, results, arguments...);
    }
    bool RegisterProtocols() override { return RegisterProtocol(mProtocol) && RegisterProtocol(mExtension); }

    const Ref<ClientProtocol> mProtocol = MakeProtocol(MatchMakingProtocol::kID);
    const Ref<ClientProtocol> mExtension = MakeProtocol(MatchMakingProtocolExt::kID);
};

} // namespace Nimbrel
