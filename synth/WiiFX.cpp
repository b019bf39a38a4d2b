#include "synth/WiiFX.h"

#include "platform/AXFX.h"
#include "platform/OS.h"

#include <algorithm>

WiiFX TheWiiFX;

struct WiiFX::Core {
    FX mPreset = kNone;
    AXBus* mBus = nullptr;
    AXChorus mChorus, mFlanger;
    AXDelay mEcho;
    AXReverb mReverb;

    Core() {
        mFlanger.mDelay = 3;
        mFlanger.mDepth = 2.5f;
        mFlanger.mRate = 0.3f;
        mFlanger.mFeedback = 0.7f;
    }

    void Process(float* left, float* right, int count) {
        switch (mPreset) {
        case kChorus:
            return mChorus.Process(left, right, count);
        case kFlanger:
            return mFlanger.Process(left, right, count);
        case kEcho:
            return mEcho.Process(left, right, count);
        case kReverb:
            return mReverb.Process(left, right, count);
        case kNone:
            break;
        }
        std::fill_n(left, count, 0.0f);
        std::fill_n(right, count, 0.0f);
    }
};

void WiiFX::Init() {
    for (std::shared_ptr<Core>& core : mCores) {
        core = std::make_shared<Core>();
        core->mBus =
            AXCreateBus([core](float* left, float* right, int count) { core->Process(left, right, count); });
    }
}

void WiiFX::Terminate() {
    for (std::shared_ptr<Core>& core : mCores) {
        if (core) AXDestroyBus(core->mBus);
        core = nullptr;
    }
}

static bool IsCore(int core) { return core >= 0 && core < kNumFXCores; }

AXBus* WiiFX::CoreBus(int core) const { return IsCore(core) && mCores[core] ? mCores[core]->mBus : nullptr; }
WiiFX::FX WiiFX::GetFX(int core) const {
    return IsCore(core) && mCores[core] ? mCores[core]->mPreset : kNone;
}

void WiiFX::SetFX(int core, FX preset) {
    if (!IsCore(core) || !mCores[core]) return;
    OSInterruptLock lock;
    mCores[core]->mPreset = std::clamp(preset, kChorus, kNone);
}
