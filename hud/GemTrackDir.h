#pragma once
// The scene of a guitar, bass or drum track: the highway, and around it the HUD of its player. The track
// fills the highway; players and the track say what happens; the panel's scene places it among the others.

#include "hud/RovuTrack.h"
#include "render/Cam.h"
#include "render/Env.h"
#include "render/PropAnim.h"
#include "track/TrackConfig.h"
#include "track/TrackDir.h"
#include "track/TrackWidget.h"

class GemTrackDir : public TrackDir, public RovuTrack {
    OBJECT_CLASS(GemTrackDir, "GemTrackDir", RovuTrack, TrackDir);

public:
    GemTrackDir();

    RndDir* ThisDir() override { return this; }
    GemTrackDir* AsGemTrackDir() override { return this; }
    float TopSeconds() const override { return TrackDir::TopSeconds(); }

    // ---- Its place among the others

    void SetPlace(int index, int tracks) {
        mGemTrackIndex = index;
        mNumTracks = tracks;
    }
    void SetPitch(float degrees);
    void SetFade(float start, float length); // into the distance
    void SetFOV(float degrees);
    void SetCamPos(float x, float y, float z);
    // Between neighbours, and mirrored on the other side of the middle:
    void SetScreenRectX(float screens);
    void SetTrackOffset(float distance);
    void SetSideAngle(float degrees);
    RndCam* GetGameCam() { return TryFind<RndCam>("game.cam"); }
    RndMesh* SurfaceMesh() const { return mSurfaceMesh; }
    float StreakMeterOffset() const { return mStreakMeterOffset; }
    void SetStreakMeterOffset(float offset) { mStreakMeterOffset = offset; }

    // ---- Coming and going

    void TrackReset() override;
    void PlayIntro() override;
    void Extend(bool immediately) override;
    void Retract(bool immediately) override;
    void GameWon();
    void TutorialReset() override;
    void SetPlayerLocal(float netAlpha) override;
    void SetPerformanceMode(bool on) override;
    void SetEffectSelector(RndDir* selector) { mEffectSelector = selector; }

    // ---- What the player hears and sees of his play

    void SetStreak(int streak, int multiplier, int notesPerStep, bool immediately) override;
    void RefreshStreakMeter(int streak, int multiplier, int notesPerStep) override;
    void SuperStreak(bool on, bool immediately) override;
    void Deploy() override;
    void SpotlightPhraseSuccess() override;
    void DisablePlayer(int timesFailed) override;
    void EnterCoda() override;
    void OnUpdateFx(int effect) override;

    // ---- Drums. Who passes kick notes over is told of the pedal.

    void GemPass(int gem, int lanes) override;
    void SeeKick() override;
    void KickSwing() override;
    void KickHit() override;

    // ---- Fills and the big ending

    void FillNote(int lane, int velocity) override;
    void FillHit(int hits) override;
    void Mash(int lane) override;
    void CrashFill() override;
    void ResetDrumFill() override;
    void ResetCoda() override;

    void SyncObjects() override;
    void Save(BinStream& stream) override;
    void PreLoad(BinStream& stream) override;
    void Copy(const Yrn::Object* from, CopyType type) override;

private:
    using Anims = ObjVector<ObjPtr<RndPropAnim>>;
    template <auto List, int Index>
    static bool SyncElement(GemTrackDir& self, DataNode& value, DataArray* path, int index, PropOp op);

    bool IsDrum() const;
    bool IsBass() const;
    float FromMiddle() const { return mGemTrackIndex - (mNumTracks - 1) / 2.0f; }
    void TurnRotater(float Vector3::*axis, float degrees);
    float StreakWipe(int streak, int multiplier, int notesPerStep) const;
    void ResetTrack();
    void ChooseSmasherPlate();
    void SetupWidgetLOD();
    void UpdateSurfaceTexture();
    void SyncFields(Record& record, int revision);

    int mGemTrackIndex = 0, mNumTracks = 1;
    int mMultiplier = 1; // a setting of the scene
    int mKickPassCounter = 0;
    float mStreakMeterOffset = 2.25f; // off the surface
    float mStreakMeterTilt = 0;       // degrees
    float mTrackPitch = 0;            // degrees

    ObjPtr<RndGroup> mRotater{this};
    ObjPtr<RndTex> mSurfaceTexture{this};
    ObjPtr<RndMesh> mSurfaceMesh{this};
    ObjPtr<RndMat> mSurfaceMat{this};
    ObjPtr<RndEnviron> mTrackEnv{this}, mMissGemsEnv{this};
    ObjPtr<RndCam> mGameCam{this};
    ObjPtr<RndDir> mEffectSelector{this}, mSmasherPlate{this};

    ObjPtr<EventTrigger> mSuperStreakOn{this}, mSuperStreakOff{this}, mSuperStreakOffNow{this};
    ObjPtr<EventTrigger> mKickDrummer{this}, mSpotlightSuccess{this}, mSoloHit{this}, mDrumFillReset{this};
    Anims mGemMash{this}, mDrumMash{this}; // by lane; drums have no lane 0 to mash
    ObjVector<ObjPtr<EventTrigger>> mFillHits{this};
    ObjPtr<RndPropAnim> mDrumMashSecondPass{this};
    ObjPtr<RndGroup> mDrumMashHits{this}, mFillColors{this};
    ObjPtr<RndPropAnim> mLodAnim{this}; // 0 in full detail
    ObjPtrList<TrackWidget> mGlowWidgets{this};

    DelayedMessage mEffectTask{this}, mClearTask{this}, mUpdateGemsTask{this}, mIntroTask{this};
    DelayedMessage mWipeTask{this};
};
