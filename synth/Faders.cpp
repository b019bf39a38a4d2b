#include "synth/Faders.h"

#include "core/Record.h"
#include "core/TextStream.h"
#include "platform/OS.h"

#include <algorithm>

const Messages<Fader> Fader::kMessages = {
    {"set_val", &Fader::SetVal},
    {"fade", &Fader::DoFade},
    {"cancel_fade", &Fader::CancelFade},
    {"is_fading", &Fader::IsFading},
};

const Properties<Fader> Fader::kProperties = {
    {"level", &Fader::GetVal, &Fader::SetVal},
    {"mode", &Fader::mMode},
};

float Fader::Progress() const {
    const int64_t passed = OSGetTime() - mStart;
    return passed >= mLength ? 1.0f : float(passed) / float(mLength);
}

bool Fader::IsFading() const { return Progress() < 1; }

static float Curve(Fader::Mode mode, float t) {
    const auto fourth = [](float x) { return x * x * x * x; };
    if (mode == Fader::kExponential) return fourth(t);
    if (mode == Fader::kInverseExponential) return 1 - fourth(1 - t);
    return t;
}

float Fader::GetVal() const {
    const float progress = Progress();
    return progress == 1 ? mTo : mFrom + (mTo - mFrom) * Curve(mMode, progress);
}

void Fader::SetVal(float db) {
    mTo = db;
    mLength = 0;
}

void Fader::DoFade(float db, float ms) {
    mFrom = GetVal();
    mTo = db;
    mStart = OSGetTime();
    mLength = int64_t(std::max(ms, 0.0f) * float(kOSTicksPerMillisecond));
}

void Fader::SyncRecord(Record& record) {
    record.Revision(1);
    Yrn::Object::SyncRecord(record);
    record(mTo);
    int mode = mMode;
    record(mode);
    mMode = Mode(std::clamp(mode, int(kLinear), int(kInverseExponential)));
    if (record.Loading()) mLength = 0;
}

void Fader::Copy(const Yrn::Object* from, CopyType type) {
    Yrn::Object::Copy(from, type);
    const Fader* fader = dynamic_cast<const Fader*>(from);
    if (!fader) return;
    mMode = fader->mMode;
    SetVal(fader->mTo);
}

// ---- Groups

float FaderGroup::GetVal() const {
    float sum = 0;
    for (const Fader* fader : mFaders) sum += fader->GetVal();
    for (const Local& local : mLocals) sum += local.mFader->GetVal();
    return std::max(sum, kDbSilence);
}

void FaderGroup::Add(Fader* fader) {
    if (fader && mFaders.find(fader) == mFaders.end()) mFaders.push_back(fader);
}

void FaderGroup::AddAll(const FaderGroup& other) {
    for (Fader* fader : other.mFaders) Add(fader);
}

Fader* FaderGroup::AddLocal(Symbol name) {
    if (Fader* found = FindLocal(name)) return found;
    mLocals.push_back({name, std::make_unique<Fader>()});
    return mLocals.back().mFader.get();
}

Fader* FaderGroup::FindLocal(Symbol name) const {
    for (const Local& local : mLocals)
        if (local.mName == name) return local.mFader.get();
    return nullptr;
}

void FaderGroup::Print(TextStream& out) const {
    for (const Fader* fader : mFaders) out << fader->Name() << " " << fader->GetVal() << "\n";
    for (const Local& local : mLocals) out << local.mName << " " << local.mFader->GetVal() << "\n";
}
