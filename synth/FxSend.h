#pragma once

// Effects that sounds are sent through. A send takes the sum of everything that names it, keeps some of it
// dry, adds its effect and passes the result on to the next send of its chain or to the speakers. Effect
// files hold them, and scripts turn their knobs while a song plays.

#include "core/ObjPtr.h"
#include "platform/AX.h"
#include "platform/OS.h"

#include <memory>

// Which sides of the sound go through the effect; the other side passes unchanged.
enum SendChannels : int { kSendLeft, kSendRight, kSendAll };

// Keeps the audio callbacks away from effect parameters while it lives, so that several change at once.
class FxParamAutoLock {
public:
    FxParamAutoLock() : mEnabled(OSDisableInterrupts()) {}
    ~FxParamAutoLock() { OSRestoreInterrupts(mEnabled); }
    FxParamAutoLock(const FxParamAutoLock&) = delete;
    FxParamAutoLock& operator=(const FxParamAutoLock&) = delete;

private:
    bool mEnabled;
};

class FxSend : public virtual Yrn::Object {
    OBJECT_MIXIN(FxSend, "FxSend");

public:
    FxSend();
    ~FxSend() override;

    AXBus* Bus() const { return mBus; }

    // Tells the send of a chain at which sounds enter; 0 for the others.
    int Stage() const { return mStage; }
    void SetStage(int stage) { mStage = stage < 0 ? 0 : stage; }
    FxSend* NextSend() const { return mNextSend; }
    void SetNextSend(FxSend* next);
    void SetChannels(SendChannels channels);

    // How much of the sound the effect gets to hear; the dry sound passes all the same.
    void SetInputGain(float db);

    // Changed settings reach the effect at once, unless they are held; releasing them pushes them.
    void EnableUpdates(bool enable);
    bool CanPushParameters() const { return mBus != nullptr; }

    void SyncRecord(Record& record) override;
    void Copy(const Yrn::Object* from, CopyType type) override;

protected:
    // Each kind of send shares its effect with the audio callback, which may still run while the send dies.
    // Its Process(left, right, count) turns the sound into what the effect adds.
    template <class Effect> void SetEffect(const std::shared_ptr<Effect>& effect) {
        FxParamAutoLock lock;
        mEffect = [effect](float* left, float* right, int count) { effect->Process(left, right, count); };
    }

    // For effects that alter the sound rather than add to it.
    void ReplaceDry();

    // Every property of a send calls this when it has changed.
    void Changed();
    // Copies the settings to the effect, with interrupts disabled.
    virtual void PushParameters() = 0;

private:
    struct Gains {
        float mInput = 1, mDry = 1, mWet = 1;
    };

    void Run(float* left, float* right, int count);

    AXEffect mEffect;
    AXBus* mBus;
    ObjPtr<FxSend> mNextSend;
    int mStage = 0;
    SendChannels mChannels = kSendAll;
    float mInputGain = 0, mDryGain = 0, mWetGain = 0; // dB
    bool mHeld = false;
    // As the audio callback sees them; the difference of the gains is glided over.
    SendChannels mChannelsNow = kSendAll;
    Gains mNow, mBefore;
    bool mHeard = false; // before that, there is nothing to glide from
    static constexpr int kTailSamples = 10 * kAXSampleRate;
    int mSilence = kTailSamples; // since the effect was turned off
};

// Where a sound goes that names this send, or none.
inline AXBus* SendBus(const FxSend* send) { return send ? send->Bus() : AXMainBus(); }

// Shares a sound between the speakers: equally loud wherever it stands. Pan runs from -1 (left) to 1 (right).
struct PanGains {
    float left, right;
};
PanGains GainsOf(float db, float pan);
