#include "middleware/lobby/NotificationEventManager.h"

namespace Nimbrel {

NotificationEventManager::NotificationEventManager(Ref<NotificationEventManager> delegate)
    : ServerProtocol(kAnswersUnknown), mDelegate(std::move(delegate)) {
    SetProtocolID(NotificationProtocol::kID);
    Serve(NotificationProtocol::kProcessNotificationEvent,
          &NotificationEventManager::ProcessNotificationEvent);
}

Ref<Protocol> NotificationEventManager::Clone() const {
    return MakeRef<NotificationEventManager>(const_cast<NotificationEventManager*>(this));
}

void NotificationEventManager::RegisterHandler(uint32_t key, Handler handler) {
    mHandlers.insert_or_assign(key, std::move(handler));
}

void NotificationEventManager::ProcessNotificationEvent(const NotificationEvent& event) {
    if (mDelegate) return mDelegate->ProcessNotificationEvent(event);
    for (const auto& [key, handler] : mHandlers) handler(event);
}

} // namespace Nimbrel
