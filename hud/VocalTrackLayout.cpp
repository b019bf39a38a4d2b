// Where things stand on the vocal track: the configuration, the stacked panels, the range of pitch.
#include "hud/VocalTrackDir.h"

#include "core/MakeString.h"
#include "hud/StreakMeter.h"
#include "render/Env.h"
#include "render/Rnd.h"

#include <algorithm>
#include <cmath>

namespace {

constexpr float kBorderHeight = 0.05f;

bool HasSwitch(Yrn::Object* object, const char* property) {
    const DataNode* const value = object->TryProperty(Symbol(property));
    return value && value->Type() == kDataInt && value->LiteralInt() != 0;
}

void PlaceTrans(ObjectDir* scene, const char* name, float z) {
    if (auto* trans = scene->TryFind<RndTransformable>(name)) trans->SetLocalPos({0, 0, z});
}
Vector3 TransPlace(ObjectDir* scene, const char* name) {
    auto* const trans = scene->TryFind<RndTransformable>(name);
    return trans ? trans->LocalXfm().v : Vector3();
}

} // namespace

// ---- The configuration

// A scene needs no more configurations than differ: a missing one leaves the choice to a plainer name.
Yrn::Object* VocalTrackDir::FindConfiguration() {
    const bool remote = mSimulatedNet || (HasNetPlayer() && GameModeHas("is_rovu_arrangement"));
    const bool wide = TheRnd->GetAspect() == Rnd::kWidescreen;
    const char* const place = mIsTop ? "_top" : "_bottom";
    for (const char* look : {remote ? "vocals_remote" : "vocals", "vocals"}) {
        for (const char* screen : {wide ? "_wide" : "", ""})
            if (auto* found = FindObject(MakeString("%s%s%s", look, place, screen))) return found;
    }
    return nullptr;
}

void VocalTrackDir::UpdateConfiguration() {
    SetConfiguration(FindConfiguration());
    Reset();
    if (mTrack) mTrack->RebuildVocalHUD();
}

void VocalTrackDir::SetConfiguration(Yrn::Object* configuration) {
    mConfiguration = configuration;
    if (!configuration) return;
    Tell(configuration, Message("apply"));
    UpdateFade();
    mRemote = HasSwitch(configuration, "remote");
    const DataNode* const align = configuration->TryProperty(Symbol("align"));
    mTopAligned = align && align->Type() == kDataSymbol && align->LiteralSym() == "top";
    ChooseMeters();
    if (!mHeadToHead || !mPlayerIntro) return;
    if (auto* place = TryFind<RndTransformable>("h2h_player_intro_trans.grp"))
        mPlayerIntro->SetLocalPos(place->LocalXfm().v);
}

// The meters stand on the side where the panels end.
void VocalTrackDir::ChooseMeters() {
    mStreakMeter = TryFind<StreakMeter>(mTopAligned ? "streak_meter_vox_bot" : "streak_meter_vox_top");
    mStarPowerMeter =
        TryFind<RndDir>(mTopAligned ? "rovu_power_vox__meter_bottom" : "rovu_power_vox__meter_top");
    mPhraseFeedback =
        TryFind<UILabel>(mTopAligned ? "lead_phrase_feedback_bottom.lbl" : "lead_phrase_feedback_top.lbl");
    ShowFrame(mStreakMeter, "top_bottom.anim", mTopAligned);
    ShowFrame(mStarPowerMeter, "top_bottom.anim", !mTopAligned);
}

void VocalTrackDir::UpdateFade() {
    mTrackLeft = TransPlace(this, "track_left.trans").x;
    mTrackRight = TransPlace(this, "track_right.trans").x;
    auto* const environ = TryFind<RndEnviron>("track.env");
    if (!environ) return;
    environ->mLeftOut = mTrackLeft;
    environ->mLeftOpaque = mTrackLeft + mSideFadeLength;
    environ->mRightOpaque = mTrackRight - mSideFadeLength;
    environ->mRightOut = mTrackRight;
}

// ---- The panels

void VocalTrackDir::ConfigPanels() {
    if (mFontStyle) ApplyFontStyle(mFontStyle);
    PlaceTrans(this, mTopAligned ? "track_top.trans" : "track_bottom.trans", 0);
    PlaceTrans(this, mTopAligned ? "track_bottom.trans" : "track_top.trans", StackPanels());
    mTrackBottom = TransPlace(this, "track_bottom.trans").z;
    mTrackTop = TransPlace(this, "track_top.trans").z;
    mNowBar = TransPlace(this, "now_bar.trans").x;
    mPitchBottom = TransPlace(this, "pitch_bottom.trans").z;
    mPitchTop = TransPlace(this, "pitch_top.trans").z;
    mRangeTonic = -1; // the window may have moved: the same range is another place now
    FitFrame();
    if (InEditor()) ShowArrowsInEditor();
}

// Answers where they end.
float VocalTrackDir::StackPanels() {
    const bool harmonies = !mTrack || mTrack->UseVocalHarmony();
    const Panel lead{mLeadLyricMesh, mLeadLyrics && mLeadLyricMesh, mLeadLyricHeight, mTexts[true]};
    const Panel pitch{mPitchWindowMesh, mPitchWindow && mPitchWindowMesh && !mRemote, mPitchWindowHeight,
                      nullptr};
    const Panel harmony{mHarmonyLyricMesh, mHarmonyLyrics && mHarmonyLyricMesh && harmonies,
                        mHarmonyLyricHeight, mTexts[false]};
    Show(this, "spotlight_fx_remote_harmony.grp", harmony.shown);
    Show(this, "spotlight_fx_remote_solo.grp", !harmony.shown);

    float offset = AlignPanel(mTopAligned ? harmony : lead, 0);
    const float pitchEnd = AlignPanel(pitch, offset);
    AlignPitch(pitch.shown, std::min(offset, pitchEnd), std::max(offset, pitchEnd));
    return AlignPanel(mTopAligned ? lead : harmony, pitchEnd);
}

float VocalTrackDir::AlignPanel(const Panel& panel, float offset) {
    if (panel.mesh) panel.mesh->SetShowing(panel.shown);
    for (int i = 0; panel.texts && i < 2; ++i)
        if (panel.texts[i]) panel.texts[i]->SetShowing(panel.shown && InEditor());
    if (!panel.shown) return offset;
    const float end = mTopAligned ? offset - panel.height : offset + panel.height;
    ConfigMesh(panel.mesh, 0, std::min(offset, end), panel.height, mTrackLeft, mTrackRight);
    return end;
}

void VocalTrackDir::AlignPitch(bool shown, float bottom, float top) {
    if (mPitchWindowOverlay) mPitchWindowOverlay->SetShowing(false);
    for (RndMesh* deco : {mLeftDecoMesh.Ptr(), mRightDecoMesh.Ptr()})
        if (deco) deco->SetShowing(shown);
    for (PitchArrow* arrow : mArrows)
        if (arrow) arrow->SetShowing(shown);
    PlaceTrans(this, "pitch_bottom.trans", bottom);
    PlaceTrans(this, "pitch_top.trans", top);
    PlaceTrans(this, "pitch_mid.trans", (bottom + top) / 2);
}

void VocalTrackDir::FitFrame() {
    const float height = mTrackTop - mTrackBottom;
    ConfigMesh(mLeftDecoMesh, mTrackLeft, mTrackBottom, height, 0, height);
    ConfigMesh(mRightDecoMesh, mTrackRight, mTrackBottom, height, -height, 0);
    ConfigMesh(mNowBarMesh, 0, mTrackBottom, height, -mNowBarWidth, mNowBarWidth);
    ConfigMesh(TryFind<RndMesh>("Background_border_top.mesh"), 0, mTrackTop, kBorderHeight, mTrackLeft,
               mTrackRight);
    ConfigMesh(TryFind<RndMesh>("Background_border_bottom.mesh"), 0, mTrackBottom - kBorderHeight,
               kBorderHeight, mTrackLeft, mTrackRight);
}

void VocalTrackDir::ShowArrowsInEditor() {
    for (int part = 0; part < kParts; ++part) {
        const float height = (part + 1) / 4.0f;
        if (PitchArrow* arrow = Arrow(part))
            arrow->SetLocalPos({0, 0, Interp(mPitchTop, mPitchBottom, height)});
    }
}

// Two rows of vertices, the upper one first, with the texture stretched from end to end.
void VocalTrackDir::ConfigMesh(RndMesh* mesh, float x, float z, float height, float left, float right) {
    static const Symbol kType("configurable_mesh");
    if (!mesh || mesh->Type() != kType) return;
    mesh->SetShowing(height > 0 && right > left);
    if (!mesh->Showing()) return;
    mesh->SetLocalPos({x, 0, z});

    constexpr float kLongest = 50;
    const int segments = static_cast<int>(std::ceil((right - left) / kLongest));
    RndMesh& shape = *mesh->GeomOwner();
    shape.RestoreMeshData();
    const int had = shape.NumVerts();
    const Vector2 first = had ? shape.Verts(0).uv : Vector2(0, 0);
    const Vector2 last = had ? shape.Verts(had - 1).uv : Vector2(1, 1);
    shape.Verts().resize(2 * segments + 2, false);
    shape.Faces().resize(2 * segments);
    for (int i = 0; i < shape.NumVerts(); ++i) {
        const float way = static_cast<float>(i / 2) / segments;
        const bool upper = i % 2 == 0;
        RndMesh::Vert& vert = shape.Verts(i);
        vert.pos = Vector3(left + (right - left) * way, 0, upper ? height : 0);
        vert.uv.Set(first.x + (last.x - first.x) * way, upper ? first.y : last.y);
        vert.norm = Vector3(0, -1, 0);
    }
    for (int i = 0; i < shape.NumFaces(); ++i) {
        const int turned = i % 2 * 2;
        shape.Faces(i).Set(i + turned, i + 1, i + 2 - turned);
    }
    shape.Sync(RndMesh::kSyncAll);
}

void VocalTrackDir::RecalculateLyricZ(bool* leadChanged, bool* harmonyChanged) {
    const auto update = [](LyricZ& z, const ObjPtr<RndText>* texts, RndMesh* panel, bool* changed) {
        const auto height = [&](RndText* text) {
            return (text ? text->LocalXfm().v.z : 0) + (panel ? panel->LocalXfm().v.z : 0);
        };
        const LyricZ now{height(texts[false]), height(texts[true])};
        if (now != z) *changed = true;
        z = now;
    };
    update(mLeadLyricZ, mTexts[true], mLeadLyricMesh, leadChanged);
    update(mHarmonyLyricZ, mTexts[false], mHarmonyLyricMesh, harmonyChanged);
}

// ---- Pitch

void VocalTrackDir::SetRange(float low, float high, int tonic) {
    if (low == mLastMin && high == mLastMax && tonic == mRangeTonic) return;
    if (!(low < high) || !mPitchWindowMesh || !mRangeScaleAnim || !mRangeOffsetAnim) return;
    constexpr float kLeastSpan = 18, kMostSpan = 48; // semitones
    const float middle = (low + high) / 2;
    const float span = std::clamp(high - low, kLeastSpan, kMostSpan);
    mLastMin = middle - span / 2;
    mLastMax = middle + span / 2;
    mRangeTonic = tonic;

    // The window's texture has the guide lines. The animations write its scale, also into z, and its place.
    ShowFrame(mRangeScaleAnim, span);
    ShowFrame(mRangeOffsetAnim, middle - tonic);
    if (RndMat* guides = mPitchWindowMesh->Mat()) {
        Transform lines = guides->mTexXfm;
        lines.v.y += lines.v.z;
        guides->SetTexXfm(lines);
    }

    // Tubes are built relative to middle C, and move with it.
    constexpr float kMiddleC = 60;
    mMiddleCZ = mPitchBottom + (kMiddleC - mLastMin) * (mPitchTop - mPitchBottom) / span;
    if (auto* tubes = TryFind<RndGroup>("tubes.grp")) {
        Vector3 place = tubes->LocalXfm().v;
        place.z = mMiddleCZ;
        tubes->SetLocalPos(place);
    }
}

// Until a range was set, everything lies at the window's bottom.
float VocalTrackDir::PitchToZ(float pitch, bool clamp) {
    if (!(mLastMin < mLastMax)) return mPitchBottom;
    float height = (pitch - mLastMin) / (mLastMax - mLastMin);
    if (clamp)
        height = std::clamp(height, 0.0f, 1.0f);
    else if (height > 1)
        height -= std::ceil(height) - 1;
    else if (height < 0)
        height -= std::floor(height);
    return mPitchBottom + height * (mPitchTop - mPitchBottom);
}
