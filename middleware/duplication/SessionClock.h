#pragma once

// One time for all stations of a session, in milliseconds. Its master's clock is the measure; the others ask
// for it again and again, and take half of each question's round trip into account.
//
//     const Time now = SessionClock::GetTime(); // 0: there is no session; 1: not known yet

#include "middleware/duplication/RootDO.h"
#include "middleware/runtime/SystemComponent.h"
#include "middleware/runtime/Time.h"

namespace Nimbrel {

// The time of this station alone, on which the session's is built.
class LocalClock {
public:
    static Time GetTime();
    static void SetStart(Time start); // of the current instance
};

// A stopwatch.
class Chrono : public RootObject {
public:
    bool Start();   // false while it runs
    int32_t Stop(); // -1 unless it runs
    int32_t Elapsed() const;

private:
    Time mStart;
    int32_t mAccumulated = 0;
    bool mIsRunning = false;
};

extern DOHandle g_hdoSessionClock;

class SessionClock : public RootDO {
public:
    static const DOFace kFace;

    static Time GetTime();
    static SessionClock* GetInstance(); // null outside of a session
    static bool IsInitializedOrDisabled();

    static inline bool s_bEnabled = true;
    static inline bool s_bAdjustForStationLatency = false;
    static inline int32_t s_tiPulseDelay = 2000;        // milliseconds between questions, after the first few
    static bool SetMinimumNbSyncPulse(uint32_t pulses); // until the clock is good enough
    static bool SetSyncPulseSampleSize(uint32_t samples); // how slowly it follows afterwards

    static void CreateWellKnownSessionClock(); // for a new session

    ~SessionClock() override;
    void StartTheTime();
    void SetTime(Time time);
    bool SetRealTimeRatio(float ratio); // how fast session time runs; it goes on without a jump

    void OperationEnd(DOOperation& operation) override;

private:
    // ---- Called by other stations
    void AdjustTime(int64_t milliseconds);
    void SyncRequest(const Caller& caller, uint64_t requestTime);
    void SyncResponse(const Caller& caller, uint64_t requestTime, uint64_t masterTime, int32_t masterDelay);

    Time Now() const;
    Time ScaledLocalTime() const;
    void Synchronize(int64_t offset, float weight);
    void StartSyncPulse();
    void StopSyncPulse();
    void SendSyncRequest();

    static inline uint32_t s_uiMinNbSyncPulse = 10;
    static inline uint32_t s_uiSyncPulseSampleSize = 10;

    double mAverageOffset = 0; // between session time and local time
    float mTotalWeight = 0;
    bool mIsSynchronized = false;
    bool mIsInitialized = false;
    float mRealTimeRatio = 1;
    uint32_t mPulseCount = 0;
    Time mRequestTime;
    Ref<Job> mPulseJob;
};

// Ready once the clock is.
class SessionClockExtension : public SystemComponent {
public:
    SessionClockExtension();
    ~SessionClockExtension() override;

protected:
    bool BeginInitialization() override { return SessionClock::IsInitializedOrDisabled(); }
    bool EndInitialization() override { return SessionClock::IsInitializedOrDisabled(); }
};

} // namespace Nimbrel
