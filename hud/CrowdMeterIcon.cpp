#include "hud/CrowdMeterIcon.h"

#include "core/Record.h"
#include "render/EventTrigger.h"
#include "render/Part.h"

namespace {
constexpr int kCrowdMeterIconRevision = 0;
}

const Messages<CrowdMeterIcon> CrowdMeterIcon::kMessages = {
    {"reset", &CrowdMeterIcon::Reset},
    {"set_icon", &CrowdMeterIcon::SetIcon},
    {"set_state", &CrowdMeterIcon::SetState},
    {"set_glowing", &CrowdMeterIcon::SetGlowing},
    {"arrow_show", [](CrowdMeterIcon& icon) { icon.ArrowShow(true); }},
    {"arrow_hide", [](CrowdMeterIcon& icon) { icon.ArrowShow(false); }},
    {"deploy", &CrowdMeterIcon::Deploy},
    {"stop_deploy", &CrowdMeterIcon::StopDeploy},
};
const Properties<CrowdMeterIcon> CrowdMeterIcon::kProperties = {};

void CrowdMeterIcon::Reset() {
    Fire(mResetTrig);
    if (auto* sparks = TryFind<RndParticleSys>("star_power.part")) sparks->FreeAllParticles();
}

void CrowdMeterIcon::SetIcon(const char* icon) {
    if (mLabel) mLabel->SetIcon(icon[0]);
}

void CrowdMeterIcon::SetState(CrowdMeterState state) {
    switch (state) {
    case kCrowdMeterNormal:
        return Fire(mNormal);
    case kCrowdMeterFailing:
        return Fire(mFailing);
    case kCrowdMeterFailed:
        return Fire(mFailed);
    default:
        return;
    }
}

void CrowdMeterIcon::SetGlowing(bool on) { Fire(on ? mGlow : mGlowStop); }
void CrowdMeterIcon::ArrowShow(bool on) { Fire(on ? mArrowShow : mArrowHide); }
void CrowdMeterIcon::Deploy() { Fire(mDeploy); }
void CrowdMeterIcon::StopDeploy() { Fire(mStopDeploy); }

void CrowdMeterIcon::SyncObjects() {
    RndDir::SyncObjects();
    const std::pair<ObjPtr<EventTrigger>&, const char*> triggers[] = {
        {mResetTrig, "reset.trig"},       {mArrowHide, "arrow_hide.trig"},   {mArrowShow, "arrow_show.trig"},
        {mDeploy, "deploy.trig"},         {mStopDeploy, "stop_deploy.trig"}, {mFailed, "state_failed.trig"},
        {mFailing, "state_failing.trig"}, {mNormal, "state_normal.trig"},    {mGlow, "glow.trig"},
        {mGlowStop, "glow_stop.trig"}};
    for (const auto& [trigger, name] : triggers) FindMissing(this, trigger, name);
    mLabel = TryFind<UILabel>("icon.lbl");
}

void CrowdMeterIcon::Save(BinStream& stream) {
    stream << kCrowdMeterIconRevision;
    RndDir::Save(stream);
}

void CrowdMeterIcon::PreLoad(BinStream& stream) {
    Record(stream, Record::kLoad).Revision(kCrowdMeterIconRevision);
    RndDir::PreLoad(stream);
}
