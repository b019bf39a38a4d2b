#include "synth/Sequence.h"

#include "core/Rand.h"
#include "core/Record.h"
#include "synth/Synth.h"

#include <algorithm>

const Messages<Sequence> Sequence::kMessages = {
    {"play", &Sequence::Play},
    {"stop", [](Sequence& sequence, Args args) { sequence.Stop(args.Bool(0)); }},
    {"pause", &Sequence::Pause},
    {"is_playing", &Sequence::IsPlaying},
    {"add_fader", &Sequence::AddFader},
    {"remove_fader", &Sequence::RemoveFader},
};

const Properties<Sequence> Sequence::kProperties = {
    {"avg_volume", [](Sequence& s) { return s.mVolume.mMiddle; },
     [](Sequence& s, const DataNode& v) { s.mVolume.mMiddle = v.Float(); }},
    {"volume_spread", [](Sequence& s) { return s.mVolume.mSpread; },
     [](Sequence& s, const DataNode& v) { s.mVolume.mSpread = v.Float(); }},
    {"avg_pan", [](Sequence& s) { return s.mPan.mMiddle; },
     [](Sequence& s, const DataNode& v) { s.mPan.mMiddle = v.Float(); }},
    {"pan_spread", [](Sequence& s) { return s.mPan.mSpread; },
     [](Sequence& s, const DataNode& v) { s.mPan.mSpread = v.Float(); }},
    {"avg_transpose", [](Sequence& s) { return s.mTranspose.mMiddle; },
     [](Sequence& s, const DataNode& v) { s.mTranspose.mMiddle = v.Float(); }},
    {"transpose_spread", [](Sequence& s) { return s.mTranspose.mSpread; },
     [](Sequence& s, const DataNode& v) { s.mTranspose.mSpread = v.Float(); }},
    {"can_stop", &Sequence::mCanStop},
};

// ---- Instances

SeqInst::SeqInst(Sequence* sequence, const SeqInst* parent, const SeqOffsets& offsets)
    : mSequence(nullptr, sequence), mParent(parent), mOffsets(offsets) {}

float SeqInst::Volume() const {
    if (!mSequence) return kDbSilence;
    const float around = mParent ? mParent->Volume() : TheSynth->SfxFader()->GetVal();
    return mOffsets.mVolume + mSequence->Faders().GetVal() + around;
}

float Sequence::Range::Pick() const {
    return mSpread == 0 ? mMiddle : RandomFloat(mMiddle - mSpread, mMiddle + mSpread);
}

std::unique_ptr<SeqInst> Sequence::Start(const SeqInst* parent, const SeqOffsets& offsets) {
    const float volume = mVolume.Pick(), pan = mPan.Pick(), transpose = mTranspose.Pick();
    std::unique_ptr<SeqInst> inst =
        MakeInst(parent, {offsets.mVolume + volume, offsets.mPan + pan, offsets.mTranspose + transpose});
    inst->Poll();
    return inst;
}

// ---- Playing

void Sequence::Play(float volume, float pan, float transpose) {
    mInsts.push_back(Start(nullptr, {volume, pan, transpose}));
}

void Sequence::Stop(bool force) {
    if (!force && !mCanStop) return;
    for (std::unique_ptr<SeqInst>& inst : mInsts) {
        inst->Stop();
        mStopping.push_back(std::move(inst));
    }
    mInsts.clear();
}

void Sequence::Pause(bool pause) {
    for (const auto& inst : mInsts) inst->Pause(pause);
}

void Sequence::SynthPoll() {
    for (auto* insts : {&mInsts, &mStopping}) {
        for (const auto& inst : *insts) inst->Poll();
        std::erase_if(*insts, [](const auto& inst) { return !inst->IsPlaying(); });
    }
}

void Sequence::SyncRecord(Record& record) {
    record.Revision(1);
    Yrn::Object::SyncRecord(record);
    for (Range* range : {&mVolume, &mPan, &mTranspose}) record(range->mMiddle, range->mSpread);
    record(mCanStop, mFaders.Shared());
}

void Sequence::Copy(const Yrn::Object* from, CopyType type) {
    Yrn::Object::Copy(from, type);
    const Sequence* sequence = dynamic_cast<const Sequence*>(from);
    if (!sequence) return;
    mVolume = sequence->mVolume;
    mPan = sequence->mPan;
    mTranspose = sequence->mTranspose;
    mCanStop = sequence->mCanStop;
    mFaders.AddAll(sequence->mFaders);
}

// ---- Groups

const Messages<GroupSeq> GroupSeq::kMessages = {};

const Properties<GroupSeq> GroupSeq::kProperties = {
    {"order", &GroupSeq::mOrder},
    {"children", &GroupSeq::mChildren},
};

class GroupSeq::Inst : public SeqInst {
    static constexpr int kMaxDepth = 8;

public:
    Inst(GroupSeq* group, const SeqInst* parent, const SeqOffsets& offsets)
        : SeqInst(group, parent, offsets), mWaiting(nullptr), mInTurn(group->mOrder == kInTurn) {
        if (Depth() > kMaxDepth) return; // a group that holds itself, by whatever way, would never begin
        for (Sequence* child : group->PickChildren()) mWaiting.push_back(child);
    }

    void Poll() override {
        for (const auto& inst : mPlaying) inst->Poll();
        std::erase_if(mPlaying, [](const auto& inst) { return !inst->IsPlaying(); });
        while (!mWaiting.empty() && (!mInTurn || mPlaying.empty())) {
            Sequence* next = mWaiting.front();
            mWaiting.erase(mWaiting.begin());
            mPlaying.push_back(next->Start(this, {0, Offsets().mPan, Offsets().mTranspose}));
        }
    }

    void Stop() override {
        mWaiting.clear();
        for (const auto& inst : mPlaying) inst->Stop();
    }

    void Pause(bool pause) override {
        for (const auto& inst : mPlaying) inst->Pause(pause);
    }

    bool IsPlaying() const override { return !mWaiting.empty() || !mPlaying.empty(); }

private:
    ObjPtrList<Sequence> mWaiting;
    std::vector<std::unique_ptr<SeqInst>> mPlaying;
    bool mInTurn;
};

std::vector<Sequence*> GroupSeq::PickChildren() {
    std::vector<Sequence*> children(mChildren.begin(), mChildren.end());
    std::erase(children, nullptr);
    if (mOrder != kOneOf || children.empty()) return children;
    // One that is listed twice may be all there is.
    if (std::ranges::any_of(children, [this](const Sequence* child) { return child != mLast; }))
        std::erase(children, mLast);
    mLast = children[size_t(RandomInt(0, int(children.size())))];
    return {mLast};
}

std::unique_ptr<SeqInst> GroupSeq::MakeInst(const SeqInst* parent, const SeqOffsets& offsets) {
    return std::make_unique<Inst>(this, parent, offsets);
}

void GroupSeq::SyncRecord(Record& record) {
    record.Revision(1);
    Sequence::SyncRecord(record);
    int order = mOrder;
    record(order, mChildren);
    mOrder = Order(std::clamp(order, int(kTogether), int(kOneOf)));
}

void GroupSeq::Copy(const Yrn::Object* from, CopyType type) {
    Sequence::Copy(from, type);
    const GroupSeq* group = dynamic_cast<const GroupSeq*>(from);
    if (!group) return;
    mOrder = group->mOrder;
    mChildren = group->mChildren;
}
