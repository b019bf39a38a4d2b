#pragma once

// Records that the lobby keeps for a player. The game registers the service and calls nothing of it: only the
// methods' results are known.

#include "middleware/lobby/ServiceClient.h"

namespace Nimbrel {

namespace PersistentStoreProtocol {

inline constexpr uint8_t kID = 24;

inline constexpr Method<1, Results<qVector<String>>()> kMethod1;
inline constexpr Method<2, Results<bool>()> kMethod2;
inline constexpr Method<3, Results<bool>()> kMethod3;
inline constexpr Method<4, Results<bool, Buffer>()> kMethod4;
inline constexpr Method<5, Results<>()> kMethod5;
inline constexpr Method<6, Results<AnyObject>()> kMethod6;
inline constexpr Method<7, Results<qVector<AnyObject>>()> kMethod7;

} // namespace PersistentStoreProtocol

class PersistentStoreClient : public ServiceClient {
public:
    PersistentStoreClient() : ServiceClient(13) {}

private:
    bool RegisterProtocols() override { return RegisterProtocol(mProtocol); }

    const Ref<ClientProtocol> mProtocol = MakeProtocol(PersistentStoreProtocol::kID);
};

} // namespace Nimbrel
