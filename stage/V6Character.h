#pragma once
// A member of the band. It plays groups of clips: what its state asks for chooses the clip within the group.
// It steps up to its place and back, holds one of several instruments, and wears one of two outfits. Those
// are figures of their own that its outfit loader brings; they move with its bones, and it polls and draws
// them itself, in its own light.
//
//     V6Character.cpp         what it does
//     V6CharacterOutfits.cpp  what it wears and holds, and how it is drawn

#include "char/CharEyes.h"
#include "char/CharIKHead.h"
#include "char/CharLipSyncDriver.h"
#include "char/CharLookAt.h"
#include "char/Character.h"
#include "char/OutfitLoader.h"
#include "char/Waypoint.h"
#include "stage/CharacterData.h"

#include <array>

struct CharClipDriver;
class OutfitCoordinator;

class V6Character : public Character {
    OBJECT_CLASS(V6Character, "V6Character", Character);
    OBJECT_COPIES_FIELDS(V6Character, kRevision, Character);

public:
    // By which clips of a group are chosen.
    enum PlayFlags : int {
        kLeanIn = 0x100,
        kNoLeanIn = 0x200,
        kLean = 0x300,
        kRealtimeIdle = 0x1000,
        kStates = 0x7F000,
        kPlaying = 0x38000,
    };

    V6Character();

    void Poll() override;
    void Enter() override;
    void Exit() override;
    void Teleport(Waypoint* waypoint) override;

    // ---- What it plays

    // Null when nothing new was started.
    CharClipDriver* SetState(const char* group, int flags, int mode, bool restart, bool hold);
    // An empty group: the song's, or else how it stands or sits. The offset is in seconds or beats, from the
    // clip's start or from one of its events.
    void OverrideGroup(const char* group, bool force, int mode, float offset, int units, Symbol event);
    const char* GetDefaultGroup() const;
    void SetSongGroup(const char* group) { mSongGroup = group; }
    void SetStand(bool stand) { mStand = stand; }
    int GetPlayFlags() const { return mPlayFlags; }
    const String& GroupName() const { return mGroupName; }
    static String FlagString(int flags);

    // ---- Face and looks

    bool CloningLeadVox() const { return mCloningLeadVox; }
    void SetCloningLeadVox(bool cloning); // it mouths what the singer sings
    void SetSinging(float weight);        // leans to the microphone
    void SetHeadLookatWeight(float weight);
    float GetHeadLookAtWeight() const { return mHeadLookAt ? mHeadLookAt->Weight() : 0; }
    CharLipSyncDriver* GetLipSyncDriver() { return TryFind<CharLipSyncDriver>("song.lipdrv"); }
    void SetFaceOverrideClip(int slot, int pair, Symbol name, bool additive);
    Symbol GetFaceOverrideClip(int slot, int pair);
    bool ValidateInterest(CharInterest* interest, ObjectDir* dir) override;
    bool SetFocusInterest(CharInterest* interest, int priority) override;
    void SetInterestFilterFlags(int flags) override;
    void ClearInterestFilterFlags() override;

    // ---- Outfits and instruments

    // What scripts may choose clips by.
    struct Song {
        Symbol tempo, era, clips, venue;
    };
    void SetSong(const Song& song);
    void SetOutfits(Symbol historical, Symbol dreamscape, const std::list<Symbol>& instruments);
    void CoordinateOutfit(OutfitCoordinator& coordinator);
    bool IsLoading() const { return mOutfitLoader && mOutfitLoader->IsLoading(); }
    void SetDreamscapeOutfit(bool on) { mOutfit = on ? mDreamscapeOutfit : mHistoricalOutfit; }
    void SelectInstrument(int index); // below 0: none, but the microphone
    Character* Instrument() const { return mInstrument; }

    void DrawShowing() override;
    void DrawLodOrShadow(int lod, bool shadow, DrawMode mode) override;
    void CollideList(const Segment& segment, std::list<RndCollision>& hits) override;
    float ComputeScreenSize(RndCam* camera) override;
    void CalcBoundingSphere() override;

    void SyncObjects() override;
    void AddedObject(Yrn::Object* object) override;
    void RemovingObject(Yrn::Object* object) override;
    bool AllowsInlineProxy() override { return false; }

    void Save(BinStream& stream) override;
    void PreLoad(BinStream& stream) override;
    void PostLoad(BinStream& stream) override;

private:
    static constexpr int kRevision = 8;
    void SyncFields(Record& record, int revision); // files and copies

    // One that was loaded, and the places on it that the member's own bones take over while it is held.
    struct InstrumentSlot {
        explicit InstrumentSlot(Yrn::Object* owner) : character(owner), transforms(owner) {}
        ObjPtr<Character> character;
        ObjPtrList<RndTransformable> transforms;
    };

    CharClipDriver* PlayMainClip(int mode, bool hold);
    CharClipDriver* CancelStep();
    void SetStep(bool in);
    void TakeStep();
    void OnCamTeleport(bool on);
    void ClearGroup();
    void AimHead();
    void PollFigure();
    void UpdateOverlay();

    void OnLoadedInstrument(Character* instrument);
    void BindToSkeleton(Character& worn);
    void TakeInstrument(InstrumentSlot& slot, Character& instrument);
    void HideInstrumentSync();
    void RemoveDrawAndPoll(Character& worn);
    void DrawWorn(Character* worn, int lod, bool shadow, DrawMode mode);

    int mPlayFlags = 0;
    ObjPtr<CharDriver> mAddDriver;  // "main_add.drv": adds playing to a pose
    ObjPtr<CharDriver> mMainDriver; // the one that plays the groups
    String mSongGroup, mGroupName;
    bool mStand = true;
    bool mRestartPending = false; // the clip that plays only holds its end
    bool mForceVertical = true;
    Symbol mTempo{"medium"}, mEra{"early"}, mSong{"none"}, mVenue{"none"}; // the director's, for scripts

    ObjPtr<Waypoint> mWaypoint{this};
    Transform mBody; // its place when it has stepped in
    bool mStepsDisabled = false;
    ObjPtr<CharClip> mStepClip{this};
    bool mSteppedIn = true, mStepTarget = true;

    ObjPtr<CharLookAt> mHeadLookAt, mNeckLookAt;
    ObjPtr<CharEyes> mEyes;
    ObjPtr<CharIKHead> mMicIK{this};
    bool mCloningLeadVox = false;

    ObjPtr<OutfitLoader> mOutfitLoader;
    ObjPtr<Character> mHistoricalOutfit, mDreamscapeOutfit;
    ObjPtr<Character> mOutfit{this}; // one of the two
    ObjVector<InstrumentSlot> mInstruments{this};
    ObjPtr<Character> mInstrument{this};
    int mInstrumentIndex = 0;
    bool mHideInstrument = false;
    ObjPtr<RndDrawable> mBench; // of who sits at keys
    bool mHide = false;
};
