#include "online/Leaderboard.h"

#include "core/Locale.h"
#include "meta/shell/PlayerDiffIcon.h"
#include "meta/shell/V6Label.h"
#include "online/LeaderboardsMgr.h"
#include "render/Dir.h"
#include "render/Mat.h"
#include "ui/UI.h"
#include "ui/UIListCustom.h"
#include "ui/UIListLabel.h"
#include "ui/UIListMesh.h"

#include <algorithm>

static void ShowRow(UILabel* label, const PlayerResultRow* row, Symbol column) {
    if (auto* const ours = dynamic_cast<V6Label*>(label)) ours->SetLeaderboardTextFromRow(row, column);
}

// ---- ShortcutProvider

const Messages<ShortcutProvider> ShortcutProvider::kMessages = {{"num_data", &ShortcutProvider::NumData}};
const Properties<ShortcutProvider> ShortcutProvider::kProperties;

int ShortcutProvider::NumData() const { return static_cast<int>(mBoard.GetLandmarks().size()); }

void ShortcutProvider::Text(int, int data, UIListLabel* slot, UILabel* label) const {
    const Leaderboard::Landmarks landmarks = mBoard.GetLandmarks();
    const bool isThere = data >= 0 && data < static_cast<int>(landmarks.size());
    ShowRow(label, isThere ? landmarks[data] : nullptr, slot->MatchName());
}

// ---- Leaderboard

const Messages<Leaderboard> Leaderboard::kMessages = {
    {"num_data", &Leaderboard::NumData},
    {"get_user_pos", [](Leaderboard& board) { return std::max(board.mUserPos, 0); }},
    {"set_user_pos", [](Leaderboard& board, Args args) { board.mUserPos = args.Int(0); }},

    // The champion, shown elsewhere as well
    {"set_champ_text",
     [](Leaderboard& board, Args args) { ShowRow(args.Obj<UILabel>(0), board.Champion(), args.Sym(1)); }},
    {"get_champ_num_players",
     [](Leaderboard& board) { return board.Champion() ? board.Champion()->mNumPlayers : 0; }},
    {"get_champ_difficulty",
     [](Leaderboard& board) { return board.Champion() ? board.Champion()->mDifficulty : 0; }},

    // Moving about
    {"request_new_page", &Leaderboard::RequestNewPage},
    // Nothing can be done with the rows of these boards.
    {"can_rows_be_selected", [](Leaderboard&) { return false; }},
    {"select_row", [](Leaderboard&) { return Symbol(); }},
    {"get_shortcut_provider", [](Leaderboard& board) { return &board.mShortcuts; }},
    {"get_current_shortcut", &Leaderboard::IxCurrentLandmark},
    {"enumerate_landmark", &Leaderboard::EnumerateLandmark},
    {"next_landmark", &Leaderboard::OnNextLandmark},
};
const Properties<Leaderboard> Leaderboard::kProperties;

Leaderboard::Leaderboard(std::unique_ptr<LeaderboardData> data, unsigned player, Symbol emptyText)
    : mData(std::move(data)), mPlayer(player), mSelf(player), mEmptyText(emptyText) {}

bool Leaderboard::PollData(const LeaderboardData& data, const std::function<void()>& ask,
                           const std::function<bool()>& take) {
    switch (data.GetEnumState()) {
    case LeaderboardData::kIdle:
        ask();
        return false;
    case LeaderboardData::kEnumerating:
        return false;
    case LeaderboardData::kFailed:
        CancelEnumerate();
        TheLeaderboards.HandleIOError();
        return false;
    case LeaderboardData::kArrived:
        return take();
    case LeaderboardData::kReady:
        return true;
    }
    return false;
}

// ---- The page

// False when it has to ask for another page first.
bool Leaderboard::OnEnumComplete() {
    const int pageSize = TheLeaderboards.GetPageSize();
    if (NumReceived() == 0) {
        const bool ranPastTheEnd = mMode == kByRank && mUserPos > 0 && mFirstRank > pageSize;
        if (ranPastTheEnd) {
            mFirstRank -= pageSize;
            mRowsUp = pageSize;
            mData->EnumerateFromRank(mFirstRank, pageSize);
            return false;
        }
        mShown = mOffset = mUserPos = mFirstRank = 0;
        mData->SetReady();
        return true;
    }
    mMode == kAroundPlayer ? LayOutAroundPlayer(pageSize) : LayOutByRank(pageSize);
    mData->SetReady();
    if (TheLeaderboards.GetCurrentBoard() == this) ShowData();
    return true;
}

// The player stands in the middle of the page, as far as there are rows on both sides. Who isn't on the board
// sees its end, and how much would bring them in, also while looking at others.
void Leaderboard::LayOutAroundPlayer(int pageSize) {
    const PlayerResultList& rows = mData->GetRows();
    const int received = NumReceived();
    const auto found = std::ranges::find(rows, mPlayer, &PlayerResultRow::mPrincipalID);
    mShown = std::min(received, pageSize);
    if (found == rows.end()) {
        const bool isFull = rows.back().mRanking >= TheLeaderboards.GetBoardLimit();
        mLowScore = isFull ? rows.back().mScore + 1LL : 1;
        mMode = kByRank;
        mOffset = received - mShown;
        mUserPos = mShown - 1;
    } else {
        const int place = static_cast<int>(found - rows.begin());
        if (mPlayer == mSelf) mLowScore = 0;
        mOffset = std::clamp(place - pageSize / 2, 0, received - mShown);
        mUserPos = place - mOffset;
    }
    mFirstRank = rows[mOffset].mRanking;
}

void Leaderboard::LayOutByRank(int pageSize) {
    mShown = std::min(NumReceived(), pageSize);
    mOffset = 0;
    mUserPos = std::max(std::min(mRowsUp, mShown) - 1, 0); // just above the row that was the first
    mRowsUp = 0;
}

void Leaderboard::ShowData() const {
    const auto tell = [](const char* message, const DataNode& what) { TheUI->Offer(Message(message, what)); };
    const long long lowScore = TheLeaderboards.GetLowScore();
    if (NumReceived() == 0) {
        tell("update_warning", mEmptyText);
        tell("update_unranked", "");
    } else {
        tell("update_warning", "");
        if (lowScore == 0)
            tell("update_unranked", "");
        else if (lowScore == 1)
            tell("update_unranked", Symbol("not_on_board_any"));
        else
            tell("update_unranked",
                 DataArrayPtr(Symbol("leaderboards_not_ranked"),
                              LocalizeSeparatedInt(static_cast<int>(lowScore)), Symbol("points")));
    }
    TheUI->Offer(Message("update_leaderboard"));
    TheLeaderboards.UpdateFilter();
}

// ---- Landmarks

int Leaderboard::IxCurrentLandmark(int row) const {
    const PlayerResultRow* const current = RowOnPage(row);
    if (!current) return 0;
    const Landmarks landmarks = GetLandmarks();
    const auto behind =
        std::ranges::upper_bound(landmarks, current->mRanking, {}, &PlayerResultRow::mRanking);
    return std::max(static_cast<int>(behind - landmarks.begin()) - 1, 0);
}

void Leaderboard::EnumerateLandmark(int landmark) {
    const Landmarks landmarks = GetLandmarks();
    if (landmark >= 0 && landmark < static_cast<int>(landmarks.size()))
        CenterOn(landmarks[landmark]->mPrincipalID);
}

void Leaderboard::OnNextLandmark(int row) {
    const int count = mShortcuts.NumData();
    if (NumReceived() > 0 && count > 0) EnumerateLandmark((IxCurrentLandmark(row) + 1) % count);
}

// ---- The list

void Leaderboard::InitData(RndDir* dir) {
    if (!dir) return;
    mSongMat = dir->TryFind<RndMat>("song.mat");
    mBadges = {nullptr, dir->TryFind<RndMat>("silver.mat"), dir->TryFind<RndMat>("gold.mat"),
               dir->TryFind<RndMat>("psychedelic.mat")};
}

// Who has as much as the row above shares its rank.
void Leaderboard::Text(int, int data, UIListLabel* slot, UILabel* label) const {
    const PlayerResultRow* row = RowOnPage(data);
    if (row && slot->Matches("rank"))
        for (int above = data - 1; above >= 0 && RowOnPage(above)->mScore == row->mScore; --above) row = RowOnPage(above);
    ShowRow(label, row, slot->MatchName());
}

RndMat* Leaderboard::Mat(int, int data, UIListMesh* slot) const {
    if (slot->Matches("song_bg")) return mSongMat;
    const PlayerResultRow* const row = slot->Matches("hardcore_bg") ? RowOnPage(data) : nullptr;
    const auto status = static_cast<size_t>(row ? row->mHardcoreStatus : 0);
    return status < mBadges.size() ? mBadges[status] : nullptr;
}

void Leaderboard::Custom(int, int data, UIListCustom* slot, Yrn::Object* object) const {
    auto* const icon = slot->Matches("players_difficulty") ? dynamic_cast<PlayerDiffIcon*>(object) : nullptr;
    if (!icon) return;
    const PlayerResultRow* const row = TheLeaderboards.GetSong() == "career" ? nullptr : RowOnPage(data);
    icon->SetShowing(row != nullptr);
    if (!row) return;
    icon->SetNumPlayersDiff(row->mNumPlayers, row->mDifficulty);
    icon->SetPlayerCountShowing(TheLeaderboards.GetScoreType() == kScoreRovu);
}

// ---- LeaderboardLive

const Messages<LeaderboardLive> LeaderboardLive::kMessages;
const Properties<LeaderboardLive> LeaderboardLive::kProperties;

LeaderboardLive::LeaderboardLive(std::unique_ptr<LeaderboardData> data, unsigned player,
                                 std::unique_ptr<LeaderboardData> champion, const LeaderboardData* friends)
    : Leaderboard(std::move(data), player, "leaderboard_nobody_ranked"), mChampion(std::move(champion)),
      mFriends(friends) {}

void LeaderboardLive::CancelEnumerate() {
    mChampion->CleanUp();
    Leaderboard::CancelEnumerate();
}

// The champion's row, then the page.
bool LeaderboardLive::EnumComplete() {
    const auto askForChampion = [this] { mChampion->EnumerateFromRank(1, 1); };
    const auto keepChampion = [this] {
        mChampion->SetReady();
        return true;
    };
    return PollData(*mChampion, askForChampion, keepChampion) &&
           PollData(
               *mData, [this] { RequestPage(); }, [this] { return OnEnumComplete(); });
}

void LeaderboardLive::RequestPage() {
    mMode = mPlayer ? kAroundPlayer : kByRank;
    if (mPlayer) return mData->EnumerateFromID(mPlayer, TheLeaderboards.GetPageSize());
    mFirstRank = 1;
    mData->EnumerateFromRank(mFirstRank, TheLeaderboards.GetPageSize());
}

void LeaderboardLive::RequestNewPage(bool down) {
    if (mData->GetEnumState() != LeaderboardData::kReady) return; // a held key asks again before the page has come
    const int pageSize = TheLeaderboards.GetPageSize();
    const bool isLast = mShown < pageSize || mFirstRank + pageSize > TheLeaderboards.GetBoardLimit();
    if (down ? isLast : mFirstRank <= 1) return;
    const int before = mFirstRank;
    mFirstRank = std::max(down ? mFirstRank + pageSize : mFirstRank - pageSize, 1);
    mRowsUp = std::max(before - mFirstRank, 0);
    mMode = kByRank;
    mData->EnumerateFromRank(mFirstRank, pageSize);
}

// The champion comes first, whether a friend or not.
Leaderboard::Landmarks LeaderboardLive::GetLandmarks() const {
    Landmarks landmarks;
    const PlayerResultRow* const champion = mChampion->GetRowFromIndex(0);
    if (champion) landmarks.push_back(champion);
    if (!mFriends) return landmarks;
    for (const PlayerResultRow& row : mFriends->GetRows())
        if (!champion || row.mPrincipalID != champion->mPrincipalID) landmarks.push_back(&row);
    return landmarks;
}

void LeaderboardLive::CenterOn(unsigned player) {
    mPlayer = player;
    mMode = kAroundPlayer;
    for (int row = 0; row < mShown; ++row) {
        const PlayerResultRow* const shown = RowOnPage(row);
        if (!shown || shown->mPrincipalID != player) continue;
        mUserPos = row;
        return ShowData();
    }
    mData->EnumerateFromID(player, TheLeaderboards.GetPageSize());
}

// ---- LeaderboardCached

const Messages<LeaderboardCached> LeaderboardCached::kMessages;
const Properties<LeaderboardCached> LeaderboardCached::kProperties;

bool LeaderboardCached::EnumComplete() {
    const auto askForAll = [this] {
        mMode = mPlayer ? kAroundPlayer : kByRank;
        SpecializedEnumerate();
    };
    return PollData(*mData, askForAll, [this] { return OnEnumComplete(); });
}

void LeaderboardCached::RequestNewPage(bool down) {
    const int pageSize = TheLeaderboards.GetPageSize();
    if (down ? mOffset + pageSize >= NumReceived() : mOffset <= 0) return;
    const int before = mOffset;
    mOffset = std::max(down ? mOffset + pageSize : mOffset - pageSize, 0);
    mShown = std::min(NumReceived() - mOffset, pageSize);
    mUserPos = std::max(before - mOffset - 1, 0); // just above the row that was the first
    mMode = kByRank;
    ShowData();
}

Leaderboard::Landmarks LeaderboardCached::GetLandmarks() const {
    Landmarks landmarks;
    for (const PlayerResultRow& row : mData->GetRows()) landmarks.push_back(&row);
    return landmarks;
}

void LeaderboardCached::CenterOn(unsigned player) {
    mPlayer = player;
    mMode = kAroundPlayer;
    OnEnumComplete();
}
