#include "hud/Hud.h"

#include "hud/EndingBonus.h"
#include "hud/H2HTrackPanelDir.h"
#include "hud/RovuLeadMeter.h"
#include "hud/RovuScoreDisplay.h"
#include "hud/RovuStarMeter.h"
#include "hud/TrackPanelDir.h"

void RegisterHudClasses() {
    Yrn::Object::Register<RovuCrowdMeter>();
    Yrn::Object::Register<RovuLeadMeter>();
    Yrn::Object::Register<RovuMeshLauncher>();
    Yrn::Object::Register<RovuScoreDisplay>();
    Yrn::Object::Register<RovuStarMeter>();
    Yrn::Object::Register<CrowdMeterIcon>();
    Yrn::Object::Register<EndingBonus>();
    Yrn::Object::Register<GemTrackDir>();
    Yrn::Object::Register<H2HTrackPanelDir>();
    Yrn::Object::Register<PitchArrow>();
    Yrn::Object::Register<StreakMeter>();
    Yrn::Object::Register<TrackPanelDir>();
    Yrn::Object::Register<VocalTrackDir>();
}
