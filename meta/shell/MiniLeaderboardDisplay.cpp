#include "meta/shell/MiniLeaderboardDisplay.h"

#include "core/Record.h"
#include "meta/shell/Look.h"
#include "ui/UI.h"

constexpr int kMiniLeaderboardDisplayRevision = 1; // 1: allow_solo_scores

const Messages<MiniLeaderboardDisplay> MiniLeaderboardDisplay::kMessages = {};
const Properties<MiniLeaderboardDisplay> MiniLeaderboardDisplay::kProperties = {
    {"allow_solo_scores", &MiniLeaderboardDisplay::mAllowSoloScores}};

void MiniLeaderboardDisplay::Init() {
    Register<MiniLeaderboardDisplay>();
    if (TheUI) TheUI->InitResources(StaticClassName());
}

void MiniLeaderboardDisplay::DrawShowing() { DrawLook(*this); }

void MiniLeaderboardDisplay::CopyMembers(const UIComponent* from, CopyType type) {
    UIComponent::CopyMembers(from, type);
    if (const auto* other = dynamic_cast<const MiniLeaderboardDisplay*>(from))
        mAllowSoloScores = other->mAllowSoloScores;
}

void MiniLeaderboardDisplay::SyncRecord(Record& record) {
    if (record.Revision(kMiniLeaderboardDisplayRevision) >= 1) record(mAllowSoloScores);
    UIComponent::SyncRecord(record);
}
