#pragma once
// What tracks and their panel ask of the scenes that show them. The HUD's scenes implement these interfaces;
// here each operation does nothing. Vocal parts are numbered 0 (lead), 1 and 2 (harmonies).

#include "game/TrackDisplay.h"
#include "game/TrackType.h"
#include "render/Dir.h"
#include "render/Mat.h"

class RndGroup;
class RndText;
class TrackPanelInterface;

enum CrowdMeterState : int {
    kCrowdMeterNormal = 0,
    kCrowdMeterFailing = 1,
    kCrowdMeterFailed = 2,
    kCrowdMeterUnchanged = 3, // only the value is new
};

// One player's HUD: beside what players tell it, what its track does.
class TrackScene : public TrackHud {
public:
    // Every player
    virtual void SetCrowdRating(float /*rating*/, CrowdMeterState) {}
    virtual void RefreshCrowdRating(float /*rating*/, CrowdMeterState) {}
    virtual void SetStreak(int /*streak*/, int /*multiplier*/, int /*notesPerStep*/, bool /*immediate*/) {}
    virtual void RefreshStreakMeter(int /*streak*/, int /*multiplier*/, int /*notesPerStep*/) {}
    virtual void RefreshOverdrive(float /*energy*/, bool /*ready*/) {}
    virtual void SetNoOverdrive() {}
    virtual void SpotlightFail(bool /*guilty*/) {}
    virtual void StartPulseAnims(float /*delay*/) {}

    // Instruments
    virtual void SeeKick() {}
    virtual void KickHit() {}
    virtual void GemPass(int /*gem*/, int /*lanes*/) {}
    virtual void ResetDrumFill() {}
    virtual void ResetCoda() {}
    virtual void OnUpdateFx(int /*effect*/) {}
};

// The colours of singers on the HUD, as the frames of its colour animations.
enum VocalHUDColor {
    kVocalNoColor = -1,
    kVocalGreen,
    kVocalYellow,
    kVocalOrange,
    kVocalBrown,
    kVocalPurple,
    kVocalBlue,
    kVocalWhite,
};
VocalHUDColor GetVocalHUDColor(Symbol color); // kVocalNoColor for a symbol that names none

// A singer's pitch arrow on the now line.
class SingerArrow : public RndDir {
public:
    virtual void SetFrameScore(float /*score*/, VocalHUDColor, float /*harmony*/) {}
    virtual void SetVolume(float) {}
    virtual void SetPitched(bool) {}
    virtual void SetSpotlight(bool) {}
    virtual void SetDeploying(bool) {}
    virtual void SetTiltDegrees(float) {}
    virtual void SetGhostFade(float) {}
    virtual void SetSplit(bool) {}
};

// What a note tube is drawn with: a material and the group that draws it. The back lies behind the tube, the
// glow around it, and the spotlight takes the glow's place in energy phrases. Spoken notes are phoneme bars.
enum TubeLayer { kTubeBack, kTubeFront, kTubeGlow, kTubeSpotlight, kTubePhoneme };

// Of a syllable. Preview: shown, but far from its turn.
enum LyricState { kLyricPreview, kLyricComing, kLyricNow, kLyricPast };
// The other bits of a lyric's colour key.
enum LyricColorKey { kLyricLead = 4, kLyricStatic = 8, kLyricOverdrive = 16 };

// The vocal track's scene. Its settings are its own; the track reads them every frame. Time runs along x,
// from the right, and pitch along z.
class VocalTrackScene : public RndDir {
public:
    // ---- The layout

    float mTrackLeft = -20, mTrackRight = 20, mTrackBottom = 0, mTrackTop = 10;
    float mPitchBottom = 0, mPitchTop = 2;
    float mNowBar = -10;
    float mPitchWindowHeight = 2.5f;
    bool mLeadLyrics = true, mHarmonyLyrics = true;
    float mLeadLyricHeight = 0.4f, mHarmonyLyricHeight = 0.4f;

    // The z of the lyrics' text, for the two lines and for sung and spoken words.
    struct LyricZ {
        float mSung = 0, mSpoken = 0;
        bool operator==(const LyricZ&) const = default;
    };
    LyricZ mLeadLyricZ, mHarmonyLyricZ;
    virtual void RecalculateLyricZ(bool* /*leadChanged*/, bool* /*harmonyChanged*/) {}

    virtual void UpdateConfiguration() {}
    virtual void Reset() {}

    // ---- Pitch

    float mMinPitchRange = 12, mPitchDisplayMargin = 3; // semitones
    float mArrowSmoothing = 0.85f;                      // the weight of an arrow's former place
    float mLastMin = 36, mLastMax = 84;                 // the notes shown
    Symbol mPitchGuides{"harmonic"};
    virtual void SetRange(float /*low*/, float /*high*/, int /*tonic*/) {}
    virtual float PitchToZ(float /*pitch*/, bool /*clamp*/) { return 0; }

    // ---- Notes and lyrics

    ObjPtr<Yrn::Object> mTubeStyle{this};
    float mGlowSize = -1;
    virtual void UpdateTubeStyle() {} // before the materials are asked for
    virtual RndMat* TubeMat(TubeLayer, int /*part*/) { return nullptr; }
    virtual RndGroup* TubeGroup(TubeLayer, int /*part*/) { return nullptr; }
    virtual RndMat* DeployMat(bool /*lead*/) { return nullptr; }

    virtual RndText* LyricText(bool /*lead*/, bool /*spoken*/) { return nullptr; } // the templates
    virtual Yrn::Color GetLyricColor(int /*key*/) const { return {}; }
    virtual float GetLyricAlpha(int /*key*/) const { return 1; }

    // ---- Singers

    virtual SingerArrow* GetPitchArrow(int /*singer*/) { return nullptr; }
    virtual void SortArrowFx() {}
    virtual void Tambourine(Symbol /*event*/) {}
    virtual RndDir* TambourineSmasher() { return nullptr; }

    // Showing one part alone, or all of them (-1).
    virtual int IsolatedPart() const { return -1; }
    virtual void SetIsolatedPart(int) {}
    virtual void UpdatePartIsolation() {}

    // The phrase meter, a bar for each part
    virtual bool HasStreakMeter() const { return false; }
    virtual void SetVocalLineColors(const VocalHUDColor* /*ofThreeParts*/) {}
    virtual void SetNumParts(int) {}
    virtual void SetPartActive(int /*part*/, bool) {}
    virtual void SetPartPct(int /*part*/, float /*fraction*/, bool /*good*/) {}
    virtual void SetStreakPct(float) {}
};

// What a unison phrase or the coda is worth, and who has their part of it.
class EndingBonusScene {
public:
    virtual ~EndingBonusScene() = default;
    virtual void SetScore(int) {}
    virtual void PlayerSuccess(TrackInstrument) {}
    virtual void PlayerFailure(TrackInstrument) {}
};

// The scene of the whole HUD, with everybody's track in it.
class TrackPanelScene {
public:
    virtual ~TrackPanelScene() = default;
    virtual void SetTrackPanel(TrackPanelInterface*) {} // null when the panel lets it go

    virtual void ResetPlayers() {}
    virtual void ConfigureTracks() {}
    virtual void Reset() {}
    virtual void StartPulseAnims(float /*delay*/) {}
    virtual void StartPauseCountIn() {}
    virtual void ResetPauseCountIn() {}

    virtual void SetMultiplier(int) {}
    virtual void SetCrowdRating(float) {}
    virtual void SetScoreDiff(int /*difference*/, int* /*trend*/) {} // between two bands
    virtual bool IsH2HVocalGame() const { return false; }

    virtual EndingBonusScene* GetEndingBonus() { return nullptr; }
    virtual void UnisonStart() {}
    virtual void UnisonEnd() {}
    virtual void UnisonSucceed() {}
    virtual void SetCodaScore(int) {}
    virtual void CodaEnd() {}
    virtual void SoloEnd(TrackHud&, int /*bonus*/, Symbol /*award*/) {}
};
