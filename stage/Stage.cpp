#include "stage/Stage.h"

#include "game/GameHost.h"
#include "stage/CharacterData.h"
#include "stage/RovuCamShot.h"
#include "stage/V6CrowdAudio.h"
#include "stage/V6Director.h"
#include "stage/V6TransDraw.h"
#include "stage/V6WaypointConfiguration.h"
#include "world/CameraShotPreset.h"
#include "world/Dir.h"

namespace {

// What play asks of the stage.
class Stage : public VenueHost {
    Yrn::Object* GetWorld() const override { return TheWorld; }
    void OnDeploy(bool deploying) override {
        if (TheV6CrowdAudio) TheV6CrowdAudio->OnDeploy(deploying);
    }
    void SetRealisticMode(bool on) override {
        if (TheV6CrowdAudio) TheV6CrowdAudio->SetRealisticMode(on);
    }
};
Stage sStage;

} // namespace

void StageInit() {
    TheVenue.Provide(&sStage);
    Yrn::Object::Register<CamShotKeyframePreset>();
    V6CrowdAudio::Init();
    Yrn::Object::Register<V6Director>();
    Yrn::Object::Register<V6SongPref>();
    Yrn::Object::Register<V6Character>();
    Yrn::Object::Register<V6TransDraw>();
    Yrn::Object::Register<V6WaypointConfiguration>();
    Yrn::Object::Register<RovuCamShot>();
    ExportCharacterDataIntoDta();
}

void StageTerminate() { TheVenue.Provide(nullptr); }
