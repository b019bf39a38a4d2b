#include "server/Boards.h"

#include "server/Database.h"

#include <algorithm>

namespace LobbyServer {

using Nimbrel::String;

uint32_t RankOf(std::span<const Standing> standings, const Standing& standing) {
    return uint32_t(std::ranges::lower_bound(standings, standing, std::less()) - standings.begin() + 1);
}

// ---- One board

Board::Board(Standings standings) : mOrder(std::move(standings)) {
    std::ranges::sort(mOrder, std::less());
    mByAccount.reserve(mOrder.size());
    for (const Standing& standing : mOrder) mByAccount[standing.mAccount] = standing;
}

const Standing* Board::Find(uint32_t account) const {
    const auto standing = mByAccount.find(account);
    return standing != mByAccount.end() ? &standing->second : nullptr;
}

Standings Board::GetThoseOf(std::span<const uint32_t> accounts) const {
    Standings standings;
    for (const uint32_t account : accounts)
        if (const Standing* standing = Find(account)) standings.push_back(*standing);
    std::ranges::sort(standings, std::less());
    return standings;
}

void Board::Put(const Standing& standing) {
    if (const Standing* earlier = Find(standing.mAccount))
        mOrder.erase(mOrder.begin() + RankOf(mOrder, *earlier) - 1);
    mOrder.insert(std::ranges::lower_bound(mOrder, standing, std::less()), standing);
    mByAccount[standing.mAccount] = standing;
}

// ---- All of them

void Boards::Load() {
    struct Name {
        String mSong;
        int8_t mType = 0;
    };
    std::map<std::pair<String, int8_t>, Board> boards;
    for (const auto& [song, type] : mDatabase.Select<Name>("SELECT DISTINCT song, type FROM score"))
        boards[{song, type}] = Board(mDatabase.Select<Standing>(
            "SELECT account, score, difficulty, players, arrival FROM score WHERE song = ? AND type = ?",
            song, type));
    if (!mDatabase.EndTransaction(true)) return; // a part of them would say less than the earlier ones
    mBoards = std::move(boards);
    mCounts.clear();
    for (const auto& [name, board] : mBoards)
        for (const Standing& standing : board.GetAll()) ++mCounts[standing.mAccount];
}

const Board& Boards::Get(const String& song, int8_t type) const {
    static const Board kEmpty;
    const auto board = mBoards.find({song, type});
    return board != mBoards.end() ? board->second : kEmpty;
}

bool Boards::HasRoomFor(const String& song, int8_t type, uint32_t account) const {
    constexpr size_t kMost = 2000; // some hundred songs, on every instrument
    const auto count = mCounts.find(account);
    return count == mCounts.end() || count->second < kMost || Get(song, type).Find(account);
}

// What is stored decides, not what is known here: a best score is never lost for a worse one.
bool Boards::Record(const String& song, int8_t type, Standing standing) {
    struct Arrival {
        int64_t mNumber = 0;
    };
    const bool isFirst = !Get(song, type).Find(standing.mAccount);
    const auto arrivals = mDatabase.Select<Arrival>(
        "INSERT OR REPLACE INTO score (song, type, account, score, difficulty, players) "
        "SELECT ?1, ?2, ?3, ?4, ?5, ?6 WHERE ?4 > 0 AND NOT EXISTS "
        "(SELECT * FROM score WHERE song = ?1 AND type = ?2 AND account = ?3 AND score >= ?4) "
        "RETURNING arrival",
        song, type, standing.mAccount, standing.mScore, standing.mDifficulty, standing.mPlayers);
    if (arrivals.empty()) return false;
    standing.mArrival = arrivals.front().mNumber;
    mBoards[{song, type}].Put(standing);
    mCounts[standing.mAccount] += isFirst;
    return true;
}

} // namespace LobbyServer
