#pragma once
// Bone channels, in which all animation of figures is kept and mixed. A channel is the position, the scale or
// the rotation of one bone, and its name says which: "bone_head.quat". A buffer holds a set of channels with
// a value for each. Clips store such buffers compressed; drivers add weighted clips into one, and one that is
// bound to bones poses them (char/CharBonesMeshes.h).
//
// Every buffer sorts its channels in the same way, so that two of them are mixed in one walk. What the other
// buffer lacks is passed over.

#include "core/Geo.h"
#include "core/Object.h"
#include "core/Rot.h"
#include "core/Str.h"

#include <cstddef>
#include <cstdint>
#include <list>
#include <vector>

class CharClip;
class ObjectDir;

// ---- Compressed values

// Up to 1300 units from the origin on each axis.
struct ShortVector3 {
    int16_t x = 0, y = 0, z = 0;

    constexpr ShortVector3() = default;
    explicit ShortVector3(const Vector3& v) : x(ToShort(v.x)), y(ToShort(v.y)), z(ToShort(v.z)) {}
    Vector3 ToVector3() const;
    static int16_t ToShort(float f);
};

struct ShortQuat {
    int16_t x = 0, y = 0, z = 0, w = 0;

    constexpr ShortQuat() = default;
    explicit ShortQuat(const Yrn::Quat& q);
    Yrn::Quat ToQuat() const;
};

struct ByteQuat {
    int8_t x = 0, y = 0, z = 0, w = 0;

    constexpr ByteQuat() = default;
    explicit ByteQuat(const Yrn::Quat& q) { Set(q); }
    void Set(const Yrn::Quat& q);
    constexpr void Set(int8_t newX, int8_t newY, int8_t newZ, int8_t newW) {
        x = newX, y = newY, z = newZ, w = newW;
    }
    Yrn::Quat ToQuat() const;
    constexpr bool operator==(const ByteQuat&) const = default;
};

// ---- Buffers

// Memory for values, aligned for the largest of them.
struct alignas(16) CharBonesChunk {
    std::byte bytes[16];
};

class CharBones {
public:
    // In the order in which every buffer holds them.
    enum Type : int {
        kChannelPos,
        kChannelScale,
        kChannelQuat,
        kChannelRotX, // radians, here and below
        kChannelRotY,
        kChannelRotZ,
        kChannelEnd,     // no channel
        kChannelUnknown, // of a name that says no kind
    };
    // What is stored in fewer bytes. Only an uncompressed buffer can be mixed into.
    enum CompressionType : int {
        kCompressionOff,
        kCompressionRotations, // all rotations
        kCompressionVectors,   // positions and scales too
        kCompressionBytes,     // and quaternions in four bytes
        kNumCompressions
    };
    struct Bone {
        Symbol name;
        float weight = 1; // in a buffer that is mixed into, the weight that came together so far
    };

    CharBones() = default;
    virtual ~CharBones() = default;
    CharBones(const CharBones&) = delete;
    CharBones& operator=(const CharBones&) = delete;

    static Type TypeOf(Symbol channel);
    static const char* SuffixOf(Type type); // "quat"
    // The channel of a bone: its name with the kind behind the first dot. Without a dot it has none, and the
    // result is empty.
    static Symbol ChannelName(const char* bone, Type type);

    // The set of channels. It only grows, or is cleared; the values are lost with each change.
    const std::vector<Bone>& Bones() const { return mBones; }
    int NumBones() const { return static_cast<int>(mBones.size()); }
    void ClearBones();
    void AddBones(const std::vector<Bone>& bones);
    void AddBones(const std::list<Bone>& bones);
    void ListBones(std::list<Bone>& bones) const;
    CompressionType Compression() const { return mCompression; }
    void SetCompression(CompressionType compression); // before there are values

    // Where the values lie.
    int TypeSize(Type type) const;
    int TypeStart(Type type) const { return mStarts[type]; }
    int TypeOffset(Type type) const { return mOffsets[type]; }
    int TotalSize() const { return mTotalSize; }
    int FindOffset(Symbol channel) const; // -1 when it is not there
    void* FindPtr(Symbol channel) const;
    void Zero();

    // The channels' weights. With a list of names, those on it, or with `others` all that are not.
    bool BoneWeights() const; // whether any is below 1
    void SetWeights(float weight) { SetWeights(mBones, weight); }
    void SetWeights(const DataArray& names, float weight, bool others) {
        SetWeights(mBones, names, weight, others);
    }
    static void SetWeights(std::vector<Bone>& bones, float weight);
    static void SetWeights(std::vector<Bone>& bones, const DataArray& names, float weight, bool others);

    // Mixing this buffer into another. ScaleAdd adds up weighted values, and Blend lays what came together
    // over what is there, each channel as far as its weight goes. RotateBy and RotateTo apply the values on
    // top of the others, whole or in part. ScaleDown makes room for what is to be added.
    void ScaleAdd(CharBones& to, float weight) const;
    void Blend(CharBones& to) const;
    void RotateBy(CharBones& to) const;
    void RotateTo(CharBones& to, float weight) const;
    void ScaleDown(CharBones& to, float weight) const;
    // Fills up quaternions that have not come to their whole weight with no rotation.
    void ScaleAddIdentity();

    // A clip at a beat, with what it moved the root by since `deltaBeat` ago.
    virtual void ScaleAdd(CharClip* clip, float weight, float beat, float deltaBeat);
    // Takes the channels of a set of clips.
    virtual void StuffClipsBones(ObjectDir* clips);

    String StringVal(Symbol channel) const; // a channel's value as text
    virtual void Print();

protected:
    // The channels changed, and the values need another place.
    virtual void ReallocateInternal() {}

    void AddBoneInternal(const Bone& bone);
    void RecomputeSizes();
    // The property "bones": a list of name, weight and value ("preview_val"). With `fixed`, its weights alone
    // can be written.
    bool SyncBones(DataNode& value, DataArray* path, int index, PropOp op, bool fixed);

    // A kind's first value; there are as many as the kind has channels.
    template <class Value> Value* Values(Type type) const {
        return reinterpret_cast<Value*>(mData + mOffsets[type]);
    }
    // A value as it is stored, in the form that an uncompressed buffer has, and back.
    void Decode(Type type, const void* stored, void* value) const;
    void Encode(Type type, const void* value, void* stored) const;

    std::vector<Bone> mBones; // by kind, then by name
    std::byte* mData = nullptr;
    CompressionType mCompression = kCompressionOff;
    int mStarts[kChannelEnd + 1] = {};  // the kind's first channel; at last the number of channels
    int mOffsets[kChannelEnd + 1] = {}; // its first value, in bytes; at last their size
    int mTotalSize = 0;                 // the same in whole 16 bytes

private:
    template <class F> void ForShared(Type type, const CharBones& other, F function) const;
    template <class Stored, class Value, class F> void MixType(Type type, CharBones& to, F function) const;
    template <class Vectors, class Quats, class Angles>
    void Mix(CharBones& to, Vectors vectors, Quats quats, Angles angles) const;
    void SortBones();
};

bool PropSync(CharBones::Bone& bone, DataNode& value, DataArray* path, int index, PropOp op);
BinStream& operator<<(BinStream& stream, const CharBones::Bone& bone);
BinStream& operator>>(BinStream& stream, CharBones::Bone& bone);

// A buffer as an engine object: a list of channels, without room for values.
class CharBonesObject : public CharBones, public virtual Yrn::Object {
    OBJECT_CLASS(CharBonesObject, "CharBonesObject");

public:
    void Print() override { CharBones::Print(); }
};

// One that has values.
class CharBonesAlloc : public CharBonesObject {
protected:
    void ReallocateInternal() override;

private:
    std::vector<CharBonesChunk> mMemory;
};
