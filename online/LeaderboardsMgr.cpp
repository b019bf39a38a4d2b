#include "online/LeaderboardsMgr.h"

#include "core/Dir.h"
#include "meta/profile/ProfileMgr.h"
#include "meta/shell/Utl.h"
#include "online/Leaderboard.h"
#include "online/Server.h"
#include "render/Dir.h"
#include "ui/UI.h"
#include "ui/UILabel.h"

#include <algorithm>
#include <limits>

LeaderboardsMgr& TheLeaderboards = *new LeaderboardsMgr;

const Messages<LeaderboardsMgr> LeaderboardsMgr::kMessages = {
    // What is to be seen
    {"set_offline", [](LeaderboardsMgr& self, Args args) { self.mOnline = !args.Bool(0); }},
    {"get_offline", [](LeaderboardsMgr& self) { return !self.mOnline; }},
    {"set_highlight_sym", &LeaderboardsMgr::SetHighlight},
    {"get_song_sym", &LeaderboardsMgr::GetSong},
    {"set_score_type",
     [](LeaderboardsMgr& self, Args args) {
         self.mScoreType = static_cast<ScoreType>(std::clamp<int>(args.Int(0), 0, kScoreRovu));
     }},
    {"get_score_type", &LeaderboardsMgr::GetScoreType},
    {"get_track_type_char", &LeaderboardsMgr::GetTrackTypeChar},
    {"set_page_size", [](LeaderboardsMgr& self, Args args) { self.mPageSize = std::max(args.Int(0), 1); }},
    {"set_limits", &LeaderboardsMgr::SetLimits},

    // The boards
    {"enumerate", &LeaderboardsMgr::Enumerate},
    {"enum_complete", &LeaderboardsMgr::EnumComplete},
    {"cancel_enumerate", &LeaderboardsMgr::CancelEnumerate},
    {"destroy", &LeaderboardsMgr::Destroy},
    {"get_filter", [](LeaderboardsMgr& self) { return self.mFilter; }},
    {"rotate_filter", &LeaderboardsMgr::RotateFilter},
    {"clear_filter", [](LeaderboardsMgr& self) { self.mTakesDefaultFilter = true; }},
    {"get_provider", [](LeaderboardsMgr& self) { return self.GetCurrentBoard(); }},
    {"num_data", &LeaderboardsMgr::NumData},

    {"invitations_op_complete", &LeaderboardsMgr::OnFriendsListed},
};
const Properties<LeaderboardsMgr> LeaderboardsMgr::kProperties;

LeaderboardsMgr::LeaderboardsMgr() = default;
LeaderboardsMgr::~LeaderboardsMgr() = default;

void LeaderboardsMgr::Init() { SetName("leaderboards", ObjectDir::sMainDir); }

void LeaderboardsMgr::Terminate() {
    Destroy();
    SetName(nullptr, nullptr);
}

DataNode LeaderboardsMgr::Unanswered(DataArray* message, bool warn) {
    Leaderboard* const board = GetCurrentBoard();
    const DataNode answer = board ? board->Offer(message) : DataNode::Unhandled();
    return answer.Type() == kDataUnhandled ? Yrn::Object::Unanswered(message, warn) : answer;
}

// ---- What is to be seen

// One for each kind of board that there may be. The last is that of the players' scores.
void LeaderboardsMgr::SetLimits(DataArray* limits) {
    constexpr int kScoreBoards = 4;
    mBoardLimit = limits && limits->Size() > kScoreBoards ? limits->Int(kScoreBoards) : std::numeric_limits<int>::max();
}

const char* LeaderboardsMgr::GetTrackTypeChar() const {
    return mScoreType == kScoreRovu ? "" : GetFontCharFromTrackType(ScoreTypeToTrackType(mScoreType));
}

// ---- The boards

std::unique_ptr<LeaderboardData> LeaderboardsMgr::MakeData() const {
    return std::make_unique<SoloScoreLeaderboard>(mScoreType, mSong);
}

template <class Board, class... More>
std::unique_ptr<Leaderboard> LeaderboardsMgr::MakeBoard(More... more) const {
    auto board = std::make_unique<Board>(MakeData(), TheServer.GetPlayerID(0), std::move(more)...);
    board->InitData(dynamic_cast<RndDir*>(mListDir.Get()));
    return board;
}

void LeaderboardsMgr::Enumerate() {
    Destroy();
    if (std::exchange(mTakesDefaultFilter, false))
        mFilter = EnumFrom<Filter>(TheProfileMgr.GetDefaultLeaderboardType());
    if (mOnline) {
        mStep = kListingFriends;
        TheInvitations.EnumerateFriends(mFriends, this);
    } else {
        mFilter = kThisConsole;
        mTakesDefaultFilter = true; // once there are others again
        mStep = kLocalBoard;
        mLocalBoard = MakeBoard<LeaderboardLocal>();
    }
}

// Without a roster the board of friends shows the player alone.
int LeaderboardsMgr::OnFriendsListed() {
    if (mStep != kListingFriends) return 1;
    mStep = kFriendsBoard;
    mFriendsBoard = MakeBoard<LeaderboardFriends>();
    return 1;
}

bool LeaderboardsMgr::EnumComplete() {
    const bool isReady = Advance();
    if (!std::exchange(mHasFailed, false)) return isReady;
    Yrn::Object* const watcher = ObjectDir::sMainDir->FindObject("leaderboards_netwatcher_panel");
    if (watcher) watcher->HandleType(Message("leaderboards_io_error"));
    return false;
}

bool LeaderboardsMgr::Advance() {
    switch (mStep) {
    case kIdle:
    case kListingFriends:
        return false;
    case kFriendsBoard:
        if (!mFriendsBoard->EnumComplete()) return false;
        mStep = kAllBoard;
        mAllBoard = MakeBoard<LeaderboardLive>(MakeData(), &mFriendsBoard->GetData());
        return false;
    case kAllBoard:
        if (!mAllBoard->EnumComplete()) return false;
        mStep = kLocalBoard;
        mLocalBoard = MakeBoard<LeaderboardLocal>();
        return false;
    case kLocalBoard:
        if (!mLocalBoard->EnumComplete()) return false;
        mStep = kReady;
        if (const Leaderboard* board = GetCurrentBoard()) board->ShowData();
        return true;
    case kReady:
        return GetCurrentBoard() && GetCurrentBoard()->EnumComplete();
    }
    return false;
}

void LeaderboardsMgr::CancelEnumerate() {
    TheInvitations.CancelEnumeration(this);
    for (const auto& board : {&mAllBoard, &mFriendsBoard, &mLocalBoard})
        if (*board) (*board)->CancelEnumerate();
    mStep = kIdle;
}

void LeaderboardsMgr::Destroy() {
    TheInvitations.CancelEnumeration(this);
    mStep = kIdle;
    mHasFailed = false;
    mAllBoard.reset();
    mFriendsBoard.reset();
    mLocalBoard.reset();
    mFriends.clear();
}

Leaderboard* LeaderboardsMgr::GetCurrentBoard() const {
    switch (mFilter) {
    case kAllPlayers:
        return mAllBoard.get();
    case kFriends:
        return mAllBoard ? mFriendsBoard.get() : nullptr;
    case kThisConsole:
        return mLocalBoard.get();
    }
    return nullptr;
}

long long LeaderboardsMgr::GetLowScore() const {
    const Leaderboard* const board = mFilter == kThisConsole ? mLocalBoard.get() : mAllBoard.get();
    return board ? board->GetLowScore() : 0;
}

void LeaderboardsMgr::RotateFilter() {
    if (!mOnline) return;
    mFilter = mFilter == kAllPlayers ? kFriends : mFilter == kFriends ? kThisConsole : kAllPlayers;
    if (const Leaderboard* board = GetCurrentBoard()) board->ShowData();
}

void LeaderboardsMgr::UpdateFilter() const { TheUI->Offer(Message("update_filter", mFilter)); }

// ---- The list

void LeaderboardsMgr::InitData(RndDir* dir) {
    mListDir = ObjectId(dir);
    for (const auto& board : {&mAllBoard, &mFriendsBoard, &mLocalBoard})
        if (*board) (*board)->InitData(dir);
}

int LeaderboardsMgr::NumData() const { return GetCurrentBoard() ? GetCurrentBoard()->NumData() : 0; }

void LeaderboardsMgr::Text(int showing, int data, UIListLabel* slot, UILabel* label) const {
    GetCurrentBoard() ? GetCurrentBoard()->Text(showing, data, slot, label) : label->SetTextToken(Symbol());
}

RndMat* LeaderboardsMgr::Mat(int showing, int data, UIListMesh* slot) const {
    return GetCurrentBoard() ? GetCurrentBoard()->Mat(showing, data, slot) : nullptr;
}

void LeaderboardsMgr::Custom(int showing, int data, UIListCustom* slot, Yrn::Object* object) const {
    if (GetCurrentBoard()) GetCurrentBoard()->Custom(showing, data, slot, object);
}
