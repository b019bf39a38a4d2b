// For those who write songs: works out from a lip track when its singer sings, and keys it in the song's
// animation (sing_kestovane and the like).
#include "core/MakeString.h"
#include "stage/V6Character.h"
#include "stage/V6Director.h"

namespace {

struct SingEl {
    float start, end; // frames
};

// The mouth opens wide to begin a word, and closes almost whole after it. One that is open at the track's end
// does not count.
std::vector<SingEl> FindSinging(CharLipSync& track, ObjectDir& faces, const CharClip* open) {
    constexpr float kOpen = 0.15f, kClosed = 0.07f;
    CharLipSync::PlayBack playback(nullptr);
    playback.Set(&track, &faces);
    playback.Reset();
    const int viseme = playback.FindClipIndex(open);
    std::vector<SingEl> singing;
    bool sings = false;
    for (int frame = 0; viseme >= 0 && frame < track.NumFrames() - 1; ++frame) {
        playback.Poll(float(frame) / CharLipSync::kFramesPerSecond);
        const float weight = playback.Weights()[viseme].weight;
        if (!sings && weight > kOpen) singing.push_back({float(frame), -1});
        if (sings && weight < kClosed) singing.back().end = float(frame);
        sings = sings ? weight >= kClosed : weight > kOpen;
    }
    if (sings) singing.pop_back();
    return singing;
}

} // namespace

// What follows soon enough belongs together. The last element only ends the search.
void V6Director::DetectSinging(int member) {
    constexpr float kFramesIn = 15, kFramesOut = 20;
    V6Character* const figure = GetCharacter(member);
    const CharLipSyncDriver* const driver = figure ? figure->GetLipSyncDriver() : nullptr;
    if (!driver || !driver->LipSync() || !driver->GetClips() || !mSongAnim) return;
    const CharClip* const open = driver->GetClips()->TryFind<CharClip>("jaw_open");
    if (!open) return;
    const std::vector<SingEl> singing = FindSinging(*driver->LipSync(), *driver->GetClips(), open);

    const Symbol property(MakeString("sing_%s", sCharNames[member]));
    PropKeys* const track = mSongAnim->AddKeys(this, DataArrayPtr{DataNode(property)}, PropKeys::kFloat);
    auto* const keys = track ? track->AsFloatKeys() : nullptr;
    if (!keys) return;
    keys->clear();
    for (std::size_t i = 0; i + 1 < singing.size(); ++i) {
        keys->Add(0, singing[i].start - kFramesIn, false);
        keys->Add(1, singing[i].start, false);
        while (i + 2 < singing.size() && singing[i + 1].start - singing[i].end < kFramesIn + kFramesOut) ++i;
        keys->Add(1, singing[i].end, false);
        keys->Add(0, singing[i].end + kFramesOut, false);
    }
}
