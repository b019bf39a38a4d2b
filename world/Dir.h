#pragma once
// The scene of a venue, with its camera shots and lights. A venue's file may be another one's with changes:
// things hidden, textures and materials replaced, shots disabled.
//
// Two worlds run at a time. The outer one is TheWorld, which scripts know as $world: it draws first of all,
// ends the frame's world, and shares the work out over several frames where the renderer wants that. The
// venue is inside it, drawn and polled like any scene, but with a camera of its own.

#include "render/Mesh.h"
#include "ui/PanelDir.h"
#include "world/CameraManager.h"
#include "world/LightPresetManager.h"

#include <optional>

class WorldDir : public PanelDir {
    OBJECT_CLASS(WorldDir, "WorldDir", PanelDir);

public:
    // In this world every use of a texture becomes one of another.
    struct BitmapOverride {
        explicit BitmapOverride(Yrn::Object* world);
        ObjPtr<RndTex> mOriginal, mReplacement;
    };
    struct MatOverride {
        explicit MatOverride(Yrn::Object* world);
        ObjPtr<RndMesh> mMesh;
        ObjPtr<RndMat> mMat;
        ObjPtr<RndMat> mMeshMat; // its own, while the other one is in force
    };

    struct PresetOverride {
        explicit PresetOverride(Yrn::Object* world) : mPreset(world), mHue(world) {}
        ObjPtr<LightPreset> mPreset;
        ObjPtr<LightHue> mHue;
    };

    static void Init();

    WorldDir();
    ~WorldDir() override;

    CameraManager& GetCameraManager() { return mCameraManager; }
    LightPresetManager& GetLightPresetManager() { return mLightPresetManager; }

    // Shows the crowds that a shot names, and hides the others.
    void SetCrowds(const ObjVector<CamShotCrowd>& wanted);
    void SetCrowdAnimOverride(Symbol anim);

    void Poll() override;
    void Enter() override;
    void DrawShowing() override;
    // Goes on where the last call stopped.
    bool DrawShowingBudget(float milliseconds) override;

    // The blur of a shot that fades in: it ends the first time from now and takes the second one to go.
    // Nothing draws it yet.
    struct BlurState {
        TaskUnits mUnits = kTaskBeats;
        float mEnd = -1e30f, mLength = 0;
        float mAlpha = 0; // at its start
    };
    void StartBlur(float first, float second, TaskUnits units);
    const BlurState& Blur() const { return mBlur; }

    DataNode Handle(DataArray* message, bool warn) override;
    void SyncObjects() override;
    void PreSave(BinStream& stream) override;
    void PostSave(BinStream& stream) override;
    void Save(BinStream& stream) override;
    void PreLoad(BinStream& stream) override;
    void PostLoad(BinStream& stream) override;
    void Copy(const Yrn::Object* from, CopyType type) override;

private:
    void PollWorld();

    // Drawing
    void DrawWorld();
    void DrawContents(CamShot* shot);
    void DrawGlow(const CamShot& shot);
    void DrawSplitWorld();
    void SelectView();

    // What a variant of a venue changes
    void ApplyOverrides(bool on);
    void Apply(ObjPtrList<RndDrawable>& hidden, bool on);
    void Apply(ObjPtrList<CamShot>& disabled, bool on);
    void Apply(ObjList<BitmapOverride>& bitmaps, bool on);
    void Apply(ObjList<MatOverride>& mats, bool on);
    void Apply(ObjList<PresetOverride>& presets, bool on);
    template <auto List>
    static bool SyncOverrides(WorldDir& world, DataNode& value, DataArray* path, int index, PropOp op);
    void SyncOverrideLists(Record& record, int revision);
    RndTex* LoadOldReplacement(Record& record);
    void SyncCamPlace(Record& record, int revision);
    void LoadOldFigures(Record& record);

    CameraManager mCameraManager{*this};
    LightPresetManager mLightPresetManager{*this};
    ObjPtr<SpotlightDrawer> mSpotlightDrawer{this};
    std::unique_ptr<RndMat> mGlowMat;
    ObjPtrList<WorldCrowd> mCrowds{this};

    float mBlurGrow = 0, mBlurAlpha = 1;
    BlurState mBlur;
    FilePath mHudFilename; // of what would be drawn over the world; kept for its file
    bool mEchoMsgs = false;

    ObjPtrList<RndDrawable> mHideOverrides{this};
    ObjList<BitmapOverride> mBitmapOverrides{this};
    ObjList<MatOverride> mMatOverrides{this};
    ObjList<PresetOverride> mPresetOverrides{this};
    ObjPtrList<CamShot> mCamShotOverrides{this};
    ObjPtrList<RndDrawable> mPS3PerPixelHides{this}, mPS3PerPixelShows{this}; // kept for another machine
    bool mOverridden = true;                                                  // those above are in force
    bool mJustLoaded = false; // its objects' records may still overwrite what it changes
    std::optional<Transform> mLoadedCamPlace;
    std::vector<FilePath> mOldFigures; // of a very old file, between the halves of its record

    float mSkippedTime[kTaskNumUnits] = {}; // in frames that were not polled
    bool mJustEntered = false;
    float mSplitBudgets[2] = {}; // milliseconds of the frame that draws the world, and of the other
    size_t mDrawCursor = 0;      // among Draws()
};

extern WorldDir* TheWorld; // the outer one, or null
// A world or scene takes the place of any other; one venue does not take another's.
void SetTheWorld(WorldDir* world);

bool PropSync(WorldDir::BitmapOverride& bitmap, DataNode& value, DataArray* path, int index, PropOp op);
bool PropSync(WorldDir::MatOverride& mat, DataNode& value, DataArray* path, int index, PropOp op);
bool PropSync(WorldDir::PresetOverride& preset, DataNode& value, DataArray* path, int index, PropOp op);
