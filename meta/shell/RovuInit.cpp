#include "meta/shell/RovuInit.h"

#include "core/DataUtl.h"
#include "core/Debug.h"
#include "meta/shell/BackgroundDir.h"
#include "meta/shell/InstrumentDifficultyDisplay.h"
#include "meta/shell/Label3d.h"
#include "meta/shell/LoadingPanelDir.h"
#include "meta/shell/MeterDisplay.h"
#include "meta/shell/MicInputArrow.h"
#include "meta/shell/MiniLeaderboardDisplay.h"
#include "meta/shell/PlayerDiffIcon.h"
#include "meta/shell/RovuButton.h"
#include "meta/shell/RovuHighlight.h"
#include "meta/shell/RovuLabel.h"
#include "meta/shell/RovuList.h"
#include "meta/shell/RovuSwatch.h"
#include "meta/shell/StarDisplay.h"
#include "meta/shell/WorldMapDir.h"

static constexpr void (*kInits[])() = {
    RovuButton::Init,
    RovuHighlight::Init,
    RovuLabel::Init,
    RovuList::Init,
    RovuSwatch::Init,
    Yrn::Object::Register<Label3d>,
    PlayerDiffIcon::Init,
    InstrumentDifficultyDisplay::Init,
    StarDisplay::Init,
    MeterDisplay::Init,
    MiniLeaderboardDisplay::Init,
    MicInputArrow::Init,
    Yrn::Object::Register<BackgroundDir>,
    Yrn::Object::Register<LoadingPanelDir>,
    WorldMapDir::Init,
};

void RovuInit() {
    if (!DataGetMacro("INIT_ROVU")) return;
    for (const auto init : kInits) init();
    TheDebug.AddExitCallback(RovuTerminate);
}

void RovuTerminate() {
    WorldMapDir::Terminate();
    UILabel::Terminate();
}
