#pragma once
// The track of a singer, or of up to three of them: notes scroll from right to left as tubes whose height is
// their pitch, with the words above and below, and each singer's arrow on the now line. It keeps the scene in
// step with the song and tells it how the singers do.

#include "track/PitchRanges.h"
#include "track/TambourineGemPool.h"
#include "track/Track.h"
#include "track/VocalLyrics.h"
#include "track/VocalMarkers.h"
#include "track/VocalTubes.h"

#include <bitset>

class Singer;

class VocalTrack : public Track {
    OBJECT_MIXIN(VocalTrack, "VocalTrack", Track);

public:
    explicit VocalTrack(RovuUser* user);
    ~VocalTrack() override;

    void SetDir(RndDir* dir) override;
    RndDir* GetDir() const override { return mScene; }
    TrackScene* GetRovuTrack() const override { return mScene ? mHud : nullptr; }
    void Init() override;
    void Poll(float songMs) override;

    // For the player
    void Restart(VocalPlayer* player, float phraseEnd, float nextPhraseEnd) override;
    void RebuildHUD() override; // lays out everything anew from where the song is
    void SetVocalStyle(int style) override;
    void SetCanDeploy(bool can) override;
    float GetBottomDisplayPitch() const override { return HasRange() ? mScene->mLastMin : 0; }
    float GetTopDisplayPitch() const override { return HasRange() ? mScene->mLastMax : 0; }
    void OnPhraseComplete(float nextEnd, float afterNextEnd, int points) override;
    void HitTambourineGem(int gem) override;
    void MissTambourineGem(int gem, bool swung) override;

    // For the scene
    bool IsScrolling() const override;
    bool InTambourinePhrase() const override { return mPlayer && mPlayer->InTambourinePhrase(); }
    void RebuildVocalHUD() override { RebuildHUD(); }
    int NumSingers() const override { return mPlayer ? mPlayer->NumSingers() : 0; }
    int GetNumVocalParts() override { return mPlayer ? mPlayer->NumVocalParts() : 0; }
    bool UseVocalHarmony() override;

    void ToggleScoreDebug();

private:
    enum ForcedMode { kForceStatic, kForceScrolling, kAsChosen };
    static constexpr int kParts = 3;

    void ResetTimingData();
    void UpdateVocalStyle();
    void ShareStyleWithNetSingers();
    DataNode SetDisplayMode(Symbol mode);

    void ClearLayout();
    bool HasRange() const { return mScene && mRanges.Known(); }
    int GetTonic() const;
    void ColorParts();

    VocalView GetView(float songMs) const;
    void UpdateScrolling(float songMs);
    void ShowDebugScore(const char* label, int score);

    // How the singers do
    void UpdateTambourineGems();
    void PollKaraoke(float songMs);
    int UpdatePitchArrow(float songMs, const Singer& singer); // answers which one it was
    void UpdateUnusedArrows(std::bitset<kParts> used);
    void ShowSinger(SingerArrow& arrow, const Singer& singer, float songMs, float loudness);
    void MoveArrow(SingerArrow& arrow, float z) const;
    float GetHarmonyScore(const Singer& singer) const;

    ObjPtr<VocalTrackScene> mScene{this};
    TrackScene* mHud = nullptr; // the same scene
    ObjPtr<VocalPlayer> mPlayer{this};

    VocalStyle mStyle = kVocalScrolling;
    ForcedMode mForcedMode = kAsChosen;
    float mMsPerX = 125;      // how long a unit of the track takes to pass
    bool mRemoteBand = false; // shows a band mate elsewhere, without arrows
    bool mScoreDebug = false;

    VocalTubes mTubes;
    VocalLyrics mLyrics{mTubes};
    VocalMarkers mMarkers;
    PitchRanges mRanges;
    TambourineGemPool mTambourine;
};
