#include "server/Boards.h"

#include "server/Database.h"

#include <algorithm>

using Nimbrel::String;

namespace LobbyServer {

uint32_t RankOf(std::span<const Standing> standings, const Standing& standing) {
    return uint32_t(std::ranges::lower_bound(standings, standing, std::less()) - standings.begin() + 1);
}

// ---- One board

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

Board& Boards::Load(const String& song, int8_t type) {
    const auto [entry, isNew] = mBoards.try_emplace({song, type});
    if (isNew) {
        // From the worst to the best would move every row; this way each goes to the end.
        for (const Standing& standing :
             mDatabase.Select<Standing>("SELECT account, score, difficulty, players, arrival FROM score "
                                        "WHERE song = ? AND type = ? ORDER BY score DESC, arrival",
                                        song, type))
            entry->second.Put(standing);
    }
    return entry->second;
}

// Whoever asks for boards that nobody is on leaves no trace.
const Board& Boards::Get(const String& song, int8_t type) {
    static const Board kEmpty;
    const Board& board = Load(song, type);
    if (!board.GetAll().empty()) return board;
    mBoards.erase({song, type});
    return kEmpty;
}

bool Boards::Record(const String& song, int8_t type, Standing standing) {
    struct Arrival {
        int64_t mNumber = 0;
    };
    Board& board = Load(song, type);
    const Standing* best = board.Find(standing.mAccount);
    if (standing.mScore <= (best ? best->mScore : 0)) return false;

    mDatabase.Execute("INSERT OR REPLACE INTO score (song, type, account, score, difficulty, players) "
                      "VALUES (?, ?, ?, ?, ?, ?)",
                      song, type, standing.mAccount, standing.mScore, standing.mDifficulty,
                      standing.mPlayers);
    for (const Arrival& arrival : mDatabase.Select<Arrival>("SELECT last_insert_rowid()")) {
        standing.mArrival = arrival.mNumber;
        board.Put(standing);
    }
    return true;
}

} // namespace LobbyServer
