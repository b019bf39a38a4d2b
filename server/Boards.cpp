#include "server/Boards.h"

#include "server/Database.h"

#include <algorithm>

using Nimbrel::String;

namespace LobbyServer {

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
    mBoards.clear();
    for (const auto& [song, type] : mDatabase.Select<Name>("SELECT DISTINCT song, type FROM score"))
        mBoards[{song, type}] = Board(mDatabase.Select<Standing>(
            "SELECT account, score, difficulty, players, arrival FROM score WHERE song = ? AND type = ?",
            song, type));
    mDatabase.EndTransaction(true);
}

const Board& Boards::Get(const String& song, int8_t type) const {
    static const Board kEmpty;
    const auto board = mBoards.find({song, type});
    return board != mBoards.end() ? board->second : kEmpty;
}

bool Boards::Record(const String& song, int8_t type, Standing standing) {
    struct Arrival {
        int64_t mNumber = 0;
    };
    const Standing* best = Get(song, type).Find(standing.mAccount);
    if (standing.mScore <= (best ? best->mScore : 0)) return false;

    mDatabase.Execute("INSERT OR REPLACE INTO score (song, type, account, score, difficulty, players) "
                      "VALUES (?, ?, ?, ?, ?, ?)",
                      song, type, standing.mAccount, standing.mScore, standing.mDifficulty,
                      standing.mPlayers);
    for (const Arrival& arrival : mDatabase.Select<Arrival>("SELECT last_insert_rowid()")) {
        standing.mArrival = arrival.mNumber;
        mBoards[{song, type}].Put(standing);
    }
    return true;
}

} // namespace LobbyServer
