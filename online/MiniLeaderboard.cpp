#include "online/MiniLeaderboard.h"

#include "core/Task.h"
#include "game/SongMgr.h"
#include "meta/profile/ProfileMgr.h"
#include "meta/shell/Look.h"
#include "meta/shell/PlayerDiffIcon.h"
#include "meta/shell/V6Label.h"
#include "online/LeaderboardData.h"
#include "online/Server.h"
#include "online/Vessary.h"
#include "render/EventTrigger.h"
#include "ui/UIList.h"
#include "ui/UIListCustom.h"
#include "ui/UIListLabel.h"

#include <algorithm>

static constexpr int kRows = 5;
static constexpr float kSecondsBeforeRequest = 1;

// ---- MiniLeaderboardProvider

void MiniLeaderboardProvider::Text(int, int data, UIListLabel* slot, UILabel* label) const {
    if (auto* const ours = dynamic_cast<V6Label*>(label))
        ours->SetLeaderboardTextFromRow(&mRows[data], slot->MatchName());
}

void MiniLeaderboardProvider::Custom(int, int data, UIListCustom* slot, Yrn::Object* object) const {
    auto* const icon = slot->Matches("players_difficulty") ? dynamic_cast<PlayerDiffIcon*>(object) : nullptr;
    if (!icon) return;
    icon->SetNumPlayersDiff(mRows[data].mNumPlayers, mRows[data].mDifficulty);
    icon->SetPlayerCountShowing(mShowsPlayerCount);
}

UIComponent::State MiniLeaderboardProvider::ComponentStateOverride(int, int data, UIComponent::State) const {
    const bool isOwn = !TheServer.IsConnected() || mRows[data].mPrincipalID == TheServer.GetPlayerID(0);
    return isOwn ? UIComponent::kFocused : UIComponent::kNormal;
}

// ---- V6MiniLeaderboardDisplay

const Messages<V6MiniLeaderboardDisplay> V6MiniLeaderboardDisplay::kOwnMessages = {
    {"is_functional", [](V6MiniLeaderboardDisplay& self) { return !self.mSong.Null(); }},
    {"fade_in", [](V6MiniLeaderboardDisplay& self) { self.Trigger("fade_in_trigger"); }},
    {"fade_out", [](V6MiniLeaderboardDisplay& self) { self.Trigger("fade_out_trigger"); }},
    {"vessary_op_complete_msg", &V6MiniLeaderboardDisplay::OnComplete},
};

void V6MiniLeaderboardDisplay::Init() {
    RegisterFactory(StaticClassName(), &V6MiniLeaderboardDisplay::NewObject);
}

V6MiniLeaderboardDisplay::~V6MiniLeaderboardDisplay() {
    Vessary.CancelOutstandingCalls(this);
    if (!HasLook()) return;
    auto* const list = FromLook<UIList>(*this, "leaderboard");
    list->SetProvider(list); // it outlives the rows here
}

bool V6MiniLeaderboardDisplay::AnswerMessage(Args args, Symbol name, DataNode& result) {
    return kOwnMessages.Answer(*this, args, name, result) ||
           MiniLeaderboardDisplay::AnswerMessage(args, name, result);
}

void V6MiniLeaderboardDisplay::Trigger(Symbol key) {
    if (auto* const trigger = FromLook<EventTrigger>(*this, key)) trigger->Trigger();
}

void V6MiniLeaderboardDisplay::Update() {
    MiniLeaderboardDisplay::Update();
    Trigger("reset_trigger");
}

// ---- What is to be seen

void V6MiniLeaderboardDisplay::UpdateLeaderboard(Symbol song, ScoreType type) {
    const auto filter = EnumFrom<LeaderboardsMgr::Filter>(TheProfileMgr.GetDefaultLeaderboardType());
    if (song.Null() || (song == mSong && type == mScoreType && filter == mFilter)) return;
    HideLeaderboard();
    mScoreType = type;
    mFilter = filter;
    if (!HasPart(song, type)) return;
    mSong = song;
    mLastRequest = TheTaskMgr.UISeconds();
    if (mFilter != LeaderboardsMgr::kThisConsole) return;
    mResults = LocalResults(type, song);
    HandleLeaderboardDataReady();
}

void V6MiniLeaderboardDisplay::HideLeaderboard() {
    Vessary.CancelOutstandingCalls(this);
    mStatus = kWaiting;
    mSong = Symbol();
}

bool V6MiniLeaderboardDisplay::HasPart(Symbol song, ScoreType type) const {
    if (type == kScoreDrum || type == kScoreRovu) return true;
    if (type == kScoreHarmony) return TheSongMgr->GetNumVocalParts(song) >= 2;
    return TheSongMgr->SongPartRank(song, TrackTypeToSym(ScoreTypeToTrackType(type))) > 0;
}

void V6MiniLeaderboardDisplay::Exit() {
    MiniLeaderboardDisplay::Exit();
    HideLeaderboard();
}

// All displays of one type share their look: the one that is drawn has its title and its rows there.
bool V6MiniLeaderboardDisplay::HasLook() const {
    const auto* const list = FromLook<UIList>(*this, "leaderboard");
    return list && list->GetListState().Provider() == &mProvider;
}

void V6MiniLeaderboardDisplay::TakeLook() {
    if (auto* const list = FromLook<UIList>(*this, "leaderboard")) list->SetProvider(&mProvider);
    UpdateTitle();
}

void V6MiniLeaderboardDisplay::UpdateTitle() {
    static constexpr const char* kTitles[] = {
        "mini_leaderboards_title_global", "mini_leaderboards_title_friends", "mini_leaderboards_title_local"};
    auto* const title = FromLook<UILabel>(*this, "title_label");
    const Symbol scores = mScoreType == kScoreVocals ? "leaderboards_solovocals" : ScoreTypeToSym(mScoreType);
    if (title) title->SetTokenFmt(kTitles[mFilter], scores);
}

// ---- Getting the rows

void V6MiniLeaderboardDisplay::Poll() {
    MiniLeaderboardDisplay::Poll();
    if (mStatus != kWaiting || mSong.Null()) return;
    const float now = TheTaskMgr.UISeconds();
    mLastRequest = std::min(mLastRequest, now); // a new screen begins its clock anew
    if (now - mLastRequest >= kSecondsBeforeRequest) UpdateLeaderboardOnline();
}

void V6MiniLeaderboardDisplay::UpdateLeaderboardOnline() {
    mStatus = kRequesting;
    const bool amongFriends = mFilter == LeaderboardsMgr::kFriends;
    Vessary.GetMiniLeaderboardStats(mSong, mScoreType,
                                    amongFriends ? VessaryGateway::kAmongFriends : VessaryGateway::kAmongAll,
                                    kRows, mResults, this);
}

int V6MiniLeaderboardDisplay::OnComplete(Args args) {
    if (mStatus != kRequesting) return 1;
    if (args.Bool(0))
        HandleLeaderboardDataReady();
    else
        mStatus = kFailed;
    return 1;
}

void V6MiniLeaderboardDisplay::HandleLeaderboardDataReady() {
    std::erase_if(mResults, [](const PlayerResultRow& row) { return row.mRanking <= 0; });
    mProvider.mRows = std::move(mResults);
    mProvider.mShowsPlayerCount = mScoreType == kScoreRovu;
    mStatus = kReady;
    TakeLook();
    Trigger("fade_in_trigger");
}

// Where nobody has a score yet, what lies behind is worth more.
void V6MiniLeaderboardDisplay::DrawShowing() {
    if (mStatus != kReady || mSong.Null() || mProvider.mRows.empty()) return;
    if (!HasLook()) TakeLook();
    MiniLeaderboardDisplay::DrawShowing();
}
