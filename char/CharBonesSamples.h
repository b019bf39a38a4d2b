#pragma once
// Animation as it is kept: the same channels many times over, mostly compressed. A clip turns its beat into a
// sample and a fraction of the way to the next, and adds both to whatever it is played on.

#include "char/CharBones.h"

class CharClip;
class CharClipSamples;
class Record;

class CharBonesSamples : public CharBones {
public:
    explicit CharBonesSamples(const CharClipSamples& clip) : mClip(clip) {}

    // Lays out so many samples, all zero, unless the clip's data isn't wanted.
    void Set(const std::vector<Bone>& bones, int numSamples, CompressionType compression);
    void Clone(const CharBonesSamples& other);
    int NumSamples() const { return mNumSamples; }
    int AllocateSize() const { return mTotalSize * mNumSamples; }
    bool HasData() const { return !mBlock.empty(); }

    // Samples may be closer together where much happens: entry j says which of them the clip has reached
    // after j equal steps. Without entries all of them are as long.
    const std::vector<float>& Frames() const { return mFrames; }
    void SetFrames(std::vector<float> frames) { mFrames = std::move(frames); }

    // A place in the clip, 0 to 1, as a sample and the fraction of the way to the next one.
    int FracToSample(float& frac) const;

    // One value, at an offset that FindOffset gave; `value` has the form of an uncompressed buffer's. Without
    // data it reads as zero.
    void EvaluateChannel(void* value, int offset, int sample, float frac) const;
    void SetChannel(const void* value, int offset, int sample);

    // The samples on a buffer, as their namesakes do with one buffer.
    void ScaleAddSample(CharBones& to, float weight, int sample, float frac);
    void RotateTo(CharBones& to, float weight, int sample, float frac);
    void RotateBy(CharBones& to, int sample);
    void ScaleDown(CharBones& to, float weight) const;
    // Makes every sample relative to a clip's first pose.
    void Relativize(const CharClip& reference);

    void SetPreview(int sample); // whose values its property shows
    void Print() override;
    bool SyncProperty(DataNode& value, DataArray* path, int index, PropOp op);

    void SyncRecord(Record& record);
    // Records of old clips hold the parts of several sets one kind after the other.
    void LoadHeader(BinStream& stream, int revision);
    void LoadData(BinStream& stream, int revision);

private:
    std::byte* Sample(int sample) { return mBlock[0].bytes + std::ptrdiff_t(sample) * mTotalSize; }
    const std::byte* Sample(int sample) const {
        return mBlock[0].bytes + std::ptrdiff_t(sample) * mTotalSize;
    }
    void UseSample(int sample); // in the buffer's own operations
    Type TypeAt(int offset) const;
    void Allocate();

    bool LayOut(std::vector<Bone> bones);
    bool FramesFit() const;
    void Refuse(BinStream& stream);
    long long StoredSize() const;
    template <class Byte, class F> void ForStored(Byte* sample, bool padded, F function) const;
    void SaveData(BinStream& stream) const;

    const CharClipSamples& mClip;
    int mNumSamples = 0;
    int mPreviewSample = 0;
    std::vector<CharBonesChunk>
        mBlock; // the samples one after the other; empty when the clip's data isn't wanted
    std::vector<float> mFrames;
};
