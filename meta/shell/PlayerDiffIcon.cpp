#include "meta/shell/PlayerDiffIcon.h"

#include "core/Record.h"
#include "meta/shell/Look.h"
#include "meta/shell/RovuLabel.h"
#include "render/Font.h"
#include "render/Mat.h"
#include "render/Mesh.h"
#include "render/Text.h"
#include "ui/UI.h"

constexpr int kPlayerDiffIconRevision = 0;

const Messages<PlayerDiffIcon> PlayerDiffIcon::kMessages = {
    {"set_num_players_diff", &PlayerDiffIcon::SetNumPlayersDiff}};
const Properties<PlayerDiffIcon> PlayerDiffIcon::kProperties = {
    {"num_players", &PlayerDiffIcon::mNumPlayers},
    {"diff", &PlayerDiffIcon::mDiff},
};

void PlayerDiffIcon::Init() {
    Register<PlayerDiffIcon>();
    if (TheUI) TheUI->InitResources(StaticClassName());
}

void PlayerDiffIcon::SetNumPlayersDiff(int numPlayers, int diff) {
    mNumPlayers = numPlayers;
    mDiff = diff;
}

void PlayerDiffIcon::SetPlayerCountShowing(bool showing) {
    for (RndMesh* mesh : mPlayerMeshes)
        if (mesh) mesh->SetShowing(showing);
}

void PlayerDiffIcon::SetAlphaColor(float alpha, UIColor* color) {
    mAlpha = alpha;
    if (color) mColor = color->GetColor();
}

void PlayerDiffIcon::Update() {
    UIComponent::Update();
    mPlayerMeshes = ListFromLook<RndMesh>(*this, "player_meshes");
    mPlayerMat = FromLook<RndMat>(*this, "player_mat");
    mNoPlayerMat = FromLook<RndMat>(*this, "no_player_mat");
    mDiffLabels = ListFromLook<RovuLabel>(*this, "diff_labels");
}

// All icons share the look, so each dresses it anew.
void PlayerDiffIcon::DrawShowing() {
    RndDir* const look = PlaceLook(*this);
    if (!look) return;
    for (int i = 0; i < static_cast<int>(mPlayerMeshes.size()); ++i)
        if (mPlayerMeshes[i]) mPlayerMeshes[i]->SetMat(i < mNumPlayers ? mPlayerMat : mNoPlayerMat);
    for (int i = 0; i < static_cast<int>(mDiffLabels.size()); ++i)
        if (mDiffLabels[i]) mDiffLabels[i]->SetShowing(i == mDiff);
    ApplyAlphaColor(*look);
    look->DrawShowing();
}

void PlayerDiffIcon::ApplyAlphaColor(RndDir& look) {
    for (ObjDirItr<UILabel> label(&look, false); label; ++label) {
        label->SetAlpha(mAlpha);
        const RndFont* const font = label->TextObj()->GetFont();
        if (font && font->GetMat()) font->GetMat()->SetColor(mColor);
    }
    for (ObjDirItr<RndMat> mat(&look, false); mat; ++mat) mat->SetAlpha(mAlpha);
}

RndDrawable* PlayerDiffIcon::CollideShowing(const Segment& segment, float& distance, Plane& plane) {
    RndDir* const look = PlaceLook(*this);
    return look ? look->CollideShowing(segment, distance, plane) : nullptr;
}

int PlayerDiffIcon::CollidePlane(const Plane& plane) {
    RndDir* const look = PlaceLook(*this);
    return look ? look->CollidePlane(plane) : 0;
}

// ---- Copies and the record

void PlayerDiffIcon::CopyMembers(const UIComponent* from, CopyType type) {
    UIComponent::CopyMembers(from, type);
    if (const auto* other = dynamic_cast<const PlayerDiffIcon*>(from))
        SetNumPlayersDiff(other->mNumPlayers, other->mDiff);
}

void PlayerDiffIcon::SyncRecord(Record& record) {
    record.Revision(kPlayerDiffIconRevision);
    record(mNumPlayers, mDiff);
    UIComponent::SyncRecord(record);
}
