#include "char/CharBoneLinks.h"

#include "core/Record.h"
#include "core/Rot.h"

// ---- CharBlendBone

const Messages<CharBlendBone> CharBlendBone::kMessages = {};
const Properties<CharBlendBone> CharBlendBone::kProperties = {
    {"dest", &CharBlendBone::mDest},
    {"bones", &CharBlendBone::mBones},
    {"pos", &CharBlendBone::mPos},
};

bool PropSync(CharBlendBone::BoneEntry& entry, DataNode& value, DataArray* path, int index, PropOp op) {
    using BoneEntry = CharBlendBone::BoneEntry;
    static const Properties<BoneEntry> sProperties = {
        {"bone", &BoneEntry::bone},
        {"weight", &BoneEntry::weight},
    };
    return sProperties.Sync(entry, value, path, index, op);
}

void CharBlendBone::Poll() {
    if (!mDest) return;
    Yrn::Quat sum;
    Vector3 place;
    float total = 0;
    for (const BoneEntry& entry : mBones) {
        if (!entry.bone) continue;
        const Transform& bone = entry.bone->WorldXfm();
        const Yrn::Quat turn(bone.m);
        const float weight = entry.weight, size = std::fabs(weight);
        const Yrn::Quat part(turn.x * size, turn.y * size, turn.z * size, turn.w * weight);
        const float side = part * sum < 0 ? -1 : 1; // a rotation and its negative are the same
        sum = {sum.x + side * part.x, sum.y + side * part.y, sum.z + side * part.z, sum.w + side * part.w};
        place += bone.v * weight;
        total += weight;
    }
    if (total <= 0) return;
    Transform dest;
    Normalize(sum, sum);
    MakeRotMatrix(sum, dest.m);
    if (mPos)
        dest.v = place * (1 / total);
    else
        dest.v = mDest->WorldXfm().v;
    mDest->SetWorldXfm(dest);
}

void CharBlendBone::PollDeps(std::list<Yrn::Object*>& changedBy, std::list<Yrn::Object*>& change) {
    for (const BoneEntry& entry : mBones) changedBy.push_back(entry.bone);
    change.push_back(mDest);
}

BinStream& operator<<(BinStream& stream, const CharBlendBone::BoneEntry& entry) {
    return stream << entry.bone << entry.weight;
}
BinStream& operator>>(BinStream& stream, CharBlendBone::BoneEntry& entry) {
    return stream >> entry.bone >> entry.weight;
}

void CharBlendBone::SyncFields(Record& record, int revision) {
    record(mDest);
    if (record.Loading()) mPos = false;
    if (revision > 1) record(mPos);
    record(mBones);
    if (revision < 2) record.Stream().Skip(48);
}

void CharBlendBone::Replace(Yrn::Object* from, Yrn::Object* to) {
    for (BoneEntry& entry : mBones)
        if (entry.bone.Object() == from) entry.bone = dynamic_cast<RndTransformable*>(to);
    std::erase_if(mBones, [](const BoneEntry& entry) { return !entry.bone; });
}

// ---- CharBoneOffset

const Messages<CharBoneOffset> CharBoneOffset::kMessages = {};
const Properties<CharBoneOffset> CharBoneOffset::kProperties = {
    {"dest", &CharBoneOffset::mDest},
    {"offset", &CharBoneOffset::mOffset},
};

void CharBoneOffset::Poll() {
    RndTransformable* const parent = mDest ? mDest->TransParent() : nullptr;
    if (!parent) return;
    Transform place = mDest->LocalXfm();
    place.v += mOffset;
    Multiply(place, parent->WorldXfm(), place);
    mDest->SetWorldXfm(place);
}

void CharBoneOffset::PollDeps(std::list<Yrn::Object*>& changedBy, std::list<Yrn::Object*>& change) {
    if (mDest) changedBy.push_back(mDest->TransParent());
    change.push_back(mDest);
}

void CharBoneOffset::SyncFields(Record& record, int /*revision*/) { record(mDest, mOffset); }

// ---- CharTransCopy

const Messages<CharTransCopy> CharTransCopy::kMessages = {};
const Properties<CharTransCopy> CharTransCopy::kProperties = {
    {"src", &CharTransCopy::mSrc},
    {"dest", &CharTransCopy::mDest},
};

void CharTransCopy::Poll() {
    if (mSrc && mDest) mDest->SetLocalXfm(mSrc->LocalXfm());
}

void CharTransCopy::PollDeps(std::list<Yrn::Object*>& changedBy, std::list<Yrn::Object*>& change) {
    changedBy.push_back(mSrc);
    change.push_back(mDest);
}

void CharTransCopy::SyncFields(Record& record, int /*revision*/) { record(mSrc, mDest); }

// ---- CharPosConstraint

const Messages<CharPosConstraint> CharPosConstraint::kMessages = {};
const Properties<CharPosConstraint> CharPosConstraint::kProperties = {
    {"source", &CharPosConstraint::mSource},
    {"targets", &CharPosConstraint::mTargets},
    {"box", &CharPosConstraint::mBox},
};

void CharPosConstraint::Poll() {
    if (!mSource) return;
    const Vector3 middle = mSource->WorldXfm().v;
    for (RndTransformable* const target : mTargets) {
        if (!target) continue;
        Vector3 place = target->WorldXfm().v;
        for (float Vector3::*axis : {&Vector3::x, &Vector3::y, &Vector3::z}) {
            const float least = mBox.min.*axis, most = mBox.max.*axis;
            if (least <= most) place.*axis = middle.*axis + Clamp(least, most, place.*axis - middle.*axis);
        }
        target->SetWorldPos(place);
    }
}

void CharPosConstraint::PollDeps(std::list<Yrn::Object*>& changedBy, std::list<Yrn::Object*>& change) {
    changedBy.push_back(mSource);
    for (RndTransformable* const target : mTargets) {
        changedBy.push_back(target);
        change.push_back(target);
    }
}

void CharPosConstraint::SyncFields(Record& record, int revision) {
    record(mTargets, mSource);
    if (revision > 1)
        record(mBox.min, mBox.max);
    else
        mBox = {{1, 1, 0}, {-1, -1, 1000}}; // only kept above the source
}
