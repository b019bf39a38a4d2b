#include "game/GuitarFx.h"

#include "core/Debug.h"
#include "core/Loader.h"
#include "core/MakeString.h"
#include "core/Msg.h"
#include "synth/FxSend.h"
#include "synth/Synth.h"

const Messages<GuitarFx> GuitarFx::kMessages;
const Properties<GuitarFx> GuitarFx::kProperties;

FxSend* SongOutput() { return TheSynth ? TheSynth->TryFind<FxSend>("bass_boost.send") : nullptr; }

void GuitarFx::Load(const DataArray* songParams) {
    if (mTrack != kTrackGuitar && mTrack != kTrackBass) return;
    const char* name = mTrack == kTrackGuitar ? "guitar" : "bass";
    mSongParams = songParams ? songParams->FindArray(Symbol(name)) : nullptr;
    mDir.LoadFile(FilePath(MakeString("sfx/%s_fx.tolv", name)), true, false, kLoadFront);
}

void GuitarFx::PostLoad(FxSend* output) {
    mDir.PostLoad();
    Fire("fx_reset.trig");
    Fire("gains_off.trig");
    Fire("reverb_off.trig");
    ApplySongParams();
    for (ObjDirItr<FxSend> send(mDir, true); send; ++send)
        if (!send->NextSend()) send->SetNextSend(output);
}

// Songs may come from a download, so their settings are taken as they are written: numbers and symbols, for
// properties that the send has.
void GuitarFx::ApplySongParams() const {
    if (!mSongParams) return;
    for (ObjDirItr<FxSend> send(mDir, true); send; ++send) {
        const DataArray* entry = mSongParams->FindArray(Symbol(send->Name()));
        const DataArray* settings = entry ? entry->LiteralArray(1) : nullptr;
        if (!settings) continue;
        for (const DataNode& setting : *settings) {
            const DataArray* pair = setting.LiteralArray();
            if (!pair || pair->Type(0) != kDataSymbol) continue;
            const DataType type = pair->Type(1);
            const Symbol property = pair->LiteralSym(0);
            if ((type == kDataInt || type == kDataFloat || type == kDataSymbol) &&
                send->TryProperty(property))
                send->SetProperty(property, pair->Node(1));
        }
    }
}

FxSend* GuitarFx::GetFxSend() const {
    for (ObjDirItr<FxSend> send(mDir, true); send; ++send)
        if (send->Stage() != 0) return send;
    return nullptr;
}

void GuitarFx::Fire(const char* name) const {
    Yrn::Object* trigger = mDir ? mDir->FindObject(name) : nullptr;
    if (trigger) trigger->Offer(Message("trigger"));
}

void GuitarFx::Poll(int effectSwitch, bool deploying, bool gains, float tempo, float beatFraction,
                    float whammy) {
    constexpr int kPollsToAutoWah = 120;
    constexpr int kLastPreset = 3;
    FxParamAutoLock lock;
    const int preset = kLastPreset - effectSwitch;
    if (preset != mPreset) Fire(preset == -1 ? "fx_reset.trig" : MakeString("fx_%i.trig", preset));
    mPreset = preset;

    gains |= deploying;
    if (gains != mGains) Fire(gains ? "gains_on.trig" : "gains_off.trig");
    mGains = gains;
    if (deploying != mReverb) Fire(deploying ? "reverb_on.trig" : "reverb_off.trig");
    mReverb = deploying;

    mStillPolls = whammy == 0 ? mStillPolls + 1 : 0;
    const bool autoWah = mStillPolls >= kPollsToAutoWah;
    static const Symbol sTempoSync("tempo_sync"), sTempo("tempo"), sBeatFrac("beat_frac"),
        sAutoWah("auto_wah"), sFrequency("frequency");
    for (ObjDirItr<FxSend> send(mDir, true); send; ++send) {
        send->EnableUpdates(false);
        const DataNode* tempoSync = send->TryProperty(sTempoSync);
        if (tempoSync && tempoSync->Int()) send->SetProperty(sTempo, tempo);
        if (send->TryProperty(sBeatFrac)) send->SetProperty(sBeatFrac, beatFraction);
        if (autoWah != mAutoWah && send->TryProperty(sAutoWah)) send->SetProperty(sAutoWah, autoWah);
        if (whammy != mWhammy && send->TryProperty(sFrequency)) send->SetProperty(sFrequency, -whammy);
        if (send->CanPushParameters()) send->EnableUpdates(true);
    }
    mAutoWah = autoWah;
    mWhammy = whammy;
}
