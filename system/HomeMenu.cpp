#include "system/HomeMenu.h"

#include "platform/Events.h"
#include "platform/GX.h"
#include "platform/Pads.h"

#include <algorithm>
#include <cmath>
#include <iterator>

namespace {

constexpr const char* kItems[] = {"Go on", "Leave the game"};
constexpr int kNumItems = std::size(kItems);
constexpr int kPictureWidth = 416;
constexpr int kPictureHeight = 160;

constexpr int kIconFrames = 90;
constexpr int kIconFade = 30;

// A barred circle.
const OSPicture& BannedIcon() {
    static const OSPicture icon = [] {
        constexpr int kSize = 56;
        OSPicture picture(kSize, kSize);
        for (int y = 0; y < kSize; y++) {
            for (int x = 0; x < kSize; x++) {
                const float right = x - kSize / 2 + 0.5f;
                const float down = y - kSize / 2 + 0.5f;
                const float radius = std::hypot(right, down);
                const bool bar = radius < 20 && std::abs(right - down) < 5;
                if ((radius > 20 && radius < 26) || bar) picture.Set(x, y, 255);
            }
        }
        return picture;
    }();
    return icon;
}

// One quad in the middle of the screen, in the picture's own colours.
void DrawPicture(const OSPicture& picture) {
    GXTexObj texture;
    GXInitTexObj(texture, picture.Texels(), picture.Width(), picture.Height(), GX_TF_I8, GX_CLAMP, GX_CLAMP,
                 false);
    GXLoadTexObj(texture, GX_TEXMAP0);
    GXSetNumChans(0);
    GXSetNumTexGens(1);
    GXSetTexCoordGen2(GX_TEXCOORD0, GX_TG_MTX2x4, GX_TG_TEX0, GX_IDENTITY);
    GXSetNumTevStages(1);
    GXSetTevOrder(GX_TEVSTAGE0, GX_TEXCOORD0, GX_TEXMAP0, GX_COLOR_NULL);
    GXSetTevColorIn(GX_TEVSTAGE0, GX_CC_ZERO, GX_CC_ZERO, GX_CC_ZERO, GX_CC_TEXC);
    GXSetTevAlphaIn(GX_TEVSTAGE0, GX_CA_ZERO, GX_CA_ZERO, GX_CA_ZERO, GX_CA_TEXA);
    GXSetTevColorOp(GX_TEVSTAGE0, GX_TEV_ADD, GX_CS_SCALE_1, true, GX_TEVPREV);
    GXSetTevAlphaOp(GX_TEVSTAGE0, GX_TEV_ADD, GX_CS_SCALE_1, true, GX_TEVPREV);
    GXSetBlendMode(GX_BM_BLEND, GX_BL_ONE, GX_BL_ZERO);
    GXSetZMode(false, GX_ALWAYS, false);
    GXSetCullMode(GX_CULL_NONE);

    Mtx identity;
    PSMTXIdentity(identity);
    GXLoadPosMtxImm(identity, GX_PNMTX0);
    GXSetCurrentMtx(GX_PNMTX0);

    GXClearVtxDesc();
    GXSetVtxDesc(GX_VA_POS, GX_DIRECT);
    GXSetVtxDesc(GX_VA_TEX0, GX_DIRECT);
    GXSetVtxAttrFmt(GX_VTXFMT6, GX_VA_POS, 3, GX_F32, 0);
    GXSetVtxAttrFmt(GX_VTXFMT6, GX_VA_TEX0, 2, GX_U8, 0);
    const float right = picture.Width() / 2.0f;
    const float top = picture.Height() / 2.0f;
    GXBegin(GX_QUADS, GX_VTXFMT6, 4);
    GXPosition3f32(-right, top, 0);
    GXTexCoord2u8(0, 0);
    GXPosition3f32(right, top, 0);
    GXTexCoord2u8(1, 0);
    GXPosition3f32(right, -top, 0);
    GXTexCoord2u8(1, 1);
    GXPosition3f32(-right, -top, 0);
    GXTexCoord2u8(0, 1);
    GXEnd();
}

} // namespace

void HomeMenu::Toggle() {
    if (mShown) return Close();
    if (mAllowed && !mAllowed()) return ShowBannedIcon();
    Open();
}

void HomeMenu::ShowBannedIcon() { mIconFrames = kIconFrames; }

void HomeMenu::Open() {
    mShown = true;
    mSelected = 0;
    Redraw();
    if (mCallback) mCallback->HomeMenuOpen(true);
}

void HomeMenu::Close() {
    mShown = false;
    if (mCallback) mCallback->HomeMenuClose(true);
}

void HomeMenu::Choose() {
    if (mSelected == 1) EventsRequestQuit();
    Close();
}

void HomeMenu::Poll() {
    if (mIconFrames > 0) mIconFrames--;
    if (!mShown) return;
    PadsPoll();
    for (PadEvent event; mShown && PadsNextEvent(event);) {
        if (!event.mDown) continue;
        if (event.mButton == kPadUp || event.mButton == kPadDown) {
            mSelected = (mSelected + 1) % kNumItems;
            Redraw();
        }
        if (event.mButton == kPadSouth) Choose();
        if (event.mButton == kPadEast || event.mButton == kPadStart) Close();
    }
}

void HomeMenu::Redraw() {
    if (!mPicture) mPicture = std::make_unique<OSPicture>(kPictureWidth, kPictureHeight);
    mPicture->Fill(0, 0, kPictureWidth, kPictureHeight, 40);
    for (int item = 0; item < kNumItems; item++) {
        const int y = 50 + item * 2 * OSPicture::kLineHeight;
        mPicture->DrawText(60, y, item == mSelected ? ">" : " ");
        mPicture->DrawText(90, y, kItems[item], item == mSelected ? 255 : 150);
    }
    DCStoreRange(mPicture->Texels(), kPictureWidth * kPictureHeight);
}

void HomeMenu::Draw() {
    if (mPicture) DrawPicture(*mPicture);
}

void HomeMenu::DrawMenu() {
    if (mCallback) mCallback->HomeMenuDraw();
}

void HomeMenu::DrawIcons() {
    if (mIconFrames == 0 || !mCallback) return;
    mCallback->HomeMenuBannedDraw(std::min(255, mIconFrames * 255 / kIconFade), BannedIcon());
}
