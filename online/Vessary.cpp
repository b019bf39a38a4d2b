#include "online/Vessary.h"

#include "core/Config.h"
#include "core/DataFile.h"
#include "core/Debug.h"
#include "core/Dir.h"
#include "core/MakeString.h"
#include "game/GameMode.h"
#include "game/GamePanel.h"
#include "meta/profile/ProfileMgr.h"
#include "meta/shell/UIEventMgr.h"
#include "meta/songselect/MetaPerformer.h"
#include "middleware/lobby/ServiceClient.h"
#include "net/NetSession.h"
#include "online/ContextWrapper.h"
#include "online/Invitations.h"
#include "online/LobbyCall.h"
#include "online/Server.h"
#include "online/VessaryJobs.h"
#include "online/protocols/TitleProtocols.h"
#include "system/PlatformMgr.h"

#include <algorithm>

static constexpr float kRetryAfterLogoutMs = 8'000;
static constexpr float kRetryAfterFailureMs = 40'000;
static constexpr int kFirstPlatformError = 20'001; // of GetLoginError: the console itself could not sign in

using Nimbrel::MakeRef, Nimbrel::Ref;

VessaryGateway& Vessary = *new VessaryGateway;

const Messages<VessaryGateway> VessaryGateway::kMessages = {
    {"state", &VessaryGateway::State},
    {"force_logout", &VessaryGateway::ForceLogout},
    {"server_status_changed",
     [](VessaryGateway& self, Args args) { return self.OnServerStatusChanged(args.Bool(0)); }},
    {"connection_status_changed", &VessaryGateway::OnConnectionStatusChanged},
    {"user_login", &VessaryGateway::QueueFriendsUpdate},
    {"friends_list_changed", &VessaryGateway::QueueFriendsUpdate},
    {"profile_changed_msg", &VessaryGateway::OnProfileChanged},
};
const Properties<VessaryGateway> VessaryGateway::kProperties;

// The clients of the service's protocols. They use the connections of two of the lobby's clients.
struct VessaryGateway::Protocols {
    Ref<DKScoresClient> mScores = MakeRef<DKScoresClient>();
    Ref<DKLeaderboardsClient> mLeaderboards = MakeRef<DKLeaderboardsClient>();
    Ref<TokenClient> mToken = MakeRef<TokenClient>();
    Ref<DKEntitiesClient> mEntities = MakeRef<DKEntitiesClient>();
    Ref<DKConfigClient> mConfig = MakeRef<DKConfigClient>();
    Ref<DKTestClient> mTest = MakeRef<DKTestClient>();
};

struct VessaryGateway::ConfigCall : LobbyCall<Nimbrel::String> {};

// ---- Start and end

// Then the others must hear that a disc error ends the band. Whoever plays here alone is told by the console.
static bool PlaysOnline() {
    return Vessary.State() == VessaryGateway::kLoggedIn && Vessary.IsLoginMandatory() &&
           !TheNetSession->IsDisabled();
}

VessaryGateway::VessaryGateway() = default;
VessaryGateway::~VessaryGateway() = default;

void VessaryGateway::Init() {
    SetName("vessary", ObjectDir::sMainDir);
    mCalls = std::make_unique<ContextWrapperPool>();
    mJobs = std::make_unique<JobMgr>(this);
    TheServer.AddSink(this);
    TheInvitations.AddSink(this, FriendsListChangedMsg::Type());
    TheProfileMgr.AddSink(this, ProfileChangedMsg::Type());
    ThePlatformMgr.AddSink(this, ConnectionStatusChangedMsg::Type());
    ThePlatformMgr.SetOnlineTest(PlaysOnline);
    mClock.Restart();
    mRetryMs = 0;
}

void VessaryGateway::Terminate() {
    ThePlatformMgr.SetOnlineTest(nullptr);
    for (MsgSource* source :
         std::initializer_list<MsgSource*>{&TheServer, &TheInvitations, &TheProfileMgr, &ThePlatformMgr})
        source->RemoveSink(this);
    mJobs.reset();
    mCalls.reset();
    ForgetProtocols();
    mState = kLoggedOut;
    SetName(nullptr, nullptr);
}

void VessaryGateway::Poll() {
    mClock.Split();
    PollConnection();
    PollLogin();
    if (!mCalls->Poll()) {
        ForceLogout();
        FailAllOutstandingCalls();
    }
    PollConfig();
    mJobs->Poll();
}

// ---- The sign-in

// The options say whether the player wants to be online, and under which name, so they must have been read.
void VessaryGateway::PollConnection() {
    const bool hasOptions = TheProfileMgr.GetProfile() && !TheProfileMgr.GetNewlySignedIn();
    ThePlatformMgr.SetConnected(TheServer.HasAddress() && hasOptions &&
                                !ThePlatformMgr.IsNetworkingDisabled());
}

static bool IsPlaying() { return TheGamePanel && TheGamePanel->GetState() != UIPanel::kUnloaded; }

void VessaryGateway::PollLogin() {
    const bool isOut = mState == kLoggedOut || mState == kLoginFailed;
    const bool isDue = mClock.Ms() >= mRetryMs || IsLoginMandatory();
    if (!isOut || !isDue || IsPlaying() || !ThePlatformMgr.IsConnected() || !TheServer.HasName()) return;
    mState = kLoggingIn;
    TheServer.Login();
}

bool VessaryGateway::IsLoginMandatory() const { return TheGameMode && !TheGameMode->Has("local_network"); }

void VessaryGateway::RetryIn(float milliseconds) { mRetryMs = mClock.Ms() + milliseconds; }

void VessaryGateway::ForceLogout() {
    if (mState != kLoggingIn && mState != kLoggedIn) return;
    mState = kLoggingOut;
    TheServer.Logout();
}

int VessaryGateway::OnConnectionStatusChanged(bool connected) {
    if (!connected || mState != kLoginFailed) return 1;
    mState = kLoggedOut;
    RetryIn(0);
    return 1;
}

// Its own listeners hear of it once there is somebody to call.
int VessaryGateway::OnServerStatusChanged(bool connected) {
    if (!connected)
        OnDisconnected();
    else if (!mProtocols && TheServer.IsConnected())
        OnConnected();
    Export(ServerStatusChangedMsg(connected), false);
    return 1;
}

void VessaryGateway::OnConnected() {
    mState = kLoggedIn;
    Nimbrel::ScopedCS lock(Nimbrel::Scheduler::GlobalSystemLock());
    mProtocols = std::make_unique<Protocols>();
    const auto add = [](Nimbrel::ServiceClient& service, const auto& protocol) {
        service.RegisterExtraProtocol(protocol, protocol->kProtocolID);
    };
    Nimbrel::ServiceClient& scores = *TheServer.GetCompetitionClient();
    add(scores, mProtocols->mScores);
    add(scores, mProtocols->mLeaderboards);
    add(scores, mProtocols->mToken);
    Nimbrel::ServiceClient& store = *TheServer.GetPersistentStoreClient();
    add(store, mProtocols->mEntities);
    add(store, mProtocols->mConfig);
    add(store, mProtocols->mTest);
    RequestConfig();
}

void VessaryGateway::ForgetProtocols() {
    mConfigCall.reset();
    Nimbrel::ScopedCS lock(Nimbrel::Scheduler::GlobalSystemLock());
    mProtocols.reset();
}

void VessaryGateway::OnDisconnected() {
    ForgetProtocols();
    const bool wasWanted = mState == kLoggingOut;
    mState = wasWanted ? kLoggedOut : kLoginFailed;
    RetryIn(wasWanted ? kRetryAfterLogoutMs : kRetryAfterFailureMs);
    // A band plays its song to the end without the lobby, and then there is another login.
    if (wasWanted || IsPlaying()) return;
    const bool isMissed = IsLoginMandatory() && !TheServer.ReturnedNamingError();
    if (isMissed || TheServer.GetLoginError() >= kFirstPlatformError)
        TheUIEventMgr->TriggerEvent("lost_connection", Message("init", 1));
}

// ---- The friends, among whom the service ranks

int VessaryGateway::QueueFriendsUpdate(int pad) {
    mJobs->QueueJob(std::make_unique<UpdateFriendsListJob>(pad));
    return 1;
}

int VessaryGateway::OnProfileChanged(Profile* profile) {
    if (profile && profile->HasValidSaveData() && TheServer.GetPlayerID(profile->GetPadNum()) != 0)
        QueueFriendsUpdate(profile->GetPadNum());
    return 1;
}

// ---- What the service wants the game to do

// Tells the service the language.
void VessaryGateway::RequestConfig() {
    const DataArrayPtr locale(DataNode("locale"), DataNode(SystemLanguage()));
    String request;
    DataArrayPtr(DataNode(locale))->Print(request, kDataArray, true);
    mConfigCall = std::make_unique<ConfigCall>();
    mProtocols->mConfig->Call(**mConfigCall, DK::kGetConfig, {nullptr, &mConfigCall->mResult},
                              request.c_str());
}

void VessaryGateway::PollConfig() {
    if (!mConfigCall || mConfigCall->IsInProgress()) return;
    const std::unique_ptr<ConfigCall> call = std::move(mConfigCall);
    if (call->HasSucceeded()) ExecuteConfig(call->mResult.c_str());
}

// "{news set_motd ...}", "(news set_motd ...)" and the same without a bracket mean one thing.
static std::string WithoutBrackets(std::string text) {
    const size_t first = text.find_first_not_of(" \t\r\n"), last = text.find_last_not_of(" \t\r\n");
    if (first == std::string::npos) return "";
    text = text.substr(first, last - first + 1);
    const bool hasBrackets =
        (text.front() == '{' && text.back() == '}') || (text.front() == '(' && text.back() == ')');
    return hasBrackets ? text.substr(1, text.size() - 2) : text;
}

// The configuration lists what may be asked for, as (object message).
static bool IsAllowed(const DataArray* command) {
    const DataArray* const server = SystemConfig("net", "server");
    const DataArray* const allowed = server ? server->FindArray("config_commands") : nullptr;
    if (!allowed || command->Size() < 2 || command->Type(0) != kDataSymbol || command->Type(1) != kDataSymbol)
        return false;
    for (int i = 0; i < allowed->Array(1)->Size(); ++i) {
        const DataArray* const each = allowed->Array(1)->Array(i);
        if (each->Sym(0) == command->Sym(0) && each->Sym(1) == command->Sym(1)) return true;
    }
    return false;
}

void VessaryGateway::ExecuteConfig(const char* text) const {
    const std::string command = WithoutBrackets(text);
    if (command.empty()) return;
    const DataArrayPtr array(DataReadString(command.c_str(), ScriptTrust::kOutside));
    Yrn::Object* const receiver =
        IsAllowed(array) ? ObjectDir::sMainDir->FindObject(array->Sym(0).Str()) : nullptr;
    if (!receiver)
        return TheDebug.Notify("The online service asked for what it may not, or for nothing known");
    receiver->Send(array);
}

// ---- Calls under way

void VessaryGateway::CancelOutstandingCalls(Yrn::Object* callback) {
    if (mCalls) mCalls->CancelOutstandingContexts(callback);
}
void VessaryGateway::FailAllOutstandingCalls() {
    if (mCalls) mCalls->FailAllContexts();
}

void VessaryGateway::SendFailure(Yrn::Object* callback, int id) {
    if (callback) callback->Offer(VessaryOpCompleteMsg(false, 0, id));
}

// ---- Leaderboards

static constexpr int kNoID = -1; // of calls that are known by who made them

// The service counts difficulties from 1.
static int8_t GetDifficultyID(int difficulty) { return static_cast<int8_t>(difficulty + 1); }
static int GetDifficultyFromID(int id) { return id >= 1 && id <= kNumDifficulties ? id - 1 : -1; }

static PlayerResultRow RowFrom(const DKSoloResults& result) {
    return {
        .mPrincipalID = result.mPrincipalID,
        .mName = String(result.mName.c_str()),
        .mRanking = static_cast<int>(result.mRank),
        .mScore = static_cast<int>(result.mScore),
        .mDifficulty = GetDifficultyFromID(result.mDifficulty),
        .mNumPlayers = result.mPlayers,
        .mHardcoreStatus = result.mHardcore,
    };
}

// The middleware writes the answer into a place of the call's own: whoever asked may be gone by then.
template <class Method, class... Arguments>
void VessaryGateway::Query(PlayerResultList& results, Yrn::Object* callback, Method method,
                           const Arguments&... arguments) {
    results.clear();
    if (!mProtocols) return SendFailure(callback);
    const auto answer = std::make_shared<DK::SoloResults>();
    const auto take = [answer, &results] {
        results.clear();
        std::ranges::transform(*answer, std::back_inserter(results), RowFrom);
    };
    if (ContextWrapper* const call = mCalls->NewContextWrapper(callback, take, kNoID))
        mProtocols->mLeaderboards->Call(call->Call(), method, {answer.get()}, arguments...);
}

void VessaryGateway::GetMiniLeaderboardStats(Symbol song, ScoreType type, MiniLeaderBoardType scope,
                                             int count, PlayerResultList& results, Yrn::Object* callback) {
    Query(results, callback, DK::kGetMiniLeaderboardStats, TheServer.GetPlayerID(0), int8_t(type), song.Str(),
          int8_t(scope), int8_t(count));
}

void VessaryGateway::GetPlayerStatsByID(unsigned player, Symbol song, ScoreType type, int count,
                                        PlayerResultList& results, Yrn::Object* callback) {
    if (song == "career")
        Query(results, callback, DK::kGetSoloCareerHighScoresByPlayer, player, int8_t(type), int16_t(count),
              int16_t(0));
    else
        Query(results, callback, DK::kGetSoloHighScoresByPlayer, player, int8_t(type), song.Str(),
              int16_t(count), int16_t(0));
}

void VessaryGateway::GetPlayerStatsByRanking(int first, Symbol song, ScoreType type, int count,
                                             PlayerResultList& results, Yrn::Object* callback) {
    const unsigned last = first + count - 1;
    if (song == "career")
        Query(results, callback, DK::kGetSoloCareerHighScoresByRankRange, int8_t(type), unsigned(first),
              last);
    else
        Query(results, callback, DK::kGetSoloHighScoresByRankRange, int8_t(type), song.Str(), unsigned(first),
              last);
}

static DK::Players NamesOf(const std::vector<Friend>& friends) {
    DK::Players names;
    for (const Friend& each : friends) names.push_back({.mName = each.mName.c_str()});
    return names;
}

void VessaryGateway::GetPlayerStatsByFriends(Symbol song, ScoreType type, const std::vector<Friend>& friends,
                                             PlayerResultList& results, Yrn::Object* callback) {
    DK::Players players = NamesOf(friends);
    players.push_back({.mName = ThePlatformMgr.GetUsername().c_str()});
    if (song == "career")
        Query(results, callback, DK::kGetSoloCareerHighScoresByFriends, players, int8_t(type));
    else
        Query(results, callback, DK::kGetSoloHighScoresByFriends, players, int8_t(type), song.Str());
}

// ---- What players tell of themselves

void VessaryGateway::SubmitPlayerScore(Symbol song, ScoreType type, int difficulty, int score,
                                       int careerScore, const std::vector<int>& pads, int numPlayers,
                                       Yrn::Object* callback, bool rankAmongFriends, String* rank) {
    if (!mProtocols) {
        SendFailure(callback);
        return OfferToSendLater();
    }
    Nimbrel::qVector<uint32_t> players;
    for (int pad : pads) players.push_back(TheServer.GetPlayerID(pad));
    const auto answer = std::make_shared<Nimbrel::String>();
    const auto take = [answer, rank] {
        if (rank) *rank = answer->c_str();
    };
    if (ContextWrapper* const call = mCalls->NewContextWrapper(callback, take, kNoID))
        mProtocols->mScores->Call(call->Call(), DK::kRecordSoloScore, {answer.get()}, players, int8_t(type),
                                  song.Str(), unsigned(score), unsigned(careerScore),
                                  GetDifficultyID(difficulty), int8_t(numPlayers), rank != nullptr,
                                  rankAmongFriends);
}

// At the end of a set whoever could not be signed in is told that the score is kept.
void VessaryGateway::OfferToSendLater() {
    if (mState != kLoginFailed || ThePlatformMgr.IsNetworkingDisabled()) return;
    const MetaPerformer* const set = MetaPerformer::Current();
    if (!set || set->NumSongs() == 0 || !set->IsLastSong()) return;
    mState = kLoggedOut;
    TheUIEventMgr->TriggerEvent("submit_error");
}

void VessaryGateway::UpdatePlayerHardCoreStatus(Profile* profile, int id, int status, Yrn::Object* callback) {
    if (!mProtocols) return SendFailure(callback, id);
    if (ContextWrapper* const call = mCalls->NewContextWrapper(callback, {}, id))
        mProtocols->mLeaderboards->Call(call->Call(), DK::kSetHardcoreStatus, {},
                                        TheServer.GetPlayerID(profile ? profile->GetPadNum() : 0),
                                        int8_t(status));
}

void VessaryGateway::UpdateFriendList(int pad, const std::vector<Friend>& friends, Yrn::Object* callback) {
    if (!mProtocols) return SendFailure(callback);
    if (ContextWrapper* const call = mCalls->NewContextWrapper(callback, {}, kNoID))
        mProtocols->mLeaderboards->Call(call->Call(), DK::kUpdateFriendList, {nullptr},
                                        TheServer.GetPlayerID(pad), NamesOf(friends));
}
