#pragma once

// Takes what the lobby tells the player without being asked, and passes it on to whoever is interested.

#include "middleware/duplication/ServerProtocol.h"
#include "middleware/lobby/NotificationProtocol.h"

#include <functional>

namespace Nimbrel {

class NotificationEventManager : public ServerProtocol {
public:
    using Handler = std::function<void(const NotificationEvent&)>;

    // With a delegate, that one's handlers are asked.
    explicit NotificationEventManager(Ref<NotificationEventManager> delegate = nullptr);
    Ref<Protocol> Clone() const override;

    void RegisterHandler(uint32_t key, Handler handler); // called in the order of their keys
    void UnregisterHandler(uint32_t key) { mHandlers.erase(key); }

    void ProcessNotificationEvent(const NotificationEvent& event);

private:
    const Ref<NotificationEventManager> mDelegate;
    qMap<uint32_t, Handler> mHandlers;
};

} // namespace Nimbrel
