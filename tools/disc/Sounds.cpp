// Sound banks are scenes whose directory is a SynthDir. Most of their cues are one wave file each, which
//
//     (SynthDir menu (uses "levels.tolv") {add_cues "menu" sfx_level.fade})
//
// makes of the files in that folder, as loud as that fader says. A file whose name an object of the scene
// already has is left to that object.
#include "tools/disc/Disc.h"

#include "core/DataFunc.h"
#include "core/DataUtl.h"
#include "core/Dir.h"
#include "core/File.h"
#include "core/FileStream.h"
#include "core/FileUtil.h"
#include "core/MakeString.h"
#include "synth/Sfx.h"
#include "synth/Synth.h"
#include "system/WaveFile.h"

#include <cmath>

static constexpr float kBothSpeakers = 3; // dB: a sound in the middle gives each speaker half its power

static SynthSample::Pcm ReadSide(const char* path, int channel, int& sampleRate) {
    FileStream stream(path, FileStream::kRead, kLittleEndian);
    WaveFile wave(stream);
    sampleRate = wave.SampleRate();
    return WaveFileData(wave).ReadChannel(channel);
}

static SynthSample* AddSample(ObjectDir* bank, const char* name, SynthSample::Pcm pcm, int sampleRate) {
    SynthSample* const sample = new SynthSample;
    sample->SetName(name, bank);
    sample->SetData(std::move(pcm), sampleRate);
    return sample;
}

static void AddCue(ObjectDir* bank, const char* path, Fader* level) {
    const std::string name = FileGetBase(path);
    if (bank->FindObject(name.c_str())) return;
    Sfx* const cue = new Sfx;
    cue->SetName(name.c_str(), bank);
    cue->Faders().Add(level);
    int rate;
    SynthSample::Pcm left = ReadSide(path, 0, rate), right = ReadSide(path, 1, rate);
    if (left == right) {
        cue->AddSample(AddSample(bank, MakeString("%s.smp", name.c_str()), std::move(left), rate),
                       kBothSpeakers);
        return;
    }
    cue->AddSample(AddSample(bank, MakeString("%s_l.smp", name.c_str()), std::move(left), rate), 0, -1);
    cue->AddSample(AddSample(bank, MakeString("%s_r.smp", name.c_str()), std::move(right), rate), 0, 1);
}

static DataNode AddCues(DataArray* command) {
    ObjectDir* const bank = dynamic_cast<ObjectDir*>(DataThis());
    if (!bank) return DataNode(0);
    const FilePath folder(command->Str(1));
    Fader* const level = bank->Find<Fader>(command->ForceSym(2).Str());
    FileRecursePattern(
        MakeString("%s/*.wav", folder.c_str()),
        [&](const char* path, const char* name) { AddCue(bank, MakeString("%s/%s", path, name), level); },
        false);
    return DataNode(0);
}

void AddSoundBanks() {
    Synth::RegisterClasses();
    DataRegisterFunc("add_cues", AddCues);
}
