#pragma once
// The scores of all players: a board for each song and type of score, with the best of each player. All of
// them are kept in memory, in order, so that a rank is found in a few steps.

#include "middleware/runtime/String.h"

#include <map>
#include <span>
#include <unordered_map>
#include <vector>

namespace LobbyServer {

class Database;

struct Standing {
    uint32_t mAccount = 0;
    uint32_t mScore = 0;
    int8_t mDifficulty = 0;
    int8_t mPlayers = 0;
    int64_t mArrival = 0;

    bool operator<(const Standing& other) const { // the better; of equal scores, the earlier
        return mScore != other.mScore ? mScore > other.mScore : mArrival < other.mArrival;
    }
};

using Standings = std::vector<Standing>; // the best first

// The place of a standing that is there, from 1.
uint32_t RankOf(std::span<const Standing> standings, const Standing& standing);

class Board {
public:
    Board() = default;
    explicit Board(Standings standings); // in any order

    const Standings& GetAll() const { return mOrder; }
    Standings GetThoseOf(std::span<const uint32_t> accounts) const;
    const Standing* Find(uint32_t account) const;
    void Put(const Standing& standing); // in place of an earlier one

private:
    Standings mOrder;
    std::unordered_map<uint32_t, Standing> mByAccount;
};

class Boards {
public:
    static constexpr const char* kCareer = "career"; // in place of a song: the scores of all songs together

    explicit Boards(Database& database) : mDatabase(database) { Load(); }
    void Load(); // again, after a failure

    const Board& Get(const Nimbrel::String& song, int8_t type) const;

    // Whether an account may have one more score, or has one there already.
    bool HasRoomFor(const Nimbrel::String& song, int8_t type, uint32_t account) const;

    // Keeps a score if it is better than the player's last. True if it is.
    bool Record(const Nimbrel::String& song, int8_t type, Standing standing);

private:
    Database& mDatabase;
    std::map<std::pair<Nimbrel::String, int8_t>, Board> mBoards;
    std::unordered_map<uint32_t, size_t> mCounts; // of scores, by account
};

} // namespace LobbyServer
