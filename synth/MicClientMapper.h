#pragma once

// Decides who sings into which microphone. Three vocal clients (the parts of a harmony) and the players of a
// head-to-head game are given the connected microphones, the ones they had before if possible. Listeners get
// MicClientMappingDoneMsg when that changes.

#include "core/Msg.h"

#include <array>
#include <vector>

struct MicClientID {
    int mID = -1;
    bool operator==(const MicClientID&) const = default;
};

inline constexpr MicClientID sNullMicClientID;

class MicClientMappingDoneMsg : public Message {
public:
    MicClientMappingDoneMsg() : Message(Type()) {}
    static Symbol Type();
};

class MicClientMapper : public MsgSource {
    OBJECT_CLASS(MicClientMapper, "MicClientMapper", MsgSource);

public:
    static constexpr int kClients = 3;
    static constexpr int kPlayers = 4;

    // Answers -1 where there is none.
    int GetMicIDForClientID(const MicClientID& client) const;
    int GetMicIDForPlayerID(int slot) const;
    MicClientID GetClientIDForMicID(int mic) const;

    void SetNumberOfPlayers(int players); // singers on this console
    void RememberPreferredMicsForPlayers();

    void Poll(); // notices microphones that come and go

private:
    void Map();

    std::vector<int> mMics; // connected, in the order in which they are given out
    std::array<int, kPlayers> mPreferred = {-1, -1, -1, -1};
    int mPlayers = 1;
};
