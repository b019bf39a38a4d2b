#pragma once
// Friends at other machines, and invitations to their bands.

#include "core/Msg.h"
#include "core/Str.h"

// An entry of the friends' list.
struct Friend {
    String mName;
    String mGame; // what they play
    unsigned long long mKey = 0;
};

class Invitations : public MsgSource {
    OBJECT_MIXIN(Invitations, "Invitations", MsgSource);

public:
    void Init();                            // its name for scripts
    bool InviteReceived() { return false; } // true once after one has arrived
    const char* GetInviterName() const { return ""; }

    // A friend code of 12 digits for people to read: "123456789012" as "1234-5678-9012".
    static String MakeDashed(const char* digits);
};

extern Invitations& TheInvitations;
