#pragma once

// Lets a station go: it takes its object out of the store, waits until nobody uses that any more and all that
// the station had sent is processed, and closes the connection.

#include "middleware/duplication/DuplicatedObject.h"
#include "middleware/duplication/JobConnectStation.h"

namespace Nimbrel {

class Station;

class JobDisconnectStation : public JobChangeConnection {
public:
    explicit JobDisconnectStation(Station& station);
    bool Connects() const override { return false; }

private:
    void DeleteMainReference();
    void WaitForLastReference();
    void WaitForEOS();
    void InitiateDisconnection();
    void CompleteDisconnection();
    void WaitForCancellationComplete();

    void CheckExceptions() override;
    Station& GetObject() const;

    Ref<DuplicatedObject> mObject;
    Ref<EndPoint> mEndPoint;
};

} // namespace Nimbrel
