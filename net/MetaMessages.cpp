#include "net/MetaMessages.h"

#include "core/Config.h"
#include "core/DataArray.h"
#include "core/Debug.h"
#include "core/Dir.h"
#include "core/MakeString.h"
#include "core/Msg.h"
#include "game/RovuUserMgr.h"
#include "net/MenuHost.h"
#include "synth/Synth.h"

void RegisterMetaMessages() {
    TheNetMessageFactory
        .Register<CoattailsAchievementMsg, RovuEventPreviewMsg, TriggerBackSoundMsg, VerifyBuildVersionMsg>();
}

void CoattailsAchievementMsg::Dispatch() {
    for (LocalRovuUser* user : TheRovuUserMgr->GetLocalRovuUsers())
        TheMenus->SubmitAchievement(user, "ach_riding_on_coattails");
}

void RovuEventPreviewMsg::Dispatch() {
    if (auto* panel = ObjectDir::sMainDir->TryFind<Yrn::Object>("story_rovu_event_panel"))
        panel->Send(Message("play_preview", int(mPreview)));
}

void TriggerBackSoundMsg::Dispatch() { TheSynth->Play("button_down"); }

static String OwnVersion() {
    String version;
    SystemConfig()->FindData("version", version);
    return version;
}

VerifyBuildVersionMsg::VerifyBuildVersionMsg() : mVersion(OwnVersion()) {}

void VerifyBuildVersionMsg::Dispatch() {
    if (mVersion == OwnVersion()) return;
    TheDebug << MakeString(
        "A machine with %s just joined our machine with %s. Mismatched builds can compromise "
        "network stability\n",
        mVersion, OwnVersion());
}
