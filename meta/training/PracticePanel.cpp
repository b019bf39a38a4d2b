#include "meta/training/PracticePanel.h"

#include "core/Dir.h"
#include "core/Msg.h"
#include "core/Task.h"
#include "game/Game.h"
#include "game/GemPlayer.h"
#include "game/RovuUserMgr.h"
#include "game/SongMgr.h"
#include "game/VocalPlayer.h"
#include "meta/songselect/MetaPerformer.h"
#include "synth/Mic.h"
#include "synth/Sequence.h"
#include "synth/Synth.h"

PracticePanel* ThePracticePanel = nullptr;

const Messages<PracticePanel> PracticePanel::kMessages = {
    // The song
    {"set_pitch_shift_ratio", &PracticePanel::SetPitchShiftRatio},
    {"set_play_all_tracks", &PracticePanel::SetPlayAllTracks},
    {"get_play_all_tracks", &PracticePanel::PlayAllTracks},
    {"fade_song_out", [](PracticePanel& panel, Args args) { panel.FadeSong(-96, args.Float(0)); }},
    {"fade_song_in", [](PracticePanel& panel, Args args) { panel.FadeSong(0, args.Float(0)); }},
    {"practice_metronome", &PracticePanel::PracticeMetronome},

    // Singers
    {"set_in_vocal_mode", [](PracticePanel& panel, Args args) { panel.mInVocalMode = args.Bool(0); }},
    {"in_vocal_mode", [](PracticePanel& panel) { return panel.mInVocalMode; }},
    {"stop_mics", [](PracticePanel&) { StopMics(); }},
    {"set_uses_harmony", [](PracticePanel&, Args args) { SetUsesHarmony(args.Bool(0)); }},
    {"inc_score_part", &PracticePanel::IncScorePart},
    {"get_score_part", [](PracticePanel& panel) { return panel.mScorePart; }},

    // The guide
    {"enable_guide_track", &PracticePanel::EnableGuideTrack},
    {"inc_guide_part", &PracticePanel::IncGuidePart},
    {"get_guide_part", [](PracticePanel& panel) { return panel.mGuide.GetGuideTrack(); }},
    {"toggle_guide_part", &PracticePanel::ToggleGuidePart},
    {"set_guide_pitch_paused", &PracticePanel::PauseGuide},
    {"pause_guide_track", [](PracticePanel& panel) { panel.mGuide.Pause(true); }},
    {"unpause_guide_track", [](PracticePanel& panel) { panel.mGuide.Pause(false); }},
    {"update_guide_track", [](PracticePanel& panel, Args args) { panel.mGuide.SetSong(args.Sym(0)); }},
    {"track_in", &PracticePanel::TrackIn},
    {"track_out", &PracticePanel::TrackOut},
};
const Properties<PracticePanel> PracticePanel::kProperties;

PracticePanel::PracticePanel() { ThePracticePanel = this; }

PracticePanel::~PracticePanel() {
    if (GetState() == kUp) TheTeacher.Provide(nullptr);
    ThePracticePanel = nullptr;
}

// ---- While it is up

static MsgSource* Metronome() { return ObjectDir::sMainDir->TryFind<MsgSource>("practice_metronome"); }

void PracticePanel::Enter() {
    constexpr float kFadeSeconds = 0.1f;
    mGuide.Init();
    UIPanel::Enter();
    TheTeacher.Provide(this);
    if (TheGame) TheGame->AddMusicFader(&mSongFader);
    FadeSong(0, kFadeSeconds);
    if (MsgSource* const metronome = Metronome()) metronome->AddSink(this);
    mExited = false;
    mScorePart = -1;
}

void PracticePanel::Exit() {
    UIPanel::Exit();
    TheTeacher.Provide(nullptr);
    if (MsgSource* const metronome = Metronome()) metronome->RemoveSink(this);
    mGuide.EnableGuideTrack(-1);
    mGuide.Terminate();
    mSavedGuidePart = -1;
    ClearScorePart();
    mExited = true;
}

// The song's only player.
template <class T> static T* FirstPlayer() {
    return TheGame ? dynamic_cast<T*>(TheGame->GetActivePlayer(0)) : nullptr;
}

// It sings the practised sections alone, and its last note needs a moment to end.
static bool IsGuideDue() {
    constexpr float kEndMs = 100;
    const VocalPlayer* const singer = FirstPlayer<VocalPlayer>();
    if (!singer) return false;
    const std::optional<ExtentMs> section = singer->SongSectionOnly();
    const float now = 1000 * TheTaskMgr.Seconds(TaskMgr::kHeard);
    return !section || (now >= section->start && now < section->end + kEndMs);
}

void PracticePanel::Poll() {
    UIPanel::Poll();
    if (!mExited && IsGuideDue()) mGuide.Poll();
}

// ---- The song

void PracticePanel::SetPitchShiftRatio(float ratio) {
    mPitchShiftRatio = ratio;
    if (GemPlayer* const player = FirstPlayer<GemPlayer>()) player->SetPitchShiftRatio(ratio);
}

// Takes effect at once: the rest of the band is silent exactly while the metronome clicks.
void PracticePanel::SetPlayAllTracks(bool all) {
    mPlayAllTracks = all;
    SetPitchShiftRatio(mPitchShiftRatio);
}

void PracticePanel::PracticeMetronome(Symbol kind) {
    static constexpr const char* kClicks[][2] = {{"metronome_kick", "click_kick.cue"},
                                                 {"metronome_snare", "click_snare.cue"},
                                                 {"metronome_hat", "click_hat.cue"}};
    if (mInVocalMode || mPlayAllTracks) return;
    for (const auto& [name, cue] : kClicks)
        if (kind == name)
            if (auto* const click = TheSynth->TryFind<Sequence>(cue)) click->Play(0, 0, 0);
}

// ---- Singers

void PracticePanel::StopMics() {
    for (int i = 0; i < TheSynth->GetNumMics(); ++i) TheSynth->GetMic(i)->Stop();
}

static RovuUser* FirstUser() { return TheRovuUserMgr->GetParticipantByIndex(0); }

void PracticePanel::SetUsesHarmony(bool uses) {
    RovuUser* const user = FirstUser();
    if (uses && user) user->SetPreferredScoreType(kScoreHarmony);
}

bool PracticePanel::GetUsesHarmony() {
    const RovuUser* const user = FirstUser();
    return user && user->GetPreferredScoreType() == kScoreHarmony;
}

static int GetNumVocalParts() {
    const MetaPerformer* const performer = MetaPerformer::Current();
    return performer->IsNowUsingVocalHarmony() ? TheSongMgr->GetNumVocalParts(performer->Song()) : 1;
}

// From none through the parts, and back to none.
int PracticePanel::IncPart(int part) { return (part + 2) % (GetNumVocalParts() + 1) - 1; }

void PracticePanel::ScorePart(int part) {
    HandleType(Message("isolate_vocal_track", part));
    if (VocalPlayer* const singer = FirstPlayer<VocalPlayer>())
        for (int i = 0; i < singer->NumVocalParts(); ++i)
            singer->EnablePartScoring(i, part == -1 || part == i);
    mScorePart = part;
}

void PracticePanel::ClearScorePart() { ScorePart(-1); }

void PracticePanel::IncScorePart() {
    ScorePart(IncPart(mScorePart));
    if (mGuide.GetGuideTrack() != -1) SyncGuidePart();
}

// ---- The guide

void PracticePanel::EnableGuideTrack(int part) {
    if (!mExited) mGuide.EnableGuideTrack(part);
}

void PracticePanel::SaveGuidePart(int part) {
    EnableGuideTrack(part);
    mSavedGuidePart = part;
}

void PracticePanel::ToggleGuidePart() {
    if (mGuide.GetGuideTrack() == -1)
        SyncGuidePart();
    else
        SaveGuidePart(-1);
}

void PracticePanel::SyncGuidePart() { SaveGuidePart(GetUsesHarmony() ? std::max(mScorePart, 0) : 0); }

void PracticePanel::TrackOut() {
    mSavedGuidePart = mGuide.GetGuideTrack();
    EnableGuideTrack(-1);
}

void PracticePanel::TrackIn() { EnableGuideTrack(std::exchange(mSavedGuidePart, -1)); }

void PracticePanel::PauseGuide(bool pause) {
    if (!mExited) mGuide.Pause(pause);
}
