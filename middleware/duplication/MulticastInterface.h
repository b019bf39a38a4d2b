#pragma once

// Sends one message to many stations, where the way to them can do that at less cost. While an instance has
// none, each station gets a message of its own.

#include "middleware/duplication/DuplicatedObject.h"
#include "middleware/runtime/Instance.h"

namespace Nimbrel {

class MulticastInterface {
public:
    static MulticastInterface* GetInstance() { return *s_pMulticastInterface; }
    static inline PseudoGlobalVariable<MulticastInterface*> s_pMulticastInterface{nullptr};

    virtual ~MulticastInterface() = default;

    // The object is what the message is about; the flags are those of EndPoint::_Send.
    virtual void SendToStations(Message& message, const DuplicatedObject::Stations& stations,
                                const DuplicatedObject& object, uint32_t flags) = 0;
};

} // namespace Nimbrel
