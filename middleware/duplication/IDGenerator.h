#pragma once

// Hands out the numbers of one class's objects, so that no two stations use the same. Its master keeps the
// pool, and every station draws from a range that it was granted; it asks for the next one before that is
// used up.

#include "middleware/duplication/RootDO.h"

namespace Nimbrel {

class IDGenerator : public RootDO {
public:
    static const DOFace kFace;

    struct Range { // from the first up to the last, excluding it
        uint32_t mFirst = 0;
        uint32_t mLast = 0;

        // None if another station has sent what can be no range.
        uint32_t GetSize() const {
            const bool isSound = 0 < mFirst && mFirst <= mLast && mLast <= DOHandle::kLargestID;
            return isSound ? mLast - mFirst : 0;
        }
        static constexpr std::array kNames = {"m_uiFirst", "m_uiLast"};
    };

    // For an object of that class; 0: none in that time. Until its generator is here, the class counts by
    // itself.
    static uint32_t GenerateObjectID(uint32_t classID, uint32_t timeout);

    static void CreateAll();     // for a new session
    static bool AllArePresent(); // those of all classes
    static IDGenerator* Find(uint32_t classID);

    uint32_t GenerateID(uint32_t timeout);
    Range RequestIDRangeFromMaster(uint32_t size); // empty when there are not that many

    void OperationEnd(DOOperation& operation) override;
    bool ApproveEmigration(uint32_t reason) override { return reason != 1; }

    static inline uint32_t s_uiDefaultRequestRangeSize = 256;

private:
    uint32_t GetNextLocalID();
    void RequestLocalIDs();

    Range mPool; // on the master; the others follow, in case that they have to take over
    Range mCurrent, mNext;
    Ref<RMCContext> mRequest;
};

} // namespace Nimbrel
