#include "platform/DWC.h"

#include "platform/NWC24.h"

namespace {

constexpr int kNoIdentity = -20100;

DWCBehaviour gBehaviour;
DWCSvlResult* gRequested = nullptr;
int gLastError = 0;

DWCState Fail(int error) {
    gLastError = error;
    return DWCState::Error;
}

} // namespace

bool DWC_NasLoginAsync() { return gBehaviour.loginStarts; }

DWCState DWC_NasLoginProcess() {
    if (gBehaviour.login == DWCState::Error) return Fail(gBehaviour.error);
    return NWC24GetIdentity() ? gBehaviour.login : Fail(kNoIdentity);
}

void DWC_NasLoginAbort() {}

bool DWC_SvlGetTokenAsync(const char*, DWCSvlResult& result) {
    gRequested = &result;
    return gBehaviour.requestStarts;
}

DWCState DWC_SvlProcess() {
    const auto identity = NWC24GetIdentity();
    if (!identity) return Fail(kNoIdentity);
    if (gBehaviour.request == DWCState::Success && gRequested) gRequested->svltoken = identity->token;
    return gBehaviour.request;
}

void DWC_SvlAbort() { gRequested = nullptr; }

int DWC_GetLastErrorEx() { return gLastError; }

void DWCSetBehaviour(const DWCBehaviour& behaviour) { gBehaviour = behaviour; }
