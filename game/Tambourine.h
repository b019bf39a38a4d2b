#pragma once
// The phrases in which a vocal player beats the tambourine: by striking the microphone, which shows as a
// sharp rise of its energy, or by a button. Every gem pays points, and the section ends like a solo.

#include "synth/Faders.h"
#include "synth/Sequence.h"

#include <memory>
#include <vector>

class VocalPlayer;

class Tambourine {
public:
    explicit Tambourine(VocalPlayer& player);

    void PostLoad();
    void Reset();                                 // after a jump
    void SetTambourine(bool on);                  // at every phrase end
    void LeaveSection();                          // unpaid: the song begins anew
    void PollTambourine(float now, float energy); // of the first singer
    void TambourineSwing(int tick);               // a strike
    void Silence();                               // the song is over

    bool InSection() const { return mSectionGems > 0; }
    bool IsSucceeding() const { return mSucceeding; }
    const std::vector<int>& Gems() const;             // ticks
    int GetSoloPoints() const { return mSoloPoints; } // for perfect play, as all solos of the song pay

    void OnRemoteTambourineSucceeding(bool succeeding, int percent);
    void OnRemoteSoloEnd(int percent, int gems);
    void OnPlayTambourine(Symbol event); // the song's own tambourine

private:
    // Once the last gem of the section is judged, the singer may already sing the next verse.
    bool HasGemsLeft() const { return InSection() && mNext < mSectionEnd; }
    bool IsStrike(float energy);
    bool CanPlay() const; // while the singer has failed, the gems pass by
    void CheckTambourine(float now, float energy);
    void CheckRemoteTambourine(float now);
    void EndMisses(); // the player is at it again, and needs no help
    void TambourineSucceed(int gem);
    void TambourineFail(int gem, bool swung); // gem -1: a strike at nothing
    void SendSucceeding();
    void LocalTambourineSoloEnd(int percent, int gems);
    int TambourinePercentage() const;
    void ComputeTambourinePoints();

    VocalPlayer& mPlayer;
    const float mDropThreshold; // of energy
    const float mRiseThreshold;
    const int mWindowTicks;
    const int mOffsetMs; // from the strike to its energy
    const float mPoints; // a gem

    std::vector<int> mOwnGems; // when the singers take turns; empty: everybody's
    int mSoloPoints = 0;

    size_t mNext = 0;       // the gem to judge
    size_t mSectionEnd = 0; // the one after the section's last
    int mMissesInARow = 0;
    bool mSucceeding = true;
    int mSectionGems = 0;
    int mSectionHits = 0;

    // The energy's last peak or trough
    bool mHigh = false;
    float mPeak = 0;
    float mTrough = 1;

    Fader mFader;
    std::unique_ptr<Sequence> mSound;
};
