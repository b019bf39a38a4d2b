#pragma once

// Lines that another station, in practice the lobby's server, writes into a log of this one by remote calls.

#include "middleware/duplication/ServerProtocol.h"
#include "middleware/runtime/Log.h"
#include "middleware/runtime/SystemSetting.h"

namespace Nimbrel {

inline constexpr Method<1, Results<>(String)> kLog;

// Serves while it exists; lines for nobody are dropped.
class RemoteLogDeviceServer : public ServerProtocol {
public:
    static constexpr uint8_t kProtocolID = 1;

    explicit RemoteLogDeviceServer(ProtocolRequestBroker& broker);

    void SetLogDevice(Nimbrel::Log* device) { mDevice = device; } // null: none
    void Log(const String& message) {
        if (mDevice) mDevice->Output("%s", message.c_str());
    }

private:
    Nimbrel::Log* mDevice = nullptr;
};

// The other way round: what a request made this station log can go back to whoever sent it.
class LogToClientController {
public:
    class LogDeviceInterface {
    public:
        virtual ~LogDeviceInterface() = default;
        virtual void Accumulate() = 0;
        virtual bool HasAccumulated() const = 0;
        virtual void Send(EndPoint& endPoint) = 0;

        static inline LogDeviceInterface* s_pInstance = nullptr; // null: nothing is collected
    };
    static inline SystemSetting s_ssMaximumLogEntriesPerRMC{"MaximumLogToClientEntries", 10000};

    // Around every request that is served.
    static void Accumulate();
    static void Flush(EndPoint* endPoint);
};

} // namespace Nimbrel
