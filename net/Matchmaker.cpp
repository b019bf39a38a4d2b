#include "net/Matchmaker.h"

#include "core/Config.h"
#include "core/DataArray.h"
#include "core/Dir.h"
#include "core/Rand.h"
#include "game/GameMode.h"
#include "game/RovuUserMgr.h"
#include "net/MenuHost.h"
#include "net/Net.h"
#include "net/SessionMgr.h"
#include "ui/UI.h"
#include "ui/UIScreen.h"

const Messages<Matchmaker> Matchmaker::kMessages = {
    {"is_finding", &Matchmaker::IsFinding},
    {"find_players",
     [](Matchmaker& matchmaker, Args args) {
         matchmaker.FindPlayers(args.Bool(0), args.Bool(1));
         return 1;
     }},
    {"cancel_find", &Matchmaker::CancelFind},
    {"set_channel",
     [](Matchmaker& matchmaker, Args args) {
         matchmaker.mChannel = args.Int(0);
         matchmaker.UpdateMatchmakingSettings();
     }},
    {"get_channel", [](Matchmaker& matchmaker) { return matchmaker.mChannel; }},
    {"update_matchmaking_settings", &Matchmaker::UpdateMatchmakingSettings},
    {"search_finished", &Matchmaker::OnSearchFinished},
    {"join_result", &Matchmaker::OnJoinResult},
    {"mode_changed", &Matchmaker::OnModeChanged},
};
const Properties<Matchmaker> Matchmaker::kProperties = {
    {"searching_interval", &Matchmaker::mSearchingInterval},
};

Matchmaker::Matchmaker() {
    if (const DataArray* settings = SystemConfig("net", "session_mgr"))
        settings->FindData("searching_interval", mSearchingInterval);
    SetName("matchmaker", ObjectDir::sMainDir);
    TheNetSession->AddSink(this, JoinResultMsg::Type());
    TheGameMode->AddSink(this, "mode_changed");
    TheNet.GetSearcher()->AddSink(this, SearchFinishedMsg::Type());
}

Matchmaker::~Matchmaker() {
    if (TheNetSession) TheNetSession->RemoveSink(this, JoinResultMsg::Type());
    if (TheGameMode) TheGameMode->RemoveSink(this, "mode_changed");
    if (TheNet.GetSearcher()) TheNet.GetSearcher()->RemoveSink(this, SearchFinishedMsg::Type());
}

// ---- The search

void Matchmaker::Poll() {
    mTimer.Split();
    const bool idle =
        TheNetSession->IsLocal() && !TheNetSession->IsBusy() && !TheNet.GetSearcher()->IsSearching();
    if (mFinding && !mNextSearchMs && idle) mNextSearchMs = mTimer.Ms();
    if (!mNextSearchMs || mTimer.Ms() <= *mNextSearchMs) return;
    mNextSearchMs.reset();
    StartSearch();
}

// While another console's band lets itself be found, the players here may still bring somebody in.
bool Matchmaker::IsFinding() const {
    const SessionSettings& settings = TheNetSession->GetSettings();
    return mFinding || (settings.IsPublic() && settings.HasSyncPermission());
}

// A band that plays with others already, or doesn't want to go elsewhere, only lets itself be found.
void Matchmaker::FindPlayers(bool publishOnly, bool searchOnly) {
    UpdateMatchmakingSettings(); // a ranked duel is also about the part, which somebody has just chosen
    if (publishOnly || !TheNetSession->IsLocal()) {
        TheNetSession->GetSettings().SetPublic(true);
    } else {
        mFinding = true;
        mMakePublicWhenEmpty = !searchOnly;
        mTimer.Restart();
        StartSearch();
    }
    UpdateUI();
}

void Matchmaker::CancelFind() {
    mFinding = mMakePublicWhenEmpty = false;
    mNextSearchMs.reset();
    mTimer.Stop();
    TheNetSession->GiveUpJoining();
    SessionSettings& settings = TheNetSession->GetSettings();
    const bool mayChange = settings.HasSyncPermission();
    if (mayChange) settings.SetPublic(false);
    TheNet.GetSearcher()->StopSearching();
    if (mayChange) UpdateUI();
}

void Matchmaker::StartSearch() {
    SearchSettings settings(CurrentModeFilter(), IsRanked(), IsRanked()); // the lobby's two kinds of queries
    AddCustomSettings(settings, true);
    TheNet.GetSearcher()->StartSearching(TheNetSession->GetLocalHost(), settings);
}

DataNode Matchmaker::OnSearchFinished() {
    if (!mFinding) return DataNode(0);
    if (!TheNetSession->IsLocal()) { // somebody is there now
        mNextSearchMs.reset();
        return DataNode(0);
    }
    if (const NetSearchResult* result = TheNet.GetSearcher()->GetNextResult()) {
        TheNetSession->Join(result);
        UpdateUI();
        return DataNode(1);
    }
    // At random, so that two bands who look for each other don't both search all the time.
    mNextSearchMs = mTimer.Ms() + mSearchingInterval + RandomFloat(0, mSearchingInterval);
    if (mMakePublicWhenEmpty) TheNetSession->GetSettings().SetPublic(true);
    return DataNode(1);
}

DataNode Matchmaker::OnJoinResult(Args args) {
    UpdateUI();
    if (args.Int(0) != kJoinAccepted) {
        SessionSettings& settings = TheNetSession->GetSettings();
        if (mFinding)
            OnSearchFinished();
        else if (settings.HasSyncPermission()) // the search was given up on the way
            settings.SetPublic(false);
        return DataNode(1);
    }
    mFinding = false;
    mNextSearchMs.reset();
    TheMenus->SetInviteAccepted(false);
    TheSessionMgr->ClearLeader(); // the new band's follows
    return DataNode(1);
}

// ---- What the session says about itself

bool Matchmaker::IsRanked() { return TheGameMode->Has("ranked"); }

DataNode Matchmaker::OnModeChanged() {
    SessionSettings& settings = TheNetSession->GetSettings();
    if (settings.HasSyncPermission()) {
        settings.SetMode(TheGameMode->Mode(), CurrentModeFilter());
        settings.SetRanked(IsRanked());
    }
    return DataNode(1);
}

void Matchmaker::UpdateMatchmakingSettings() {
    OnModeChanged();
    SessionSettings& settings = TheNetSession->GetSettings();
    if (settings.HasSyncPermission()) AddCustomSettings(settings, false);
}

// A search says whom it brings, a session whom it still needs.
void Matchmaker::AddCustomSettings(MatchmakingSettings& settings, bool forSearch) const {
    settings.ClearCustomSettings();
    settings.AddCustomSetting(kSettingChannel, mChannel);
    if (settings.IsRanked()) {
        auto* menu = ObjectDir::sMainDir->TryFind<Yrn::Object>("main_panel");
        const DataNode* difficulty = menu ? menu->TryProperty("difficulty") : nullptr;
        settings.AddCustomSetting(kSettingDifficulty,
                                  difficulty ? SymToDifficulty(difficulty->ForceSym()) : 0);
        return;
    }
    const std::vector<RovuUser*> band = TheRovuUserMgr->GetParticipatingRovuUsers();
    int players[kControllerNone + 1] = {}; // by controller
    if (!forSearch && !TheGameMode->InMode("h2h")) {
        players[kControllerDrum] = players[kControllerMic] = 1;
        players[kControllerGuitar] = 2;
    } else if (!forSearch && band.size() == 1) {
        players[band.front()->GetControllerType()] = 2; // an opponent with the same
    }
    for (const RovuUser* user : band) players[user->GetControllerType()] += forSearch ? 1 : -1;
    settings.AddCustomSetting(kSettingNeedDrummer, players[kControllerDrum]);
    settings.AddCustomSetting(kSettingNeedVocalist, players[kControllerMic]);
    settings.AddCustomSetting(kSettingNeedGuitarist, players[kControllerGuitar]);
}

// The lobby's number for the kind of game: the mode's own, or one by what the first player plays.
int Matchmaker::CurrentModeFilter() const {
    constexpr int kSoloQuickplay = 12;
    constexpr int kRankedDuels[] = {6, 4, 5, 7}; // where parts are scored apart, four more
    if (const int mode = TheGameMode->Value("online_mode"); mode != -1) return mode;
    const RovuUser* first = TheRovuUserMgr->GetParticipantByIndex(0);
    if (!first || first->GetTrackType() >= kNumPlayedTracks) return kSoloQuickplay;
    return kRankedDuels[first->GetTrackType()] + (TheGameMode->Has("separate_parts") ? 4 : 0);
}

void Matchmaker::UpdateUI() const {
    TheMenus->UpdateLobby();
    UIScreen* screen = TheUI ? TheUI->CurrentScreen() : nullptr;
    if (screen && Symbol(screen->Name()) == "finding_screen") screen->Offer(Message("matchmaker_update"));
}
