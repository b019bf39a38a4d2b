// What the venue looks like: its light presets, the effects over the picture, and the members' own lights.
#include "core/MakeString.h"
#include "core/Task.h"
#include "stage/V6Director.h"

#include <cstring>
#include <string_view>

// ---- Presets

void V6Director::SetLightingPreset(Symbol name) {
    if (auto* const preset = FindInWorld<LightPreset>(name))
        mCurWorld->GetLightPresetManager().ForcePreset(preset);
}

Symbol V6Director::GetLightingPreset() const {
    const LightPreset* const preset =
        mCurWorld ? mCurWorld->GetLightPresetManager().CurrentPreset() : nullptr;
    return preset ? Symbol(preset->Name()) : Symbol();
}

Symbol V6Director::GetLightingPresetModifier() const {
    const LightPreset* const preset =
        mCurWorld ? mCurWorld->GetLightPresetManager().CurrentModifier() : nullptr;
    return preset ? Symbol(preset->Name()) : Symbol();
}

// "START_flash.pst" or "flash.pst_START", the same with STOP, or the name alone for once.
void V6Director::HandleLightingPresetModifierCommand(Symbol command) {
    if (!mCurWorld || command.Null()) return;
    using Action = void (LightPresetManager::*)(LightPreset*);
    constexpr struct {
        std::string_view word;
        bool atEnd;
        Action action;
    } kActions[] = {{"_START", true, &LightPresetManager::StartModifier},
                    {"_STOP", true, &LightPresetManager::StopModifier},
                    {"START_", false, &LightPresetManager::StartModifier},
                    {"STOP_", false, &LightPresetManager::StopModifier}};
    std::string_view name = command.Str();
    Action action = &LightPresetManager::DoModifierOnce;
    for (const auto& each : kActions) {
        const size_t at = name.find(each.word);
        if (at == name.npos || at != (each.atEnd ? name.size() - each.word.size() : 0)) continue;
        name = each.atEnd ? name.substr(0, at) : name.substr(each.word.size());
        action = each.action;
        break;
    }
    if (mLeaping && action == &LightPresetManager::DoModifierOnce) return;
    if (auto* const preset = FindInWorld<LightPreset>(Symbol(std::string(name).c_str())))
        (mCurWorld->GetLightPresetManager().*action)(preset);
}

// ---- Effects over the picture

void V6Director::ResetPostProc() {
    const auto find = [](const char* name) { return TheWorld ? TheWorld->Find<RndPostProc>(name) : nullptr; };
    mWorldPostProc = find("world.pp");
    mPostProcA = mPostProcB = find("film_16mm.pp");
    if (mWorldPostProc) {
        if (mPostProcA) mWorldPostProc->Copy(mPostProcA, kCopyFull);
        mWorldPostProc->Select();
    }
    mPostProcBlend = 0;
    mPostProcBlendingEnabled = true;
    mCamPostProc = mForcePostProc = nullptr;
    mForcePostProcBlend = 0;
    mForcePostProcBlendRate = 1;
}

// A forced look counts before a camera's, and that before the song's.
void V6Director::PollPostProc() {
    if (!mWorldPostProc) return;
    RndPostProc* const a = mPostProcA ? mPostProcA : mPostProcB;
    RndPostProc* const b = mPostProcB ? mPostProcB : mPostProcA;
    if (mForcePostProc && mForcePostProcBlend >= 1)
        mWorldPostProc->Copy(mForcePostProc, kCopyFull);
    else if (mCamPostProc)
        mWorldPostProc->Copy(mCamPostProc, kCopyFull);
    else if (a)
        mWorldPostProc->Interp(a, b, mPostProcBlendingEnabled ? mPostProcBlend : mPostProcBlend >= 1 ? 1 : 0);

    if (!mForcePostProc || mForcePostProcBlend >= 1) return;
    mWorldPostProc->Interp(mWorldPostProc, mForcePostProc, mForcePostProcBlend);
    mForcePostProcBlend += mForcePostProcBlendRate * TheTaskMgr.DeltaSeconds();
}

void V6Director::OnCurPostProcs(Args args) {
    args.Store(0, DataNode(static_cast<Yrn::Object*>(mPostProcA.Ptr())));
    args.Store(1, DataNode(static_cast<Yrn::Object*>(mPostProcB.Ptr())));
    args.Store(2, mPostProcBlend);
}

// ---- The members' own lights: "fake_spot_pomberl_left.lit"

void V6Director::FindCharLights() {
    for (int i = 0; i < kNumBandMembers; ++i) {
        mMemberLights[i].lights.clear();
        for (ObjDirItr<RndLight> light(mCurWorld, false); light; ++light)
            if (std::strstr(light->Name(), MakeString("fake_spot_%s", sCharNames[i])))
                mMemberLights[i].lights.push_back(light);
    }
}

void V6Director::ShowCharLights() {
    if (!IsHistorical()) return;
    for (const MemberLights& member : mMemberLights)
        for (RndLight* const light : member.lights) light->SetOn(member.on);
}
