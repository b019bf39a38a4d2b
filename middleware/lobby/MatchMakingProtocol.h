#pragma once

// The service that knows which games are open to whom. Of methods that nobody calls, only the results are
// known.

#include "middleware/duplication/Protocol.h"
#include "middleware/lobby/Gathering.h"

namespace Nimbrel {

struct Invitation {
    uint32_t mField1 = 0;
    uint32_t mField2 = 0;
    String mField3;
};

struct ParticipantDetails {
    uint32_t mField1 = 0;
    String mField2;
    String mField3;
};

struct GatheringStats {
    uint32_t mField1 = 0;
    uint32_t mField2 = 0;
    qVector<float> mField3;
};

struct GatheringURLs {
    uint32_t mField1 = 0;
    qVector<StationURL> mURLs;
};

struct DeletionEntry {
    uint32_t mField1 = 0;
    uint32_t mField2 = 0;
    uint32_t mField3 = 0;
};

namespace MatchMakingProtocol {

inline constexpr uint8_t kID = 21;

inline constexpr Method<1, Results<uint32_t>(AnyGathering)> kRegisterGathering; // the id that it was given
inline constexpr Method<4, Results<bool>(AnyGathering)> kUpdateGathering;

// The others name a gathering by its id. A text is for the other participants.
inline constexpr Method<2, Results<bool>(uint32_t)> kUnregisterGathering;
inline constexpr Method<11, Results<bool>(uint32_t, String)> kParticipate;
inline constexpr Method<12, Results<bool>(uint32_t, String)> kCancelParticipation;
inline constexpr Method<21, Results<bool, AnyGathering>(uint32_t)> kFindBySingleID;
inline constexpr Method<26, Results<bool>(uint32_t, String)> kLaunchSession;
inline constexpr Method<30, Results<bool>(uint32_t, uint32_t)> kSetState;
inline constexpr Method<40, Results<>(uint32_t)> kUpdateSessionHost; // the caller becomes the host

inline constexpr Method<3, Results<bool>()> kMethod3;
inline constexpr Method<5, Results<bool>()> kMethod5;
inline constexpr Method<6, Results<bool>()> kMethod6;
inline constexpr Method<7, Results<bool>()> kMethod7;
inline constexpr Method<8, Results<bool>()> kMethod8;
inline constexpr Method<9, Results<qVector<Invitation>>()> kMethod9;
inline constexpr Method<10, Results<qVector<Invitation>>()> kMethod10;
inline constexpr Method<13, Results<qVector<uint32_t>>()> kMethod13;
inline constexpr Method<14, Results<bool>()> kMethod14;
inline constexpr Method<15, Results<qVector<ParticipantDetails>>()> kMethod15;
inline constexpr Method<16, Results<qVector<StationURL>>()> kMethod16;
inline constexpr Method<17, Results<qVector<AnyGathering>>()> kMethod17;
inline constexpr Method<18, Results<qVector<AnyGathering>>()> kMethod18;
inline constexpr Method<19, Results<qVector<AnyGathering>>()> kMethod19;
inline constexpr Method<20, Results<qVector<AnyGathering>>()> kMethod20;
inline constexpr Method<22, Results<qVector<AnyGathering>>()> kMethod22;
inline constexpr Method<23, Results<qVector<AnyGathering>>()> kMethod23;
inline constexpr Method<24, Results<qVector<AnyGathering>>()> kMethod24;
inline constexpr Method<25, Results<qVector<AnyGathering>>()> kMethod25;
inline constexpr Method<27, Results<bool>()> kMethod27;
inline constexpr Method<28, Results<bool, String>()> kMethod28;
inline constexpr Method<29, Results<bool, uint32_t>()> kMethod29;
inline constexpr Method<31, Results<bool>()> kMethod31;
inline constexpr Method<32, Results<bool, qVector<GatheringStats>>()> kMethod32;
inline constexpr Method<33, Results<bool>()> kMethod33;
inline constexpr Method<34, Results<bool, qVector<DeletionEntry>>()> kMethod34;
inline constexpr Method<35, Results<bool>()> kMethod35;
inline constexpr Method<36, Results<bool>()> kMethod36;
inline constexpr Method<37, Results<qVector<AnyGathering>>()> kMethod37;
inline constexpr Method<38, Results<>()> kMethod38;
inline constexpr Method<39, Results<>()> kMethod39;
inline constexpr Method<41, Results<qVector<StationURL>>()> kMethod41;

} // namespace MatchMakingProtocol

namespace MatchMakingProtocolExt {

inline constexpr uint8_t kID = 50;

inline constexpr Method<1, Results<bool>()> kMethod1;
inline constexpr Method<2, Results<qVector<uint32_t>>()> kMethod2;
inline constexpr Method<3, Results<qVector<ParticipantDetails>>()> kMethod3;
inline constexpr Method<4, Results<qVector<GatheringURLs>>()> kMethod4;
inline constexpr Method<5, Results<String>()> kMethod5;
inline constexpr Method<6, Results<>()> kMethod6;

} // namespace MatchMakingProtocolExt

} // namespace Nimbrel
