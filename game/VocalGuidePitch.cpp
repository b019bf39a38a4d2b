#include "game/VocalGuidePitch.h"

#include "beatmatch/TimeConversion.h"
#include "core/Task.h"
#include "core/TempoMap.h"
#include "game/SongDB.h"
#include "game/SongMgr.h"
#include "synth/Synth.h"

#include <cmath>

void VocalGuidePitch::Init() {
    *this = VocalGuidePitch(); // whoever was led before may have left in the midst of a note
    mInstrument = TheSynth->InstrumentMgr().LoadInstrument("guide");
}

void VocalGuidePitch::Terminate() {
    mInstrument = nullptr;
    TheSynth->InstrumentMgr().UnloadInstrument();
}

void VocalGuidePitch::SetSong(Symbol song) {
    mFineTune = TheSongMgr->TuningOffset(song);
    if (mInstrument) mInstrument->SetFineTune(mFineTune);
    TheSynth->GuidePitchFader()->SetVal(TheSongMgr->GetSongGuidePitchVolume(song));
}

void VocalGuidePitch::EnableGuideTrack(int part) {
    if (part == mPart) return;
    Release();
    mPart = part;
    mNote = nullptr;
}

void VocalGuidePitch::Pause(bool pause) {
    if (mInstrument) mInstrument->Pause(pause);
    mPaused = pause;
}

void VocalGuidePitch::ModifyPitch(int semitones) {
    Release();
    mTranspose = semitones - 12;
}

void VocalGuidePitch::Press(int note, int glide) {
    constexpr int kVelocity = 127, kGroup = 1;
    if (mInstrument) mInstrument->PressNote(note + mTranspose, kVelocity, kGroup, glide);
    mSounding = note;
}

void VocalGuidePitch::Release() {
    if (mSounding && mInstrument) mInstrument->ReleaseNote(mSounding + mTranspose);
    mSounding = 0;
}

void VocalGuidePitch::Poll() {
    constexpr float kMaxOffset = 50, kFramesASecond = 60;
    const float now = TheTaskMgr.Seconds(TaskMgr::kHeard) * 1000;
    const float offset = TheSongDB->GetPitchOffsetForTick(WholeTick(MsToTick(now)));
    if (std::abs(offset) <= kMaxOffset) mFineTune = offset;
    const VocalNoteList* part = mPaused ? nullptr : TheSongDB->GetVocalNoteList(mPart);
    if (!part) return;
    if (mInstrument) mInstrument->SetFineTune(mFineTune);
    const VocalNote* note = part->NoteAt(now);
    if (note == mNote) return;
    mNote = note;
    if (!note || note->mUnpitched) return Release();
    if (note->mStartPitch != mSounding) Press(note->mStartPitch, -1);
    if (note->mEndPitch != note->mStartPitch)
        Press(note->mEndPitch, static_cast<int>(std::lround(kFramesASecond * note->mDurationMs / 1000)));
}
