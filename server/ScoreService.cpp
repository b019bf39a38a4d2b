#include "server/ScoreService.h"

#include "server/Lobby.h"

#include <algorithm>

namespace LobbyServer {

using namespace Nimbrel;

static bool IsBoard(const String& song, int8_t type) {
    constexpr size_t kLongestSong = 64;
    constexpr int8_t kTypes = 6;
    return !song.empty() && song.size() <= kLongestSong && type >= 0 && type < kTypes;
}

static Standings AmongFriends(const Lobby& lobby, const Board& board, uint32_t player) {
    std::vector<uint32_t> accounts = lobby.mFriends.GetFriends(player);
    accounts.push_back(player);
    return board.GetThoseOf(accounts);
}

// ---- Scores

ScoreService::ScoreService(Lobby& lobby) : HallService(lobby, DKScoresClient::kProtocolID) {
    Serve(DK::kRecordSoloScore, &ScoreService::RecordSoloScore);
}

// Where the caller stands, and whom to beat next: the one above, or the last for a newcomer. The first has
// nobody else to beat. A band's players have one score, and share a place.
struct ScoreService::Place {
    Place(std::span<const Standing> standings, const Standing* own) {
        const auto isBetter = [own](const Standing& other) { return other.mScore > own->mScore; };
        if (own) mRank = uint32_t(std::ranges::partition_point(standings, isBetter) - standings.begin() + 1);
        if (!standings.empty()) mRival = mRank == 0 ? standings.back() : standings[mRank < 2 ? 0 : mRank - 2];
    }
    uint32_t mRank = 0;
    Standing mRival;
};

ScoreService::Place ScoreService::FindPlace(const Board& board, bool amongFriends) {
    const uint32_t caller = GetCaller().mPrincipalID;
    const Standing* const own = board.Find(caller);
    return amongFriends ? Place(AmongFriends(mLobby, board, caller), own) : Place(board.GetAll(), own);
}

static bool IsSound(uint32_t score, uint32_t careerScore, int8_t difficulty, int8_t playerCount) {
    constexpr uint32_t kHighest = 0x7FFFFFFF;
    const auto isOneToFour = [](int8_t number) { return number >= 1 && number <= 4; };
    return score <= kHighest && careerScore <= kHighest && isOneToFour(difficulty) &&
           isOneToFour(playerCount);
}

String ScoreService::RecordSoloScore(const qVector<uint32_t>& players, int8_t type, const String& song,
                                     uint32_t score, uint32_t careerScore, int8_t difficulty,
                                     int8_t playerCount, bool wantsRank, bool amongFriends) {
    const uint32_t caller = GetCaller().mPrincipalID;
    const auto isCaller = [caller](uint32_t player) { return player == caller; };
    if (players.empty() || !std::ranges::all_of(players, isCaller)) return Refuse(kAccessDenied);
    if (!IsBoard(song, type) || song == Boards::kCareer ||
        !IsSound(score, careerScore, difficulty, playerCount))
        return Refuse(qResult::kInvalidArgument);
    if (!mLobby.mBoards.HasRoomFor(song, type, caller)) return Refuse(kAccessDenied);

    const uint32_t rankBefore = FindPlace(mLobby.mBoards.Get(song, type), amongFriends).mRank;
    Standing standing{
        .mAccount = caller, .mScore = score, .mDifficulty = difficulty, .mPlayers = playerCount};
    const bool isBetter = mLobby.mBoards.Record(song, type, standing);
    standing.mScore = careerScore;
    mLobby.mBoards.Record(Boards::kCareer, type, standing);
    const bool isAlone = amongFriends && mLobby.mFriends.GetFriends(caller).empty();
    if (!wantsRank || isAlone) return String();
    return Describe(FindPlace(mLobby.mBoards.Get(song, type), amongFriends), rankBefore, isBetter);
}

String ScoreService::Describe(const Place& place, uint32_t rankBefore, bool isBetter) const {
    const auto rival = mLobby.mAccounts.Find(place.mRival.mAccount);
    if (!rival) return String(); // nobody has a score
    if (isBetter && place.mRank == 1) return "c|1";
    const char kind = place.mRank == 0 ? 'd' : !isBetter ? 'b' : place.mRank == rankBefore ? 'e' : 'a';
    return Format("%c|%u|%s|%u", kind, place.mRank, rival->mName.c_str(), place.mRival.mScore);
}

// ---- Leaderboards

LeaderboardService::LeaderboardService(Lobby& lobby) : HallService(lobby, DKLeaderboardsClient::kProtocolID) {
    Serve(DK::kGetSoloHighScoresByPlayer, &LeaderboardService::ByPlayer);
    Serve(DK::kGetSoloHighScoresByRankRange, &LeaderboardService::ByRankRange);
    Serve(DK::kGetSoloHighScoresByFriends, &LeaderboardService::ByFriends);
    Serve(DK::kGetSoloCareerHighScoresByPlayer, &LeaderboardService::CareerByPlayer);
    Serve(DK::kGetSoloCareerHighScoresByRankRange, &LeaderboardService::CareerByRankRange);
    Serve(DK::kGetSoloCareerHighScoresByFriends, &LeaderboardService::CareerByFriends);
    Serve(DK::kGetMiniLeaderboardStats, &LeaderboardService::Mini);
    Serve(DK::kGetMiniLeaderboardStatsMU, &LeaderboardService::MiniOfSeveral);
    Serve(DK::kUpdateFriendList, &LeaderboardService::UpdateFriendList);
    Serve(DK::kSetHardcoreStatus, &LeaderboardService::SetHardcoreStatus);
}

DKSoloResults LeaderboardService::Row(const Standing& standing, uint32_t rank) const {
    const auto account = mLobby.mAccounts.Find(standing.mAccount);
    return {.mName = account ? account->mName : String(),
            .mPrincipalID = standing.mAccount,
            .mDifficulty = standing.mDifficulty,
            .mRank = rank,
            .mScore = standing.mScore,
            .mPlayers = standing.mPlayers,
            .mHardcore = account ? account->mHardcore : int8_t(0)};
}

DK::SoloResults LeaderboardService::Rows(std::span<const Standing> standings, size_t firstRank,
                                         size_t count) const {
    constexpr size_t kMost = 100;
    DK::SoloResults rows;
    for (size_t rank = std::max<size_t>(firstRank, 1);
         rank <= standings.size() && rows.size() < std::min(count, kMost); ++rank)
        rows.push_back(Row(standings[rank - 1], uint32_t(rank)));
    return rows;
}

// The rows around one of them, moved to fit the ends.
static size_t FirstRankAround(size_t rank, size_t count, size_t size) {
    const size_t first = rank > count / 2 ? rank - count / 2 : 1;
    const size_t last = size >= count ? size - count + 1 : 1;
    return std::min(first, last);
}

DK::SoloResults LeaderboardService::ByPlayer(uint32_t player, int8_t type, const String& song, int16_t count,
                                             int16_t) {
    if (!IsBoard(song, type) || count < 0) return Refuse(qResult::kInvalidArgument);
    const Board& board = mLobby.mBoards.Get(song, type);
    const Standings& all = board.GetAll();
    const Standing* own = board.Find(player);
    const size_t rank = own ? RankOf(all, *own) : all.size(); // a newcomer has the last to beat
    return Rows(all, FirstRankAround(rank, size_t(count), all.size()), size_t(count));
}

DK::SoloResults LeaderboardService::ByRankRange(int8_t type, const String& song, uint32_t first,
                                                uint32_t last) {
    if (!IsBoard(song, type)) return Refuse(qResult::kInvalidArgument);
    const size_t count = last >= first ? size_t(last) - first + 1 : 0;
    return Rows(mLobby.mBoards.Get(song, type).GetAll(), first, count);
}

DK::SoloResults LeaderboardService::ByFriends(const DK::Players& players, int8_t type, const String& song) {
    constexpr size_t kMost = 100;
    if (!IsBoard(song, type) || players.size() > kMost) return Refuse(qResult::kInvalidArgument);
    std::set<uint32_t> named;
    for (const DKPlatformGuid& player : players)
        if (const auto account = mLobby.mAccounts.Find(player.mName)) named.insert(account->mID);

    const Board& board = mLobby.mBoards.Get(song, type);
    DK::SoloResults rows;
    for (const Standing& standing : board.GetThoseOf(std::vector(named.begin(), named.end())))
        rows.push_back(Row(standing, RankOf(board.GetAll(), standing)));
    return rows;
}

// Friends are the caller's, whoever the player is: nobody learns who knows whom.
DK::SoloResults LeaderboardService::Mini(uint32_t player, int8_t type, const String& song, int8_t scope,
                                         int8_t count) {
    constexpr int8_t kAmongFriends = 0;
    if (!IsBoard(song, type) || count < 0) return Refuse(qResult::kInvalidArgument);
    const Board& board = mLobby.mBoards.Get(song, type);
    Standings friends;
    if (scope == kAmongFriends) friends = AmongFriends(mLobby, board, GetCaller().mPrincipalID);
    const Standings& standings = scope == kAmongFriends ? friends : board.GetAll();
    const Standing* own = board.Find(player);
    const size_t rank = own ? RankOf(standings, *own) : 1;
    return Rows(standings, FirstRankAround(rank, size_t(count), standings.size()), size_t(count));
}

// The server has the list itself, and needs no other.
bool LeaderboardService::UpdateFriendList(uint32_t player, const DK::Players&) {
    if (player != GetCaller().mPrincipalID) return Refuse(kAccessDenied);
    return true;
}

void LeaderboardService::SetHardcoreStatus(uint32_t player, int8_t status) {
    constexpr int8_t kHighest = 3;
    if (player != GetCaller().mPrincipalID) return void(Refuse(kAccessDenied));
    if (status < 0 || status > kHighest) return void(Refuse(qResult::kInvalidArgument));
    mLobby.mAccounts.SetHardcore(player, status);
}

} // namespace LobbyServer
