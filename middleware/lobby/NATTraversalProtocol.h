#pragma once

// How the lobby helps stations behind address translators to reach each other: one asks it to have others
// probe its address, and the lobby passes that on to each of them.

#include "middleware/duplication/Protocol.h"

namespace Nimbrel::NATTraversalProtocol {

inline constexpr uint8_t kID = 3;

inline constexpr Method<1, Results<>(qVector<StationURL>)> kRequestProbeInitiation; // by these stations
inline constexpr Method<2, Results<>(StationURL)> kInitiateProbe;                   // of this address
inline constexpr Method<3, Results<>(qVector<StationURL>, StationURL)>
    kRequestProbeInitiationExt; // of another address than the caller's

} // namespace Nimbrel::NATTraversalProtocol
