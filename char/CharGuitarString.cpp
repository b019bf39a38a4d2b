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
    Vector3 place;
    const Vector3 string = bridge - nut;
    const Vector3 finger = mTarget->WorldXfm().v - nut;
    const float length = LengthSquared(string);
    const float along = mOpen || length == 0 ? 0 : Clamp(0, 1, Dot(finger, string) / length);
    Interp(nut, bridge, along, place);
    mBend->SetWorldPos(place);
}

void CharGuitarString::PollDeps(std::list<Yrn::Object*>& changedBy, std::list<Yrn::Object*>& change) {
    changedBy.insert(changedBy.end(), {mNut, mBridge, mTarget});
    change.push_back(mBend);
}

void CharGuitarString::SyncFields(Record& record, int /*revision*/) { record(mNut, mBridge, mBend, mTarget); }
