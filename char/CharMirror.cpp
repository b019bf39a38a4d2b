#include "char/CharMirror.h"

const Messages<CharMirror> CharMirror::kMessages = {};

const Properties<CharMirror> CharMirror::kProperties = {
    {"servo", &CharMirror::Servo, &CharMirror::SetServo},
    {"mirror_servo", &CharMirror::MirrorServo, &CharMirror::SetMirrorServo},
};

void CharMirror::SetServo(CharServoBone* servo) {
    if (servo == mServo) return;
    mServo = servo;
    SyncBones();
}

void CharMirror::SetMirrorServo(CharServoBone* servo) {
    if (servo == mMirrorServo) return;
    mMirrorServo = servo;
    SyncBones();
}

void CharMirror::SyncBones() {
    mMirrorBones.ClearBones();
    mOps.clear();
    const DataArray* const mappings = TypeDef() ? TypeDef()->FindArray("mappings") : nullptr;
    if (!mServo || !mMirrorServo || !mappings) return;

    mNumSources = mMirrorServo->NumBones();
    std::vector<CharBones::Bone> bones;
    for (int i = 1; i < mappings->Size(); ++i) {
        const DataArray* const mapping = mappings->Array(i);
        if (mapping && mMirrorServo->FindOffset(mapping->Sym(1)) >= 0) bones.push_back({mapping->Sym(0)});
    }
    mMirrorBones.AddBones(bones);
    for (const CharBones::Bone& bone : mMirrorBones.Bones()) {
        const DataArray* const mapping = mappings->FindArray(bone.name);
        mOps.push_back({mapping->Sym(1), mapping->Sym(2)});
    }
}

namespace {

void Apply(Symbol operation, Vector3& position) {
    if (operation == "x") position.x = -position.x;
}

void Apply(Symbol operation, Yrn::Quat& q) {
    if (operation == "xy") q = {-q.x, -q.y, q.z, q.w};
    if (operation == "zw") q = {q.x, q.y, -q.z, -q.w};
    if (operation == "mirror_x") q = {q.z, q.w, q.x, q.y};
}

void Apply(Symbol, float&) {} // the bones of both sides bend by the same angles

} // namespace

// A servo gets its channels from what is played on it, which may be later than this.
void CharMirror::Poll() {
    const float weight = Weight();
    if (weight == 0 || !mServo || !mMirrorServo) return;
    if (mMirrorServo->NumBones() != mNumSources) SyncBones();
    mMirrorBones.ScaleDown(*mServo, 1 - weight);
    const auto mirror = [this]<class Value>(const Value& none, int i) {
        const auto* const source = static_cast<const Value*>(mMirrorServo->FindPtr(mOps[i].source));
        Value& value = *static_cast<Value*>(mMirrorBones.FindPtr(mMirrorBones.Bones()[i].name));
        value = source ? *source : none;
        Apply(mOps[i].operation, value);
    };
    for (int i = 0; i < mMirrorBones.NumBones(); ++i) {
        if (i < mMirrorBones.TypeStart(CharBones::kChannelQuat))
            mirror(Vector3(), i);
        else if (i < mMirrorBones.TypeStart(CharBones::kChannelRotX))
            mirror(Yrn::Quat(), i);
        else
            mirror(0.0f, i);
    }
    mMirrorBones.ScaleAdd(*mServo, weight);
}

void CharMirror::PollDeps(std::list<Yrn::Object*>&, std::list<Yrn::Object*>& change) {
    change.push_back(mServo);
}

void CharMirror::SyncFields(Record& record, int) {
    record(mMirrorServo, mServo);
    if (record.Loading()) SyncBones();
}
