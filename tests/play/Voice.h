#pragma once
// Somebody at a microphone: a synthesised vowel that follows a vocal part, with the faults of a living voice
// and of the room around it. The voice is heard from the moment that it is made, which is the song's time 0.

#include "../TempFolder.h"

#include <vector>

class VocalNoteList;

struct Manner {
    float mTranspose = 0; // semitones, whole octaves for a voice of another range
    float mUnsure = 0;    // semitones that a note may be off, either way
    float mWobble = 0;    // the same, some five times a second
    float mNoise = 0;     // of breath and room, as a share of the voice
    float mLateMs = 0;    // the singer's, the speakers' and the microphone's together
    float mLevel = -18;   // decibels below what the microphone can take
};

class Voices {
public:
    struct Voice {
        const VocalNoteList& mPart;
        Manner mManner;
    };

    explicit Voices(const std::vector<Voice>& voices); // one for each microphone
    ~Voices();

private:
    TempFolder mFolder;
};
