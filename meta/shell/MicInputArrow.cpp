#include "meta/shell/MicInputArrow.h"

#include "core/Record.h"
#include "meta/shell/Look.h"
#include "render/EventTrigger.h"
#include "render/Group.h"
#include "ui/UI.h"

constexpr int kMicInputArrowRevision = 0;

const Messages<MicInputArrow> MicInputArrow::kMessages = {
    {"set_mic_level", &MicInputArrow::SetMicLevel},
    {"set_mic_connected", &MicInputArrow::SetMicConnected},
};
const Properties<MicInputArrow> MicInputArrow::kProperties = {{"arrow_num", &MicInputArrow::mArrowNum}};

void MicInputArrow::Init() {
    Register<MicInputArrow>();
    if (TheUI) TheUI->InitResources(StaticClassName());
}

void MicInputArrow::SetMicConnected(bool connected) {
    if (connected == mConnected) return;
    mConnected = connected;
    const std::vector<EventTrigger*>& triggers = connected ? mConnectTriggers : mDisconnectTriggers;
    const bool known = mArrowNum >= 0 && mArrowNum < static_cast<int>(triggers.size());
    if (known && triggers[mArrowNum]) triggers[mArrowNum]->Trigger();
}

void MicInputArrow::Update() {
    UIComponent::Update();
    mArrowGroups = ListFromLook<RndGroup>(*this, "arrow_groups");
    mConnectTriggers = ListFromLook<EventTrigger>(*this, "connect_triggers");
    mDisconnectTriggers = ListFromLook<EventTrigger>(*this, "disconnect_triggers");
    mLevelAnim = FromLook<RndAnimatable>(*this, "level_anim");
    mConnectedAnim = FromLook<RndAnimatable>(*this, "connected_anim");
}

void MicInputArrow::DrawShowing() {
    for (int i = 0; i < static_cast<int>(mArrowGroups.size()); ++i)
        if (mArrowGroups[i]) mArrowGroups[i]->SetShowing(i == mArrowNum);
    if (mLevelAnim) mLevelAnim->SetFrame(mLevel, 1);
    if (mConnectedAnim) mConnectedAnim->SetFrame(mConnected ? 1 : 0, 1);
    DrawLook(*this);
}

// ---- Copies and the record

void MicInputArrow::CopyMembers(const UIComponent* from, CopyType type) {
    UIComponent::CopyMembers(from, type);
    if (const auto* other = dynamic_cast<const MicInputArrow*>(from)) mArrowNum = other->mArrowNum;
}

void MicInputArrow::SyncRecord(Record& record) {
    record.Revision(kMicInputArrowRevision);
    record(mArrowNum);
    UIComponent::SyncRecord(record);
}
