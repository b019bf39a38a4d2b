#pragma once

// A connection of the secure stream. It is whatever the plain one beneath it is; without one it is not
// connected.

#include "middleware/transport/EndPoint.h"

namespace Nimbrel {

class SecureStream;

class SecureEndPoint : public EndPoint {
public:
    SecureEndPoint(SecureStream& stream, const StationURL& url);
    ~SecureEndPoint() override;

    EndPoint* GetPlainEndPoint() override { return mAssociated ? mAssociated.Get() : this; }
    void SetAssociatedEndPoint(Ref<EndPoint> endPoint);

    _ConnectionState GetConnectionState() const override {
        return mAssociated ? mAssociated->GetConnectionState() : NotConnected;
    }
    void SetConnectionState(_ConnectionState state) override {
        if (mAssociated) mAssociated->SetConnectionState(state);
    }
    bool PeerIsConnected() const override { return mAssociated && mAssociated->PeerIsConnected(); }
    void SetPeerConnected() override {
        if (mAssociated) mAssociated->SetPeerConnected();
    }
    void SetPeerDisconnected() override {
        if (mAssociated) mAssociated->SetPeerDisconnected();
    }

    // The request and the reply are the tickets' business: neither is used.
    qResult _Connect(Ref<Buffer> request, Ref<Buffer> reply, Callback callback, uint32_t timeout) override;
    qResult _Disconnect(Callback callback, uint32_t timeout) override;
    qResult _Send(Ref<Buffer> message, uint32_t options) override;
    qResult RegisterEventHandler(EndPointEventHandler* handler) override;

    // Lets go of a connection whose peer is gone. Calls that wait for it fail.
    void CompleteClose();

    uint32_t GetKeepAliveTimeout() const override {
        return mAssociated ? mAssociated->GetKeepAliveTimeout() : 0;
    }
    void SetKeepAliveTimeout(uint32_t timeout) override {
        if (mAssociated) mAssociated->SetKeepAliveTimeout(timeout);
    }
    uint32_t GetMaxSilenceTime() const override { return mAssociated ? mAssociated->GetMaxSilenceTime() : 0; }
    void SetMaxSilenceTime(uint32_t time) override {
        if (mAssociated) mAssociated->SetMaxSilenceTime(time);
    }
    uint32_t GetRTT() const override { return mAssociated ? mAssociated->GetRTT() : 0; }
    uint32_t GetRTTAverage() const override { return mAssociated ? mAssociated->GetRTTAverage() : 0; }

private:
    Ref<EndPoint> mAssociated;
};

} // namespace Nimbrel
