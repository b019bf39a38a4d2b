#include "online/Vessary.h"

#include "core/Dir.h"
#include "game/GameMode.h"

VessaryGateway& Vessary = *new VessaryGateway;

const Messages<VessaryGateway> VessaryGateway::kMessages = {
    {"state", &VessaryGateway::State},
    {"force_logout", &VessaryGateway::ForceLogout},
};
const Properties<VessaryGateway> VessaryGateway::kProperties;

void VessaryGateway::Init() { SetName("vessary", ObjectDir::sMainDir); }

bool VessaryGateway::IsLoginMandatory() const { return TheGameMode && !TheGameMode->Has("local_network"); }

void VessaryGateway::SubmitPlayerScore(Symbol, ScoreType, int, int, int, const std::vector<int>&, int,
                                       Yrn::Object* callback, bool, PoltivaResult&, bool) {
    SendFailure(callback, 0);
}

void VessaryGateway::UpdatePlayerHardCoreStatus(Profile*, int id, int, Yrn::Object* callback) {
    SendFailure(callback, id);
}

void VessaryGateway::SendFailure(Yrn::Object* callback, int data) {
    if (callback) callback->Handle(VessaryOpCompleteMsg(false, 0, data), false);
}
