#pragma once

// The audio manager, "synth" to scripts. It finds sounds by name in the loaded sound banks, opens streams,
// keeps the volumes that the options set, and owns the microphones. Polled once a frame.

#include "core/Dir.h"
#include "core/ObjPtrList.h"
#include "synth/Faders.h"
#include "synth/FxSend.h"
#include "synth/MicClientMapper.h"
#include "synth/MidiInstrument.h"

#include <memory>
#include <vector>

class File;
class FxSendPitchShift;
class Mic;
class Stream;

class Synth : public virtual Yrn::Object {
    OBJECT_CLASS(Synth, "Synth");

public:
    Synth();
    ~Synth() override;

    // Once, at start-up: the classes of this layer (all that a tool needs), then the devices, the synth
    // itself and the sounds that are always loaded.
    static void RegisterClasses();
    static void Init();
    static void Terminate();
    void Poll();

    // Sound banks. A SynthDir registers itself while it is loaded; the first one that has a name wins.
    void RegisterBank(ObjectDir* bank) { mBanks.push_back(bank); }
    ObjectDir* FindBank(const char* name); // null when there is none
    template <class T> T* TryFind(const char* name) {
        for (ObjectDir* bank : mBanks)
            if (T* found = bank->TryFind<T>(name)) return found;
        return nullptr;
    }
    template <class T> T* Find(const char* name) { // one that must be there: a notice says that it isn't
        T* found = TryFind<T>(name);
        if (!found) NotFound(name);
        return found;
    }

    // Plays the sequence of that name; a name that nobody has plays nothing.
    void Play(const char* name);
    void StopAllSfx(bool force);

    // A stream of the file of that name, whichever kind there is: the sound of a film, song audio or a wave
    // file. The caller owns it. Without a file it is silent; a file of the kind "fake" gives none. Counts as
    // ready with `bufferSeconds` of sound. The flags chose between the console's ways of reading a disc; here
    // is only one.
    Stream* NewStream(const char* name, float startMs, float bufferSeconds, bool secure, bool practice);
    // The same for an open file; `kind` is its extension. Never null.
    std::unique_ptr<Stream> OpenStream(std::unique_ptr<File> file, const char* kind, float startMs,
                                       float bufferSeconds);

    // Volumes
    void SetMasterVolume(float db);
    Fader* SfxFader() { return &mSfxFader; }               // every sequence
    Fader* GuidePitchFader() { return &mGuidePitchFader; } // every instrument
    void SetIncomingVoiceChatVolume(float db) { mVoiceChatFader.SetVal(db); }
    void SetMono(bool mono);
    // The surround encoding: the two speakers of this machine play the plain stereo either way.
    void SetDolby(bool on, bool reinit);
    bool Dolby() const { return mDolby; }

    // Microphones
    int GetNumMics() const { return int(mMics.size()); }
    int NumConnectedMics() const;
    Mic* GetMic(int id) const;
    MicClientMapper* GetMicClientMapper() { return &mMicClientMapper; }

    MidiInstrumentMgr& InstrumentMgr() { return mInstrumentMgr; }

    FxSendPitchShift* CreatePitchShift(int stage, SendChannels channels);
    void DestroyPitchShift(FxSendPitchShift* shift);

private:
    void LoadCommonBanks();
    void NotFound(const char* name);

    ObjPtrList<ObjectDir> mBanks;
    std::vector<ObjDirPtr<ObjectDir>> mCommonBanks;
    Fader mSfxFader, mGuidePitchFader, mVoiceChatFader;
    std::vector<std::unique_ptr<Mic>> mMics;
    MicClientMapper mMicClientMapper;
    MidiInstrumentMgr mInstrumentMgr;
    bool mDolby = false;
};

extern Synth* TheSynth;

// The directory of a sound bank.
class SynthDir : public ObjectDir {
    OBJECT_CLASS(SynthDir, "SynthDir", ObjectDir);

public:
    SynthDir();
};
