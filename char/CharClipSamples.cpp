#include "char/CharClipSamples.h"

#include "char/CharClipGroup.h"
#include "core/Debug.h"
#include "core/Dir.h"
#include "core/MakeString.h"

#include <algorithm>
#include <cstring>

namespace {

CharClipSamples::LoadTest sLoadTest = nullptr;

// How far the root came, in two channels or without a heading in one. All clips build it here.
class FacingDelta : public CharBones {
public:
    explicit FacingDelta(bool turns) {
        std::vector<Bone> bones = {{"bone_facing_delta.pos"}};
        if (turns) bones.push_back({"bone_facing_delta.rotz"});
        AddBones(bones);
    }
    void Set(const Vector3& way, float turn) {
        *Values<Vector3>(kChannelPos) = way;
        if (NumBones() > 1) *Values<float>(kChannelRotZ) = turn;
    }

private:
    void ReallocateInternal() override { mData = mRoom[0].bytes; }
    CharBonesChunk mRoom[2] = {};
};

FacingDelta& DeltaBones(bool turns) {
    static FacingDelta sMoving(false), sTurning(true);
    return turns ? sTurning : sMoving;
}

} // namespace

const Messages<CharClipSamples> CharClipSamples::kMessages = {};

const Properties<CharClipSamples> CharClipSamples::kProperties = {
    {"full", [](CharClipSamples& clip, DataNode& value, DataArray* path, int index,
                PropOp op) { return clip.mFull.SyncProperty(value, path, index, op); }},
    {"one", [](CharClipSamples& clip, DataNode& value, DataArray* path, int index,
               PropOp op) { return clip.mOne.SyncProperty(value, path, index, op); }},
    {"compression", [](CharClipSamples& clip) { return int(clip.mFull.Compression()); }},
    {"num_frames", &CharClipSamples::NumFrames},
    {"always_load", &CharClipSamples::mAlwaysLoad},
};

// ---- Whether there is data

void CharClipSamples::SetLoadTestCallback(LoadTest test) { sLoadTest = test; }

// The figure is the folder below "char": char/guitarist/body.tolv. A clip of no figure or group is loaded.
bool CharClipSamples::ShouldLoad() const {
    if (mAlwaysLoad || !sLoadTest || !Group() || !Dir()) return true;
    const char* figure = std::strstr(Dir()->PathName(), "char/");
    if (!figure) return true;
    figure += std::strlen("char/");
    const char* const end = std::strchr(figure, '/');
    return !end || sLoadTest(Symbol(std::string(figure, end).c_str()), Group()->Name());
}

int CharClipSamples::NumSamples() const { return std::max(1, mFull.NumSamples()); }
int CharClipSamples::NumFrames() const {
    return std::max(static_cast<int>(mFull.Frames().size()), NumSamples());
}

int CharClipSamples::FrameToSample(float beat, float& frac) const {
    frac = EndBeat() > StartBeat() ? (beat - StartBeat()) / LengthBeats() : 0;
    return mFull.FracToSample(frac);
}

float CharClipSamples::SamplesPerBeat() const {
    return LengthBeats() == 0 ? 0 : static_cast<float>(mFull.NumSamples() - 1) / LengthBeats();
}

int CharClipSamples::AllocSize() const {
    constexpr int kOwnSize = 308; // as memory has always been counted here
    return CharClip::AllocSize() + mOne.AllocateSize() + mFull.AllocateSize() + kOwnSize;
}

// ---- The pose

void CharClipSamples::ScaleAdd(CharBones& bones, float weight, float beat, float deltaBeat) {
    float frac;
    const int sample = FrameToSample(beat, frac);
    mFull.ScaleAddSample(bones, weight, sample, frac);
    mOne.ScaleAddSample(bones, weight, 0, 0);
    if (mFacingPos >= 0 && mFull.HasData()) AddFacing(bones, weight, beat, deltaBeat);
}

void CharClipSamples::ScaleDown(CharBones& bones, float weight) {
    mFull.ScaleDown(bones, weight);
    mOne.ScaleDown(bones, weight);
    if (mFacingPos >= 0 && mFull.HasData()) DeltaBones(mFacingRotZ >= 0).ScaleDown(bones, weight);
}

void CharClipSamples::RotateBy(CharBones& bones, float beat) {
    float frac;
    mFull.RotateBy(bones, FrameToSample(beat, frac));
    mOne.RotateBy(bones, 0);
}

void CharClipSamples::RotateTo(CharBones& bones, float weight, float beat) {
    float frac;
    const int sample = FrameToSample(beat, frac);
    mFull.RotateTo(bones, weight, sample, frac);
    mOne.RotateTo(bones, weight, 0, 0);
}

// ---- The way of the root

void CharClipSamples::SyncFacing() {
    mFacingPos = mFull.FindOffset("bone_facing.pos");
    mFacingRotZ = mFacingPos >= 0 ? mFull.FindOffset("bone_facing.rotz") : -1;
}

CharClipSamples::Facing CharClipSamples::FacingAt(float beat) const {
    Facing facing{};
    float frac;
    const int sample = FrameToSample(beat, frac);
    mFull.EvaluateChannel(&facing.position, mFacingPos, sample, frac);
    if (mFacingRotZ >= 0) mFull.EvaluateChannel(&facing.heading, mFacingRotZ, sample, frac);
    return facing;
}

// As seen by whoever went it: from the place and the heading before.
void CharClipSamples::AddFacing(CharBones& bones, float weight, float beat, float deltaBeat) const {
    const Facing now = FacingAt(beat), before = FacingAt(beat - deltaBeat);
    Vector3 way = now.position - before.position;
    if (mFacingRotZ >= 0) RotateAboutZ(way, -before.heading, way);
    FacingDelta& delta = DeltaBones(mFacingRotZ >= 0);
    delta.Set(way, LimitAng(now.heading - before.heading));
    delta.SetWeights(weight);
    delta.ScaleAdd(bones, weight);
}

// ---- Channels. A handle is the offset in the full set, or behind it in the other one, plus 1.

int CharClipSamples::GetChannel(Symbol channel) const {
    if (const int offset = mFull.FindOffset(channel); offset >= 0) return offset + 1;
    const int offset = mOne.FindOffset(channel);
    return offset >= 0 ? mFull.TotalSize() + offset + 1 : 0;
}

void CharClipSamples::EvaluateChannel(void* out, int channel, float beat) const {
    const int offset = channel - 1;
    if (offset < 0) return;
    float frac;
    const int sample = FrameToSample(beat, frac);
    if (offset < mFull.TotalSize())
        mFull.EvaluateChannel(out, offset, sample, frac);
    else if (offset - mFull.TotalSize() < mOne.TotalSize())
        mOne.EvaluateChannel(out, offset - mFull.TotalSize(), 0, 0);
}

void CharClipSamples::ListBones(std::list<CharBones::Bone>& bones) {
    mFull.ListBones(bones);
    mOne.ListBones(bones);
    if (mFacingPos >= 0) {
        FacingDelta& delta = DeltaBones(mFacingRotZ >= 0);
        delta.SetWeights(mFacingWeight);
        delta.ListBones(bones);
    }
    bones.insert(bones.end(), mExtraBones.begin(), mExtraBones.end());
}

void CharClipSamples::SetWeights(float weight) {
    mFull.SetWeights(weight);
    mOne.SetWeights(weight);
    CharBones::SetWeights(mExtraBones, weight);
    mFacingWeight = weight;
}

void CharClipSamples::SetWeights(const DataArray& channels, float weight, bool others) {
    mFull.SetWeights(channels, weight, others);
    mOne.SetWeights(channels, weight, others);
    CharBones::SetWeights(mExtraBones, channels, weight, others);
}

bool CharClipSamples::BoneWeights() const { return mOne.BoneWeights() || mFull.BoneWeights(); }

void CharClipSamples::SetRelative(CharClip* clip) {
    if (clip == mRelative) return;
    mRelative = clip;
    if (!clip) return;
    mFull.Relativize(*clip);
    mOne.Relativize(*clip);
}

// ---- Records, copies and text

void CharClipSamples::SyncRecord(Record& record) {
    const int revision = record.Revision(16);
    CharClip::SyncRecord(record);
    if (revision > 15) record(mAlwaysLoad);
    if (revision > 12) {
        mFull.SyncRecord(record);
        mOne.SyncRecord(record);
    } else {
        LoadOldSamples(record.Stream(), revision);
    }
    if (revision > 14) record(mExtraBones);
    SyncFacing();
}

void CharClipSamples::LoadOldSamples(BinStream& stream, int revision) {
    mFull.LoadHeader(stream, revision);
    mOne.LoadHeader(stream, revision);
    if (revision > 7)
        CharBonesSamples(*this).LoadHeader(stream, revision); // of a set that no clip has any more
    mFull.LoadData(stream, revision);
    mOne.LoadData(stream, revision);
}

void CharClipSamples::Copy(const Yrn::Object* from, CopyType type) {
    CharClip::Copy(from, type);
    const auto* other = dynamic_cast<const CharClipSamples*>(from);
    if (!other) return;
    mAlwaysLoad = other->mAlwaysLoad;
    mFull.Clone(other->mFull);
    mOne.Clone(other->mOne);
    mExtraBones = other->mExtraBones;
    SyncFacing();
}

void CharClipSamples::Print() {
    TheDebug << "CharClipSamples: " << Name() << "\n"
             << MakeString("total allocation size %d\n", AllocSize());
    TheDebug << "Full:\n";
    mFull.Print();
    TheDebug << "One:\n";
    mOne.Print();
    TheDebug << "always_load: " << mAlwaysLoad << "\n";
}
