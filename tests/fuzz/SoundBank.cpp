// Sound banks: samples, effects, instruments and sends, played after they were read.
#include "synth/FxSends.h"
#include "synth/Sfx.h"
#include "synth/StreamClip.h"
#include "synth/Synth.h"
#include "tests/MemoryFile.h"
#include "tests/fuzz/driver/Driver.h"
#include "tests/fuzz/driver/Scenes.h"
#include "tests/synth/Sound.h"

static void Start() {
    ClockSetStepped(true);
    ObjectDir::PreInit();
    Synth::RegisterClasses();
    TheSynth = new Synth;
}

std::vector<std::string> FuzzSeeds() {
    Start();
    MemoryFile file("");
    SynthDir bank;
    SynthSample* sample = Add<SynthSample>(bank, "a.smp");
    sample->SetData(SynthSample::Pcm(500, 1000), 22050);
    sample->SetLoop(100, 400);
    Sfx* sfx = Add<Sfx>(bank, "a.cue");
    sfx->AddSample(sample);
    sfx->SetProperty("send", DataNode(Add<FxSendDelay>(bank, "a.send")));
    Add<FxSendWah>(bank, "b.send");
    Add<FxSendPitchShift>(bank, "c.send");
    Add<GroupSeq>(bank, "b.cue")->InsertProperty(DataArrayPtr(Symbol("children"), 0), DataNode(sfx));
    MidiInstrument* instrument = Add<MidiInstrument>(bank, "a.ins");
    instrument->InsertProperty(DataArrayPtr(Symbol("zones"), 0), DataNode(0));
    instrument->SetProperty(DataArrayPtr(Symbol("zones"), 0, Symbol("sample")), DataNode(sample));
    Add<WavClip>(bank, "a.clip");
    DirLoader::SaveObjects("a.tolv", &bank);
    return {file.Bytes()};
}

void FuzzRead(const std::string& input) {
    MemoryFile file(input);
    ObjectDir* bank = DirLoader::LoadObjects(FilePath("a.tolv"));
    if (!bank) return;
    for (ObjDirItr<Sequence> sequence(bank, false); sequence; ++sequence) sequence->Play(0, 0, 0);
    for (ObjDirItr<MidiInstrument> instrument(bank, false); instrument; ++instrument)
        instrument->PressNote(60, 100);
    Listen(3, [] { TheSynth->Poll(); });
    delete bank;
}
