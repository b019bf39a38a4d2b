#include "char/CharacterTest.h"

#include "char/CharDriver.h"
#include "char/Character.h"
#include "char/Waypoint.h"

namespace {

constexpr float kOutfitCycleWait = 3; // seconds

} // namespace

CharacterTest::CharacterTest(Character* character)
    : mDriver(character), mClip1(character), mClip2(character), mTeleportTo(character),
      mTransTarget(character), mWalkPath(character), mOutfitCycleWait(kOutfitCycleWait),
      mOverlay(RndOverlay::Find("char_test", false)) {}

CharacterTest::~CharacterTest() {
    if (!mOverlay || mOverlay->GetCallback() != this) return;
    mOverlay->SetCallback(nullptr);
    mOverlay->SetShowing(false);
}

CharClipSet* CharacterTest::Clips() const { return mDriver ? mDriver->GetClips() : nullptr; }

void CharacterTest::SyncRecord(Record& record) {
    const int revision = record.Revision(10);
    record(mDriver);
    SyncClips(record);
    record(mTeleportTo, mWalkPath, mSymbol1, mNumber1, mFlag1, mNumber3);
    if (revision < 10) record.Skip<int>();
    record(mFlag2, mFlag3, mFlag4, mSymbol2, mFlag5, mFlag6, mNumber2);
    if (revision > 6) {
        record(mSymbol3, mOutfitCycleWait);
    } else {
        mSymbol3 = Symbol();
        mOutfitCycleWait = kOutfitCycleWait;
    }
    if (revision > 8) record(mTransTarget);
}

void CharacterTest::SyncClips(Record& record) {
    if (record.Saving()) return record(mClip1, mClip2);
    CharClipSet* const clips = Clips();
    for (ObjPtr<CharClip>* const clip : {&mClip1, &mClip2}) {
        clip->Load(record.Stream(), true, clips);
        if (!clips) *clip = nullptr; // it belongs to none that is here
    }
}
