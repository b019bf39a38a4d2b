#pragma once
// An animation clip: a pose for every beat of its length, and what a player needs to know about it beside
// that. Its play flags say how it is blended in, looped and kept in phase with the song, and its flags, whose
// meaning is up to the data, by what it can be chosen. It sends script events at given beats, and knows at
// which beats it can pass over into other clips.
//
// Everything here is counted in the clip's own beats. The pose is left to the subclass
// (char/CharClipSamples.h); CharDriver plays clips.

#include "char/CharBones.h"
#include "core/ObjPtrList.h"

#include <optional>

class CharBoneDir;
class CharClipGroup;

// A place to pass from one clip into another.
struct CharGraphNode {
    float curBeat = 0;  // leaves the one here
    float nextBeat = 0; // enters the other here
};

class CharClip : public virtual Yrn::Object {
    OBJECT_MIXIN(CharClip, "CharClip");

public:
    // Four fields of the play flags. Whoever plays a clip can override each of the first three.
    enum PlayFlags : int {
        // How it meets what is playing.
        kBlendMask = 0xF,
        kBlendNow = 0x1,
        kNoBlend = 0x2,          // cuts
        kBlendAtFirstNode = 0x3, // at the first place of the playing clip that leads here
        kBlendAtLastNode = 0x4,  // at the last one, or before the playing clip's end
        kBlendFromZero = 0x8,    // now, and fades in even where nothing plays
        // What happens at its end.
        kLoopMask = 0xF0,
        kLoopHold = 0x10,       // stays there
        kLoopWrap = 0x20,       // begins again without a blend
        kLoopReplay = 0x30,     // is played again
        kLoopReplayLast = 0x40, // what was played last is
        // What moves it on. An aligned clip keeps in phase with the song: its beats fall on the song's,
        // counted in periods of so many.
        kTimeMask = 0xF600,
        kRealTime = 0x200,
        kUserTime = 0x400, // nothing does
        kBeatAlign1 = 0x1000,
        kBeatAlign2 = 0x2000,
        kBeatAlign4 = 0x4000,
        kBeatAlign8 = 0x8000,
        kBeatAlignMask = 0xF000,
        // No fields for players.
        kLocked = 0x10000,         // survives when clips are thinned out
        kSyncToSongTime = 0x20000, // its place follows from the song's seconds
    };
    // In beats; 0 when it isn't aligned.
    static int AlignPeriod(int playFlags) { return playFlags >> 12 & 0xF; }

    struct FrameEvent {
        Symbol event;
        float frame = 0;
    };
    // The places from which this clip passes into another one, in order.
    struct NodeVector {
        ObjOwnerPtr<CharClip> clip;
        std::vector<CharGraphNode> nodes;

        explicit NodeVector(Yrn::Object* owner) : clip(owner) {}
    };

    // ---- Settings. A change marks the clip as dirty, which tools want to know.

    float StartBeat() const { return mStartBeat; }
    float EndBeat() const { return mEndBeat; }
    float LengthBeats() const { return mEndBeat - mStartBeat; }
    float LengthSeconds() const { return mBeatsPerSec == 0 ? 0 : LengthBeats() / mBeatsPerSec; }
    float BeatsPerSec() const { return mBeatsPerSec; }
    int Flags() const { return mFlags; }
    int GetPlayFlags() const { return mPlayFlags; }
    float BlendWidth() const { return mBlendWidth; }
    float Range() const { return mRange; } // of the random beats at which it may begin
    void SetStart(float beat) { Change(mStartBeat, beat); }
    void SetEnd(float beat) { Change(mEndBeat, beat); }
    void SetBeatsPerSec(float beats) { Change(mBeatsPerSec, beats); }
    void SetFlags(int flags) { Change(mFlags, flags); }
    void SetPlayFlags(int flags) { Change(mPlayFlags, flags); }
    void SetBlendWidth(float beats) { Change(mBlendWidth, beats); }
    void SetRange(float beats) { mRange = beats; }
    void SetDefaultBlend(int mode) { SetPlayFlags(mode | (mPlayFlags & ~kBlendMask)); }
    void SetDefaultLoop(int mode) { SetPlayFlags(mode | (mPlayFlags & ~kLoopMask)); }
    void SetBeatAlignMode(int mode) { SetPlayFlags(mode | (mPlayFlags & ~kTimeMask)); }
    void SetSyncToSongTime(bool on);
    bool Dirty() const { return mDirty; }

    // ---- The pose

    // Adds the pose at a beat, and what the clip moved the root by in the `deltaBeat` before.
    virtual void ScaleAdd(CharBones& bones, float weight, float beat, float deltaBeat) = 0;
    virtual void ScaleDown(CharBones& bones, float weight) = 0; // the clip's channels
    virtual void RotateBy(CharBones& bones, float beat) = 0;
    virtual void RotateTo(CharBones& bones, float weight, float beat) = 0;
    // A single channel. `out` has room for a value of its kind, and stays as it is for the handle 0, which
    // stands for a channel that the clip lacks.
    virtual int GetChannel(Symbol channel) const = 0;
    virtual void EvaluateChannel(void* out, int channel, float beat) const = 0;

    virtual void ListBones(std::list<CharBones::Bone>& bones) = 0;
    void StuffBones(CharBones& bones); // so that they can take this clip
    virtual void SetWeights(float weight) = 0;
    virtual void SetWeights(const DataArray& channels, float weight, bool others) = 0;
    virtual bool BoneWeights() const = 0;
    virtual float SamplesPerBeat() const = 0;
    virtual int AllocSize() const { return NodesSize(); }

    // The clip whose first pose this one's is relative to.
    CharClip* Relative() const { return mRelative; }
    virtual void SetRelative(CharClip* clip) = 0;

    // The skeleton that its type names, and which of its channels such clips move.
    CharBoneDir* GetResource();
    int GetContext() const;
    int TypeVersion(); // -1 when it has none

    // ---- Events, in order

    const std::vector<FrameEvent>& Events() const { return mEvents; }
    void AddEvent(const FrameEvent& event);
    void SortEvents();

    // ---- Groups

    CharClipGroup* Group() const; // the one that took the clip last
    void SetGroup(CharClipGroup* group);
    std::vector<CharClipGroup*> Groups() const; // once for each place in one, the latest first
    int InGroups() const { return static_cast<int>(Groups().size()); }
    bool InGroup(const Yrn::Object* owner) const;
    bool SharesGroups(const CharClip* other) const;
    void MakeMRU(); // the most recently used one of all its groups
    // Deletes clips but for the locked ones, after locking as many more as are missing to `keep`.
    static void LockAndDelete(std::vector<CharClip*> clips, int keep);

    // ---- Passing into other clips

    const NodeVector* FindNodes(const CharClip* target) const;
    const CharGraphNode* FindFirstNode(const CharClip* target, float beat) const; // from this beat on
    const CharGraphNode* FindLastNode(const CharClip* target, float beat) const;
    // The place for a clip that is played with these flags while this one is at the beat. Where the graph has
    // none, the other enters in phase with this one. There is none for a cut.
    std::optional<CharGraphNode> FindNode(const CharClip& target, float beat, int playFlags) const;
    void AddNode(CharClip* target, const CharGraphNode& node);
    void RemoveNodes(CharClip* target);
    void ClearAllNodes() { mNodes.clear(); }
    int NodesSize() const; // as records count it

    void SetTypeDef(DataArray* def) override;
    void SyncRecord(Record& record) override;
    void Copy(const Yrn::Object* from, CopyType type) override;
    void Replace(Yrn::Object* from, Yrn::Object* to) override;

protected:
    ObjPtr<CharClip> mRelative{this};

private:
    template <class T> void Change(T& setting, T value) {
        mDirty = mDirty || setting != value;
        setting = value;
    }
    void SyncNodes(Record& record, int revision);
    void SkipOldEvents(Record& record);
    DataNode ListGroups() const;
    bool HasGroup(const char* name) const;
    static bool SyncEvents(CharClip& clip, DataNode& value, DataArray* path, int index, PropOp op);

    std::vector<NodeVector> mNodes;
    float mStartBeat = 0, mEndBeat = 0;
    float mBeatsPerSec = 1;
    int mFlags = 0;
    int mPlayFlags = 0;
    float mBlendWidth = 0;
    float mRange = 0;
    std::vector<FrameEvent> mEvents;
    bool mDirty = true;
    ObjectId mGroup; // no reference: those are what tells the groups that hold the clip
};

// "BeatAlign4", "RealTime" and so on.
const char* BeatAlignString(int playFlags);

bool PropSync(CharClip::FrameEvent& event, DataNode& value, DataArray* path, int index, PropOp op);
BinStream& operator<<(BinStream& stream, const CharClip::FrameEvent& event);
BinStream& operator>>(BinStream& stream, CharClip::FrameEvent& event);
