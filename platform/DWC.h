#pragma once

// The console's login at its maker's online service, and the tokens that this gives out for other services.
// There is no such service any more: the token is the console's own (NWC24.h), and both operations are done
// at the first poll.

#include <string>

enum class DWCState { Idle, Busy = 2, Success, Error, Cancelled };

struct DWCSvlResult {
    std::string svltoken;
};

// One login and one request at a time; false when it cannot start.
bool DWC_NasLoginAsync();
DWCState DWC_NasLoginProcess();
void DWC_NasLoginAbort();

bool DWC_SvlGetTokenAsync(const char* service, DWCSvlResult& result); // which must stay until it is done
DWCState DWC_SvlProcess();
void DWC_SvlAbort();

int DWC_GetLastErrorEx(); // 0 or below

// How the service behaves, for tests.
struct DWCBehaviour {
    bool loginStarts = true, requestStarts = true;
    DWCState login = DWCState::Success, request = DWCState::Success;
    int error = 0;
};
void DWCSetBehaviour(const DWCBehaviour& behaviour);
