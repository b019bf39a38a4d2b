#include "hud/TrackPanelDirBase.h"

#include "core/MakeString.h"
#include "core/Record.h"
#include "game/GameMode.h"
#include "render/Mesh.h"

#include <algorithm>

const Messages<TrackPanelDirBase> TrackPanelDirBase::kMessages = {
    // The tracks
    {"gem_tracks_size", [](TrackPanelDirBase& panel) { return static_cast<int>(panel.mGemTracks.size()); }},
    {"get_gem_track", [](TrackPanelDirBase& panel, Args args) { return panel.GemTrackAt(args.Int(0)); }},
    {"configure_tracks", [](TrackPanelDirBase& panel) { panel.ConfigureTracks(); }},
    {"set_configuration", &TrackPanelDirBase::SetConfiguration},
    {"foreach_configurable_object",
     [](TrackPanelDirBase& panel, Args args) { ForEachConfigurable(panel.mConfigurables, args); }},
    {"toggle_surface", &TrackPanelDirBase::ToggleSurface},
    {"toggle_nowbar", &TrackPanelDirBase::ToggleNowbar},
    {"set_showing", [](TrackPanelDirBase& panel, Args args) { panel.SetShowing(args.Bool(0)); }},
    {"showing",
     [](TrackPanelDirBase& panel) {
         const auto* drawn = panel.TryFind<RndGroup>("draw_order.grp");
         return drawn && drawn->Showing();
     }},

    // The course of a song
    {"enter", [](TrackPanelDirBase& panel) { panel.Enter(); }},
    {"reset", [](TrackPanelDirBase& panel) { panel.Reset(); }},
    {"play_intro", &TrackPanelDirBase::PlayIntro},
    {"coda", &TrackPanelDirBase::Coda},
    {"start_finale", &TrackPanelDirBase::StartFinale},
    {"game_over", &TrackPanelDirBase::GameOver},
    {"set_multiplier", [](TrackPanelDirBase& panel, Args args) { panel.SetMultiplier(args.Int(0)); }},
    {"set_score_diff", [](TrackPanelDirBase& panel, Args args) { panel.SetScoreDiff(args.Int(0), nullptr); }},
    {"set_winning_glow", &TrackPanelDirBase::SetWinningGlow},
};

const Properties<TrackPanelDirBase> TrackPanelDirBase::kProperties = {
    {"view_time_easy", &TrackPanelDirBase::mViewTimeEasy},
    {"view_time_expert", &TrackPanelDirBase::mViewTimeExpert},
    {"net_track_alpha", &TrackPanelDirBase::mNetTrackAlpha},
    {"configuration", &TrackPanelDirBase::mConfiguration},
    {"configurable_objects", &TrackPanelDirBase::mConfigurables},
};

// ---- The tracks

GemTrackDir* TrackPanelDirBase::GemTrackAt(int index) const {
    return index >= 0 && index < static_cast<int>(mGemTracks.size()) ? mGemTracks[index].Ptr() : nullptr;
}

void TrackPanelDirBase::SetGemTracks(const std::vector<GemTrackDir*>& tracks) {
    mGemTracks.resize(tracks.size());
    std::copy(tracks.begin(), tracks.end(), mGemTracks.begin());
}

void TrackPanelDirBase::SetConfiguration(Yrn::Object* layout) {
    if (!layout) return;
    mConfiguration = layout;
    Tell(layout, Message("apply"));
}

bool TrackPanelDirBase::ModifierActive(const char* modifier) {
    if (!TheGameMode || TheGameMode->Has("always_show_hud") || TheGameMode->Has("is_practice")) return false;
    Yrn::Object* const profiles = FindObjectUpwards("profile_mgr");
    if (!profiles) return false;
    const DataNode on = profiles->Send(Message(MakeString("get_%s", modifier)));
    return on.Type() == kDataInt && on.LiteralInt() != 0;
}

// Players at this console decide, if there are any.
float TrackPanelDirBase::AverageDifficulty() const {
    const bool anyHere =
        std::any_of(mGemTracks.begin(), mGemTracks.end(), [](auto& track) { return !track->HasNetPlayer(); });
    int sum = 0, count = 0;
    for (GemTrackDir* track : mGemTracks) {
        if (anyHere && track->HasNetPlayer()) continue;
        sum += track->GetPlayerDifficulty();
        ++count;
    }
    return count ? static_cast<float>(sum) / static_cast<float>(count * kDifficultyExpert) : 0;
}

void TrackPanelDirBase::UpdateTrackSpeed() {
    if (!mTrackPanel || !mTrackPanel->ShouldUpdateScrollSpeed()) return;
    constexpr float kHyper = 1.5f;
    float seconds = Interp(mViewTimeEasy, mViewTimeExpert, AverageDifficulty());
    if (ModifierActive("hyperspeed")) seconds /= kHyper;
    for (GemTrackDir* track : mGemTracks) track->SetScrollSpeed(seconds);
}

// ---- The course of a song

void TrackPanelDirBase::StartPauseCountIn() { TellType(TryFind<RndDir>("count_in"), Message("start")); }
void TrackPanelDirBase::ResetPauseCountIn() { TellType(TryFind<RndDir>("count_in"), Message("reset")); }

// ---- Against each other. The meter's script keeps who leads: 3 for the first side, 4 for the second.

void TrackPanelDirBase::SetScoreDiff(int difference, int* trend) {
    if (!mScoreMeter) return;
    const auto property = [this](const char* name) {
        const DataNode* const value = mScoreMeter->TryProperty(Symbol(name));
        return value ? value->LiteralInt() : 0;
    };
    const int winner = property("winner");
    mTrendMessage.Arg(0) = DataNode(difference);
    mTrendMessage.Arg(1) = DataNode(trend ? *trend : difference - property("diff"));
    Tell(mScoreMeter, mTrendMessage);
    const int now = property("winner");
    if (now != winner) mGlowTask.Send(this, Message("set_winning_glow", now), 0.1f);
}

void TrackPanelDirBase::SetWinningGlow(int winner) {
    if (mTrackPanel) mTrackPanel->SetWinningGlow(winner, mFirstGlow, mSecondGlow);
}

void TrackPanelDirBase::ScaleMeter(Yrn::Object* meter, int maxDifference, int tieWindow) {
    if (!meter) return;
    meter->SetProperty(Symbol("max_diff"), DataNode(maxDifference));
    meter->SetProperty(Symbol("tie_window"), DataNode(tieWindow));
}

// ---- The scene

void TrackPanelDirBase::SetShowing(bool showing) {
    Show(this, "draw_order.grp", showing);
    Show(this, "aspect_ratio.grp", showing);
}

void TrackPanelDirBase::ToggleSurface() {
    for (GemTrackDir* track : mGemTracks)
        if (RndMesh* surface = track->SurfaceMesh()) surface->SetShowing(!surface->Showing());
}
void TrackPanelDirBase::ToggleNowbar() {
    for (GemTrackDir* track : mGemTracks)
        if (auto* bar = track->TryFind<RndGroup>("now_bar.grp")) bar->SetShowing(!bar->Showing());
}

// ---- As an object

void TrackPanelDirBase::SyncFields(Record& record, int) {
    if (record.Copying() || OwnsRecord())
        record(mViewTimeEasy, mViewTimeExpert, mNetTrackAlpha, mConfigurables);
}
