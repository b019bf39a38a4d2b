#include "char/CharGuitarString.h"

#include "core/Record.h"

const Messages<CharGuitarString> CharGuitarString::kMessages = {
    {"set_open", [](CharGuitarString& string, Args args) { string.mOpen = args.Bool(0); }},
};
const Properties<CharGuitarString> CharGuitarString::kProperties = {
    {"nut", &CharGuitarString::mNut},
    {"bridge", &CharGuitarString::mBridge},
    {"bend", &CharGuitarString::mBend},
    {"target", &CharGuitarString::mTarget},
};

void CharGuitarString::Poll() {
    if (!mNut || !mBridge || !mBend || !mTarget) return;
    const Vector3 nut = mNut->WorldXfm().v, bridge = mBridge->WorldXfm().v;
    Vector3 string, finger, place;
    Subtract(bridge, nut, string);
    Subtract(mTarget->WorldXfm().v, nut, finger);
    const float length = LengthSquared(string);
    const float along = mOpen || length == 0 ? 0 : Clamp(0, 1, Dot(finger, string) / length);
    Interp(nut, bridge, along, place);
    mBend->SetWorldPos(place);
}

void CharGuitarString::PollDeps(std::list<Yrn::Object*>& changedBy, std::list<Yrn::Object*>& change) {
    changedBy.insert(changedBy.end(), {mNut, mBridge, mTarget});
    change.push_back(mBend);
}

void CharGuitarString::SyncRecord(Record& record) {
    record.Revision(0);
    Yrn::Object::SyncRecord(record);
    record(mNut, mBridge, mBend, mTarget);
}

void CharGuitarString::Copy(const Yrn::Object* from, CopyType type) {
    Yrn::Object::Copy(from, type);
    const auto* other = dynamic_cast<const CharGuitarString*>(from);
    if (!other) return;
    mNut = other->mNut;
    mBridge = other->mBridge;
    mBend = other->mBend;
    mTarget = other->mTarget;
}
