#pragma once

// Decides which station masters an object whose master has failed. Every station that has a duplica offers
// itself; the referee waits for better offers, tells the winner, and everybody else once the winner has
// confirmed.

#include "middleware/duplication/RootDO.h"

namespace Nimbrel {

extern DOHandle g_hdoPromotionReferee;

class PromotionReferee : public RootDO {
public:
    static const DOFace kFace;

    struct Election {
        DOHandle mNewMaster; // null: none is known
        uint8_t mNewClock = 0;
    };

    static PromotionReferee* GetInstance(); // null outside of a session

    // True when the answer is there; else the call will bring it, or fail.
    bool InitiateNewMasterElection(RMCContext& call, Election& election, const DuplicatedObject& object,
                                   DOHandle faultyStation);
    static void PrepareCall(RMCContext& call); // to the referee's master, without waiting

    static void ProcessLeavingStation(DOHandle station);
    bool ElectionIsInProgress();

    // ---- Called by other stations. The first argument names who calls.

    Election ElectNewMaster(const Caller& caller, DOHandle object, DOHandle faultyStation,
                            uint8_t currentClock, StationHandle candidate, uint8_t affinity, uint16_t delay);
    void ConfirmElection(const Caller& caller, DOHandle object, DOHandle faultyStation,
                         StationHandle newMaster);
    void DeclinePromotion(const Caller& caller, DOHandle object, DOHandle faultyStation);

    // For the program: how much this station wants an object, from 0 to 255, and how many milliseconds better
    // offers may take; and what the referee makes of an offer.
    static inline void (*s_pfComputeAffinity)(DOHandle object, uint8_t& affinity, int32_t& delay) = nullptr;
    static inline uint32_t (*s_pfValidateAffinity)(DOHandle object, DOHandle candidate,
                                                   uint8_t affinity) = nullptr;

private:
    struct Entry {
        DOHandle mCandidate;
        uint8_t mClock = 0;
        uint8_t mAffinity = 0;
        Time mExpiry;
        Time mDeadline; // none: closed
        bool mIsConfirmed = false;
    };
    using Key = std::pair<DOHandle, DOHandle>; // the object, and the station that failed

    static DOHandle ElectOwnMaster(DOHandle faultyStation);
    void CleanupTable();

    qMap<Key, Entry> mElections;
};

} // namespace Nimbrel
