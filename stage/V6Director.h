#pragma once
// Puts the show on stage. The song's staging file holds an animation whose keys write the director's
// properties: each write is a camera cut, a change of light, a trigger or a look. The director moves that
// animation with the song, and turns what it writes into orders to the venue.
//
// It lives in the outer world, which tells it when to choose the camera, and it polls and draws the venue
// that is current. The outer world's outfit loader brings all that changes with the song: a category holds
// the staging file, others have a place for a venue each. The band stays from song to song, and changes its
// clothes. Scripts know the director as $v6director.
//
//     V6Director.cpp         its script face, around a song, triggers and words
//     V6DirectorLoading.cpp  the song's files, and the venue that is current
//     V6DirectorCast.cpp     what the band and the people around wear, and which clips they need
//     V6DirectorMembers.cpp  orders to the members
//     V6DirectorShots.cpp, V6DirectorLights.cpp

#include "char/CharLipSync.h"
#include "char/OutfitLoader.h"
#include "render/PostProc.h"
#include "render/TexRenderer.h"
#include "render/Wind.h"
#include "stage/CharacterData.h"
#include "stage/V6DirectorMembers.h"
#include "stage/V6SongPref.h"
#include "world/Dir.h"

#include <array>
#include <set>

class CharInterest;
class V6Character;

class V6Director : public RndPollable, public RndDrawable {
    OBJECT_CLASS(V6Director, "V6Director", V6DirectorMembers, RndPollable, RndDrawable);

public:
    V6Director();
    ~V6Director() override;

    // ---- Each frame, and around a song

    void Poll() override;
    void Enter() override;
    void Exit() override;
    void DrawShowing() override;
    void ListPollChildren(std::list<RndPollable*>& children) const override;
    void ListDrawChildren(std::list<RndDrawable*>& children) override;
    void SetupPropAnim(); // the song's keys, from the beginning
    void Replace(Yrn::Object* from, Yrn::Object* to) override;

    // ---- What it shows

    WorldDir* CurrentWorld() const { return mCurWorld; }
    void SetNewWorld(WorldDir* world);
    bool IsHistorical() const; // in one of the venues, and not in a dream
    V6SongPref* SongPref() const { return mSongPref; }

    // ---- The band, by their numbers in stage/CharacterData.h

    V6Character* GetCharacter(int member) const; // or null
    bool AllCharsLoaded() const;                 // they wear what they are to wear
    Symbol BodyState(int member) const { return mBodyStates[member]; }
    void SetBodyState(int member, Symbol state);
    Symbol Attention(int member) const { return mAttention[member]; }
    void SetForceAttention(int member, Symbol value);
    std::vector<CharInterest*> Interests() const; // of the venue and the band
    static std::vector<std::pair<Symbol, int>> InterestCategories();

    // ---- Shots

    WorldDir* CameraSource() const; // where shots and groups of triggers are looked up; null for nowhere
    bool ShotsAndTriggersDisabled() const;
    void SetNewShot(CamShot* shot);
    void SetShotCategory(Symbol category);
    CamShot* GetCamShotByCategoryFromCameraSource(Symbol category);
    void SetConfiguration(int configuration);

    // ---- Loading

    // The song's staging file, and then the venue and the clothes that it asks for.
    void LoadSong(const FilePath& staging, bool async);
    bool IsLoaded(); // and goes on with the plain show when the song's came to nothing
    // Gives `count` categories of the loader, from `first` on, to the venues that are wanted. Those that are
    // there already stay; the names that remain are still to come.
    void LoadVenues(int count, int first, std::list<Symbol>& wanted);

    // ---- What the song needs of the figures

    void GatherRequiredAnimations(ObjectDir* shots);
    bool IsRequiredAnimation(Symbol member, Symbol clip) const; // a clip or a group of them
    void SelectExtras(OutfitLoader* loader);                    // other people around than before

    void SyncRecord(Record& record) override;
    void Copy(const Yrn::Object* from, CopyType type) override;

private:
    // ---- Shots
    void OnSelectCamera();
    void SyncSceneTrigger();
    void StartRequestedShot();
    CamShot* SpecialShot(Symbol category);
    CamShot* ShotAfter(CamShot* shot, WorldDir& dir) const;
    int EffectiveConfiguration() const {
        return mForceConfiguration >= 0 ? mForceConfiguration : mConfiguration;
    }
    void SetForceConfiguration(int configuration);
    void ForceShot(CamShot* shot); // null gives the song's keys their shots back
    void OnCycleShot();
    void PlayIntroSongShot();
    void SetShot(Symbol name);
    void SetJumbotronShot(Symbol name);
    Symbol GetJumbotronShot() const;
    void TakeJumbotron();
    CamShot* PickIntroShot(const char* message, Yrn::Object* argument);
    void EnterIntro();

    // ---- The song's own shots
    void MoveSongShots();
    void MoveIntoVenue(Yrn::Object* object, WorldDir& venue);
    void DestroyCamsLoader();

    void ViewConfiguration();

    // ---- The band
    void GiveInterests();
    void GiveLips(); // what each sings in this song
    void ConnectDrumKit();
    void FreeDrumKit(); // all of it plays what the chart says
    void IterateChars(Args args);
    void DetectSinging(int member);

    // ---- Lights and looks
    void SetLightingPreset(Symbol name);
    Symbol GetLightingPreset() const;
    void HandleLightingPresetModifierCommand(Symbol command);
    Symbol GetLightingPresetModifier() const;
    void ResetPostProc();
    void PollPostProc();
    void FindCharLights();
    void ShowCharLights();
    void OnCurPostProcs(Args args);
    template <int Member>
    static bool SyncMemberLights(V6Director& self, DataNode& value, DataArray* path, int index, PropOp op);

    // ---- Triggers
    void OnSetTriggerGroup(Symbol name);
    Symbol OnGetTriggerGroup() const;
    void FireNextTriggerGroup();
    void ForceTrigger(Symbol name);
    void FireStartTrigger(WorldDir& world);
    void SendMessageToScript(Symbol message);
    void SetCrowdAnimOverride(Symbol anim);

    // ---- Lyrics
    struct Lyric {
        std::string text;
        float time; // song seconds
    };
    void AddLyric(std::string text, float time);
    bool ValidLyricPart(Symbol part) const;

    // ---- Loading
    void StartSong(bool async);
    void OnOutfitLoaded(Symbol category, ObjectDir* dir);
    void TakeSong(ObjectDir& song);
    void TakeWorld(Symbol category, WorldDir& world);
    DataNode VenuePath(Symbol category);
    Symbol PickVenue();
    void LoadBand();
    static void SetCrowdAudioBank(const char* venue);
    WorldDir* Venue() const { return mVenueWorlds.empty() ? nullptr : mVenueWorlds.front(); }

    // ---- The cast
    void DressBand();
    void Dress(int member, V6Character& figure, Symbol outfit);
    const DataArray* ForcedOutfit(Symbol member) const;
    void LoadCrowd(ObjectDir* base);
    void SetScene(WorldDir& world);
    static bool CharClipSamplesLoadTest(Symbol member, Symbol clip);
    void AddRequiredAnimation(Symbol member, Symbol clip);
    void AddRequiredAnimationsForShot(ObjectDir* shots, Symbol name);
    void ShuffleExtras();
    Symbol PickExtra(const OutfitLoader::Category& category);

    template <class T> T* FindInWorld(Symbol name) const {
        return mCurWorld ? mCurWorld->TryFind<T>(name.Str()) : nullptr;
    }

    ObjPtr<OutfitLoader> mOutfitLoader{this}; // the outer world's
    FilePath mStaging;                        // of the song
    bool mSongAwaited = false;
    // In which order they arrived, of the categories for venues and of all others
    ObjPtrList<WorldDir> mVenueWorlds{this, kObjListOwnerReplaces}, mOtherWorlds{this, kObjListOwnerReplaces};
    ObjPtr<WorldDir> mChromaKeyWorld{this};
    std::list<Symbol> mWantedVenues; // that no category has been given yet
    ObjDirPtr<RndDir> mCharsDir;     // the band
    ObjPtr<RndWind> mWind{this};     // that the band feels
    DataNode mForcedOutfits;         // ((member outfit instrument ...) ...) in place of the song's
    ObjPtr<V6SongPref> mSongPref{this};
    ObjPtr<RndPropAnim> mSongAnim{this};
    ObjDirPtr<ObjectDir> mCamsDir;             // the file of the song's own shots
    ObjPtrList<Yrn::Object> mMovedShots{this}; // those, and what they play, now in the venue
    Symbol mVenue{"none"};
    ObjPtr<WorldDir> mCurWorld{this};

    bool mDisabled = false;         // the song's animation stands still
    bool mLeaping = false;          // over a part of the song, in which nothing goes off
    bool mPickShotDisabled = false; // for as long as the venue's welcome lasts
    bool mDisablePicking = false;   // a shot was forced
    bool mSceneSyncRequested = false;
    Symbol mShot; // that the song's keys ask for
    bool mNewShotRequested = false;
    ObjPtr<CamShot> mPendingShot{this}, mCurShot{this};
    int mConfiguration = 1, mForceConfiguration = -1; // how the band stands; -1 leaves it to the song
    bool mConfigurationChanged = false;
    ObjPtr<RndTexRenderer> mJumbotron{this};
    Symbol mJumbotronShot; // for one that is still to come

    ObjPtr<RndPostProc> mWorldPostProc{this}; // the one on show
    ObjPtr<RndPostProc> mPostProcA{this}, mPostProcB{this};
    float mPostProcBlend = 0; // from A to B
    bool mPostProcBlendingEnabled = true;
    ObjPtr<RndPostProc> mCamPostProc{this}, mForcePostProc{this};
    float mForcePostProcBlend = 0, mForcePostProcBlendRate = 1; // a second
    struct MemberLights {
        ObjPtrList<RndLight> lights{nullptr};
        bool on = false;
    };
    std::array<MemberLights, kNumBandMembers> mMemberLights;
    std::array<Symbol, kNumBandMembers> mBodyStates{"idle", "idle", "idle"}, mAttention;
    std::array<CharLipSync, kNumBandMembers> mChartLips; // in a song without lips of its own
    using Clips = std::array<std::set<Symbol>, kNumBandMembers>;
    Clips mRequiredClips;
    ObjPtr<OutfitLoader> mExtrasLoader{this};
    std::vector<Symbol> mExtras; // the outfits of the people around; the last one was worn last

    std::list<Symbol> mTriggerGroups; // to fire
    bool mTriggerGroupsPending = false;
    Symbol mLastTriggerGroup;
    ObjPtr<EventTrigger> mSceneTrigger{this}, mStartTrigger{this};
    Symbol mMicStandVisibility, mCrowdAnimOverride;

    std::vector<Lyric> mLyrics;
    Symbol mLyricTransition;
    float mLyricLeadTime = 0.4f;
};

extern V6Director* TheV6Director; // or null
