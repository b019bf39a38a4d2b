#pragma once
// Plays the notes of a vocal part on an instrument while the song runs, so that a singer hears the melody.
// Practice and the tutorials switch it on.

#include "core/Symbol.h"

class MidiInstrument;
struct VocalNote;

class VocalGuidePitch {
public:
    void Init(); // loads the instrument
    void Terminate();

    void SetSong(Symbol song);
    void EnableGuideTrack(int part); // -1: off
    int GetGuideTrack() const { return mPart; }
    void Pause(bool pause);
    void ModifyPitch(int semitones);
    void Poll(); // once a frame

private:
    void Press(int note, int glide);
    void Release();

    MidiInstrument* mInstrument = nullptr; // null when there is none
    int mPart = -1;
    const VocalNote* mNote = nullptr;
    int mSounding = 0; // the pitch as written; 0 for none
    int mTranspose = -12;
    float mFineTune = 0; // cents
    bool mPaused = false;
};
