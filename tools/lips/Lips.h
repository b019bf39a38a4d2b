#pragma once
// What a singer's mouth does: the songs' own sounds, turned into shapes of the lips, the jaw and the tongue.
// A figure's face has a pose of each shape's name (data/char/shared/face.scene).

#include "tools/song/Arrangement.h"
#include "tools/song/Phonemes.h"

#include <array>

namespace song {

enum MouthShape { kJawOpen, kLipsWide, kLipsRound, kLipsShut, kLipBite, kTongueUp, kMouthShapes };

using Mouth = std::array<double, kMouthShapes>; // how much of each shape, 0 to 1

// From when on the mouth heads for a shape. The first moment is at rest.
struct MouthMoment {
    double seconds;
    Mouth mouth;
};
std::vector<MouthMoment> MoveMouth(const Clock& clock, const Voice& voice, const Pronunciations& words);

constexpr int kLipFramesASecond = 30;

// Of a song, and a moment more for the last word to die away.
int CountLipFrames(const Arrangement& song);

// One mouth for each frame, a frame ahead of the sound, as eyes expect it.
std::vector<Mouth> SampleMouth(const std::vector<MouthMoment>& moments, int frames);

// A scene's entries: for each voice a CharLipSync of its name, with keys where a curve bends.
std::string WriteLips(const Arrangement& song, const Pronunciations& words);

} // namespace song
