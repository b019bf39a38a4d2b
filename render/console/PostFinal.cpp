// How the finished picture is put on the screen: through a colour matrix, displaced by a refracting surface,
// and cut into the wedges of a kaleidoscope. All three ride on one draw.

#include "core/Trig.h"
#include "platform/GX.h"
#include "render/console/Convert.h"
#include "render/console/PostOverride.h"
#include "render/console/PostProc.h"
#include "render/console/Rnd.h"
#include "render/console/TevStage.h"
#include "render/console/Tex.h"

#include <algorithm>
#include <cmath>

namespace {

constexpr int kMaxColorStages = 4;

} // namespace

WiiPostProc* WiiPostProc::CurrentFinal() {
    if (!TheRnd->PostProcsEnabled()) return nullptr;
    return dynamic_cast<WiiPostProc*>(PostOverride() ? PostOverride() : RndPostProc::Current());
}

bool WiiPostProc::ChangesFinal() const {
    return ColorXfmEnabled() || DoRefraction() || mKaleidoscopeComplexity >= 2;
}

bool WiiPostProc::LooksBack() const { return HallOfTime() || DoMotionBlur() || BlendPrevious(); }

void WiiPostProc::PrepareFinalTEV() {
    GXSetNumIndStages(0);
    GXSetNumTexGens(1);
    int stages = 1;
    if (ColorXfmEnabled())
        stages = AddColorStages();
    else
        kOpaquePicture.Send(0);
    GXSetNumTevStages(stages);
    if (DoRefraction() && WiiTex::IfShowable(mRefractMap)) AddRefraction(stages);
}

void WiiPostProc::ClearFinalTEV() {
    for (int stage = 0; stage < kMaxColorStages; ++stage) GXSetTevDirect(GXTevStageID(stage));
    GXSetNumIndStages(0);
    ClearSwapTables();
}

// Each channel of the result takes a part of all three. A stage multiplies channel by channel, so the matrix
// is applied by its diagonals: the picture's colour as it is, then turned to G B R, then to B R G.
int WiiPostProc::AddColorStages() const {
    const Yrn::Matrix3& m = mColorXfm.mColorXfm.m;
    const Vector3 diagonals[3] = {{m.x.x, m.y.y, m.z.z}, {m.y.x, m.z.y, m.x.z}, {m.z.x, m.x.y, m.y.z}};
    float largest = 0;
    for (const Vector3& d : diagonals)
        largest = std::max({largest, std::abs(d.x), std::abs(d.y), std::abs(d.z)});
    // Constant colours end at 1: the last stage makes up for what does not fit.
    const float scale = largest > 2 ? 0.25f : largest > 1 ? 0.5f : 1;
    const GXTevScale unscale = largest > 2 ? GX_CS_SCALE_4 : largest > 1 ? GX_CS_SCALE_2 : GX_CS_SCALE_1;

    GXSetTevSwapModeTable(GX_TEV_SWAP2, GX_CH_GREEN, GX_CH_BLUE, GX_CH_RED, GX_CH_ALPHA);
    GXSetTevSwapModeTable(GX_TEV_SWAP3, GX_CH_BLUE, GX_CH_RED, GX_CH_GREEN, GX_CH_ALPHA);
    constexpr GXTevSwapSel kSwaps[] = {GX_TEV_SWAP0, GX_TEV_SWAP2, GX_TEV_SWAP3};
    int stages = 0;
    // A term is added or subtracted as its red part says.
    const auto add = [&](int constant, Vector3 term, TevStage stage) {
        stage.mOp = term.x < 0 ? GX_TEV_SUB : GX_TEV_ADD;
        if (term.x < 0) term = -term;
        GXSetTevKColor(GXTevKColorID(constant), MakeGXColor({term.x, term.y, term.z}));
        stage.mColorConstant = ConstantColor(constant);
        stage.mColor[3] = stages == 0 ? GX_CC_ZERO : GX_CC_CPREV;
        stage.mAlpha[3] = GX_CA_KONST;
        stage.Send(stages++);
    };
    for (int i = 0; i < 3; ++i) {
        const Vector3 term = diagonals[i] * (scale * mColorModulation);
        if (term == Vector3()) continue;
        add(i, term,
            {.mCoord = GX_TEXCOORD0,
             .mMap = GX_TEXMAP0,
             .mColor = {GX_CC_ZERO, GX_CC_KONST, GX_CC_TEXC},
             .mSwap = kSwaps[i],
             .mClamp = false});
    }
    const Vector3 offset = mColorXfm.mColorXfm.v * scale;
    add(3, offset, {.mColor = {GX_CC_ZERO, GX_CC_ONE, GX_CC_KONST}, .mScale = unscale});
    return stages;
}

// The map's green moves the picture sideways and its blue up and down, both as signed values.
void WiiPostProc::AddRefraction(int stages) {
    const float distance = std::min(mRefractDist, 0.05f);
    const Vector2 scale(std::min(mRefractScale.x, 2.f), std::min(mRefractScale.y, 2.f));
    mRefractPan.x = std::fmod(mRefractPan.x + mDeltaSecs * mRefractVelocity.x, 1.f);
    mRefractPan.y = std::fmod(mRefractPan.y + mDeltaSecs * mRefractVelocity.y, 1.f);

    const float sine = std::sin(mRefractAngle * kRadiansPerDegree),
                cosine = std::cos(mRefractAngle * kRadiansPerDegree);
    const Mtx matrix = {{scale.x * cosine, -scale.x * sine, 0, mRefractPanning.x + mRefractPan.x},
                        {scale.y * sine, scale.y * cosine, 0, mRefractPanning.y + mRefractPan.y},
                        {0, 0, 1, 0}};
    GXLoadTexMtxImm(matrix, GX_TEXMTX1, GX_MTX2x4);
    GXSetTexCoordGen2(GX_TEXCOORD1, GX_TG_MTX2x4, GX_TG_TEX0, GX_TEXMTX1);
    GXSetNumTexGens(2);

    auto& map = static_cast<WiiTex&>(*mRefractMap);
    map.SetTexWrapMode(RndMat::kTexWrapRepeat, RndMat::kTexWrapRepeat);
    map.Select(GX_TEXMAP1);
    const float texels[2][3] = {{0, 0, WiiRnd::kWorldWidth * distance / 128},
                                {0, float(TheWiiRnd->Height()) * distance / 128, 0}};
    GXSetIndTexMtx(GX_ITM_0, texels);
    GXSetNumIndStages(1);
    GXSetIndTexOrder(GX_INDTEXSTAGE0, GX_TEXCOORD1, GX_TEXMAP1);
    for (int i = 0; i < stages; ++i) GXSetTevIndWarp(GXTevStageID(i), GX_INDTEXSTAGE0, true, false, GX_ITM_0);
}

// ---- The kaleidoscope

namespace {

// One wedge of the picture, repeated around the screen's middle and in rings around that.
class Kaleidoscope {
public:
    Kaleidoscope(float complexity, float size, float angle, bool flip)
        : mSlices(std::clamp(Truncate(std::ceil(complexity)), 3, kMaxSlices)), mSize(size),
          mAngle(angle * kRadiansPerDegree), mFlip(flip), mSlice(2 * kPi / float(mSlices)),
          mFold(0.15f * float(mSlices) / 18), mRadius(512 * size) {}

    void Draw() const {
        GXBegin(GX_TRIANGLES, kKaleidoscopeFormat, 3 * mSlices);
        for (int i = 0; i < mSlices; ++i) {
            Send(0, 0, kMiddle);
            Send(Corner(i), mRadius, Wedge(i, 0));
            Send(Corner(i + 1), mRadius, Wedge(i, 1));
        }
        GXEnd();
        const int rings = mSize > 0 && mSize < 1 ? std::min(Truncate(1 / mSize), kMaxRings) : 0;
        for (int ring = 0; ring < rings; ++ring)
            for (int i = 0; i < mSlices; ++i) DrawRing(ring, i);
    }

private:
    static constexpr int kMaxSlices = 23;
    static constexpr int kMaxRings = 100; // by then they are smaller than pixels
    static constexpr Vector2 kMiddle{0.5f, 0.5f};

    float Corner(int i) const { return float(i % mSlices) * mSlice; }
    // Along the wedge's sides or, shortened, its middle.
    Vector2 InPicture(float angle, float length) const {
        return {0.5f + length * std::sin(mAngle + angle), 0.5f - length * std::cos(mAngle + angle)};
    }
    // Neighbouring slices mirror each other, or all are alike.
    Vector2 Wedge(int slice, int side) const {
        const bool first = mFlip ? side == (slice & 1) : side == 0;
        return InPicture(first ? 0 : mSlice, mSize);
    }

    void DrawRing(int ring, int slice) const {
        const float inner = mRadius * float(ring + 1), outer = mRadius * float(ring + 2);
        const bool even = mFlip && (ring & 1) == 0; // the wedge points outwards
        const Vector2 left = Wedge(slice, 0), right = Wedge(slice, 1);
        GXBegin(GX_TRIANGLESTRIP, kKaleidoscopeFormat, 6);
        Send((float(slice) + 0.5f) * mSlice, outer - (even ? mFold : 1 - mFold) * mRadius,
             InPicture(mSlice / 2, mSize * mFold));
        Send(Corner(slice), inner, even ? left : kMiddle);
        Send(Corner(slice + 1), inner, even ? right : kMiddle);
        Send(Corner(slice + 1), outer, even ? kMiddle : right);
        Send(Corner(slice), outer, even ? kMiddle : left);
        Send(Corner(slice), inner, even ? left : kMiddle);
        GXEnd();
    }

    static void Send(float angle, float radius, const Vector2& coord) {
        GXPosition3f32(float(TheRnd->Width() / 2) + radius * std::sin(angle),
                       float(TheRnd->Height() / 2) - radius * std::cos(angle), 0);
        GXTexCoord2s16(int16_t(Truncate(512 * coord.x)), int16_t(Truncate(512 * coord.y)));
    }

    int mSlices;
    float mSize, mAngle;
    bool mFlip;
    float mSlice; // a slice's angle
    float mFold;
    float mRadius;
};

void DrawMirror() {
    const float width = float(TheRnd->Width()), height = float(TheRnd->Height()), middle = width / 2;
    const float x[2][2] = {{0, middle}, {middle, width}};
    constexpr int16_t kS[2][2] = {{512, 256}, {256, 512}};
    GXBegin(GX_QUADS, kKaleidoscopeFormat, 8);
    for (int half = 0; half < 2; ++half) {
        for (const auto& [right, low] : kQuadCorners) {
            GXPosition3f32(x[half][right], low ? height : 0, 0);
            GXTexCoord2s16(kS[half][right], low ? 512 : 0);
        }
    }
    GXEnd();
}

} // namespace

void WiiPostProc::DrawKaleidoscope() {
    if (mKaleidoscopeComplexity < 2) return TheWiiRnd->DrawQuad(TheRnd->Width(), TheRnd->Height());
    GXSetCullMode(GX_CULL_NONE);
    SetDirectVertices({GX_VA_POS, GX_VA_TEX0});
    if (mKaleidoscopeComplexity == 2) return DrawMirror();
    Kaleidoscope(mKaleidoscopeComplexity, mKaleidoscopeSize, mKaleidoscopeAngle, mKaleidoscopeFlipUVs).Draw();
}
