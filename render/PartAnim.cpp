#include "render/PartAnim.h"

#include <algorithm>

namespace {

// The range keeps its width.
void BlendColors(const Keys<Yrn::Color, Yrn::Color>& keys, float frame, float blend, Yrn::Color& low,
                 Yrn::Color& high) {
    Yrn::Color width;
    Subtract(high, low, width);
    if (BlendKeys(keys, frame, blend, low)) Add(low, width, high);
}

} // namespace

const Messages<RndParticleSysAnim> RndParticleSysAnim::kMessages = {
    {"set_particle_sys", &RndParticleSysAnim::SetTarget},
};
const Properties<RndParticleSysAnim> RndParticleSysAnim::kProperties = {};

void RndParticleSysAnim::SetFrame(float frame, float blend) {
    RndAnimatable::SetFrame(frame, blend);
    if (!mTarget) return;
    ParticleSettings& particles = *mTarget;
    BlendColors(StartColorKeys(), frame, blend, particles.mStartColorLow, particles.mStartColorHigh);
    BlendColors(EndColorKeys(), frame, blend, particles.mEndColorLow, particles.mEndColorHigh);
    BlendKeys(EmitRateKeys(), frame, blend, particles.mEmitRate);
    BlendKeys(SpeedKeys(), frame, blend, particles.mSpeed);
    BlendKeys(LifeKeys(), frame, blend, particles.mLife);
    BlendKeys(StartSizeKeys(), frame, blend, particles.mStartSize);
}

void RndParticleSysAnim::SetKey(float frame) {
    if (!mTarget) return;
    const ParticleSettings& particles = *mTarget;
    StartColorKeys().Add(particles.mStartColorLow, frame, true);
    EndColorKeys().Add(particles.mEndColorLow, frame, true);
    EmitRateKeys().Add(particles.mEmitRate, frame, true);
    SpeedKeys().Add(particles.mSpeed, frame, true);
    LifeKeys().Add(particles.mLife, frame, true);
    StartSizeKeys().Add(particles.mStartSize, frame, true);
}

float RndParticleSysAnim::EndFrame() {
    return std::max({StartColorKeys().LastFrame(), EndColorKeys().LastFrame(), EmitRateKeys().LastFrame(),
                     SpeedKeys().LastFrame(), LifeKeys().LastFrame(), StartSizeKeys().LastFrame()});
}

void RndParticleSysAnim::SyncFields(Record& record, int revision) {
    record(mTarget, mStartColorKeys, mEndColorKeys);
    if (revision > 1) {
        record(mEmitRateKeys);
        SyncKeysOwner(record);
        return record(mSpeedKeys, mLifeKeys, mStartSizeKeys);
    }
    std::vector<Key<float>> rates;
    record(rates);
    SyncKeysOwner(record);
    float ratio = 1; // of the high rate to the low one
    if (revision > 0) record(ratio);
    SetEmitRates(rates, ratio);
}

void RndParticleSysAnim::SetEmitRates(const std::vector<Key<float>>& rates, float ratio) {
    mEmitRateKeys.clear();
    for (const Key<float>& key : rates) mEmitRateKeys.push_back({{key.value, key.value * ratio}, key.frame});
}

void RndParticleSysAnim::Print() {
    TheDebug << "   particleSys: " << SafeName(mTarget) << "\n   framesOwner: " << SafeName(KeysOwner())
             << "\n   startColorKeys: " << mStartColorKeys << "\n   endColorKeys: " << mEndColorKeys
             << "\n   emitRateKeys: " << mEmitRateKeys << "\n   speedKeys: " << mSpeedKeys
             << "\n   startSizeKeys: " << mStartSizeKeys << "\n   lifeKeys: " << mLifeKeys << "\n";
}
