#include "char/CharBones.h"

#include "char/CharBoneDir.h"
#include "char/CharClip.h"
#include "core/BinStream.h"
#include "core/Debug.h"
#include "core/Dir.h"
#include "core/MakeString.h"
#include "core/Trig.h"

#include <algorithm>
#include <cmath>
#include <cstring>

namespace {

constexpr const char* kSuffixes[] = {"pos", "scale", "quat", "rotx", "roty", "rotz"};

// What the integers of compressed values count in.
constexpr float kShortUnit = 1.0f / 32767;
constexpr float kByteUnit = 1.0f / 127;
constexpr float kAngleUnit = 10.0f / 16384; // radians
constexpr float kVectorRange = 1300;

// The nearest whole number, with either end of the range where it lies beyond.
int Whole(float f, float range) { return Truncate(std::floor(Clamp(-range, range, f + 0.5f))); }
int16_t WholeShort(float f) { return static_cast<int16_t>(Whole(f, 32767)); }
int8_t WholeByte(float f) { return static_cast<int8_t>(Whole(f * 127, 127)); }

// Values as they are stored, decoded and times a factor. The unit goes into the factor, so a whole kind of
// channels pays for it once.
Vector3 Scaled(const Vector3& v, float s) { return {v.x * s, v.y * s, v.z * s}; }
Vector3 Scaled(const ShortVector3& v, float s) {
    const float range = kVectorRange * s;
    return {v.x * kShortUnit * range, v.y * kShortUnit * range, v.z * kShortUnit * range};
}
float Scaled(float angle, float s) { return angle * s; }
float Scaled(int16_t angle, float s) { return angle * (kAngleUnit * s); }

constexpr float UnitOf(const Yrn::Quat&) { return 1; }
constexpr float UnitOf(const ShortQuat&) { return kShortUnit; }
constexpr float UnitOf(const ByteQuat&) { return kByteUnit; }
// A rotation by a negative weight is the opposite rotation by as much.
template <class Stored> Yrn::Quat Weighted(const Stored& q, float weight) {
    const float whole = UnitOf(q) * weight, turn = std::fabs(whole);
    return {q.x * turn, q.y * turn, q.z * turn, q.w * whole};
}

// q and -q are the same rotation: takes the one that doesn't work against what is there.
void AddNearer(Yrn::Quat& sum, const Yrn::Quat& q) {
    const float side = q * sum < 0 ? -1.0f : 1.0f;
    sum.Set(sum.x + side * q.x, sum.y + side * q.y, sum.z + side * q.z, sum.w + side * q.w);
}

Yrn::Quat Times(const Yrn::Quat& q, float s) { return {q.x * s, q.y * s, q.z * s, q.w * s}; }

} // namespace

// ---- Compressed values

int16_t ShortVector3::ToShort(float f) { return WholeShort(32767 * (f * (1 / kVectorRange))); }
Vector3 ShortVector3::ToVector3() const { return Scaled(*this, 1); }

ShortQuat::ShortQuat(const Yrn::Quat& q)
    : x(WholeShort(q.x / kShortUnit)), y(WholeShort(q.y / kShortUnit)), z(WholeShort(q.z / kShortUnit)),
      w(WholeShort(q.w / kShortUnit)) {}
Yrn::Quat ShortQuat::ToQuat() const { return Weighted(*this, 1); }

void ByteQuat::Set(const Yrn::Quat& q) {
    Set(WholeByte(q.x), WholeByte(q.y), WholeByte(q.z), WholeByte(q.w));
}
Yrn::Quat ByteQuat::ToQuat() const { return Weighted(*this, 1); }

void CharBones::Decode(Type type, const void* stored, void* value) const {
    const auto read = [&]<class Stored>(const Stored&) -> const Stored& {
        return *static_cast<const Stored*>(stored);
    };
    if (type < kChannelQuat)
        *static_cast<Vector3*>(value) =
            mCompression < kCompressionVectors ? Scaled(read(Vector3()), 1) : Scaled(read(ShortVector3()), 1);
    else if (type > kChannelQuat)
        *static_cast<float*>(value) =
            mCompression == kCompressionOff ? read(0.0f) : Scaled(read(int16_t()), 1);
    else
        *static_cast<Yrn::Quat*>(value) = mCompression == kCompressionOff    ? read(Yrn::Quat())
                                          : mCompression < kCompressionBytes ? read(ShortQuat()).ToQuat()
                                                                             : read(ByteQuat()).ToQuat();
}

void CharBones::Encode(Type type, const void* value, void* stored) const {
    const auto write = [&](const auto& encoded) { std::memcpy(stored, &encoded, sizeof(encoded)); };
    if (type < kChannelQuat) {
        const Vector3& v = *static_cast<const Vector3*>(value);
        mCompression < kCompressionVectors ? write(Vector4(v.x, v.y, v.z, 0)) : write(ShortVector3(v));
    } else if (type > kChannelQuat) {
        const float angle = *static_cast<const float*>(value);
        mCompression == kCompressionOff
            ? write(angle)
            : write(static_cast<int16_t>(Clamp(-32768, 32767, MakeShortAng(angle))));
    } else {
        const Yrn::Quat& q = *static_cast<const Yrn::Quat*>(value);
        if (mCompression == kCompressionOff)
            write(q);
        else if (mCompression < kCompressionBytes)
            write(ShortQuat(q));
        else
            write(ByteQuat(q));
    }
}

// ---- Names

// The kind stands behind a dot, not always the first one. Its first letter is enough but for the angles.
CharBones::Type CharBones::TypeOf(Symbol channel) {
    for (const char* dot = std::strchr(channel.Str(), '.'); dot; dot = std::strchr(dot + 1, '.')) {
        switch (dot[1]) {
        case 'p':
            return kChannelPos;
        case 's':
            return kChannelScale;
        case 'q':
            return kChannelQuat;
        case 'r':
            if (std::strlen(dot) > 4 && dot[4] >= 'x' && dot[4] <= 'z')
                return static_cast<Type>(kChannelRotX + dot[4] - 'x');
        }
    }
    return kChannelUnknown;
}

const char* CharBones::SuffixOf(Type type) { return type < kChannelEnd ? kSuffixes[type] : ""; }

Symbol CharBones::ChannelName(const char* bone, Type type) {
    const char* const dot = std::strchr(bone, '.');
    if (!dot) return Symbol();
    return Symbol((std::string(bone, dot + 1) + SuffixOf(type)).c_str());
}

// ---- The set of channels

void CharBones::ClearBones() {
    mBones.clear();
    mCompression = kCompressionOff;
    std::fill(std::begin(mStarts), std::end(mStarts), 0);
    RecomputeSizes();
    ReallocateInternal();
}

void CharBones::AddBones(const std::vector<Bone>& bones) {
    for (const Bone& bone : bones) AddBoneInternal(bone);
    ReallocateInternal();
}

void CharBones::AddBones(const std::list<Bone>& bones) {
    for (const Bone& bone : bones) AddBoneInternal(bone);
    ReallocateInternal();
}

void CharBones::AddBoneInternal(const Bone& bone) {
    const Type type = TypeOf(bone.name);
    if (type >= kChannelEnd) return;
    int at = mStarts[type];
    while (at < mStarts[type + 1] && std::strcmp(mBones[at].name.Str(), bone.name.Str()) < 0) ++at;
    if (at < mStarts[type + 1] && mBones[at].name == bone.name) return;
    mBones.insert(mBones.begin() + at, bone);
    for (int later = type + 1; later <= kChannelEnd; ++later) ++mStarts[later];
    RecomputeSizes();
}

void CharBones::ListBones(std::list<Bone>& bones) const {
    bones.insert(bones.end(), mBones.begin(), mBones.end());
}

void CharBones::SetCompression(CompressionType compression) {
    if (compression == mCompression) return;
    mCompression = compression;
    RecomputeSizes();
}

int CharBones::TypeSize(Type type) const {
    if (type < kChannelQuat)
        return mCompression < kCompressionVectors ? sizeof(Vector3) : sizeof(ShortVector3);
    if (type > kChannelQuat) return mCompression == kCompressionOff ? sizeof(float) : sizeof(int16_t);
    if (mCompression == kCompressionOff) return sizeof(Yrn::Quat);
    return mCompression < kCompressionBytes ? sizeof(ShortQuat) : sizeof(ByteQuat);
}

void CharBones::RecomputeSizes() {
    for (int type = 0; type < kChannelEnd; ++type)
        mOffsets[type + 1] =
            mOffsets[type] + (mStarts[type + 1] - mStarts[type]) * TypeSize(static_cast<Type>(type));
    mTotalSize = (mOffsets[kChannelEnd] + 15) & ~15;
}

int CharBones::FindOffset(Symbol channel) const {
    const Type type = TypeOf(channel);
    if (type >= kChannelEnd) return -1;
    for (int i = mStarts[type]; i < mStarts[type + 1]; ++i)
        if (mBones[i].name == channel) return mOffsets[type] + (i - mStarts[type]) * TypeSize(type);
    return -1;
}

void* CharBones::FindPtr(Symbol channel) const {
    const int offset = FindOffset(channel);
    return offset < 0 || !mData ? nullptr : mData + offset;
}

void CharBones::Zero() {
    if (mData) std::memset(mData, 0, mTotalSize);
}

// ---- Weights

bool CharBones::BoneWeights() const {
    return std::any_of(mBones.begin(), mBones.end(), [](const Bone& bone) { return bone.weight < 1; });
}

void CharBones::SetWeights(std::vector<Bone>& bones, float weight) {
    for (Bone& bone : bones) bone.weight = weight;
}

void CharBones::SetWeights(std::vector<Bone>& bones, const DataArray& names, float weight, bool others) {
    for (Bone& bone : bones)
        if (names.Contains(DataNode(bone.name)) != others) bone.weight = weight;
}

// ---- Mixing

// Calls back with the places, here and there, of each channel of a kind that both buffers hold.
template <class F> void CharBones::ForShared(Type type, const CharBones& other, F function) const {
    int next = other.mStarts[type];
    const int end = other.mStarts[type + 1];
    for (int here = mStarts[type]; here < mStarts[type + 1]; ++here) {
        int there = next;
        while (there < end && other.mBones[there].name != mBones[here].name) ++there;
        if (there == end) continue;
        function(here, there);
        next = there + 1;
    }
}

template <class Stored, class Value, class F>
void CharBones::MixType(Type type, CharBones& to, F function) const {
    const Stored* const values = Values<const Stored>(type);
    Value* const sums = to.Values<Value>(type);
    ForShared(type, to, [&](int here, int there) {
        function(values[here - mStarts[type]], sums[there - to.mStarts[type]], mBones[here],
                 to.mBones[there]);
    });
}

// Each function gets a value as it is stored, the one that it goes to, and the two channels.
template <class Vectors, class Quats, class Angles>
void CharBones::Mix(CharBones& to, Vectors vectors, Quats quats, Angles angles) const {
    if (!mData || !to.mData || to.mCompression != kCompressionOff) return;
    for (const Type type : {kChannelPos, kChannelScale}) {
        if (mCompression < kCompressionVectors)
            MixType<Vector3, Vector3>(type, to, vectors);
        else
            MixType<ShortVector3, Vector3>(type, to, vectors);
    }
    if (mCompression == kCompressionOff)
        MixType<Yrn::Quat, Yrn::Quat>(kChannelQuat, to, quats);
    else if (mCompression < kCompressionBytes)
        MixType<ShortQuat, Yrn::Quat>(kChannelQuat, to, quats);
    else
        MixType<ByteQuat, Yrn::Quat>(kChannelQuat, to, quats);
    for (const Type type : {kChannelRotX, kChannelRotY, kChannelRotZ}) {
        if (mCompression == kCompressionOff)
            MixType<float, float>(type, to, angles);
        else
            MixType<int16_t, float>(type, to, angles);
    }
}

void CharBones::ScaleAdd(CharBones& to, float weight) const {
    Mix(
        to,
        [=](const auto& value, Vector3& sum, const Bone& from, Bone& into) {
            sum += Scaled(value, weight);
            into.weight += from.weight * weight;
        },
        [=](const auto& value, Yrn::Quat& sum, const Bone& from, Bone& into) {
            AddNearer(sum, Weighted(value, weight));
            into.weight += from.weight * weight;
        },
        [=](auto value, float& sum, const Bone& from, Bone& into) {
            sum += Scaled(value, weight);
            into.weight += from.weight * weight;
        });
}

// Vectors come here with their weight in them. Rotations are weighted once more.
void CharBones::Blend(CharBones& to) const {
    Mix(
        to,
        [](const auto& value, Vector3& result, const Bone& from, Bone&) {
            result *= 1 - from.weight;
            result += Scaled(value, 1);
        },
        [](const auto& value, Yrn::Quat& result, const Bone& from, Bone&) {
            result = Times(result, 1 - from.weight);
            AddNearer(result, Weighted(value, from.weight));
        },
        [](auto value, float& result, const Bone& from, Bone&) {
            result = result * (1 - from.weight) + Scaled(value, from.weight);
        });
}

void CharBones::RotateBy(CharBones& to) const {
    Mix(
        to, [](const auto& value, Vector3& result, const Bone&, Bone&) { result += Scaled(value, 1); },
        [](const auto& value, Yrn::Quat& result, const Bone&, Bone&) {
            Multiply(Weighted(value, 1), result, result);
        },
        [](auto value, float& result, const Bone&, Bone&) { result += Scaled(value, 1); });
}

// Part of a rotation is a straight blend from none, on the rotation's side.
void CharBones::RotateTo(CharBones& to, float weight) const {
    Mix(
        to, [=](const auto& value, Vector3& result, const Bone&, Bone&) { result += Scaled(value, weight); },
        [=](const auto& value, Yrn::Quat& result, const Bone&, Bone&) {
            Yrn::Quat part = Times(Weighted(value, 1), weight);
            part.w += value.w < 0 ? weight - 1 : 1 - weight;
            Multiply(result, part, result);
        },
        [=](auto value, float& result, const Bone&, Bone&) { result += Scaled(value, weight); });
}

void CharBones::ScaleDown(CharBones& to, float weight) const {
    if (!to.mData || to.mCompression != kCompressionOff) return;
    for (int i = 0; i < kChannelEnd; ++i) {
        const Type type = static_cast<Type>(i);
        const int floats = to.TypeSize(type) / static_cast<int>(sizeof(float));
        float* const values = to.Values<float>(type);
        ForShared(type, to, [&](int, int there) {
            float* const value = values + (there - to.mStarts[type]) * floats;
            for (int n = 0; n < floats; ++n) value[n] = weight == 0 ? 0 : value[n] * weight;
            if (weight == 0) to.mBones[there].weight = 0;
        });
    }
}

void CharBones::ScaleAddIdentity() {
    if (!mData || mCompression != kCompressionOff) return;
    Yrn::Quat* quat = Values<Yrn::Quat>(kChannelQuat);
    for (int i = mStarts[kChannelQuat]; i < mStarts[kChannelQuat + 1]; ++i, ++quat) {
        const float missing = 1 - mBones[i].weight;
        quat->w += quat->w >= 0 ? missing : -missing;
    }
}

// ---- Clips

void CharBones::ScaleAdd(CharClip* clip, float weight, float beat, float deltaBeat) {
    clip->ScaleAdd(*this, weight, beat, deltaBeat);
}

// All clips of a set are of one type, so the first one speaks for them.
void CharBones::StuffClipsBones(ObjectDir* clips) {
    const ObjDirItr<CharClip> clip(clips, true);
    CharBoneDir* const skeleton = clip ? clip->GetResource() : nullptr;
    if (skeleton) skeleton->StuffBones(*this, clip->GetContext());
}

// ---- Text and scripts

String CharBones::StringVal(Symbol channel) const {
    const void* const stored = FindPtr(channel);
    if (!stored) return {};
    const Type type = TypeOf(channel);
    if (type < kChannelQuat) {
        Vector3 v;
        Decode(type, stored, &v);
        return MakeString("%g %g %g", v.x, v.y, v.z);
    }
    if (type == kChannelQuat) {
        Yrn::Quat q;
        Vector3 euler;
        Decode(type, stored, &q);
        MakeEuler(q, euler);
        euler *= kDegreesPerRadian;
        return MakeString("quat(%g %g %g %g) euler(%g %g %g)", q.x, q.y, q.z, q.w, euler.x, euler.y, euler.z);
    }
    float angle;
    Decode(type, stored, &angle);
    const float degrees = angle * kDegreesPerRadian;
    if (mCompression == kCompressionOff) return MakeString("deg %g rad %g", degrees, angle);
    return MakeString("deg %g raw %d", degrees, *static_cast<const int16_t*>(stored));
}

void CharBones::Print() {
    for (const Bone& bone : mBones)
        TheDebug << MakeString("%s %.2f: %s\n", bone.name, bone.weight, StringVal(bone.name));
}

bool CharBones::SyncBones(DataNode& value, DataArray* path, int index, PropOp op, bool fixed) {
    const bool reads = op == kPropGet || op == kPropSize;
    const Symbol part = index + 1 < path->Size() ? path->Sym(index + 1) : Symbol();
    if (part == "preview_val") {
        const int i = path->Int(index);
        if (i < 0 || i >= NumBones()) return false;
        if (reads) value = DataNode(StringVal(mBones[i].name));
        return true;
    }
    if (fixed && !reads && part != "weight") return true;
    if (!PropSync(mBones, value, path, index, op)) return false;
    if (!reads && part != "weight" && index < path->Size()) SortBones();
    return true;
}

// After a script's edit. A channel that was just inserted has no name: until it has one, none is in use.
void CharBones::SortBones() {
    std::vector<Bone> bones;
    bones.swap(mBones);
    std::fill(std::begin(mStarts), std::end(mStarts), 0);
    RecomputeSizes();
    if (std::all_of(bones.begin(), bones.end(),
                    [](const Bone& bone) { return TypeOf(bone.name) < kChannelEnd; }))
        for (const Bone& bone : bones) AddBoneInternal(bone);
    else
        mBones = std::move(bones);
    ReallocateInternal();
}

bool PropSync(CharBones::Bone& bone, DataNode& value, DataArray* path, int index, PropOp op) {
    static const Properties<CharBones::Bone> sProperties = {
        {"name", &CharBones::Bone::name},
        {"weight", &CharBones::Bone::weight},
    };
    return sProperties.Sync(bone, value, path, index, op);
}

BinStream& operator<<(BinStream& stream, const CharBones::Bone& bone) {
    return stream << bone.name << bone.weight;
}
BinStream& operator>>(BinStream& stream, CharBones::Bone& bone) { return stream >> bone.name >> bone.weight; }

// ---- Buffers that are objects

const Messages<CharBonesObject> CharBonesObject::kMessages = {};

const Properties<CharBonesObject> CharBonesObject::kProperties = {
    {"bones", [](CharBonesObject& self, DataNode& value, DataArray* path, int index,
                 PropOp op) { return self.SyncBones(value, path, index, op, false); }},
};

void CharBonesAlloc::ReallocateInternal() {
    mMemory.assign(mTotalSize / sizeof(CharBonesChunk), {});
    mData = mMemory.empty() ? nullptr : mMemory.front().bytes;
}
