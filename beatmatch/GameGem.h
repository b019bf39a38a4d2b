#pragma once
// One playable note or chord of a song chart.

#include <cstdint>

class TempoMap;

enum StrumMode {
    kForcedHammerOn = 0, // needs no strum
    kForcedStrum = 1,
    kAutomaticStrum = 2, // the gem list decides by distance
};

// What the song parser makes of the notes that begin together.
struct MultiGemInfo {
    int mTrack = 0;
    int mSlots = 0; // mask of lanes
    float mMs = 0;
    float mDurationMs = 0;
    int mTick = 0;
    int mDurationTicks = 0;
    bool mIgnoreDuration = false;
    int mPlayers = 0; // mask of the player slots that may play it, 0 for everybody
    StrumMode mStrumMode = kAutomaticStrum;
};

constexpr int kChordTicks = 10; // gems this close are one chord

struct GameGem {
    GameGem() = default;
    explicit GameGem(const MultiGemInfo& info);

    int GetSlot() const; // the lowest lane, -1 for none
    int NumSlots() const;
    bool HasSlot(int slot) const;
    bool PlayableBy(int playerSlot) const;

    void Flip(); // a gem on lane 1 alone goes to lane 2, and back
    void RecalculateTimes(const TempoMap& tempoMap);
    void CopyGem(const GameGem* source, int tickOffset); // all but the times and the players

    float mMs = 0;
    int mTick = 0;
    uint16_t mDurationMs = 0;
    uint16_t mDurationTicks = 0;
    uint8_t mSlots = 0;
    bool mNoStrum : 1 = false;            // a hammer-on: may be played without a strum
    bool mIgnoreDuration : 1 = false;     // judged and shown without a sustain
    static constexpr uint8_t kOff = 0x80; // of mPlayers: nobody plays it, whoever else may
    uint8_t mPlayers = 0;
};
