#pragma once
// Moves a face in song time. It adds the visemes of a track (char/CharLipSync.h) to the face's channels, and
// over them the expressions that the director keys: for the whole face, the brows, the lids, and one that
// only adds. Then the eyes' own blinks come in. A driver may mouth another one's track with its own clips: so
// all can sing.

#include "char/CharClipSet.h"
#include "char/CharLipSync.h"
#include "char/CharPollable.h"
#include "char/CharWeightable.h"

#include <memory>
#include <set>

class CharBonesObject;
class CharFaceServo;

class CharLipSyncDriver : public CharWeightable, public CharPollable {
    OBJECT_CLASS(CharLipSyncDriver, "CharLipSyncDriver", CharWeightable);
    OBJECT_RECORD(CharLipSyncDriver, 8, Yrn::Object, CharWeightable);

public:
    enum OverrideClipSlot {
        kOverrideFace, // hides the visemes as far as it shows, unless its clips are additive
        kOverrideBrow, // hides the visemes that move the brows
        kOverrideLid,  // and those that move the lids
        kOverrideAddFace,
        kNumOverrideSlots
    };
    enum OverrideClipPair { kOverrideClipA, kOverrideClipB, kNumOverrideClips };

    // A new track starts without loop and offset.
    void SetLipSync(CharLipSync* track);
    void SetClips(CharClipSet* clips);
    CharLipSync* LipSync() const { return mLipSync; }
    CharClipSet* GetClips() const { return mClips; }

    // ---- Expressions. A slot blends two clips: `balance` is the share of clip A.

    void SetOverrideClip(OverrideClipSlot slot, OverrideClipPair pair, CharClip* clip);
    CharClip* GetOverrideClip(OverrideClipSlot slot, OverrideClipPair pair) const;
    void SetOverrideClipWeight(OverrideClipSlot slot, float weight);
    float GetOverrideClipWeight(OverrideClipSlot slot) const;
    void SetOverrideClipBalance(OverrideClipSlot slot, float balance);
    float GetOverrideClipBalance(OverrideClipSlot slot) const;
    void SetApplyOverrideAdditively(OverrideClipSlot slot, OverrideClipPair pair, bool additive);
    bool GetApplyOverrideAdditively(OverrideClipSlot slot, OverrideClipPair pair) const;

    CharClipSet* GetOverrideOptions() const { return mOverrideOptions ? mOverrideOptions : mClips; }
    CharClip* FindOverrideClip(Symbol name) const;
    // "ADD_smile" is the clip smile, additive; "BLEND_smile" and "smile" are not.
    static void ParseOverrideClipString(Symbol option, String& clipName, bool& additive);
    // What can be chosen: nothing, then every clip, by name or as the two options above.
    DataNode OnGetFaceClipOptions(DataArray* message, bool withPrefixes) const;

    void SetProceduralBlinkEnabled(bool enabled);
    bool ProceduralBlinkEnabled() const;
    // Which visemes move the brows and the lids.
    void SetBrowDeWeightVisemes(DataArray* names);
    void SetLidDeWeightVisemes(DataArray* names);

    void Poll() override;
    void Enter() override;
    void PollDeps(std::list<Yrn::Object*>& changedBy, std::list<Yrn::Object*>& change) override;

    void Replace(Yrn::Object* from, Yrn::Object* to) override { CharWeightable::Replace(from, to); }

private:
    struct Override {
        ObjPtr<CharClip> clip;
        bool additive = false;
        explicit Override(Yrn::Object* owner) : clip(owner) {}
    };
    struct OverrideSlot {
        Override clips[kNumOverrideClips];
        float balance = 1, weight = 0;

        explicit OverrideSlot(Yrn::Object* owner) : clips{Override(owner), Override(owner)} {}
        float Share(int pair) const { return pair == kOverrideClipA ? balance : 1 - balance; }
        bool HidesVisemes() const;
    };
    // Null for what is none.
    OverrideSlot* Slot(OverrideClipSlot slot);
    Override* FindOverride(OverrideClipSlot slot, OverrideClipPair pair);
    const OverrideSlot* Slot(OverrideClipSlot slot) const {
        return const_cast<CharLipSyncDriver*>(this)->Slot(slot);
    }
    const Override* FindOverride(OverrideClipSlot slot, OverrideClipPair pair) const {
        return const_cast<CharLipSyncDriver*>(this)->FindOverride(slot, pair);
    }

    void Sync();
    // Where a driver's track is now; this one says whether it loops.
    float TrackTime(const CharLipSyncDriver& owner) const;
    float Damped(Symbol viseme, float weight) const;
    void PlayVisemes(float lipWeight);
    void PlayOverrides();
    void FollowOwner(float lipWeight);
    void Apply(CharClip* clip, float weight);
    CharFaceServo* Servo() const;
    void LoadOldOverride(BinStream& stream, int revision);

    ObjPtr<CharLipSync> mLipSync{this};
    ObjPtr<CharClipSet> mClips{this};
    ObjPtr<CharClip> mBlinkClip{this}; // "Blink" of the clips
    ObjPtr<CharLipSyncDriver> mSongOwner{this};
    float mSongOffset = 0; // seconds
    bool mLoop = false;
    CharLipSync::PlayBack mPlayBack{this};
    ObjPtr<CharBonesObject> mBones{this}; // where the clips are added: as a rule a CharFaceServo
    ObjPtr<CharClip> mTestClip{this};     // for tools
    float mTestWeight = 1;
    OverrideSlot mOverrideSlots[kNumOverrideSlots]{OverrideSlot(this), OverrideSlot(this), OverrideSlot(this),
                                                   OverrideSlot(this)};
    ObjPtr<CharClipSet> mOverrideOptions{this};
    std::set<Symbol> mBrowDeWeightVisemes, mLidDeWeightVisemes;
};
