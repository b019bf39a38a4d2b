#pragma once
// What the consoles of a session tell each other about the game: what happens to a player, how a song ended,
// who plays what, and which songs everybody has.

#include "core/Str.h"
#include "game/Stats.h"
#include "game/TrackType.h"
#include "net/NetMessage.h"

class User;

void RegisterGameMessages();

// Something that happened to a player, for the script of its copies: a number that says what, and three more.
struct PlayerGameplayMsg : NetMessage {
    NET_MESSAGE(PlayerGameplayMsg);
    PlayerGameplayMsg() = default;
    PlayerGameplayMsg(const User* user, int opcode, int a, int b, int c);
    void SyncRecord(Record& record) override { record(mUser, mOpcode, mA, mB, mC); }
    void Dispatch() override;
    std::vector<UserGuid> Speakers() const override { return {mUser}; }

    UserGuid mUser;
    unsigned char mOpcode = 0;
    int mA = 0, mB = 0, mC = 0;
};

struct RestartGameMsg : NetMessage {
    NET_MESSAGE(RestartGameMsg);
    void Dispatch() override;
};

// What a player brought home.
struct PlayerStatsMsg : NetMessage {
    NET_MESSAGE(PlayerStatsMsg);
    PlayerStatsMsg() = default;
    PlayerStatsMsg(const User* user, int score, const Stats& stats);
    void SyncRecord(Record& record) override;
    void Dispatch() override;
    std::vector<UserGuid> Speakers() const override { return {mUser}; }

    UserGuid mUser;
    int mScore = 0;
    Stats mStats;
};

// ---- Asks a user's own console to change what that user plays

struct SetUserTrackTypeMsg : NetMessage {
    NET_MESSAGE(SetUserTrackTypeMsg);
    SetUserTrackTypeMsg() = default;
    SetUserTrackTypeMsg(const User* user, Symbol track);
    void SyncRecord(Record& record) override { record(mUser, mTrack); }
    void Dispatch() override;

    UserGuid mUser;
    Symbol mTrack;
};

struct SetUserDifficultyMsg : NetMessage {
    NET_MESSAGE(SetUserDifficultyMsg);
    SetUserDifficultyMsg() = default;
    SetUserDifficultyMsg(const User* user, Symbol difficulty);
    void SyncRecord(Record& record) override { record(mUser, mDifficulty); }
    void Dispatch() override;

    UserGuid mUser;
    Symbol mDifficulty;
};

// The same by number; two guitarists who swap parts. The part screen shows it at once.
struct ReassignUserTrackTypeMsg : NetMessage {
    NET_MESSAGE(ReassignUserTrackTypeMsg);
    ReassignUserTrackTypeMsg() = default;
    ReassignUserTrackTypeMsg(const User* user, int track);
    void SyncRecord(Record& record) override { record(mUser, mTrack); }
    void Dispatch() override;

    UserGuid mUser;
    int mTrack = kTrackNone;
};

struct H2HSetTrackTypesMsg : NetMessage {
    NET_MESSAGE(H2HSetTrackTypesMsg);
    void Dispatch() override;
};

// ---- The songs that everybody has (net/SongSyncPanel.h)

struct ReadyForSongsMsg : NetMessage {
    NET_MESSAGE(ReadyForSongsMsg);
    void Dispatch() override;
};

// Song ids, compressed. What inflates to another size than announced fails the message.
struct LocalSongsMsg : NetMessage {
    NET_MESSAGE(LocalSongsMsg);
    LocalSongsMsg() = default;
    LocalSongsMsg(const std::vector<UserGuid>& users, const std::vector<Symbol>& songs);
    void SyncRecord(Record& record) override;
    void Dispatch() override;
    std::vector<UserGuid> Speakers() const override { return mUsers; }

    std::vector<UserGuid> mUsers;
    std::vector<int> mSongs;
};

struct SharedSongsMsg : NetMessage {
    NET_MESSAGE(SharedSongsMsg);
    SharedSongsMsg() = default;
    explicit SharedSongsMsg(const std::vector<Symbol>& songs);
    void SyncRecord(Record& record) override;
    void Dispatch() override;

    std::vector<int> mSongs;
};

// Which of a console's three microphones are plugged in.
struct SetUpMicsMsg : NetMessage {
    NET_MESSAGE(SetUpMicsMsg);
    SetUpMicsMsg() = default;
    SetUpMicsMsg(bool first, bool second, bool third) : mMics{first, second, third} {}
    void SyncRecord(Record& record) override { record(mMics[0], mMics[1], mMics[2]); }
    void Dispatch() override;

    bool mMics[3] = {};
};
