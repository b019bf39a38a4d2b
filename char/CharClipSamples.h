#pragma once
// The clip that there is: its pose comes from samples. Channels that move have many, over the length of the
// clip, the others one. Where the samples say how the figure's root moves ("bone_facing"), the clip also
// tells how far it came since the last frame ("bone_facing_delta"), by which the figure walks.
//
// A song needs a small part of a band's clips. Whoever knows which installs a test, and the others keep no
// data.

#include "char/CharBonesSamples.h"
#include "char/CharClip.h"

class CharClipSamples : public CharClip {
    OBJECT_CLASS(CharClipSamples, "CharClipSamples", CharClip);

public:
    // Whether a figure needs the clips of a group.
    using LoadTest = bool (*)(Symbol character, Symbol group);
    static void SetLoadTestCallback(LoadTest test);

    // The samples, for who makes clips; SyncFacing when they are there.
    CharBonesSamples& Full() { return mFull; }
    CharBonesSamples& One() { return mOne; }
    void SyncFacing();

    bool ShouldLoad() const;
    void SetAlwaysLoad(bool always) { mAlwaysLoad = always; }
    int NumSamples() const;
    int NumFrames() const;
    int FrameToSample(float beat, float& frac) const;

    void ScaleAdd(CharBones& bones, float weight, float beat, float deltaBeat) override;
    void ScaleDown(CharBones& bones, float weight) override;
    void RotateBy(CharBones& bones, float beat) override;
    void RotateTo(CharBones& bones, float weight, float beat) override;
    int GetChannel(Symbol channel) const override;
    void EvaluateChannel(void* out, int channel, float beat) const override;
    void ListBones(std::list<CharBones::Bone>& bones) override;
    void SetWeights(float weight) override;
    void SetWeights(const DataArray& channels, float weight, bool others) override;
    bool BoneWeights() const override;
    float SamplesPerBeat() const override;
    int AllocSize() const override;
    void SetRelative(CharClip* clip) override;

    void SyncRecord(Record& record) override;
    void Copy(const Yrn::Object* from, CopyType type) override;
    void Print() override;

private:
    struct Facing {
        Vector3 position;
        float heading;
    };
    Facing FacingAt(float beat) const;
    void AddFacing(CharBones& bones, float weight, float beat, float deltaBeat) const;
    void LoadOldSamples(BinStream& stream, int revision);

    CharBonesSamples mFull{*this};
    CharBonesSamples mOne{*this};
    int mFacingPos = -1, mFacingRotZ = -1; // offsets in the full set; -1 when it lacks them
    float mFacingWeight = 1;
    std::vector<CharBones::Bone> mExtraBones; // declared without values
    bool mAlwaysLoad = true;
};
