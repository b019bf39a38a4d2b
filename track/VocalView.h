#pragma once
// One frame of a vocal track, for its parts: where the song is, how far ahead notes and lyrics are laid out,
// and how time becomes a place. Everything lies at the x of its own time; the scene's scrollers move it.

#include "game/VocalPlayer.h"
#include "track/TrackScenes.h"

#include <limits>

constexpr int kMiddleC = 60; // the height of notes counts from here

struct VocalView {
    static constexpr float kNever = std::numeric_limits<float>::max();

    VocalTrackScene& scene;
    const VocalPlayer& player;
    int track; // its number in the song

    float songMs;
    float endMs;                       // what begins later waits
    float pastMs;                      // what ended earlier is gone
    ExtentMs section{-kNever, kNever}; // what is practised
    bool practice = false;

    bool scrolling = true; // lyrics move with the notes; otherwise they stand still and shift line by line
    bool separateParts = false; // each player sings notes of their own
    float msPerX = 1;

    float X(float ms) const { return ms / msPerX; }
    bool IsSungHere(const VocalNote& note) const {
        return (!separateParts || note.PlayableBy(player.GetSlot())) &&
               player.GetEnabledStateAt(note.mMs) == kPlayerEnabled;
    }
    bool InCommonPhrase(float ms) const;
    int Isolated() const { return player.IsNet() ? -1 : scene.IsolatedPart(); } // the part shown alone, or -1
    static const VocalNoteList* Notes(int part) { return TheSongDB->GetVocalNoteList(part); }
};
