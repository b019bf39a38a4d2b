#pragma once
// The sound of the audience: a loop for each level of excitement with a cue at each change, the welcome and
// the farewell of a venue, a cheer for energy, and claps at the height of excitement. It hears of the game
// through the messages of its directory. The sounds are in a bank that the director chooses; when that
// changes, the old crowd fades into the new one.

#include "core/Timer.h"
#include "render/Poll.h"
#include "synth/StreamClip.h"

#include <memory>

class Sequence;

class V6CrowdAudio : public RndPollable {
    OBJECT_CLASS(V6CrowdAudio, "V6CrowdAudio");

public:
    enum ExcitementLevel : int { kDanger, kPoor, kNormal, kGood, kPeak, kNumLevels };
    enum State { kIdle, kIntro, kMusic, kWon, kEnded };

    static void Init() { Yrn::Object::Register<V6CrowdAudio>(); }

    V6CrowdAudio();
    ~V6CrowdAudio() override;

    void Poll() override;
    void Enter() override;
    void Exit() override;

    void SetBank(const char* name); // null or an unknown name: none
    ObjectDir* Bank() const { return mBank; }
    void OnDeploy(bool deploying); // one of the players spends energy
    void SetRealisticMode(bool on);
    void FadeInFromLoading();
    void SetCamShotVolume(float db);
    ExcitementLevel Excitement() const { return mLevel; }
    State GetState() const { return mState; }

    void SetTypeDef(DataArray* def) override;
    void SyncRecord(Record& record) override;

private:
    // What its type says.
    struct Settings {
        DataArrayPtr mIntro, mVenueIntro, mLevels, mVenueOutro;
        float mCrowdVolume = 0, mResultsDuck = 0; // dB
        float mClapEarlyMs = 0;
        float mResultsFadeMs = 1000, mVenueChangeFadeMs = 1000, mCloseupFadeMs = 1000;
        float mCrossfadeMs = 1000, mFadeInFromLoadingMs = 1000;
    };
    // A loop, the one that it replaces as soon as it sounds, and the one of the former bank.
    struct Loops {
        explicit Loops(Yrn::Object* owner) : current(owner), previous(owner), fading(owner) {}
        void StopAll();
        ObjPtr<StreamClip> current, previous, fading;
    };
    static void StopAndClear(ObjPtr<StreamClip>& clip);

    // The game
    void SetEnabled(bool on);
    void SetPaused(bool paused);
    void SetExcitement(int level);
    void OnPlayIntro();
    void OnMusicStart();
    void OnWin();
    void OnEnd() { mState = kEnded; }
    void OnLose();
    void OnOutro();
    void PlayCloseup();

    // Loops and cues
    bool PlayLoop(const DataArray& entry, bool force);
    bool PlayLoopBink(const DataArray& entry, bool force);
    bool StartLoop(Loops& loops, StreamClip& clip, const DataArray& entry, bool force);
    void AddFaders(StreamClip& clip, bool video);
    void PlayExcitementLoop();
    void PlayInPlaceOfLoop(const char* name);
    Sequence* FindSequence(const char* name) const;
    void AddFaders(Sequence& sequence, bool boosted);
    void PlaySequence(const char* name, bool boosted = true);
    void MaybeClap(float ms);

    // Volumes
    float BankNumber(const char* property) const; // 0 for a bank without such
    bool IsCrowdBank() const;
    void PerformDeployFade(bool up);
    void UpdateVolume();
    void Crossfade();

    Settings mSettings;
    ObjPtr<ObjectDir> mBank{this};
    State mState = kIdle;
    ExcitementLevel mLevel = kPoor;
    float mNextLoopTime; // song seconds at which the level's loop follows its cue
    Loops mLoops{this}, mVideoLoops{this};
    String mSequenceName; // plays in place of a loop

    Fader mVolumeFader, mOutroFader, mLoadingFader, mDeployFader, mRealisticFader, mCloseupFader;
    std::unique_ptr<Fader> mInFader, mOutFader; // of the bank, and of the former one
    float mShotVolume = 0;

    bool mEnabled = true, mPaused = false;
    bool mCrowdReacts = true, mClapping = false;
    int mLastClapBeat = 0;
    int mDeployCount = 0;
    Timer mTimer;            // since it entered
    float mLastBoostMs = -1; // of the last cheer; -1 for none
    bool mRealisticMode = false;
    bool mWantOutroDuck = false;
    bool mPlayVenueIntro = false, mPlayVenueOutro = false;
    bool mWon = false;
    bool mFirstIntro = true;
};

extern V6CrowdAudio* TheV6CrowdAudio; // or null
