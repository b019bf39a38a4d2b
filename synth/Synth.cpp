#include "synth/Synth.h"

#include "core/Config.h"
#include "core/Debug.h"
#include "core/File.h"
#include "core/FileUtil.h"
#include "core/Loader.h"
#include "core/MakeString.h"
#include "core/MemTrack.h"
#include "platform/AX.h"
#include "platform/Audio.h"
#include "platform/Mic.h"
#include "synth/FxSends.h"
#include "synth/MetaMusic.h"
#include "synth/Mic.h"
#include "synth/NullStream.h"
#include "synth/Sfx.h"
#include "synth/SongKey.h"
#include "synth/StandardStream.h"
#include "synth/StreamClip.h"
#include "synth/VorbisReader.h"
#include "synth/WavReader.h"
#include "synth/WiiFX.h"

#include <cstdio>
#include <cstring>

Synth* TheSynth = nullptr;

const Messages<Synth> Synth::kMessages = {
    {"play", &Synth::Play},
    {"stop_all_sfx", [](Synth& synth, Args args) { synth.StopAllSfx(args.Bool(0)); }},
    {"find", [](Synth& synth, Args args) { return synth.TryFind<Yrn::Object>(args.Str(0)); }},
    {"set_master_volume", &Synth::SetMasterVolume},
    {"num_connected_mics", &Synth::NumConnectedMics},
};

const Properties<Synth> Synth::kProperties = {
    {"sfx_fader", [](Synth& synth) -> Yrn::Object* { return synth.SfxFader(); }},
    {"guide_pitch_fader", [](Synth& synth) -> Yrn::Object* { return synth.GuidePitchFader(); }},
    {"mic_client_mapper", [](Synth& synth) -> Yrn::Object* { return synth.GetMicClientMapper(); }},
};

const Messages<SynthDir> SynthDir::kMessages = {};
const Properties<SynthDir> SynthDir::kProperties = {};

SynthDir::SynthDir() {
    if (TheSynth) TheSynth->RegisterBank(this);
}

// ---- Life

Synth::Synth() : mBanks(this) {
    for (int socket = 0; socket < kMicSockets; socket++) mMics.push_back(std::make_unique<Mic>(socket));
}

Synth::~Synth() = default;

void Synth::RegisterClasses() {
    Yrn::Object::Register<Fader>();
    Yrn::Object::Register<SynthDir>();
    Yrn::Object::Register<SynthSample>();
    MemTrackDataBytes("SynthSample", [](const Yrn::Object* sample) {
        return dynamic_cast<const SynthSampleWii&>(*sample).GetNumBytes();
    });
    Yrn::Object::Register<Sfx>();
    Yrn::Object::Register<GroupSeq>();
    Yrn::Object::Register<MidiInstrument>();
    Yrn::Object::Register<MoggClip>();
    Yrn::Object::Register<BinkClip>();
    Yrn::Object::Register<WavClip>();
    RegisterFxSends();
}

void Synth::Init() {
    RegisterClasses();
    AudioInit();
    MicInit();
    TheWiiFX.Init();
    TheSynth = new Synth;
    TheSynth->SetName("synth", ObjectDir::sMainDir);
    TheSynth->LoadCommonBanks();
}

void Synth::Terminate() {
    delete TheSynth;
    TheSynth = nullptr;
    TheWiiFX.Terminate();
    MicTerminate();
    AudioTerminate();
}

// `sound` `always_loaded` lists banks of `sound` `banks`.
void Synth::LoadCommonBanks() {
    const DataArray* names = SystemConfig("sound", "always_loaded");
    const DataArray* banks = SystemConfig("sound", "banks");
    if (!names || !banks) return;
    for (int i = 1; i < names->Size(); i++) {
        const char* file = "";
        if (!banks->FindData(names->Sym(i), file)) continue;
        mCommonBanks.emplace_back();
        mCommonBanks.back().LoadFile(FilePath(".", file), false, true, kLoadFront);
    }
}

void Synth::Poll() {
    mMicClientMapper.Poll();
    SynthPollable::PollAll();
}

// ---- Sounds

ObjectDir* Synth::FindBank(const char* name) {
    for (ObjectDir* bank : mBanks)
        if (std::strcmp(bank->Name(), name) == 0 || std::strcmp(FileGetBase(bank->PathName()), name) == 0)
            return bank;
    return nullptr;
}

void Synth::NotFound(const char* name) { TheDebug.Notify(MakeString("no loaded sound bank has %s", name)); }

void Synth::Play(const char* name) {
    if (Sequence* sequence = TryFind<Sequence>(name)) sequence->Play(0, 0, 0);
}

void Synth::StopAllSfx(bool force) {
    for (ObjectDir* bank : mBanks)
        for (ObjDirItr<Sequence> sequence(bank, true); sequence; ++sequence) sequence->Stop(force);
}

// ---- Streams

static std::unique_ptr<StreamReader> NewReader(std::unique_ptr<File> file, const char* kind) {
    if (std::strcmp(kind, "mogg") == 0) return VorbisReader::OpenMogg(std::move(file), SongKey());
    if (std::strcmp(kind, "bik") == 0) return VorbisReader::OpenOgg(std::move(file));
    if (std::strcmp(kind, "wav") == 0) return std::make_unique<WavReader>(std::move(file));
    return nullptr;
}

std::unique_ptr<Stream> Synth::OpenStream(std::unique_ptr<File> file, const char* kind, float startMs,
                                          float bufferSeconds) {
    std::unique_ptr<StreamReader> reader = file ? NewReader(std::move(file), kind) : nullptr;
    if (!reader || reader->Channels() == 0 || reader->Channels() > StandardStream::kMaxChannels)
        return std::make_unique<NullStream>(startMs);
    return std::make_unique<StandardStream>(std::move(reader), startMs, bufferSeconds);
}

static const char* FaultOf(const char* kind) {
    return std::strcmp(kind, "wav") == 0 ? "a wave file needs samples of 16 bits"
                                         : "it is damaged, or not what its name says";
}

Stream* Synth::NewStream(const char* name, float startMs, float bufferSeconds, bool /*secure*/,
                         bool /*practice*/) {
    if (std::strcmp(FileGetExt(name), "fake") == 0) return nullptr;
    for (const char* kind : {"bik", "mogg", "wav"}) {
        const String path(MakeString("%s.%s", name, kind));
        std::unique_ptr<File> file(NewFile(path.c_str(), File::kRead));
        if (!file) continue;
        Stream* const stream = OpenStream(std::move(file), kind, startMs, bufferSeconds).release();
        if (stream->Fail()) TheDebug.Tell(MakeString("%s cannot be played: %s", path.c_str(), FaultOf(kind)));
        return stream;
    }
    TheDebug.Tell(MakeString("There is no sound %s.mogg or %s.wav", name, name));
    return new NullStream(startMs);
}

// ---- Volumes and microphones

void Synth::SetMasterVolume(float db) { AXSetVolume(DbToRatio(db)); }
void Synth::SetMono(bool mono) { AXSetMono(mono); }
void Synth::SetDolby(bool on, bool /*reinit*/) { mDolby = on; }

int Synth::NumConnectedMics() const {
    int count = 0;
    for (const auto& mic : mMics) count += mic->MicConnected();
    return count;
}

Mic* Synth::GetMic(int id) const { return id >= 0 && id < GetNumMics() ? mMics[size_t(id)].get() : nullptr; }

FxSendPitchShift* Synth::CreatePitchShift(int stage, SendChannels channels) {
    FxSendPitchShift* shift = new FxSendPitchShift;
    shift->SetStage(stage);
    shift->SetChannels(channels);
    return shift;
}

void Synth::DestroyPitchShift(FxSendPitchShift* shift) { delete shift; }
