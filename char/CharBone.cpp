#include "char/CharBone.h"

#include "char/CharBoneDir.h"

#include <algorithm>

const Messages<CharBone> CharBone::kMessages = {
    {"clear_context", &CharBone::ClearContext},
    {"get_context_flags", &CharBone::ContextFlags},
};

const Properties<CharBone> CharBone::kProperties = {
    {"position_context", &CharBone::mPositionContext},
    {"scale_context", &CharBone::mScaleContext},
    {"rotation", &CharBone::mRotation, &CharBone::CheckRotation},
    {"rotation_context", &CharBone::mRotationContext},
    {"target", &CharBone::mTarget},
    {"weights", &CharBone::mWeights},
};

void CharBone::StuffBones(std::list<CharBones::Bone>& bones, int context) const {
    const auto add = [&](CharBones::Type type, int contexts) {
        const Symbol channel = contexts & context ? CharBones::ChannelName(Name(), type) : Symbol();
        if (!channel.Null()) bones.push_back({channel, GetWeight(context)});
    };
    add(CharBones::kChannelPos, mPositionContext);
    add(CharBones::kChannelScale, mScaleContext);
    if (mRotation != CharBones::kChannelEnd) add(mRotation, mRotationContext);
}

float CharBone::GetWeight(int context) const {
    const auto found = std::find_if(mWeights.begin(), mWeights.end(),
                                    [=](const WeightContext& each) { return each.context & context; });
    return found != mWeights.end() ? found->weight : 1;
}

bool CharBone::UsedIn(int context) const {
    const int rotation = mRotation != CharBones::kChannelEnd ? mRotationContext : 0;
    return (mPositionContext | mScaleContext | rotation) & context;
}

void CharBone::ClearContext(int mask) {
    mPositionContext &= ~mask;
    mScaleContext &= ~mask;
    mRotationContext &= ~mask;
}

void CharBone::AddRotation(CharBones::Type rotation, int context) {
    mRotation = rotation;
    mRotationContext |= context;
}

bool CharBone::UsedRecurse() const {
    const auto aimsHere = [this](ObjRef* ref) {
        const auto* const bone = dynamic_cast<const CharBone*>(ref->RefOwner());
        return bone && bone->mTarget == this;
    };
    const auto used = [](const RndTransformable* child) {
        const auto* const bone = dynamic_cast<const CharBone*>(child);
        return bone && bone->UsedRecurse();
    };
    return Used() || std::any_of(Refs().begin(), Refs().end(), aimsHere) ||
           std::any_of(TransChildren().begin(), TransChildren().end(), used);
}

// Where the bone belongs to no skeleton, the one context that every figure has had.
DataNode CharBone::ContextFlags() {
    if (auto* const skeleton = dynamic_cast<CharBoneDir*>(Dir())) return skeleton->GetContextFlags();
    return DataNode(DataArrayPtr(DataNode("kV6ContextViseme")));
}

// Scripts and files may say anything.
void CharBone::CheckRotation() {
    if (mRotation < CharBones::kChannelQuat || mRotation > CharBones::kChannelEnd)
        mRotation = CharBones::kChannelEnd;
}

bool PropSync(CharBone::WeightContext& weight, DataNode& value, DataArray* path, int index, PropOp op) {
    static const Properties<CharBone::WeightContext> sProperties = {
        {"context", &CharBone::WeightContext::context},
        {"weight", &CharBone::WeightContext::weight},
    };
    return sProperties.Sync(weight, value, path, index, op);
}

// ---- The record

BinStream& operator<<(BinStream& stream, const CharBone::WeightContext& weight) {
    return stream << weight.context << weight.weight;
}
BinStream& operator>>(BinStream& stream, CharBone::WeightContext& weight) {
    return stream >> weight.context >> weight.weight;
}

void CharBone::SyncFields(Record& record, int revision) {
    if (revision < 7) return LoadOldFields(record, revision);
    record(mPositionContext, mScaleContext, mRotation, mRotationContext);
    if (revision == 7) record.Skip<int>();
    record(mTarget);
    if (revision > 7) record(mWeights);
    CheckRotation();
}

// There was one context, and whether a bone took part in it.
void CharBone::LoadOldFields(Record& record, int revision) {
    bool position = false, scale = false;
    record(position);
    if (revision > 1) record(scale);
    int rotation = CharBones::kChannelEnd;
    record(rotation);
    if (revision < 5) record.Skip<int>();
    if (revision < 2 && rotation < CharBones::kChannelEnd) ++rotation; // there was no scale
    mRotation = EnumFrom<CharBones::Type>(rotation);
    CheckRotation();
    if (revision > 2) record.Skip<int>();
    if (revision > 3) record(mTarget);
    int context = 1;
    if (revision == 6) record(context);
    mPositionContext = position ? context : 0;
    mScaleContext = scale ? context : 0;
    mRotationContext = mRotation != CharBones::kChannelEnd ? context : 0;
}
