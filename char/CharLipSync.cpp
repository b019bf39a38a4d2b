#include "char/CharLipSync.h"

#include "char/CharClip.h"
#include "core/Dir.h"
#include "core/Record.h"

#include <algorithm>

namespace {

// What others may look at but not change.
template <auto Field>
bool ReadOnly(CharLipSync& track, DataNode& value, DataArray* path, int index, PropOp op) {
    if (op != kPropGet && op != kPropSize) return false;
    auto copy = (track.*Field)();
    return PropSync(copy, value, path, index, op);
}

} // namespace

const Messages<CharLipSync> CharLipSync::kMessages = {};

const Properties<CharLipSync> CharLipSync::kProperties = {
    {"frames", &ReadOnly<&CharLipSync::NumFrames>},
    {"duration", &CharLipSync::Duration},
    {"visemes", &ReadOnly<&CharLipSync::Visemes>},
};

void CharLipSync::Clear(std::vector<String> visemes) {
    mVisemes = std::move(visemes);
    mKeys.clear();
    mFrameStarts = {0};
}

void CharLipSync::AddFrame(std::span<const Key> keys) {
    mKeys.insert(mKeys.end(), keys.begin(), keys.end());
    mFrameStarts.push_back(static_cast<int>(mKeys.size()));
}

// ---- The record keeps each frame as the number of its keys, then the keys, two bytes each.

void CharLipSync::SyncFields(Record& record, int /*revision*/) {
    std::vector<String> visemes = mVisemes;
    int frames = NumFrames();
    std::vector<uint8_t> data = Pack();
    record(visemes, frames, data);
    if (record.Saving()) return;
    Clear(std::move(visemes));
    if (Unpack(data, frames)) return;
    Clear({});
    if (!record.Copying()) record.Stream().SetFail();
}

std::vector<uint8_t> CharLipSync::Pack() const {
    std::vector<uint8_t> data;
    data.reserve(2 * mKeys.size() + mFrameStarts.size());
    for (int frame = 0; frame < NumFrames(); ++frame) {
        data.push_back(static_cast<uint8_t>(Frame(frame).size()));
        for (const Key& key : Frame(frame)) data.insert(data.end(), {key.viseme, key.weight});
    }
    return data;
}

bool CharLipSync::Unpack(const std::vector<uint8_t>& data, int frames) {
    std::size_t at = 0;
    for (int frame = 0; frame < frames; ++frame) {
        if (at >= data.size()) return false;
        std::vector<Key> keys(data[at++]);
        if (data.size() - at < 2 * keys.size()) return false;
        for (Key& key : keys) {
            key = {data[at], data[at + 1]};
            at += 2;
            if (key.viseme >= mVisemes.size()) return false;
        }
        AddFrame(keys);
    }
    return true;
}

// ---- Playing

void CharLipSync::PlayBack::Set(CharLipSync* track, ObjectDir* clips) {
    mLipSync = track;
    mWeights.resize(track ? track->Visemes().size() : 0);
    for (std::size_t i = 0; i < mWeights.size(); ++i)
        mWeights[i].clip = clips ? clips->TryFind<CharClip>(track->Visemes()[i].c_str()) : nullptr;
}

void CharLipSync::PlayBack::Reset() {
    mCurrentFrame = -1;
    for (Weight& entry : mWeights) entry.lastWeight = entry.nextWeight = entry.weight = 0;
}

// The time lies between a frame and the one before it. Every key on the way there is blended as far as the
// last.
void CharLipSync::PlayBack::Poll(float seconds) {
    const int frames = mLipSync ? mLipSync->NumFrames() : 0;
    if (frames < 2) return;
    constexpr float kNearlyOne = 0.99999988f;
    const float place = Clamp(-1, float(frames) + 1, seconds * kFramesPerSecond);
    int frame = Truncate(std::ceil(place));
    float fraction = place - float(frame - 1);
    if (frame < 1) {
        frame = 1;
        fraction = 0;
    } else if (frame >= frames) {
        frame = frames - 1;
        fraction = kNearlyOne;
    }

    if (frame < mCurrentFrame) Reset();
    if (frame == mCurrentFrame) {
        for (const Key& key : mLipSync->Frame(frame)) {
            if (key.viseme >= mWeights.size()) continue;
            Weight& entry = mWeights[key.viseme];
            entry.weight = Interp(entry.lastWeight, entry.nextWeight, fraction);
        }
    }
    while (mCurrentFrame < frame)
        for (const Key& key : mLipSync->Frame(++mCurrentFrame)) MoveOn(key, fraction);
}

void CharLipSync::PlayBack::MoveOn(const Key& key, float fraction) {
    if (key.viseme >= mWeights.size()) return; // the track was copied over since
    Weight& entry = mWeights[key.viseme];
    entry.lastWeight = entry.nextWeight;
    entry.nextWeight = key.Weight();
    entry.weight = Interp(entry.lastWeight, entry.nextWeight, fraction);
}

int CharLipSync::PlayBack::FindClipIndex(const CharClip* clip) const {
    const auto found =
        std::ranges::find(mWeights, clip, [](const Weight& weight) { return weight.clip.Ptr(); });
    return found == mWeights.end() ? -1 : static_cast<int>(found - mWeights.begin());
}
