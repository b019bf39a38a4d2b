#pragma once

// The root of one middleware instance: its scheduler, its calls in progress and its components. It lives as
// long as anybody holds it; the network, the lobby's services and the facade each do.
//
//     class Network { Core::Reference mCore; ... };

#include "middleware/runtime/CallContext.h"
#include "middleware/runtime/Instance.h"
#include "middleware/runtime/Scheduler.h"
#include "middleware/runtime/SystemSetting.h"

namespace Nimbrel {

class Core : public RootObject, public PseudoSingleton<Core> {
public:
    // False in the game, which dispatches the middleware on a thread of its own. Set it before the first
    // core.
    static inline std::atomic<bool> s_bUsesThreads = true;

    // How texts travel: 1 is UTF-8.
    static inline SystemSetting s_oConnectionEncoding{"ConnectionEncoding", 1};

    // Each acquisition needs a release, in the same instance context.
    static Core& AcquireInstance();
    static void ReleaseInstance();

    class Reference {
    public:
        Reference() { AcquireInstance(); }
        ~Reference() {
            ContextScope scope(mContext);
            ReleaseInstance();
        }
        Reference(const Reference&) = delete;
        Reference& operator=(const Reference&) = delete;

    private:
        uint32_t mContext = InstanceControl::GetCurrentContext();
    };

    Scheduler& GetScheduler() { return mScheduler; }
    CallContextRegister& GetCallContextRegister() { return *mCallContextRegister; }
    SystemComponentGroup& GetSystemComponents() { return *mComponents; } // with a group for each layer

private:
    Core();
    ~Core();
    void WindDown();

    int mUsers = 1;
    Scheduler mScheduler;
    Ref<CallContextRegister> mCallContextRegister = MakeRef<CallContextRegister>();
    Ref<SystemComponentGroup> mComponents = MakeRef<SystemComponentGroup>("System Components");
    Ref<SystemComponentGroup> mCoreGroup = MakeRef<SystemComponentGroup>("Core");
};

// Who the middleware acts for on this thread: the principal and the connection whose message it is handling.
// Scopes nest; outside of any both are 0.
class SecurityContext {
public:
    SecurityContext(uint32_t principal, uint32_t connection);
    ~SecurityContext();
    SecurityContext(const SecurityContext&) = delete;
    SecurityContext& operator=(const SecurityContext&) = delete;

    static uint32_t GetCurrentPID();
    static uint32_t GetCurrentCID();

private:
    uint32_t mPrincipal;
    uint32_t mConnection;
    const SecurityContext* mOuter;
};

} // namespace Nimbrel
