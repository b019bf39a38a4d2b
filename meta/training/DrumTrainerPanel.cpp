#include "meta/training/DrumTrainerPanel.h"

#include "beatmatch/MeasureMap.h"
#include "beatmatch/MidiParserMgr.h"
#include "beatmatch/SongData.h"
#include "beatmatch/TimeConversion.h"
#include "core/Config.h"
#include "core/Msg.h"
#include "core/Task.h"
#include "core/TempoMap.h"
#include "game/Game.h"
#include "game/GemPlayer.h"
#include "game/RovuUserMgr.h"
#include "game/SongDB.h"
#include "track/GemManager.h"
#include "track/GemTrack.h"
#include "track/TrackDir.h"
#include "track/TrackWidget.h"

#include <algorithm>
#include <bit>

DrumTrainerPanel* TheDrumTrainerPanel = nullptr;

template <auto Member> static DataNode OfBeat(const BeatData* beat) {
    return beat ? DataNode(beat->*Member) : DataNode(0);
}

const Messages<DrumTrainerPanel> DrumTrainerPanel::kMessages = {
    // The beats
    {"get_num_beats", [](DrumTrainerPanel& panel) { return panel.mBeats.size(); }},
    {"get_beat_name",
     [](DrumTrainerPanel& panel, Args args) {
         const BeatData* const beat = panel.GetBeat(args.Int(0));
         return beat ? beat->mName : Symbol();
     }},
    {"get_num_notes", [](DrumTrainerPanel& panel,
                         Args args) { return OfBeat<&BeatData::mNoteCount>(panel.GetBeat(args.Int(0))); }},
    {"get_num_fill_notes",
     [](DrumTrainerPanel& panel, Args args) {
         return OfBeat<&BeatData::mFillNoteCount>(panel.GetBeat(args.Int(0)));
     }},
    {"get_default_bpm", [](DrumTrainerPanel& panel,
                           Args args) { return OfBeat<&BeatData::mDefaultBPM>(panel.GetBeat(args.Int(0))); }},
    {"has_fill",
     [](DrumTrainerPanel& panel, Args args) {
         const BeatData* const beat = panel.GetBeat(args.Int(0));
         return beat && beat->HasFill();
     }},
    {"populate_tab_data",
     [](DrumTrainerPanel& panel, Args args) {
         if (const BeatData* const beat = panel.GetBeat(args.Int(0)))
             panel.mTablature.PopulateTabData(*beat, args.Bool(1));
     }},

    // Playing
    {"start_beat", &DrumTrainerPanel::StartBeat},
    {"set_bpm", &DrumTrainerPanel::SetBPM},
    {"clear_gems", &DrumTrainerPanel::ClearGems},
    {"update_track_speed", &DrumTrainerPanel::UpdateTrackSpeed},
    {"set_track_speed_0", [](DrumTrainerPanel& panel, Args args) { panel.mTrackSpeed0 = args.Float(0); }},
    {"set_track_speed_1", [](DrumTrainerPanel& panel, Args args) { panel.mTrackSpeed1 = args.Float(0); }},
    {"set_render_beat_mask",
     [](DrumTrainerPanel& panel, Args args) { panel.mRenderBeatMask = args.Bool(0); }},
    {"get_tick", &DrumTrainerPanel::CurrentTick},
    {"get_count", &DrumTrainerPanel::GetCount},
    {"get_track", [](DrumTrainerPanel& panel) -> Yrn::Object* { return panel.mTrack; }},

    // The drums' sounds
    {"slot_to_sample", &DrumTrainerPanel::SlotToSample},
    {"set_drum_kit", &DrumTrainerPanel::SetDrumKit},
    {"get_drum_sample",
     [](DrumTrainerPanel& panel, Args args) { return panel.GetSample(args, &BeatData::mSamples); }},
    {"get_drum_fill_sample",
     [](DrumTrainerPanel& panel, Args args) { return panel.GetSample(args, &BeatData::mFillSamples); }},

    // The teacher's voice
    {"play_vo",
     [](DrumTrainerPanel& panel, Args args) {
         if (!panel.mVoice) return;
         panel.mVoice->Abort();
         panel.mVoice->Play(args.Sym(0));
     }},
    {"is_vo_playing", [](DrumTrainerPanel& panel) { return panel.mVoice && panel.mVoice->HasStream(); }},
    {"reset_vo",
     [](DrumTrainerPanel& panel) {
         if (panel.mVoice) panel.mVoice->Abort();
     }},
    {"pause_vo",
     [](DrumTrainerPanel& panel) {
         if (panel.mVoice) panel.mVoice->SetPaused(true);
     }},
    {"unpause_vo",
     [](DrumTrainerPanel& panel) {
         if (panel.mVoice) panel.mVoice->SetPaused(false);
     }},
};
const Properties<DrumTrainerPanel> DrumTrainerPanel::kProperties;

DrumTrainerPanel::DrumTrainerPanel() = default;

DrumTrainerPanel::~DrumTrainerPanel() {
    if (TheDrumTrainerPanel != this) return;
    TheTeacher.Provide(nullptr);
    TheDrumTrainerPanel = nullptr;
}

// ---- Loading and entering

void DrumTrainerPanel::Load() {
    DrumTrainerPanelBase::Load();
    mVoice = std::make_unique<VoiceMgr>(SystemConfig("sound", "drum_trainer"));
}

void DrumTrainerPanel::Unload() {
    mVoice.reset();
    DrumTrainerPanelBase::Unload();
}

void DrumTrainerPanel::Enter() {
    constexpr int kFirstTempo = 750000; // 80 beats a minute
    TheDrumTrainerPanel = this;
    TheTeacher.Provide(this);
    mTempoMap = dynamic_cast<MultiTempoTempoMap*>(TheTempoMap);
    FindDrummer();
    ResetTempo(kFirstTempo);
    mTablature.FindObjects(LoadedDir());
    mBeats = TheGame ? InitBeatData(*TheGame->GetMidiParserMgr()->GetEventsList()) : std::vector<BeatData>();
    GetNoteCount(mBeats);
    mBeat = mLastPolledTick = mLastMetronomeBeat = mLastMaskEnd = mPendingMaskTick = -1;
    mFillSamplesActive = false;
    DrumTrainerPanelBase::Enter();
}

void DrumTrainerPanel::FindDrummer() {
    for (RovuUser* user : TheRovuUserMgr->GetRovuUsers(RovuUserMgr::kOnlyParticipating)) {
        if (user->GetTrackType() != kTrackDrum || user->GetControllerType() != kControllerDrum) continue;
        mPlayer = dynamic_cast<GemPlayer*>(user->GetPlayer());
        mTrack = dynamic_cast<GemTrack*>(user->GetTrack());
        mScene = mTrack ? dynamic_cast<TrackDir*>(mTrack->GetDir()) : nullptr;
        mGemManager = mPlayer && mScene ? mTrack->GetGemManager() : nullptr;
        return;
    }
}

void DrumTrainerPanel::Exit() {
    if (mPlayer) mPlayer->ResetDrumSamples();
    mDrumKit = DataArrayPtr();
    mTablature.Forget();
    mTempoMap = nullptr;
    mPlayer = nullptr;
    mTrack = nullptr;
    mScene = nullptr;
    mGemManager = nullptr;
    mBeats.clear();
    mBeat = -1;
    DrumTrainerPanelBase::Exit();
    TheTeacher.Provide(nullptr);
    TheDrumTrainerPanel = nullptr;
}

// ---- Time

int DrumTrainerPanel::CurrentTick() const { return WholeTick(TheTaskMgr.GetSongPos().mTotalTick); }

float DrumTrainerPanel::AdjustForAVOffset(int tick) const {
    return MsToTick(TickToMs(static_cast<float>(tick)) - 1000 * TheTaskMgr.AVOffset());
}

void DrumTrainerPanel::ResetTempo(int microsecondsPerBeat) {
    if (mTempoMap) {
        mTempoMap->WipeTempoInfoPoints(0);
        mTempoMap->AddTempoInfoPoint(0, microsecondsPerBeat);
    }
    TheTaskMgr.SetSongPos(SongPos());
}

static constexpr int kMicrosecondsAMinute = 60000000;

void DrumTrainerPanel::SetBPM(int tempo) {
    if (tempo <= 0 || !mTempoMap) return;
    const int tick = std::max(CurrentTick(), 0);
    mTempoMap->WipeTempoInfoPoints(tick);
    mTempoMap->AddTempoInfoPoint(tick, kMicrosecondsAMinute / tempo);
}

void DrumTrainerPanel::UpdateTrackSpeed(int beat, int tempo) {
    constexpr float kSlowestBPM = 40, kFastestBPM = 200;
    const BeatData* const data = GetBeat(beat);
    if (!data || !mScene) return;
    const float part = (static_cast<float>(tempo) - kSlowestBPM) / (kFastestBPM - kSlowestBPM);
    mScene->SetYPerSecond(mTrackSpeed0 + part * (mTrackSpeed1 - mTrackSpeed0) + data->mTrackSpeed);
}

// ---- A beat

const BeatData* DrumTrainerPanel::GetBeat(int beat) const {
    return beat >= 0 && beat < static_cast<int>(mBeats.size()) ? &mBeats[beat] : nullptr;
}

void DrumTrainerPanel::StartBeat(int tempo, int beat) {
    const BeatData* const data = GetBeat(beat);
    if (!data || tempo <= 0 || !mGemManager) return;
    TheSongDB->GetData().GetMeasureMap()->AddTimeSignature(0, data->mNumerator, data->mDenominator, true);
    mTempo = tempo;
    mBeat = beat;
    UpdateTrackSpeed(beat, tempo);
    SetBPM(tempo);
    mScene->ClearAllFillWidgets();
    mLastPolledTick = -1;
    mFirstPassStart = mPassStart = GetFirstPassStart();
    mPassEnd = mPassStart + data->Length();
    if (mRenderBeatMask) mPendingMaskTick = mPassEnd;
    LoopBeat();
    mLastGem = LastGemBefore(mPassEnd);
}

// The first whole beat beyond the road's top; and what has reached its bottom.
int DrumTrainerPanel::GetHorizonBeatTick(float now) const {
    const int top = WholeTick(MsToTick(1000 * (now + mScene->TopSeconds())));
    return (top / kTicksPerBeat + 1) * kTicksPerBeat;
}
int DrumTrainerPanel::GetBottomTick(float now) const {
    return WholeTick(MsToTick(1000 * (now + mScene->BottomSeconds())));
}

// The first measure that begins out of sight, and at least one after what has already come by.
int DrumTrainerPanel::GetFirstPassStart() const {
    const float now = TheTaskMgr.Seconds(TaskMgr::kSet);
    const int horizon = GetHorizonBeatTick(now);
    const MBT place = TheSongDB->GetMBT(horizon);
    const int beats = TheSongDB->GetBeatsPerMeasure(CurrentTick());
    const int measure = beats * kTicksPerBeat;
    int start = horizon + (beats - place.mBeat) * kTicksPerBeat - place.mTick;
    while (start < GetBottomTick(now) + measure) start += measure;
    return start;
}

// The gems of the next passes take the places of those before.
void DrumTrainerPanel::LoopBeat() {
    const BeatData& beat = *CurrentBeat();
    const int passes = beat.HasTwoTabColumns() ? 2 : 4;
    TheSongDB->CopyGems(beat.mStartTick, beat.mEndTick, mPassStart, passes, kDifficultyEasy, kPlayedTrack,
                        kAuthoredTrack, LoopJumpTick(), mPlayer->GetUserGuid());
    RebuildGems();
    if (std::exchange(mFillSamplesActive, false)) HandleType(Message("reset_samples"));
}

void DrumTrainerPanel::RebuildGems() {
    constexpr int kAhead = 10; // ticks
    TheSongDB->RecalculateGemTimes(kPlayedTrack);
    mPlayer->ResetGemStates(TheGame->GetSongMs());
    mGemManager->SetupGems(CurrentTick() + kAhead);
}

// Where the song goes back to its beginning, so that it never ends.
int DrumTrainerPanel::LoopJumpTick() const {
    constexpr int kPasses = 150;
    const BeatData& beat = *CurrentBeat();
    const int passes = kPasses / (beat.HasTwoTabColumns() ? 2 : 1) - mFirstPassStart / beat.Length();
    return mFirstPassStart + std::max(passes, 1) * beat.Length();
}

int DrumTrainerPanel::LastGemBefore(int tick) const {
    const int count = TheSongDB->GetTotalGems(kPlayedTrack);
    int gem = 0;
    while (gem < count && TheSongDB->GetGem(kPlayedTrack, gem).mTick < tick) ++gem;
    return gem - 1;
}

// Once every note of the last chord has been played, or has gone by.
bool DrumTrainerPanel::IsPassComplete() const {
    const auto tickOf = [](int gem) { return TheSongDB->GetGem(kPlayedTrack, gem).mTick; };
    if (mLastGem < 0 || CurrentTick() <= tickOf(mLastGem)) return false;
    for (int gem = mLastGem; gem >= 0 && tickOf(gem) == tickOf(mLastGem); --gem)
        if (!mPlayer->GetGemStatus().GetEncountered(gem)) return false;
    return true;
}

void DrumTrainerPanel::HandleLooping() {
    constexpr int kRest = 4 * kTicksPerBeat; // after the last pass
    if (!mGemManager || !CurrentBeat()) return;
    const int tick = CurrentTick();
    if (tick > LoopJumpTick() + kRest) {
        PlayDrumSamples(tick);
        JumpToTick(0);
        HandleType(Message("change_bpm", 0));
    } else if (IsPassComplete()) {
        PlayDrumSamples(tick);
        mPassStart += CurrentBeat()->Length();
        mPassEnd += CurrentBeat()->Length();
        LoopBeat();
        mLastGem = LastGemBefore(mPassEnd);
        HandleType(Message("beat_pattern_complete")); // who may begin it anew, and faster
    }
}

void DrumTrainerPanel::JumpToTick(int tick) {
    const bool forced = mPlayer && mPlayer->AreFillsForced();
    if (tick == 0) {
        TheTaskMgr.ResetTaskTime(0);
        ResetTempo(kMicrosecondsAMinute / mTempo);
        TheTaskMgr.SetSeconds(0, true);
    }
    TheGame->Jump(TickToMs(static_cast<float>(tick)), true);
    mLastPolledTick = mLastMetronomeBeat = -1;
    if (!mPlayer) return;
    mPlayer->Send(Message("force_fill", forced));
    mPlayer->EnableController();
}

// ---- A frame

void DrumTrainerPanel::Poll() {
    DrumTrainerPanelBase::Poll();
    if (!mGemManager) return;
    const int tick = CurrentTick();
    if (CurrentBeat()) {
        StartFill(tick);
        if (tick <= LoopJumpTick()) {
            PlayDrumSamples(tick);
            HandleMetronome(tick);
        }
        HandleBeatMask(tick);
    }
    if (mVoice) mVoice->Poll();
    mLastPolledTick = tick;
}

void DrumTrainerPanel::StartFill(int tick) {
    const BeatData& beat = *CurrentBeat();
    if (!beat.HasFill() || mFillSamplesActive) return;
    if (AdjustForAVOffset(tick) < static_cast<float>(mPassStart + beat.mFillStart)) return;
    HandleType(Message("update_samples"));
    mFillSamplesActive = true;
}

void DrumTrainerPanel::PlayDrumSamples(int tick) {
    const float from = AdjustForAVOffset(mLastPolledTick), to = AdjustForAVOffset(tick);
    for (int gem = 0; gem < TheSongDB->GetTotalGems(kPlayedTrack); ++gem) {
        const GameGem& note = TheSongDB->GetGem(kPlayedTrack, gem);
        const auto at = static_cast<float>(note.mTick);
        if (at >= to) return;
        if (at >= from) HandleType(Message("drum_trainer_play", gem, note.GetSlot()));
    }
}

// Before the song's first tick nothing is to be heard, however long its lead-in.
void DrumTrainerPanel::HandleMetronome(int tick) {
    if (TheTaskMgr.Seconds(TaskMgr::kHeard) < 0) return;
    const int heard = WholeTick(AdjustForAVOffset(tick));
    const MBT place = TheSongDB->GetMBT(heard);
    if (place.mBeat == mLastMetronomeBeat) return;
    mLastMetronomeBeat = place.mBeat;
    if (!IsMetronomeOn() || !HasFocus()) return;
    if (heard >= mPassStart)
        HandleType(Message("play_metronome", place.mBeat));
    else if (IsCountIn(heard))
        HandleType(Message("play_count_in", place.mBeat));
}

// The measure before a pass
bool DrumTrainerPanel::IsCountIn(int tick) const {
    const int measure = TheSongDB->GetBeatsPerMeasure(CurrentTick()) * kTicksPerBeat;
    return tick < mPassStart && tick >= mPassStart - measure;
}

int DrumTrainerPanel::GetCount() const {
    const int tick = CurrentTick();
    const bool counts = CurrentBeat() && TheTaskMgr.Seconds(TaskMgr::kSet) >= 0 && IsCountIn(tick);
    return counts ? TheSongDB->GetMBT(tick).mBeat + 1 : 0;
}

void DrumTrainerPanel::HandleBeatMask(int tick) {
    if (!mRenderBeatMask) return;
    const BeatData& beat = *CurrentBeat();
    if (mPendingMaskTick >= 0) AddBeatMask(std::exchange(mPendingMaskTick, -1), beat);
    if (GetBottomTick(TickToSeconds(static_cast<float>(tick))) > mLastMaskEnd)
        AddBeatMask(mLastMaskEnd + beat.Length(), beat);
}

void DrumTrainerPanel::AddBeatMask(int tick, const BeatData& beat) {
    mLastMaskEnd = tick + beat.Length();
    TrackWidget* const mask = mGemManager->GetWidgetByName("beat_mask.wid");
    if (!mask) return;
    const float seconds = TickToSeconds(static_cast<float>(tick));
    Transform place;
    mScene->MakeSecondsXfm(seconds, place);
    mask->AddInstance(place, TickToSeconds(static_cast<float>(mLastMaskEnd)) - seconds);
}

// ---- For scripts and the player

void DrumTrainerPanel::ClearGems() {
    if (!mGemManager) return;
    mGemManager->HideGems();
    mScene->ClearAllWidgets();
}

// Until the beat comes, the drummer may play whatever they like.
bool DrumTrainerPanel::GetCanFreestyle() const {
    return mGemManager && CurrentTick() < mFirstPassStart - kTicksPerBeat;
}

void DrumTrainerPanel::SetDrumKit(DataArray* samples) {
    if (!mPlayer) return;
    mDrumKit = samples;
    mPlayer->OverrideDrumSamples(samples);
}

int DrumTrainerPanel::SlotToSample(int slot) const {
    const BeatData* const beat = CurrentBeat();
    if (beat && beat->mTomBeat && (slot == 2 || slot == 3)) return slot + 3;
    if (beat && !beat->mTomBeat && beat->mDiscoBeat && (slot == 1 || slot == 2)) return 3 - slot;
    return slot;
}

DataNode DrumTrainerPanel::GetSample(Args args, std::array<Symbol, kNumDrumSlots> BeatData::*samples) const {
    const BeatData* const beat = GetBeat(args.Int(0));
    const int slot = args.Int(1);
    return beat && slot >= 0 && slot < kNumDrumSlots ? DataNode((beat->*samples)[slot]) : DataNode(Symbol());
}

bool DrumTrainerPanel::IsLefty() const {
    return mPlayer && mPlayer->GetUser()->GetGameplayOptions()->GetLefty();
}

void DrumTrainerPanel::Draw() {
    mTablature.SetLefty(IsLefty());
    DrumTrainerPanelBase::Draw();
    mTablature.RenderTabData(IsLefty(), CurrentBeat() && CurrentBeat()->HasTwoTabColumns());
}

// ---- The loop

const Messages<DrumTrainerLoopPanel> DrumTrainerLoopPanel::kMessages;
const Properties<DrumTrainerLoopPanel> DrumTrainerLoopPanel::kProperties;

void DrumTrainerLoopPanel::Poll() {
    UIPanel::Poll();
    if (TheDrumTrainerPanel) TheDrumTrainerPanel->HandleLooping();
}
