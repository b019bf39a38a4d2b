#include "char/CharBonesSamples.h"

#include "char/CharClipSamples.h"
#include "core/Debug.h"
#include "core/MakeString.h"

#include <algorithm>
#include <cstring>

// ---- Samples

void CharBonesSamples::Set(const std::vector<Bone>& bones, int numSamples, CompressionType compression) {
    ClearBones();
    SetCompression(compression);
    AddBones(bones);
    mNumSamples = std::max(numSamples, 0);
    mFrames.clear();
    Allocate();
}

void CharBonesSamples::Clone(const CharBonesSamples& other) {
    if (&other == this) return;
    Set(other.mBones, other.mNumSamples, other.mCompression);
    if (HasData() && other.HasData()) mBlock = other.mBlock;
    mFrames = other.mFrames;
}

void CharBonesSamples::Allocate() {
    mData = nullptr;
    mBlock.clear();
    if (mClip.ShouldLoad()) mBlock.resize(std::size_t(mTotalSize) / sizeof(CharBonesChunk) * mNumSamples);
    mBlock.shrink_to_fit();
}

void CharBonesSamples::UseSample(int sample) {
    mData = HasData() ? Sample(Clamp(0, mNumSamples - 1, sample)) : nullptr;
}

void CharBonesSamples::SetPreview(int sample) {
    mPreviewSample = std::max(0, std::min(sample, mNumSamples - 1));
    UseSample(mPreviewSample);
}

int CharBonesSamples::FracToSample(float& frac) const {
    const float whole = frac > 0 ? std::min(frac, 1.0f) : 0;
    frac = 0;
    if (mNumSamples < 2) return 0;
    const int numFrames = static_cast<int>(mFrames.size());
    const bool timed = numFrames >= mNumSamples;
    const int last = (timed ? numFrames : mNumSamples) - 1;
    float place = whole * last;
    int sample = Truncate(place);
    if (sample >= last) return mNumSamples - 1;
    if (timed) {
        place = Interp(mFrames[sample], mFrames[sample + 1], place - sample);
        sample = Clamp(0, mNumSamples - 1, Truncate(place));
    }
    frac = place - sample;
    return sample;
}

// ---- Single values

// Kinds that are stored alike stand for one another.
CharBones::Type CharBonesSamples::TypeAt(int offset) const {
    if (offset < mOffsets[kChannelQuat]) return kChannelPos;
    return offset < mOffsets[kChannelRotX] ? kChannelQuat : kChannelRotX;
}

void CharBonesSamples::EvaluateChannel(void* value, int offset, int sample, float frac) const {
    const auto evaluate = [&](auto& result, auto interpolate) {
        result = {};
        if (!HasData()) return;
        const Type type = TypeAt(offset);
        Decode(type, Sample(Clamp(0, mNumSamples - 1, sample)) + offset, &result);
        if (frac == 0) return;
        auto next = result;
        Decode(type, Sample(Clamp(0, mNumSamples - 1, sample + 1)) + offset, &next);
        interpolate(result, next, frac, result);
    };
    const Type type = TypeAt(offset);
    if (type == kChannelPos)
        evaluate(*static_cast<Vector3*>(value),
                 [](auto& a, auto& b, float t, auto& out) { Interp(a, b, t, out); });
    else if (type == kChannelQuat)
        evaluate(*static_cast<Yrn::Quat*>(value),
                 [](auto& a, auto& b, float t, auto& out) { FasterInterp(a, b, t, out); });
    else
        evaluate(*static_cast<float*>(value),
                 [](auto& a, auto& b, float t, auto& out) { out = Interp(a, b, t); });
}

void CharBonesSamples::SetChannel(const void* value, int offset, int sample) {
    if (HasData() && sample >= 0 && sample < mNumSamples)
        Encode(TypeAt(offset), value, Sample(sample) + offset);
}

// ---- On a buffer

void CharBonesSamples::ScaleAddSample(CharBones& to, float weight, int sample, float frac) {
    UseSample(sample);
    ScaleAdd(to, (1 - frac) * weight);
    if (frac <= 0) return;
    UseSample(sample + 1);
    ScaleAdd(to, frac * weight);
}

void CharBonesSamples::RotateTo(CharBones& to, float weight, int sample, float frac) {
    UseSample(sample);
    CharBones::RotateTo(to, (1 - frac) * weight);
    if (frac <= 0) return;
    UseSample(sample + 1);
    CharBones::RotateTo(to, frac * weight);
}

void CharBonesSamples::RotateBy(CharBones& to, int sample) {
    UseSample(sample);
    CharBones::RotateBy(to);
}

// Where there is nothing to add, nothing makes room for it.
void CharBonesSamples::ScaleDown(CharBones& to, float weight) const {
    if (HasData()) CharBones::ScaleDown(to, weight);
}

namespace {

void TakeOff(Vector3& value, const Vector3& reference) { value -= reference; }
void TakeOff(float& value, float reference) { value = LimitAng(value - reference); }
void TakeOff(Yrn::Quat& value, const Yrn::Quat& reference) {
    Yrn::Matrix3 turn, back;
    MakeRotMatrix(value, turn);
    MakeRotMatrix(reference, back);
    FastInvert(back, back);
    Multiply(turn, back, turn);
    value.Set(turn);
}

} // namespace

void CharBonesSamples::Relativize(const CharClip& reference) {
    const auto relativize = [&]<class Value>(Value, Symbol name) {
        const int channel = reference.GetChannel(name), offset = FindOffset(name);
        if (!channel) return;
        Value first, value;
        reference.EvaluateChannel(&first, channel, reference.StartBeat()); // which may be this very clip
        for (int sample = 0; sample < mNumSamples; ++sample) {
            EvaluateChannel(&value, offset, sample, 0);
            TakeOff(value, first);
            SetChannel(&value, offset, sample);
        }
    };
    for (int i = 0; i < NumBones(); ++i) {
        if (i < mStarts[kChannelQuat])
            relativize(Vector3(), mBones[i].name);
        else if (i < mStarts[kChannelRotX])
            relativize(Yrn::Quat(), mBones[i].name);
        else
            relativize(0.0f, mBones[i].name);
    }
}

// ---- Text and scripts

void CharBonesSamples::Print() {
    TheDebug << MakeString("samples: %d size: %d address: %x compression %d\n", mNumSamples, AllocateSize(),
                           static_cast<const void*>(mBlock.data()), int(mCompression));
    if (mNumSamples == 0) {
        TheDebug << "Bones:\n";
        for (const Bone& bone : mBones) TheDebug << "   " << bone.name << "\n";
    }
    for (int i = 0; i < mNumSamples; ++i) {
        TheDebug << i << ")\n";
        UseSample(i);
        CharBones::Print();
    }
}

bool CharBonesSamples::SyncProperty(DataNode& value, DataArray* path, int index, PropOp op) {
    static const Properties<CharBonesSamples> sProperties = {
        {"num_samples", &CharBonesSamples::NumSamples},
        {"preview_sample", [](CharBonesSamples& self) { return self.mPreviewSample; },
         [](CharBonesSamples& self, const DataNode& sample) { self.SetPreview(sample.Int()); }},
        {"frames", &CharBonesSamples::mFrames},
        {"compression", [](CharBonesSamples& self) { return int(self.mCompression); }},
        {"bones", [](CharBonesSamples& self, DataNode& node, DataArray* names, int at,
                     PropOp what) { return self.SyncBones(node, names, at, what, true); }},
    };
    return sProperties.Sync(*this, value, path, index, op);
}

// ---- The record. A sample holds its values in the order of the channels, without the room between them.

namespace {

constexpr int kCharBonesSamplesRevision = 16;

// Two other machines read a sample as it lies in memory.
bool WantsPadding(const BinStream& stream) {
    return stream.Cached() && (stream.GetPlatform() == kPlatformXBox || stream.GetPlatform() == kPlatformPS3);
}

} // namespace

// Calls back with the place and the size of each number of a sample.
template <class Byte, class F> void CharBonesSamples::ForStored(Byte* sample, bool padded, F function) const {
    for (int i = 0; i < kChannelEnd; ++i) {
        const Type type = static_cast<Type>(i);
        const int stride = TypeSize(type);
        const bool wide = type < kChannelQuat && stride == sizeof(Vector3);
        const int count = type == kChannelQuat || (wide && padded) ? 4 : type < kChannelQuat ? 3 : 1;
        const int size = wide ? int(sizeof(float)) : stride / count;
        Byte* value = sample + mOffsets[type];
        for (int bone = mStarts[type]; bone < mStarts[type + 1]; ++bone, value += stride)
            for (int n = 0; n < count; ++n) function(value + n * size, size);
    }
}

long long CharBonesSamples::StoredSize() const {
    const int room = mCompression < kCompressionVectors ? sizeof(Vector3) - 3 * sizeof(float) : 0;
    return mOffsets[kChannelEnd] - room * mStarts[kChannelQuat];
}

void CharBonesSamples::SyncRecord(Record& record) {
    const int revision = record.Revision(kCharBonesSamplesRevision);
    if (record.Loading()) {
        LoadHeader(record.Stream(), revision);
        LoadData(record.Stream(), revision);
        return;
    }
    int stored = HasData() ? mNumSamples : 0;
    record.Stream() << mBones;
    for (const int start : mStarts) record.Stream() << start;
    record(mCompression, stored, mFrames);
    SaveData(record.Stream());
}

void CharBonesSamples::SaveData(BinStream& stream) const {
    const bool padded = WantsPadding(stream);
    for (int i = 0; HasData() && i < mNumSamples; ++i) {
        ForStored(Sample(i), padded,
                  [&](const std::byte* number, int size) { stream.WriteEndian(number, size); });
        for (int n = mOffsets[kChannelEnd]; padded && n < mTotalSize; ++n) stream << char(0);
    }
}

void CharBonesSamples::LoadHeader(BinStream& stream, int revision) {
    std::vector<Bone> bones;
    for (int count = stream.ReadCount(4); count > 0 && !stream.Fail(); --count) {
        Bone& bone = bones.emplace_back();
        stream >> bone.name;
        if (revision > 10) stream >> bone.weight;
    }
    const auto skipNumbers = [&](int count) { stream.Skip(4 * count); };
    std::vector<int> starts;
    if (revision > 9) {
        starts.resize(kChannelEnd + 1);
        for (int& start : starts) stream >> start;
        if (revision < 16) skipNumbers(3);
    } else if (revision > 5) {
        skipNumbers(revision == 6 ? 10 : revision == 7 ? 6 : 9);
    }
    CompressionType compression = mCompression;
    if (revision > 5) stream >> compression;
    stream >> mNumSamples;
    if (revision == 4 || revision == 5) stream >> compression;
    mFrames.clear();
    if (revision > 11) stream >> mFrames;

    // Everything here becomes a place in memory.
    const bool sound =
        !stream.Fail() && compression >= 0 && compression < kNumCompressions && mNumSamples >= 0;
    if (!sound) return Refuse(stream);
    mCompression = compression;
    const bool fits = LayOut(std::move(bones)) &&
                      (starts.empty() || std::equal(starts.begin(), starts.end(), std::begin(mStarts)));
    if (!fits || mNumSamples * StoredSize() > stream.Remaining() || !FramesFit()) return Refuse(stream);
    Allocate();
}

// Only channels of known kinds, in a buffer's order.
bool CharBonesSamples::LayOut(std::vector<Bone> bones) {
    std::fill(std::begin(mStarts), std::end(mStarts), 0);
    for (std::size_t i = 0; i < bones.size(); ++i) {
        const Type type = TypeOf(bones[i].name);
        if (type >= kChannelEnd) return false;
        if (i > 0) {
            const Type before = TypeOf(bones[i - 1].name);
            if (type < before) return false;
            if (type == before && std::strcmp(bones[i - 1].name.Str(), bones[i].name.Str()) >= 0)
                return false;
        }
        for (int later = type + 1; later <= kChannelEnd; ++later) ++mStarts[later];
    }
    mBones = std::move(bones);
    RecomputeSizes();
    return true;
}

bool CharBonesSamples::FramesFit() const {
    const float last = static_cast<float>(mNumSamples - 1);
    return mFrames.empty() || (static_cast<int>(mFrames.size()) >= mNumSamples &&
                               std::all_of(mFrames.begin(), mFrames.end(),
                                           [=](float frame) { return frame >= 0 && frame <= last; }));
}

void CharBonesSamples::Refuse(BinStream& stream) {
    TheDebug.Notify(MakeString("%s: damaged samples of %s", stream.Name(), PathName(&mClip)));
    stream.SetFail();
    Set({}, 0, kCompressionOff);
}

void CharBonesSamples::LoadData(BinStream& stream, int revision) {
    if (revision == 14) stream.Skip(1);
    if (!HasData()) return stream.Skip(static_cast<int>(mNumSamples * StoredSize()));
    for (int i = 0; i < mNumSamples && !stream.Fail(); ++i)
        ForStored(Sample(i), false, [&](std::byte* number, int size) { stream.ReadEndian(number, size); });
}
