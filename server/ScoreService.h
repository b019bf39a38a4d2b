#pragma once
// The title's scores and leaderboards (online/protocols/TitleProtocols.h).

#include "online/protocols/TitleProtocols.h"
#include "server/Boards.h"
#include "server/Service.h"

namespace LobbyServer {

// Takes scores, and says at once what each is worth.
class ScoreService : public HallService {
public:
    explicit ScoreService(Lobby& lobby);

private:
    // Answers the instant rank (online/Poltiva.h).
    Nimbrel::String RecordSoloScore(const Nimbrel::qVector<uint32_t>& players, int8_t type,
                                    const Nimbrel::String& song, uint32_t score, uint32_t careerScore,
                                    int8_t difficulty, int8_t playerCount, bool wantsRank, bool amongFriends);
    struct Place;
    Place FindPlace(const Board& board, bool amongFriends);
    Nimbrel::String Describe(const Place& place, uint32_t rankBefore, bool isBetter) const;
};

class LeaderboardService : public HallService {
public:
    explicit LeaderboardService(Lobby& lobby);

private:
    using String = Nimbrel::String;

    DK::SoloResults ByPlayer(uint32_t player, int8_t type, const String& song, int16_t count, int16_t);
    DK::SoloResults ByRankRange(int8_t type, const String& song, uint32_t first, uint32_t last);
    DK::SoloResults ByFriends(const DK::Players& players, int8_t type, const String& song);
    DK::SoloResults CareerByPlayer(uint32_t player, int8_t type, int16_t count, int16_t) {
        return ByPlayer(player, type, Boards::kCareer, count, 0);
    }
    DK::SoloResults CareerByRankRange(int8_t type, uint32_t first, uint32_t last) {
        return ByRankRange(type, Boards::kCareer, first, last);
    }
    DK::SoloResults CareerByFriends(const DK::Players& players, int8_t type) {
        return ByFriends(players, type, Boards::kCareer);
    }
    DK::SoloResults Mini(uint32_t player, int8_t type, const String& song, int8_t scope, int8_t count);
    DK::SoloResults MiniOfSeveral(const Nimbrel::qVector<uint32_t>& players, int8_t type, const String& song,
                                  int8_t scope, int8_t count) {
        return Mini(players.empty() ? 0 : players.front(), type, song, scope, count);
    }
    bool UpdateFriendList(uint32_t player, const DK::Players&);
    void SetHardcoreStatus(uint32_t player, int8_t status);

    // The rows from one rank to another, as far as they are there.
    DK::SoloResults Rows(std::span<const Standing> standings, size_t firstRank, size_t count) const;
    DKSoloResults Row(const Standing& standing, uint32_t rank) const;
};

} // namespace LobbyServer
