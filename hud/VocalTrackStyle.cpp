// How the vocal track looks: materials of the note tubes, fonts and colours of the lyrics, the singers'
// colours, and one part shown alone.
#include "hud/VocalTrackDir.h"

#include "core/MakeString.h"
#include "hud/StreakMeter.h"
#include "render/PropAnim.h"

namespace {

constexpr TubeLayer kSungLayers[] = {kTubeBack, kTubeFront, kTubeGlow};
constexpr TubeLayer kPartLayers[] = {kTubeBack, kTubeFront, kTubeGlow, kTubePhoneme};
constexpr const char* kLayerNames[] = {"back", "front", "glow", "phoneme"};

constexpr int kStateBits = 3;

template <class T> T* ObjectOf(Yrn::Object* style, const char* property) {
    const DataNode* const value = style->TryProperty(Symbol(property));
    return value && value->Type() == kDataObject ? dynamic_cast<T*>(value->LiteralObj()) : nullptr;
}
float FloatOf(Yrn::Object* style, const char* property, float absent) {
    const DataNode* const value = style->TryProperty(Symbol(property));
    return value ? value->LiteralFloat() : absent;
}

} // namespace

// ---- Tubes

// The spotlight serves all parts.
VocalTrackDir::Tube& VocalTrackDir::TubeAt(TubeLayer layer, int part) {
    return mTubes[layer * kParts + (layer == kTubeSpotlight ? 0 : part)];
}
RndMat* VocalTrackDir::TubeMat(TubeLayer layer, int part) { return TubeAt(layer, part).mat; }
RndGroup* VocalTrackDir::TubeGroup(TubeLayer layer, int part) { return TubeAt(layer, part).group; }

// A scene may have materials of its own; the style fills what is left.
void VocalTrackDir::UpdateTubeStyle() {
    if (!mTubeStyle) return;
    FindMissing(this, TubeAt(kTubeSpotlight, 0).mat, "spotlight.mat");
    TakeTubeMats(0, "lead");
    TakeTubeMats(1, "harmony_1");
    const DataNode* const same = mTubeStyle->TryProperty(Symbol("same_as_harmony_1"));
    if (same && same->LiteralInt() != 0)
        for (TubeLayer layer : kPartLayers) TubeAt(layer, 2).mat = TubeAt(layer, 1).mat;
    else
        TakeTubeMats(2, "harmony_2");
    mGlowSize = FloatOf(mTubeStyle, "glow_size", mGlowSize);
    mGlowAlpha = FloatOf(mTubeStyle, "glow_alpha", mGlowAlpha);
    ShowIsolation();
}

void VocalTrackDir::TakeTubeMats(int part, const char* prefix) {
    for (int i = 0; i < 4; ++i) {
        ObjPtr<RndMat>& mat = TubeAt(kPartLayers[i], part).mat;
        if (!mat) mat = ObjectOf<RndMat>(mTubeStyle, MakeString("%s_%s", prefix, kLayerNames[i]));
    }
}

// ---- One part alone

void VocalTrackDir::SetIsolatedPart(int part) {
    if (part == mWantedPart || part < -1 || part >= kParts) return;
    mWantedPart = part;
    mIsolationDirty = true;
}

void VocalTrackDir::UpdatePartIsolation() {
    if (!mIsolationDirty) return;
    mIsolationDirty = false;
    mShownPart = mWantedPart;
    UpdateTubeStyle();
    ShowIsolation();
    if (mTrack) mTrack->RebuildVocalHUD();
    if (mStreakMeter) mStreakMeter->SetIsolatedPart(mShownPart);
}

// The others are faint. One whose materials are also those of the part shown can only be hidden.
void VocalTrackDir::ShowIsolation() {
    constexpr float kVisible = 0.01f;
    ShowAllParts();
    if (mShownPart == -1) return;
    if (RndGroup* spotlight = TubeGroup(kTubeSpotlight, 0)) spotlight->SetShowing(false);
    for (int part = 0; part < kParts; ++part) {
        const bool shared = TubeMat(kTubeFront, part) == TubeMat(kTubeFront, mShownPart);
        if (part != mShownPart) HidePart(part, !shared && mHiddenPartAlpha > kVisible);
    }
}

void VocalTrackDir::ShowAllParts() {
    for (int part = 0; part < kParts; ++part) {
        SetPartAlpha(part, 1);
        SetPartShowing(part, true);
    }
    if (RndGroup* spotlight = TubeGroup(kTubeSpotlight, 0)) spotlight->SetShowing(true);
}

void VocalTrackDir::HidePart(int part, bool fade) {
    if (fade)
        SetPartAlpha(part, mHiddenPartAlpha);
    else
        SetPartShowing(part, false);
}

void VocalTrackDir::SetPartAlpha(int part, float alpha) {
    for (TubeLayer layer : kSungLayers)
        if (RndMat* mat = TubeMat(layer, part))
            mat->SetAlpha(layer == kTubeGlow ? alpha * mGlowAlpha : alpha);
}

void VocalTrackDir::SetPartShowing(int part, bool showing) {
    for (TubeLayer layer : kSungLayers)
        if (RndGroup* group = TubeGroup(layer, part)) group->SetShowing(showing);
}

// ---- Singers

void VocalTrackDir::SetVocalLineColors(const VocalHUDColor* colors) {
    if (!mStreakMeter) return;
    constexpr const char* kAnims[] = {"phoneme_color_lead.anim", "phoneme_color_harm1.anim",
                                      "phoneme_color_harm2.anim"};
    for (int part = 0; part < kParts; ++part) {
        mStreakMeter->SetPartColor(part, colors[part]);
        if (colors[part] != kVocalNoColor) ShowFrame(this, kAnims[part], static_cast<float>(colors[part]));
    }
}

void VocalTrackDir::ApplyArrowStyle(Yrn::Object* style) {
    if (!style || style->Type() != "arrow_style") return;
    constexpr const char* kArrows[] = {"arrow_A", "arrow_B", "arrow_C"};
    for (int part = 0; part < kParts; ++part) {
        const DataNode* const file = style->TryProperty(Symbol(kArrows[part]));
        PitchArrow* const arrow = Arrow(part);
        if (!arrow || !file || file->Type() != kDataString) continue;
        arrow->SetProxyFile(FilePath(file->LiteralStr()), false);
        arrow->Reset(nullptr);
    }
}

// ---- Lyrics

// Templates, which only the editor shows. New ones take over the colours.
void VocalTrackDir::ApplyFontStyle(Yrn::Object* style) {
    const bool valid = style && style->Type() == "font_style";
    constexpr const char* kNames[2][2] = {{"harmony_text", "harmony_phoneme_text"},
                                          {"lead_text", "lead_phoneme_text"}};
    for (bool lead : {true, false}) {
        for (bool spoken : {false, true}) {
            ObjPtr<RndText>& text = mTexts[lead][spoken];
            const Yrn::Color color = text ? text->GetColor() : Yrn::Color(1, 1, 1, lead ? 1 : 0.75f);
            if (text) text->SetShowing(false);
            if (!valid) continue;
            text = ObjectOf<RndText>(style, kNames[lead][spoken]);
            if (text) {
                text->SetShowing(InEditor());
                text->SetColor(color);
            } else if (spoken) {
                text = mTexts[lead][false];
            }
        }
    }
}

// What is still far from its turn while lyrics scroll is not seen yet.
static bool IsUnseen(int key) { return (key & kStateBits) == kLyricPreview && !(key & kLyricStatic); }

Yrn::Color VocalTrackDir::GetLyricColor(int key) const {
    constexpr int kKeyBits = 31;
    if (IsUnseen(key)) return {0, 0, 0, 1};
    const auto color = mLyricColors.find(key & kKeyBits);
    return color != mLyricColors.end() ? color->second : Yrn::Color(1, 1, 1, 1);
}

float VocalTrackDir::GetLyricAlpha(int key) const {
    if (IsUnseen(key)) return 0;
    const auto alpha = mLyricAlphas.find(key & (kStateBits | kLyricStatic));
    return alpha != mLyricAlphas.end() ? alpha->second : 1;
}

// {scene set_lyric_color packed_color lead alpha}
void VocalTrackDir::OnSetLyricColor(Args args) {
    Yrn::Color color(args.Int(0));
    color.a = args.Float(2);
    const Symbol part = args.Sym(1);
    if (part != "lead" && part != "harmony") return;
    for (RndText* text : mTexts[part == "lead"])
        if (text) text->SetColor(color);
}
