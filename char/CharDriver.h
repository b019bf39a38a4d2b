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

// A clip on the stack.
struct CharClipDriver {
    ObjOwnerPtr<CharClip> mClip;
    int mPlayFlags;    // the clip's own, with what was asked for
    float mBlendWidth; // the way over which it fades in; 0 for at once
    float mTimeScale = 1;
    float mDelay = 0;         // it waits until this falls below 0
    float mBeat = 0;          // the place in the clip
    float mDeltaBeat = 0;     // how far the clip moved on in this frame
    float mStep = 0;          // the same with what aligned it
    float mBlendFraction = 0; // how far it has faded in; 0 before it begins
    int mNextEvent = -1;      // of the clip's events; -1 before it has entered
    int mSerial;

    CharClipDriver(Yrn::Object* owner, CharClip& clip, int playFlags, int serial);

    float Coverage() const; // how much of what is below it hides
    int Loop() const { return mPlayFlags & CharClip::kLoopMask; }
    int AlignPeriod() const { return CharClip::AlignPeriod(mPlayFlags); }
};

class CharDriver : public CharWeightable, public CharPollable {
    OBJECT_CLASS(CharDriver, "CharDriver", CharWeightable, RndPollable);

public:
    // What becomes of the values that are in the buffer.
    enum ApplyMode : int {
        kApplyBlend,        // the clips' channels take their place, as far as the weight goes
        kApplyAdd,          // the clips are added
        kApplyRotateTo,     // they are turned by the clips
        kApplyBlendWeights, // as kApplyBlend, but each channel by its own weight too
        kNumApplyModes
    };
    static constexpr float kStackStart = 1e30f; // the stack chooses where a clip starts
    using Stack = std::list<CharClipDriver>;

    // ---- Playing. The flags override the clip's own, field by field. Null when nothing was started, or when
    // an event that this set off has stopped it already.

    CharClipDriver* Play(CharClip* clip, int playFlags, float start = kStackStart, float delay = 0);
    CharClipDriver* Play(const DataNode& what, int playFlags, float start = kStackStart, float delay = 0);
    CharClipDriver* PlayGroup(const char* group, int playFlags, float start = kStackStart, float delay = 0);
    // A clip of the group that has all these flags.
    CharClipDriver* PlayGroupFlags(const char* group, int flags, int playFlags);
    void Clear();                           // without the clips' exit events
    void ExitUnplaying();                   // what waits on top
    void Transfer(const CharDriver& other); // plays what the other one does, from there on
    void Offset(float low, float high);     // moves the top clip on by a random number of beats
    void SetBeatScale(float scale);         // the clips that play keep their speed

    // ---- What plays

    const Stack& Clips() const { return mStack; } // the newest first
    bool Starved() const;                         // whether there is nothing to play next
    CharClip* FirstClip() const;
    CharClipDriver* FirstPlaying(); // the newest that has begun
    CharClip* FirstPlayingClip();
    CharClipDriver* MostPlaying(); // the one that shows most
    CharClipDriver* Last();
    CharClipDriver* Before(const CharClipDriver* clip); // the next newer one
    CharClipDriver* FindClip(const CharClip* clip);
    float EvaluateFlags(int flags) const; // how much shows of clips that have one of the flags, 0 to 1

    // ---- What it plays from, and onto

    CharClip* FindClip(const DataNode& what, bool fail); // by object or name; of a group the next one
    CharClipSet* GetClips();
    // Whoever loaded the set must keep it.
    void SetClips(CharClipSet* clips);
    CharBonesObject* Bones() const { return mBones; }
    void SetBones(CharBonesObject* bones);
    void SetApply(ApplyMode apply);
    void SyncBones(); // after a change of either; clears the stack

    void Poll() override;
    void Enter() override;
    void Exit() override;
    void PollDeps(std::list<Yrn::Object*>& changedBy, std::list<Yrn::Object*>& change) override;

    void Save(BinStream& stream) override;
    void PreLoad(BinStream& stream) override;
    void PostLoad(BinStream& stream) override;
    void Load(BinStream& stream) override;
    void Copy(const Yrn::Object* from, CopyType type) override;
    void Replace(Yrn::Object* from, Yrn::Object* to) override;

private:
    // Events wait until the stack is whole again: their handlers may play and delete clips.
    struct Event {
        ObjectId clip;
        Symbol name;
        bool instant; // crossed in this frame, not left behind by where the clip began
    };

    void Place(CharClipDriver& clip, float start, float delay);
    Stack::iterator Leave(Stack::iterator clip);
    void LeaveBelow(Stack::iterator clip);
    bool RunEvents();

    float SongBeat(float& delta);
    void Realign(float beat);
    void Feed();
    void Advance(float beat, float deltaBeat);
    void Advance(Stack::iterator clip, float beat, float deltaBeat, float deltaBelow);
    void PassEvents(CharClipDriver& clip, float from);
    void Apply();
    void Add(CharBones& bones, float weight);

    void LoadClips(const FilePath& file, bool wait);
    void TakeLoadedClips();
    CharClipDriver* PlayFromGroup(class CharClipGroup& group, CharClip* clip, int playFlags, float start,
                                  float delay);
    DataNode OnPlay(Args args);

    ObjPtr<CharBonesObject> mBones{this};
    ObjPtr<CharClipSet> mClips{this};
    ObjDirPtr<CharClipSet> mLoadedClips; // keeps the set that it loaded itself
    bool mClipsLoading = false;
    Stack mStack;
    int mNextSerial = 0;
    std::vector<Event> mEvents;
    ObjPtr<CharClip> mTestClip{this}; // for tools
    Symbol mStarvedHandler;           // the message that the figure gets while there is nothing to play next
    DataNode mLastPlayed;
    float mLastBeat = kStackStart;
    bool mRealign = false; // clips begin again where the song jumps out of their phase
    float mBeatScale = 1;
    ApplyMode mApply = kApplyBlend;
    std::unique_ptr<CharBonesAlloc>
        mPrivateBones; // where the clips are added up first, for kApplyBlendWeights
};
