#include "char/Char.h"

#include "char/CharBoneDir.h"
#include "char/CharBonesBlender.h"
#include "char/CharClipGroup.h"
#include "char/CharClipSamples.h"
#include "char/CharClipSet.h"
#include "char/CharDriver.h"
#include "char/CharDriverMidi.h"
#include "char/CharMirror.h"
#include "char/CharPollGroup.h"
#include "char/CharServoBone.h"
#include "char/CharUtl.h"
#include "char/CharWalk.h"
#include "char/CharWeightSetter.h"
#include "char/Character.h"
#include "char/PatchRenderer.h"
#include "char/Stickers.h"
#include "char/Waypoint.h"
#include "core/Debug.h"

void CharCoreInit() {
    Yrn::Object::Register<Character>();
    Yrn::Object::Register<CharBonesObject>();
    Yrn::Object::Register<CharBone>();
    Yrn::Object::Register<CharBonesBlender>();
    Yrn::Object::Register<CharClipSamples>();
    Yrn::Object::Register<CharClipSet>();
    Yrn::Object::Register<CharClipGroup>();
    Yrn::Object::Register<CharDriver>();
    Yrn::Object::Register<CharDriverMidi>();
    Yrn::Object::Register<CharMirror>();
    Yrn::Object::Register<CharPollGroup>();
    Yrn::Object::Register<CharServoBone>();
    Yrn::Object::Register<CharWalk>();
    Yrn::Object::Register<CharWeightable>();
    Yrn::Object::Register<CharWeightSetter>();
    Waypoint::Init();
    CharBoneDir::Init();
    CharUtlInit();
}

void CharRegister() {
    CharCoreInit();
    CharMotionInit();
    CharOutfitInit();
}

void CharInit() {
    CharRegister();
    CharBoneDir::LoadResources();
    TheDebug.AddExitCallback(CharTerminate);
}

void CharTerminate() {
    TheDebug.RemoveExitCallback(CharTerminate);
    PatchRenderer::Terminate();
    StickerLibrary::Terminate();
    CharBoneDir::Terminate();
}
