#pragma once
// The remote calls of the game's own online service: scores, leaderboards, and what the service has to tell.
// They travel over the lobby's connection. The game calls them, and the server serves them:
//
//     scores.Call(context, DK::kRecordSoloScore, {&reply}, {player}, type, song, score, ...);
//     Serve(DK::kRecordSoloScore, &Scores::Record); // in a ServerProtocol with DKScoresClient::kProtocolID

#include "middleware/duplication/ClientProtocol.h"

template <uint8_t kID> class TitleClient : public Nimbrel::ClientProtocol {
public:
    static constexpr uint8_t kProtocolID = kID;

    TitleClient() { SetProtocolID(kID); }
};
using DKEntitiesClient = TitleClient<0x66>;
using DKScoresClient = TitleClient<0x67>;
using DKLeaderboardsClient = TitleClient<0x68>;
using DKConfigClient = TitleClient<0x69>;
using DKTestClient = TitleClient<0x74>;
using TokenClient = TitleClient<0x76>;

// ---- Records

struct DKPlatformGuid {
    Nimbrel::String mName; // the account's
    uint64_t mID = 0;      // always 0
};

struct DKPresenceInfo {
    DKPlatformGuid mPlayer;
    bool mPresent = false;
};

// One row of a leaderboard.
struct DKSoloResults {
    Nimbrel::String mName;
    uint64_t mPlatformID = 0; // nobody reads it
    uint32_t mPrincipalID = 0;
    int8_t mDifficulty = 0; // 1 to 4
    uint32_t mRank = 0;     // among all players, 1 for the best
    uint32_t mReserved = 0; // nobody reads it
    uint32_t mScore = 0;
    int8_t mPlayers = 0;  // how many have played for this score
    int8_t mHardcore = 0; // the player's badge, 0 to 3
};

// ---- Methods. A score type is one of ScoreType (game/TrackType.h); a song is named by its short name.

namespace DK {

using Nimbrel::Method, Nimbrel::Results, Nimbrel::String, Nimbrel::qVector;
using SoloResults = qVector<DKSoloResults>;
using Players = qVector<DKPlatformGuid>;

// The players, score type, song, score, the career's score for this type, difficulty from 1 to 4, number of
// players, whether a rank is wanted, and whether among friends. Answers the instant rank (online/Poltiva.h).
inline constexpr Method<1, Results<String>(qVector<uint32_t>, int8_t, String, uint32_t, uint32_t, int8_t,
                                           int8_t, bool, bool)>
    kRecordSoloScore;

// A player, score type, song, number of rows, and 0.
inline constexpr Method<1, Results<SoloResults>(uint32_t, int8_t, String, int16_t, int16_t)>
    kGetSoloHighScoresByPlayer;
// Score type, song, first and last rank.
inline constexpr Method<2, Results<SoloResults>(int8_t, String, uint32_t, uint32_t)>
    kGetSoloHighScoresByRankRange;
inline constexpr Method<3, Results<SoloResults>(Players, int8_t, String)> kGetSoloHighScoresByFriends;
// The same three over the scores of all songs together.
inline constexpr Method<4, Results<SoloResults>(uint32_t, int8_t, int16_t, int16_t)>
    kGetSoloCareerHighScoresByPlayer;
inline constexpr Method<5, Results<SoloResults>(int8_t, uint32_t, uint32_t)>
    kGetSoloCareerHighScoresByRankRange;
inline constexpr Method<6, Results<SoloResults>(Players, int8_t)> kGetSoloCareerHighScoresByFriends;

// A player (or several), score type, song, scope and number of rows. The scope is 0 among friends, 1 among
// all.
inline constexpr Method<7, Results<SoloResults>(uint32_t, int8_t, String, int8_t, int8_t)>
    kGetMiniLeaderboardStats;
inline constexpr Method<8, Results<SoloResults>(qVector<uint32_t>, int8_t, String, int8_t, int8_t)>
    kGetMiniLeaderboardStatsMU;

inline constexpr Method<9, Results<bool>(uint32_t, Players)> kUpdateFriendList;
inline constexpr Method<10, Results<>(uint32_t, int8_t)> kSetHardcoreStatus; // a player and 0 to 3

// {(locale eng)} as text. Answers a text that is not used, and a command for the game (ExecuteConfig).
inline constexpr Method<1, Results<String, String>(String)> kGetConfig;

// Nobody calls these: only their answers are known.
inline constexpr Method<1, Results<qVector<DKPresenceInfo>>()> kEntitiesPresence;
inline constexpr Method<1, Results<String>()> kTestText;
inline constexpr Method<1, Results<uint32_t, qVector<String>>()> kTokenTexts;
inline constexpr Method<2, Results<uint32_t>()> kTokenNumber;

} // namespace DK
