#pragma once
// Plays clips on a buffer of bone channels, and through that on a figure. The clips that play form a stack
// with the newest on top. A new one waits for its place to begin, then fades in while the others go on below
// it, and once it is wholly there they leave the stack. The song's beat moves them on, and their events run
// as handlers of their types.
//
// A figure has a driver each for its body, its face and so on. The director and the band start clips on them
// by name.

#include "char/CharClip.h"
#include "char/CharClipSet.h"
#include "char/CharPollable.h"
#include "char/CharWeightable.h"

#include <memory>

class CharClipGroup;

// A clip on the stack.
struct CharClipDriver {
    ObjOwnerPtr<CharClip> mClip;
    int mPlayFlags;    // the clip's own, with what was asked for in place of it
    float mBlendWidth; // the way over which it fades in; 0 for at once
    float mTimeScale = 1;
    float mDelay = 0;         // it waits until this falls below 0
    float mBeat = 0;          // the place in the clip
    float mDeltaBeat = 0;     // how far it moved on in this frame
    float mStep = 0;          // the same, with what kept it in phase
    float mBlendFraction = 0; // how far it has faded in; 0 before it begins
    int mNextEvent = -1;      // of the clip's events; -1 before it has entered
    int mSerial;

    CharClipDriver(Yrn::Object* owner, CharClip& clip, int playFlags, int serial);

    float Coverage() const { return CosineSigmoid(mBlendFraction); } // how much it hides of what is below
    int BlendMode() const { return mPlayFlags & CharClip::kBlendMask; }
    int LoopMode() const { return mPlayFlags & CharClip::kLoopMask; }
    int AlignPeriod() const { return CharClip::AlignPeriod(mPlayFlags); }
};

class CharDriver : public CharWeightable, public CharPollable {
    OBJECT_CLASS(CharDriver, "CharDriver", CharWeightable, RndPollable);

public:
    // What becomes of the values that are in the buffer.
    enum ApplyMode : int {
        kApplyBlend,        // the clips take their place, as far as the weight goes
        kApplyAdd,          // the clips are added to them
        kApplyRotateTo,     // the clips turn them
        kApplyBlendWeights, // as kApplyBlend, but each channel also by its own weight
    };
    static constexpr float kStackStart = 1e30f; // the stack chooses where a clip starts

    // ---- Playing. The flags override the clip's own, field by field. The result is null when nothing was
    // started, or when an event that this set off has ended it already.

    CharClipDriver* Play(CharClip* clip, int playFlags, float start = kStackStart, float delay = 0);
    CharClipDriver* Play(const DataNode& what, int playFlags, float start = kStackStart, float delay = 0);
    CharClipDriver* PlayGroup(const char* group, int playFlags, float start = kStackStart, float delay = 0);
    void Clear();                           // without the clips' exit events
    void ExitUnplaying();                   // what waits on top
    void Transfer(const CharDriver& other); // goes on with what the other one plays
    void Offset(float low, float high);     // moves the newest clip on by a random number of beats
    void SetBeatScale(float scale);         // clips that play already keep their speed

    // ---- What plays

    const std::list<CharClipDriver>& Stack() const { return mStack; } // the newest first
    bool Starved() const;                                             // whether the end of what plays is near
    CharClip* FirstClip() const { return mStack.empty() ? nullptr : mStack.front().mClip.Ptr(); }
    CharClipDriver* FirstPlaying(); // the newest that has begun
    CharClip* FirstPlayingClip();
    CharClipDriver* MostPlaying(); // the one that shows most
    CharClipDriver* Last() { return mStack.empty() ? nullptr : &mStack.back(); }
    CharClipDriver* Before(const CharClipDriver* entry); // the next newer one
    CharClipDriver* FindClip(const CharClip* clip);
    float EvaluateFlags(int flags) const; // how much shows of clips that have one of the flags, 0 to 1

    // ---- What it plays from, and onto

    CharClip* TryFindClip(const DataNode& what); // by object or name; of a group the next one
    CharClip* FindClip(const DataNode& what);    // one that must be there
    CharClipSet* GetClips();
    void SetClips(CharClipSet* clips); // which whoever loaded them must keep
    CharBonesObject* Bones() const { return mBones; }
    void SetBones(CharBonesObject* bones);
    void SetApply(ApplyMode apply);
    void SyncBones(); // begins anew with the channels of the clips

    void Poll() override;
    void Enter() override;
    void Exit() override;
    void PollDeps(std::list<Yrn::Object*>& changedBy, std::list<Yrn::Object*>& change) override;

    void SyncRecord(Record& record) override;
    void Load(BinStream& stream) override;
    void PreLoad(BinStream& stream) override;
    void PostLoad(BinStream& stream) override;
    void Copy(const Yrn::Object* from, CopyType type) override;
    void Replace(Yrn::Object* from, Yrn::Object* to) override;

private:
    using Entry = std::list<CharClipDriver>::iterator;
    // Events wait until the stack is whole again, for their handlers may play and delete clips.
    struct Event {
        ObjectId clip;
        Symbol name;
        bool instant; // it happened now, and was not passed over by a clip that began behind it
    };

    CharClipDriver* Push(CharClip* clip, int playFlags, float start = kStackStart, float delay = 0);
    void ChooseStart(CharClipDriver& entry);
    void Leave(Entry entry);
    void LeaveBelow(Entry entry);
    bool RunEvents();
    CharClipDriver* PlayFrom(const CharClipGroup& group, CharClip* clip, int playFlags, float start,
                             float delay);
    bool PlayGroupFlags(Args args);

    float BeatInMeasure() const;
    void Realign(float beat);
    bool Feed();
    void Advance(float beat, float deltaBeat);
    void MoveOn(CharClipDriver& entry, float beat, float deltaBeat);
    void FadeIn(CharClipDriver& entry, float deltaBeat);
    void Wrap(CharClipDriver& entry);
    void PassEvents(CharClipDriver& entry, float from);
    void Apply();
    void AddTo(CharBones& bones, float weight);

    void LoadClips(const FilePath& file, bool wait);
    void TakeLoadedClips(bool wait);
    FilePath ClipsFile() const;
    int SyncSettings(Record& record);
    void SyncTestClip(Record& record, int revision);

    ObjPtr<CharBonesObject> mBones{this};
    ObjPtr<CharClipSet> mClips{this};
    ObjDirPtr<CharClipSet> mLoadedClips; // keeps a set that it loaded itself
    bool mLoadingClips = false;
    std::list<CharClipDriver> mStack;
    int mSerials = 0;
    std::vector<Event> mEvents;
    DataNode mLastPlayed;
    Symbol mStarvedHandler;           // the message that the figure gets while the driver is starved
    ObjPtr<CharClip> mTestClip{this}; // for tools
    float mLastBeat = kStackStart;
    bool mRealign = false; // aligned clips begin again where the song jumps out of their phase
    float mBeatScale = 1;
    ApplyMode mApply = kApplyBlend;
    std::unique_ptr<CharBonesAlloc> mPrivateBones; // where kApplyBlendWeights adds the clips up
};
