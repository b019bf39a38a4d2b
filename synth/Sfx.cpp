#include "synth/Sfx.h"

#include "core/Record.h"
#include "synth/SampleVoice.h"

#include <algorithm>
#include <utility>

BinStream& operator<<(BinStream& stream, const SfxMap& map) {
    return stream << map.mSample << map.mVolume << map.mPan << map.mTranspose;
}

BinStream& operator>>(BinStream& stream, SfxMap& map) {
    return stream >> map.mSample >> map.mVolume >> map.mPan >> map.mTranspose;
}

bool PropSync(SfxMap& map, DataNode& value, DataArray* path, int index, PropOp op) {
    static const Properties<SfxMap> sProperties = {
        {"sample", &SfxMap::mSample},
        {"volume", &SfxMap::mVolume},
        {"pan", &SfxMap::mPan},
        {"transpose", &SfxMap::mTranspose},
    };
    return sProperties.Sync(map, value, path, index, op);
}

const Messages<Sfx> Sfx::kMessages = {};

const Properties<Sfx> Sfx::kProperties = {
    {"maps", &Sfx::mMaps},
    {"send", &Sfx::mSend},
    {"priority", &Sfx::mPriority},
};

class Sfx::Inst : public SeqInst {
public:
    Inst(Sfx* sfx, const SeqInst* parent, const SeqOffsets& offsets)
        : SeqInst(sfx, parent, offsets), mSend(nullptr, sfx->mSend) {
        for (const SfxMap& map : sfx->mMaps) {
            if (!map.mSample) continue;
            mParts.push_back(
                {std::make_unique<SampleVoice>(*map.mSample, sfx->mPriority), map.mVolume, map.mPan});
            mParts.back().mVoice->SetTranspose(offsets.mTranspose + map.mTranspose);
        }
        Poll();
        Pause(false);
    }

    void Poll() override {
        const float volume = Volume();
        for (const Part& part : mParts)
            part.mVoice->SetLevel(volume + part.mVolume, Offsets().mPan + part.mPan, SendBus(mSend));
    }

    void Stop() override {
        if (std::exchange(mPaused, false)) mParts.clear(); // a voice that stands still cannot fade
        for (const Part& part : mParts) part.mVoice->Release();
    }

    void Pause(bool pause) override {
        mPaused = pause;
        OSInterruptLock lock; // the parts stay together
        for (const Part& part : mParts) pause ? part.mVoice->Pause() : part.mVoice->Start();
    }

    bool IsPlaying() const override {
        return mPaused ||
               std::any_of(mParts.begin(), mParts.end(), [](const Part& p) { return p.mVoice->IsPlaying(); });
    }

private:
    struct Part {
        std::unique_ptr<SampleVoice> mVoice;
        float mVolume, mPan;
    };

    ObjPtr<FxSend> mSend;
    std::vector<Part> mParts;
    bool mPaused = false;
};

std::unique_ptr<SeqInst> Sfx::MakeInst(const SeqInst* parent, const SeqOffsets& offsets) {
    return std::make_unique<Inst>(this, parent, offsets);
}

void Sfx::AddSample(SynthSample* sample, float volume, float pan) {
    mMaps.push_back();
    mMaps.back().mSample = sample;
    mMaps.back().mVolume = volume;
    mMaps.back().mPan = pan;
}

void Sfx::SyncRecord(Record& record) {
    record.Revision(1);
    Sequence::SyncRecord(record);
    record(mMaps, mSend, mPriority);
}

void Sfx::Copy(const Yrn::Object* from, CopyType type) {
    Sequence::Copy(from, type);
    const Sfx* sfx = dynamic_cast<const Sfx*>(from);
    if (!sfx) return;
    mMaps = sfx->mMaps;
    mSend = sfx->mSend;
    mPriority = sfx->mPriority;
}
