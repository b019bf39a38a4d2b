#pragma once

// A group of stations that share objects, as an object that all of them have. Whoever creates the session
// masters it, until another station has to.
//
//     Session::CreateSession("Friday", true); // this station alone, for now
//     Session::JoinSessionImpl(call, urls);   // or with others

#include "middleware/duplication/RootDO.h"
#include "middleware/transport/SessionDiscoveryTable.h"

#include <span>

namespace Nimbrel {

extern DOHandle g_hdoSession; // the one that there is

class Session : public RootDO {
public:
    static const DOFace kFace;

    static Session* GetInstance(); // null outside of a session
    enum Role : uint8_t { kNone, kMaster, kDuplica };
    static Role GetRole();

    // ---- Coming in

    static bool CreateSession(const char* name, bool listen);
    static bool JoinSessionImpl(CallContext& call,
                                std::span<const StationURL> urls); // false when it cannot begin
    static bool JoinSessionImpl(std::span<const StationURL> urls); // waits for the end
    static bool JoinIsAllowed();

    // Each makes one of the program's own well-known objects, for a session that is created here. They must
    // outlive every facade.
    static void RegisterWellKnownDOsFactory(void (*factory)());
    static void UnregisterWellKnownDOsFactory(void (*factory)());

    static inline bool s_bUseDynamicPort = false;             // does without the well-known port, if need be
    static inline bool s_bMasterSignalsFaultsToAll = false;   // a fault that the master sees is everybody's
    static inline int64_t s_tiJoinDenialDelayOnPromotion = 0; // milliseconds
    static Time
    GetPromotionTime(); // when this station became the master of somebody else's session; 0: never

    // ---- What all stations know of it

    enum SystemState : uint8_t { kRunning = 0, kTerminating = 3 };
    SystemState GetSystemState() const { return SystemState(mState.mState); }
    void SetSystemState(SystemState state);
    static SystemState GetPersistantState(); // of the latest session, also when its object is gone

    const String& GetName() const { return mInfo.mName.mText; }
    uint32_t GetSessionID() const { return mInfo.mSessionID; }

    // ---- Called by other stations

    qVector<StationURL> RetrieveURLs(StationHandle station);
    bool SynchronizeTermination(StationHandle station); // whether it may leave now

    // ---- How others on the local network find it

    static SessionDescription& GetLocalSessionDescription();
    static void InitStaticSessionDescription();
    void InitSessionDescription(bool withPort);
    void UpdateSessionDiscoverySessionDescription();

    void OperationBegin(DOOperation& operation) override;
    void OperationEnd(DOOperation& operation) override;

private:
    struct SharedSessionDescription {
        Text<1024> mAttributes;
        Text<128> mDiscoveryContext, mDiscoveryType;
    };
    struct SessionInfo {
        DOHandle mRootMulticastGroup;
        Text<128> mName;
        uint32_t mSessionID = 0;
    };
    struct SessionState {
        uint8_t mState = kRunning;
    };
    struct UserDefinedState {
        uint32_t mState = 0; // for the program's own use; this one has none
    };

    static bool CompleteCreation();
    void PullSharedSessionDescription();
    void PushSharedSessionDescription() const;

    SharedSessionDescription mDescription;
    SessionInfo mInfo;
    SessionState mState;
    UserDefinedState mUserDefinedState;

    // ---- On the master alone
    qVector<DOHandle> mMayTerminate; // stations that leave before this one
    DOHandle mDepartingMaster;       // the master before, until it is gone
    DOHandle mTerminatingMaster;     // this station or the next, likewise
};

} // namespace Nimbrel
