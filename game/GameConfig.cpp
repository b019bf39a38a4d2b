#include "game/GameConfig.h"

#include "beatmatch/TimeConversion.h"
#include "core/Config.h"
#include "core/Dir.h"
#include "core/Slip.h"
#include "core/TempoMap.h"
#include "game/Game.h"
#include "game/GameHost.h"
#include "game/GameMode.h"
#include "game/RovuUserMgr.h"
#include "game/SongDB.h"
#include "game/SongMgr.h"
#include "synth/Mic.h"
#include "synth/Synth.h"
#include "system/JoypadMsgs.h"

#include <algorithm>

GameConfig* TheGameConfig = nullptr;

const Messages<GameConfig> GameConfig::kMessages = {
    {"button_down", &GameConfig::OnButtonDown},
    {"reset", &GameConfig::Reset},
    {"set_practice_sections", &GameConfig::SetPracticeSections},
    // The sections of the song that is loaded, by number, and where they begin and end in milliseconds.
    {"num_sections", [](GameConfig&) { return TheSongDB ? TheSongDB->GetNumSections() : 0; }},
    {"section_name",
     [](GameConfig&, Args args) { return TheSongDB ? TheSongDB->GetSectionName(args.Int(0)) : Symbol(); }},
    {"find_section",
     [](GameConfig&, Args args) {
         const int section = TheSongDB ? TheSongDB->FindSection(args.Sym(0)) : -1;
         if (section == -1) ReportSlip("the song has no section %s", args.Sym(0).Str());
         return section;
     }},
    {"section_start",
     [](GameConfig& config, Args args) { return config.GetSectionBounds(args.Int(0)).start; }},
    {"section_end", [](GameConfig& config, Args args) { return config.GetSectionBounds(args.Int(0)).end; }},
    // Where practice ends, in milliseconds. Singers end the phrase that they are in.
    {"practice_end",
     [](GameConfig& config, Args args) {
         const ExtentMs bounds = config.GetPracticeBounds();
         return args.Bool(0) && TheGame ? std::max(bounds.end, TheGame->AdjustForVocalPhrases(bounds).end)
                                        : bounds.end;
     }},
    // Where practice begins, or ends, for singers: with a phrase.
    {"sung_tick",
     [](GameConfig& config, Args args) {
         if (!TheGame) return 0;
         const ExtentMs sung = TheGame->AdjustForVocalPhrases(config.GetPracticeBounds());
         return WholeTick(MsToTick(args.Bool(0) ? sung.end : sung.start));
     }},
    {"set_joining_allowed", &GameConfig::SetJoiningAllowed},
    {"set_remote_user_track_type",
     [](GameConfig&, Args args) { TheSession->SetUserTrackType(args.Obj<RovuUser>(0), args.Sym(1)); }},
    {"set_remote_user_difficulty",
     [](GameConfig&, Args args) { TheSession->SetUserDifficulty(args.Obj<RovuUser>(0), args.Sym(1)); }},
    {"reassign_user_track_type",
     [](GameConfig&, Args args) {
         TheSession->ReassignUserTrackType(args.Obj<RovuUser>(0), SymToTrackType(args.Sym(1)));
     }},
    {"send_h2h_set_tracks_msg", [](GameConfig&) { TheSession->SendDuelTracks(); }},
};
const Properties<GameConfig> GameConfig::kProperties;

GameConfig::GameConfig() {
    TheGameConfig = this;
    SetName("gamecfg", ObjectDir::sMainDir);
    JoypadSubscribe(this);
}

GameConfig::~GameConfig() {
    JoypadUnsubscribe(this);
    TheGameConfig = nullptr;
}

void GameConfig::Reset() {
    mTrackConfig.Reset();
    SetPracticeSections(0, kLastOfTheSong);
    mJoiningAllowed = true;
}

// ---- Users and their tracks

void GameConfig::ConfigureTracks(Symbol song) {
    mTrackConfig.Reset();
    for (RovuUser* user : TheRovuUserMgr->GetParticipatingRovuUsers()) {
        if (!TheSongMgr->PartPlaysInSong(song, user->GetTrackSym())) continue;
        mTrackConfig.AddConfig(user->GetUserGuid(), -1, user->GetTrackSym(), user->GetDifficulty(),
                               user->GetSlot(), !user->IsLocal());
    }
    mTrackConfig.SetUseVocalHarmony(TheSetlist->IsNowUsingVocalHarmony());
}

int GameConfig::GetTrackNum(const UserGuid& user) const {
    const PlayerTrackConfig* config = mTrackConfig.GetConfig(user);
    return config ? config->GetTrackNum() : -1;
}

// A controller that is not there now counts as the one the user chose.
Symbol GameConfig::GetController(RovuUser* user) const {
    const int pad = user->GetPad();
    return JoypadIsConnectedPadNum(pad) ? JoypadControllerTypePadNum(pad) : user->GetControllerSym();
}

int GameConfig::GetAverageDifficulty() const {
    const std::vector<RovuUser*> users = TheRovuUserMgr->GetParticipatingRovuUsers();
    int sum = 0;
    for (const RovuUser* user : users) sum += user->GetDifficulty();
    return users.empty() ? 0 : sum / static_cast<int>(users.size());
}

bool GameConfig::IsInstrumentUsed(Symbol track) const {
    const std::vector<RovuUser*> users = TheRovuUserMgr->GetParticipatingRovuUsers();
    return std::any_of(users.begin(), users.end(),
                       [track](const RovuUser* user) { return user->GetTrackSym() == track; });
}

std::vector<TrackInstrument> GameConfig::GetInstrumentTrackOrder(bool gemsOnly) const {
    std::vector<TrackInstrument> order;
    for (const RovuUser* user : TheRovuUserMgr->GetParticipatingRovuUsers())
        if (!gemsOnly || user->GetTrackType() != kTrackVocals)
            order.push_back(GetTrackInstrument(user->GetTrackSym()));
    return order;
}

bool GameConfig::IsMissingMic(const LocalRovuUser* user, bool two) const {
    if (user->ConnectedControllerType() != kControllerMic) return false;
    return !TheSynth || TheSynth->NumConnectedMics() < (two ? 2 : 1);
}

// ---- The effect switch

// (fx_switch_buttons back on), of the user's kind of controller; null for one that has none.
static const DataArray* FxSwitchButtons(const LocalUser* user) {
    if (!user || !UserHasController(user)) return nullptr;
    return SystemConfig("joypad", "controllers", JoypadControllerTypePadNum(user->GetPadNum()),
                        "fx_switch_buttons");
}

int GameConfig::GetFxSwitchPosition(const LocalRovuUser* user) const {
    return FxSwitchButtons(user) ? user->GetFxSwitch() : -1;
}

void GameConfig::OnButtonDown(Args args) {
    const ButtonDownMsg message(args.Message());
    const DataArray* buttons = FxSwitchButtons(message.GetUser());
    if (!buttons || !TheGame || !TheGame->AllowInput() || ThePlayScreen->IsGameOver()) return;
    LocalRovuUser* user = TheRovuUserMgr->GetLocalRovuUser(message.GetUser());
    if (user->GetTrackType() != kTrackGuitar) return;
    if (message.GetButton() == buttons->Int(1)) user->MoveFxSwitch(-1);
    if (message.GetButton() == buttons->Int(2)) user->MoveFxSwitch(1);
}

// ---- The game

bool GameConfig::IsMultiplayerVs() const {
    return TheRovuUserMgr->IsMultiplayerGame() && TheGameMode->InMode("h2h");
}

bool GameConfig::CanEndGame() const {
    if (!TheSession->IsInGame()) return false;
    RovuUser* leader = TheSession->GetLeaderUser();
    return !leader || (TheSession->HasUser(leader) && leader->IsLocal());
}

void GameConfig::SetJoiningAllowed(bool allowed) {
    mJoiningAllowed = allowed;
    RovuUser* leader = TheSession->GetLeaderUser();
    if (leader && leader->IsLocal() && TheSession->HasUser(leader)) TheSession->SetInvitesAllowed(allowed);
}

// ---- Practice

void GameConfig::SetPracticeSections(int first, int last) {
    mFirstSection = first;
    mLastSection = last;
}

// They may have been chosen for a longer song.
void GameConfig::GetPracticeSections(int& first, int& last) const {
    const int lastOfSong = TheSongDB ? std::max(TheSongDB->GetNumSections() - 1, 0) : 0;
    first = std::clamp(mFirstSection, 0, lastOfSong);
    last = mLastSection == kLastOfTheSong ? lastOfSong : std::clamp(mLastSection, first, lastOfSong);
}

static ExtentMs ToMs(const Extent& ticks) {
    return {TickToMs(static_cast<float>(ticks.start)), TickToMs(static_cast<float>(ticks.end))};
}

Extent GameConfig::GetSectionBoundsTick(int section) const {
    return TheSongDB ? TheSongDB->GetSectionBounds(section) : Extent();
}

ExtentMs GameConfig::GetSectionBounds(int section) const { return ToMs(GetSectionBoundsTick(section)); }

Extent GameConfig::GetPracticeBoundsTick() const {
    int first, last;
    GetPracticeSections(first, last);
    return {GetSectionBoundsTick(first).start, GetSectionBoundsTick(last).end};
}

ExtentMs GameConfig::GetPracticeBounds() const { return ToMs(GetPracticeBoundsTick()); }
