#pragma once

// The way to the lobby for this console's player, who never types anything but a name. The account's password
// is the console's own user id, and the console's token proves who may rename the account. The first login
// under a name makes it.

#include "middleware/lobby/BackEndServices.h"

namespace Nimbrel {

class NintendoClient : public BackEndServices {
public:
    ~NintendoClient() override;

    // See LoginImpl; false while a login runs.
    bool Login(CallContext& call, const String& userName, const SandboxConnectionInfo& lobby,
               Ref<Credentials>* credentials, String* message = nullptr);

    // For a player who is not logged in. The lobby wants the token of the last login.
    bool UpdateAccountNameByGuest(CallContext& call, const SandboxConnectionInfo& lobby,
                                  const String& oldName, const String& newName);

    // ---- Friend keys, by which players know each other: a principal's id with a checksum, disguised by the
    // lobby's access key

    static uint64_t PrincipalIDToFriendKey(uint32_t principalID);
    static uint32_t FriendKeyToPrincipalID(uint64_t key); // 0 for a wrong one
    static bool FriendKeyIsValid(uint64_t key) { return FriendKeyToPrincipalID(key) != 0; }

private:
    bool HasPendingJobs() const override;

    Ref<Job> mConsoleLoginJob, mRenameJob; // the latest of each kind
};

} // namespace Nimbrel
