#pragma once
// The scene of the vocal track, and the HUD of whoever sings on it. From top to bottom or the other way round
// it stacks a panel of lyrics for the lead, the window in which notes are tubes and singers are arrows, and a
// panel of lyrics for the harmonies. Objects of the scene, its configurations, say which way, and how it
// looks for a singer elsewhere; style objects name the materials, arrows and fonts.
//
// The vocal track fills it and reads its settings (track/TrackScenes.h). Parts are numbered 0 (lead), 1 and 2
// (harmonies).

#include "hud/PitchArrow.h"
#include "hud/RovuTrack.h"
#include "render/Mesh.h"
#include "render/Text.h"
#include "ui/UILabel.h"

#include <map>

class VocalTrackDir : public VocalTrackScene, public RovuTrack {
    OBJECT_CLASS(VocalTrackDir, "VocalTrackDir", RovuTrack, RndDir);

public:
    static constexpr int kParts = 3;

    VocalTrackDir();
    RndDir* ThisDir() override { return this; }
    VocalTrackDir* AsVocalTrackDir() override { return this; }

    // ---- The layout

    void SetPlace(bool top, bool headToHead) {
        mIsTop = top;
        mHeadToHead = headToHead;
    }
    void UpdateConfiguration() override; // chooses a configuration for that place
    void SetConfiguration(Yrn::Object* configuration);
    void UpdateFade(); // at the sides
    void ConfigPanels();
    // A strip from left to right, placed at (x, 0, z). Only meshes of the type "configurable_mesh" are
    // rebuilt.
    static void ConfigMesh(RndMesh* mesh, float x, float z, float height, float left, float right);
    void RecalculateLyricZ(bool* leadChanged, bool* harmonyChanged) override;

    // ---- Pitch

    void SetRange(float low, float high, int tonic) override;
    float PitchToZ(float pitch, bool clamp) override; // other octaves are folded into the window

    // ---- Styles

    void UpdateTubeStyle() override;
    RndMat* TubeMat(TubeLayer layer, int part) override;
    RndGroup* TubeGroup(TubeLayer layer, int part) override;
    RndMat* DeployMat(bool lead) override { return lead ? mLeadDeployMat : mHarmonyDeployMat; }
    void ApplyArrowStyle(Yrn::Object* style);
    void ApplyFontStyle(Yrn::Object* style);
    RndText* LyricText(bool lead, bool spoken) override { return mTexts[lead][spoken]; }
    Yrn::Color GetLyricColor(int key) const override;
    float GetLyricAlpha(int key) const override;

    // ---- Singers

    SingerArrow* GetPitchArrow(int part) override;
    void SortArrowFx() override;
    void SetVocalLineColors(const VocalHUDColor* colors) override;
    bool HasStreakMeter() const override { return mStreakMeter; }
    void SetNumParts(int parts) override;
    void SetPartActive(int part, bool active) override;
    void SetPartPct(int part, float fraction, bool sparks) override;
    void SetStreakPct(float fraction) override;
    int NumVocalParts() const { return mTrack ? mTrack->GetNumVocalParts() : 0; }

    // One part alone, with the others faint, from the track's next frame on; -1 shows all.
    int IsolatedPart() const override { return mWantedPart; }
    void SetIsolatedPart(int part) override;
    void UpdatePartIsolation() override;

    // ---- What players and the track say

    void Reset() override;
    void TrackReset() override;
    void PlayIntro() override;
    void Extend(bool immediately) override;
    void Retract(bool immediately) override;
    void TutorialReset() override;
    void Deploy() override;
    void SpotlightPhraseSuccess() override;
    void RefreshCrowdRating(float rating, CrowdMeterState state) override;
    void SetPlayerLocal(float netAlpha) override;
    void SetPerformanceMode(bool on) override;

    void ShowPhraseFeedback(int rating, bool deploying) override;
    void ShowPhraseFeedback(int lead, int harmony1, int harmony2, bool quiet);
    void UpdateVocalMeters(bool lead, bool harmony1, bool harmony2, bool force) override;
    void CanChat(bool on) override;
    void SetTambourine(bool on) override;
    void TambourineNote() override;
    void Tambourine(Symbol event) override;
    RndDir* TambourineSmasher() override { return mTambourineSmasher; }

    void SyncObjects() override;
    void Save(BinStream& stream) override;
    void PreLoad(BinStream& stream) override;
    void PostLoad(BinStream& stream) override;
    void Copy(const Yrn::Object* from, CopyType type) override;

private:
    // One of the stacked panels, with its templates of text.
    struct Panel {
        RndMesh* mesh;
        bool shown;
        float height;
        ObjPtr<RndText>* texts; // null for none
    };
    struct Tube {
        explicit Tube(Yrn::Object* owner) : mat(owner), group(owner) {}
        ObjPtr<RndMat> mat;
        ObjPtr<RndGroup> group;
    };

    template <int Key>
    static bool SyncColor(VocalTrackDir& self, DataNode& value, DataArray* path, int index, PropOp op);
    template <int Key>
    static bool SyncAlpha(VocalTrackDir& self, DataNode& value, DataArray* path, int index, PropOp op);
    template <int Part>
    static bool SyncFeedbackState(VocalTrackDir& self, DataNode& value, DataArray* path, int index,
                                  PropOp op);
    DataNode AskTrack(Args args);
    void OnSetLyricColor(Args args);

    // Layout
    Yrn::Object* FindConfiguration();
    void ChooseMeters();
    float StackPanels();
    float AlignPanel(const Panel& panel, float offset);
    void AlignPitch(bool shown, float bottom, float top);
    void FitFrame();
    void ShowArrowsInEditor();
    PitchArrow* Arrow(int part) const;

    // Styles and parts
    Tube& TubeAt(TubeLayer layer, int part);
    void TakeTubeMats(int part, const char* prefix);
    void ShowIsolation();
    void ShowAllParts();
    void HidePart(int part, bool fade);
    void SetPartAlpha(int part, float alpha);
    void SetPartShowing(int part, bool showing);
    void SetupNetVocals();
    void ClearParticles();

    // As an object
    void SyncFields(Record& record, int revision);
    void SyncPanels(Record& record, bool first);
    void LoadOldFields(Record& record, int revision);
    void TakeTypeDefaults();

    // Layout
    bool mIsTop = true;
    bool mHeadToHead = false;
    ObjPtr<Yrn::Object> mConfiguration{this};
    ObjPtrList<RndTransformable> mConfigurables{this};
    bool mRemote = false; // no window for pitch
    bool mTopAligned = true;
    bool mPitchWindow = true;
    float mSideFadeLength = 1.5f;
    float mNowBarWidth = 0.2f; // to either side
    ObjPtr<RndMesh> mPitchWindowMesh{this}, mPitchWindowOverlay{this};
    ObjPtr<RndMesh> mLeadLyricMesh{this}, mHarmonyLyricMesh{this};
    ObjPtr<RndMesh> mLeftDecoMesh{this}, mRightDecoMesh{this}, mNowBarMesh{this};

    // Pitch
    float mMiddleCZ = 0;
    int mTonic = 60;      // of the scene
    int mRangeTonic = -1; // of the last range
    ObjPtr<RndAnimatable> mRangeScaleAnim{this}, mRangeOffsetAnim{this};

    // Styles
    ObjPtr<Yrn::Object> mArrowStyle{this}, mFontStyle{this};
    ObjVector<Tube> mTubes{this};
    ObjPtr<RndMat> mLeadDeployMat{this}, mHarmonyDeployMat{this};
    // [lead][spoken]
    ObjPtr<RndText> mTexts[2][2] = {{ObjPtr<RndText>(this), ObjPtr<RndText>(this)},
                                    {ObjPtr<RndText>(this), ObjPtr<RndText>(this)}};
    std::map<int, Yrn::Color> mLyricColors; // by colour key
    std::map<int, float> mLyricAlphas;      // by state, and whether lyrics stand still
    float mGlowAlpha = 0.3f;

    // Parts
    float mHiddenPartAlpha = 0.3f;
    int mWantedPart = -1, mShownPart = -1;
    bool mIsolationDirty = false;
    int mFeedbackStates[kParts] = {}; // for scripts

    // Objects of the scene
    ObjVector<ObjPtr<PitchArrow>> mArrows{this};
    ObjPtr<RndGroup> mArrowFx{this};
    ObjPtr<RndDir> mTambourineSmasher{this};
    ObjPtr<EventTrigger> mTambourineShow{this}, mTambourineHide{this};
    ObjPtr<EventTrigger> mPhraseFeedbackTrig{this};
    ObjPtr<EventTrigger> mSpotlightSparkles{this}, mSpotlightSuccess{this};
    ObjPtr<UILabel> mPhraseFeedback{this};
};
