#pragma once
// A figure that is put together while the game runs: its outfit loader merges a piece for each category into
// a bare body. Its colours, its build and its stickers are applied anew whenever a piece has come. It also
// chooses its clips by what it does, how, and to which tempo.
//
//     CompositeCharacter.cpp  the figure as a whole, and its record
//     CompositeLooks.cpp      colours, socks, stickers and memory
//     CompositeBuild.cpp      weight and height
//     CompositeClips.cpp      what it plays
//     CompositePrefabs.cpp    looks that are kept as script

#include "char/CharDesc.h"
#include "char/Character.h"
#include "char/OutfitLoader.h"
#include "char/Waypoint.h"
#include "core/Task.h"
#include "render/Mesh.h"
#include "render/TexRenderer.h"

struct CharClipDriver;

class CompositeCharacter : public Character {
    OBJECT_CLASS(CompositeCharacter, "CompositeCharacter", Character);

public:
    // By which clips are chosen: a clip has those that it suits.
    enum PlayFlags : int {
        kTempoSlow = 0x10,
        kTempoMedium = 0x20,
        kTempoFast = 0x40,
        kTempos = 0x70,
        kRocker = 0x100,
        kDramatic = 0x200,
        kBanger = 0x400,
        kSpazz = 0x800,
        kAttitudes = 0xF00,
        kRealtimeIdle = 0x1000, // and six more states
        kStates = 0x7F000,
        kPlayingStates = 0x78000,
        kFaceChange = 0x80000,
        kGuitar = 0x100000,
        kBass = 0x200000,
        kInstruments = 0x300000,
        kHeadToHeadLeft = 0x20000000,
        kHeadToHeadRight = 0x40000000,
        kUseInCoop = static_cast<int>(0x80000000u),
        kHeadToHead = static_cast<int>(0xE0000000u),
    };

    CompositeCharacter();

    OutfitLoader* Outfits() const { return mOutfits; } // "OutfitLoader.outfit"

    // ---- Looks. Numbers are those of the palettes' colours.

    void SetSkinColor(int index, bool refresh);
    void SetEyeColor(int index);
    void SetEyebrowColor(int index);
    void SetOutfitColor(Symbol category, int slot, int index);
    void SetPatch(Symbol category, RndDir* patch); // null for none
    void SetTattooPatch(Symbol subDir, Symbol category, RndDir* patch);
    void SetForcePatch(const char* name, bool force); // drawn in every frame
    void MakePatchesDirty();
    void FixSocks(); // legs and feet come as two pieces
    void CompressTextures();
    void ClearRam(); // gives back what only dressing needs

    // ---- Build: 0 to 1, the average in the middle

    float Height() const { return mHeight; }
    float Weight() const { return mWeight; }
    void SetHeight(float height) { mHeight = height; } // Deform shows it
    void SetWeight(float weight) { mWeight = weight; }
    void Deform();

    // ---- Clips

    int GetPlayFlags() const { return mPlayFlags; }
    // What it does is the name of a clip group. Without `force`, a clip that suits goes on.
    CharClipDriver* SetState(const char* state, int flags, int mode, bool force);
    // The clip begins so many beats or seconds after its start, or after one of its events.
    void ChangeGroup(const char* group, bool force, int mode, float offset, bool inBeats, Symbol event);
    void SetAttitude(int attitude);
    void SetTempo(int tempo) { mPlayFlags = tempo | (mPlayFlags & ~kTempos); }
    void SetGuitarFlags(int flags) { mPlayFlags = flags | (mPlayFlags & ~kInstruments); }
    void SetH2hLocation(int location);
    void SetH2h(bool headToHead);
    Symbol ValidInstrument(Symbol category);
    void LoadClips(bool async);
    void SyncClipLoader(OutfitLoader* loader);
    bool ClipsLoading();
    bool AddDircut(const char* group); // a group that its clips need besides the usual ones
    void ClearDircuts();
    String DircutFile(const char* category);
    static String FlagString(int flags);
    void SetAbsRegulate(bool on); // whether it is kept close to its waypoint

    // ---- Prefabs

    DataArray* GetPrefabArray() const;
    DataNode ListPrefabs() const;
    void LoadPrefab(); // the one that "prefab_name" names
    void LoadPrefabArray(DataArray* prefab);
    DataNode MakeConfig();
    void WriteConfig();

    void Poll() override;
    void Enter() override;
    void Exit() override;
    void SyncObjects() override;
    void AddedObject(Yrn::Object* object) override;
    void RemovingObject(Yrn::Object* object) override;
    bool AllowsInlineProxy() override { return false; }
    void Mats(std::list<RndMat*>& mats, bool forShaders) override;

    void Save(BinStream& stream) override;
    void PreLoad(BinStream& stream) override;
    void PostLoad(BinStream& stream) override;
    void Copy(const Yrn::Object* from, CopyType type) override;

private:
    void SyncLooks(Record& record);
    void LoadClipMode(BinStream& stream, int revision);
    void LoadLooks(BinStream& stream, int revision);
    void LoadPlayFlags(BinStream& stream, int revision);
    void UpdateStatus();

    void SetMakeup();
    void RefreshSkin();
    template <class F> void ForPatches(F function);

    void PoseBuild(class CharBonesMeshes& bones, class CharClip& deform, bool rest) const;

    bool HasClips(CharDriver* driver) const;
    CharClipDriver* PlayMainClip(int mode);
    void PlayFaceClip(bool changed);
    void ChangeFaceGroup(const char* group);
    void ClearGroup();
    void MakeMRU(CompositeCharacter* other, const CharClip& clip);
    void FindMatchingDude();
    void SyncWaypoint();
    OutfitLoader* ClipLoader(CharDriver* driver) const;
    DataNode OnChangeGroup(Args args);

    ObjPtr<OutfitLoader> mOutfits{this};
    Waypoint mWaypoint;
    bool mForceVertical = true;
    bool mForcePoll = false; // also while it is hidden

    std::list<ObjPtr<RndMat>> mSkinMats;
    std::list<ObjPtr<RndTexRenderer>> mSkinRenderers;
    int mSkinColor = 0, mEyeColor = 0, mEyebrowColor = 0;
    ObjPtr<ColorPalette> mSkinPalette{this}, mTattooPalette{this}, mEyePalette{this};
    ObjPtr<RndTex> mSkinShader{this};
    Symbol mGender{"male"};

    float mHeight = 0.5f, mWeight = 0.5f;
    ObjPtrList<RndMesh> mDeformedMeshes{this};

    int mPlayFlags = kTempoMedium | kBanger;
    int mClipMode = 0;
    String mState, mGroupOverride, mFaceGroup;  // names of clip groups
    ObjPtr<CharDriver> mFaceDriver, mAddDriver; // "expression.drv" and "main_add.drv"
    ObjPtr<CharDriver> mPlayingDriver;          // the one that main clips are played on
    bool mMainClipEnds = false;                 // it doesn't loop, so the next change counts
    bool mHit = false;
    bool mH2hLeft = false, mH2hRight = false, mCoop = false;
    std::vector<String> mDircuts;               // sorted
    ObjPtr<CompositeCharacter> mMatching{this}; // uses the same clips in turn

    Symbol mPrefabName{"<None>"};
    std::unique_ptr<CharDesc> mPrefab;
    bool mPrefabPending = false; // it is applied again when the outfits have come
};
