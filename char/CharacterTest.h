#pragma once
// The settings of a figure's interactive test, which its editor leaves in its record. The game carries them
// along and does nothing with them; only what the figure's overlay shows would need more.

#include "core/ObjPtrList.h"
#include "core/Record.h"
#include "core/Symbol.h"
#include "render/Overlay.h"

class CharClip;
class CharClipSet;
class CharDriver;
class Character;
class RndTransformable;
class Waypoint;

class CharacterTest : public RndOverlay::Callback {
public:
    explicit CharacterTest(Character* character);
    ~CharacterTest() override;

    CharClipSet* Clips() const; // those of its driver
    void SyncRecord(Record& record);
    float UpdateOverlay(RndOverlay* /*overlay*/, float y) override { return y; }

private:
    void SyncClips(Record& record);

    ObjPtr<CharDriver> mDriver;
    ObjPtr<CharClip> mClip1, mClip2;
    ObjPtr<Waypoint> mTeleportTo;
    ObjPtr<RndTransformable> mTransTarget;
    ObjPtrList<Waypoint> mWalkPath;
    Symbol mSymbol1{"none"}, mSymbol2{"none"}, mSymbol3;
    int mNumber1 = 0, mNumber2 = 120, mNumber3 = 0;
    bool mFlag1 = true, mFlag2 = false, mFlag3 = false, mFlag4 = false, mFlag5 = false, mFlag6 = false;
    float mOutfitCycleWait;
    RndOverlay* mOverlay; // "char_test"; null when there is none
};
