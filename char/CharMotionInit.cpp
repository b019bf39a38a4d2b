#include "char/Char.h"

#include "char/CharBoneLinks.h"
#include "char/CharCuff.h"
#include "char/CharEyes.h"
#include "char/CharGuitarString.h"
#include "char/CharHair.h"
#include "char/CharIKFoot.h"
#include "char/CharIKHead.h"
#include "char/CharIKMidi.h"
#include "char/CharIKRod.h"
#include "char/CharIKScale.h"
#include "char/CharLipSyncDriver.h"
#include "char/CharSleeve.h"
#include "char/CharTwist.h"
#include "char/CollideablePercussion.h"

void CharMotionInit() {
    Yrn::Object::Register<CharIKHand>();
    Yrn::Object::Register<CharIKFoot>();
    Yrn::Object::Register<CharIKHead>();
    Yrn::Object::Register<CharIKMidi>();
    Yrn::Object::Register<CharIKRod>();
    Yrn::Object::Register<CharIKScale>();
    Yrn::Object::Register<CharLookAt>();
    Yrn::Object::Register<CharInterest>();
    Yrn::Object::Register<CharEyes>();
    Yrn::Object::Register<CharEyeDartRuleset>();
    Yrn::Object::Register<CharFaceServo>();
    Yrn::Object::Register<CharLipSync>();
    Yrn::Object::Register<CharLipSyncDriver>();
    Yrn::Object::Register<CharBlendBone>();
    Yrn::Object::Register<CharBoneOffset>();
    Yrn::Object::Register<CharTransCopy>();
    Yrn::Object::Register<CharPosConstraint>();
    Yrn::Object::Register<CharForeTwist>();
    Yrn::Object::Register<CharUpperTwist>();
    Yrn::Object::Register<CharNeckTwist>();
    Yrn::Object::Register<CharCollide>();
    Yrn::Object::Register<CharHair>();
    Yrn::Object::Register<CharCuff>();
    Yrn::Object::Register<CharSleeve>();
    Yrn::Object::Register<CharGuitarString>();
    Yrn::Object::Register<CollideableMidiOverride>();
    Yrn::Object::Register<CollideablePercussion>();
}
