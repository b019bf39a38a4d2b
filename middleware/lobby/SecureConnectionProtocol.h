#pragma once

// The service that knows where everybody can be reached.

#include "middleware/duplication/Protocol.h"

namespace Nimbrel {

struct ConnectionData {
    StationURL mURL;
    uint32_t mConnectionID = 0;
};

namespace SecureConnectionProtocol {

inline constexpr uint8_t kID = 11;

// The caller's URLs, then anything else about the caller. Results: whether they were taken, the connection's
// id, and the URL at which the server sees it.
inline constexpr Method<1, Results<qResult, uint32_t, StationURL>(qVector<StationURL>)> kRegister;
inline constexpr Method<4, Results<qResult, uint32_t, StationURL>(qVector<StationURL>, AnyObject)>
    kRegisterEx;

// A connection's id or a principal. Results: whether there is such a station, and where.
inline constexpr Method<2, Results<bool, qVector<ConnectionData>>(uint32_t, uint32_t)> kRequestConnectionData;
inline constexpr Method<3, Results<bool, qVector<StationURL>>(uint32_t, uint32_t)> kRequestURLs;

} // namespace SecureConnectionProtocol

} // namespace Nimbrel
