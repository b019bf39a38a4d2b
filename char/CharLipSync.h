#pragma once
// What a singer's mouth does in a song: for each of its poses, the visemes, how much of it shows in every
// frame, 30 a second. A viseme is a clip of that name in the singer's face. The disc's tool writes such
// tracks from the songs' words; CharLipSyncDriver plays them.

#include "char/CharClip.h"
#include "core/ObjPtrList.h"
#include "core/Str.h"

#include <cstdint>
#include <span>

class ObjectDir;

class CharLipSync : public virtual Yrn::Object {
    OBJECT_CLASS(CharLipSync, "CharLipSync");
    OBJECT_RECORD(CharLipSync, 0, Yrn::Object);

public:
    static constexpr int kFramesPerSecond = 30;
    static constexpr int kMaxVisemes = 256, kMaxKeys = 255; // of a track, of a frame

    // A viseme's new weight. Those that a frame doesn't list stay as they were.
    struct Key {
        uint8_t viseme = 0;
        uint8_t weight = 0; // of 255

        float Weight() const { return weight * (1.0f / 255); }
    };
    class PlayBack;

    int NumFrames() const { return static_cast<int>(mFrameStarts.size()) - 1; }
    float Duration() const { return float(NumFrames() - 1) / kFramesPerSecond; } // to the last frame
    const std::vector<String>& Visemes() const { return mVisemes; }
    std::span<const Key> Frame(int frame) const {
        return std::span(mKeys).subspan(mFrameStarts[frame], mFrameStarts[frame + 1] - mFrameStarts[frame]);
    }

    // Making one: its visemes, then frame after frame.
    void Clear(std::vector<String> visemes);
    void AddFrame(std::span<const Key> keys);

private:
    std::vector<uint8_t> Pack() const;
    bool Unpack(const std::vector<uint8_t>& data, int frames);

    std::vector<String> mVisemes;
    std::vector<Key> mKeys;           // of all frames
    std::vector<int> mFrameStarts{0}; // the first key of each, and the end of them all
};

// A place in a track, with what the mouth does there. It lets go of its track and clips when those die.
class CharLipSync::PlayBack {
public:
    struct Weight {
        ObjPtr<CharClip> clip;                // null where the face has none of that name
        float lastWeight = 0, nextWeight = 0; // between which the viseme is on its way
        float weight = 0;                     // now

        explicit Weight(Yrn::Object* owner) : clip(owner) {}
    };

    explicit PlayBack(Yrn::Object* owner) : mLipSync(owner), mWeights(owner) {}
    void Set(CharLipSync* track, ObjectDir* clips); // Reset follows
    void Reset();
    void Poll(float seconds);

    CharLipSync* Track() const { return mLipSync; }
    const ObjVector<Weight>& Weights() const { return mWeights; } // one for each viseme
    int FindClipIndex(const CharClip* clip) const;                // -1 when no viseme is that clip

private:
    void MoveOn(const Key& key, float fraction);

    ObjPtr<CharLipSync> mLipSync;
    ObjVector<Weight> mWeights;
    int mCurrentFrame = -1; // the one read last
};
