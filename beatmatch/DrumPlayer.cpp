#include "beatmatch/DrumPlayer.h"

#include "core/Config.h"
#include "core/DataArray.h"
#include "synth/Sequence.h"
#include "synth/Synth.h"

namespace {

// By virtual slot, for songs whose own list is shorter.
constexpr const char* kSamples[] = {"kick.cue", "snare.cue",   "tom1.cue", "tom2.cue", "crash.cue",
                                    "hat.cue",  "hatopen.cue", "ride.cue", "tom3.cue"};

} // namespace

DrumPlayer::DrumPlayer(DataArray* songAudio)
    : mAttenuation(SystemConfig("beatmatcher", "audio")->FindFloat("drum_sample_attenuation")),
      mSongAudio(songAudio) {}

const char* DrumPlayer::SampleName(int virtualSlot) const {
    const DataArray* samples = mOverride;
    const DataArray* solo = mSongAudio && !samples ? mSongAudio->FindArray("drum_solo") : nullptr;
    if (const DataArray* seqs = solo ? solo->FindArray("seqs") : nullptr) samples = seqs->Array(1);
    if (!samples || virtualSlot < 0) return nullptr;
    if (virtualSlot < samples->Size()) return samples->Str(virtualSlot);
    return virtualSlot < static_cast<int>(std::size(kSamples)) ? kSamples[virtualSlot] : nullptr;
}

// Whatever kind is asked for, the sounds are those of the drum solo.
void DrumPlayer::Play(int virtualSlot, float db, Symbol) {
    const char* name = SampleName(virtualSlot);
    Sequence* sequence = name ? TheSynth->TryFind<Sequence>(name) : nullptr;
    if (sequence) sequence->Play(db - mAttenuation, 0, 0);
}
