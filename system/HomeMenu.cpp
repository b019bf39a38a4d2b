#include "system/HomeMenu.h"

#include "platform/Events.h"
#include "system/KeyHints.h"

#include <algorithm>

namespace {

enum Item { kGoOn, kLeave, kNumItems };
constexpr const char* kItems[kNumItems] = {"Play on", "Leave the game"};

constexpr int kIconFrames = 90;
constexpr int kIconFade = 30;

// A barred circle.
OSPicture* MakeBannedIcon() {
    OSPicture* const icon = new OSPicture(56, 56);
    icon->Fill({2, 2, 52, 52}, 26, 255);
    icon->Fill({8, 8, 40, 40}, 20, 0);
    icon->Line(13, 13, 43, 43, 6, 255);
    icon->Finish();
    return icon;
}

} // namespace

void HomeMenu::Toggle() {
    if (IsShown()) return Close();
    if (mAllowed && !mAllowed()) return ShowBannedIcon();
    Open();
}

void HomeMenu::ShowBannedIcon() { mIconFrames = kIconFrames; }

void HomeMenu::Open() {
    mPicture = std::make_unique<OSPicture>(720, 480);
    mPad = FirstConnectedPad();
    mSelected = kGoOn;
    Redraw();
    if (mCallback) mCallback->HomeMenuOpen(true);
}

void HomeMenu::Close() {
    mPicture.reset();
    if (mCallback) mCallback->HomeMenuClose(true);
}

void HomeMenu::Poll() {
    if (mIconFrames > 0) mIconFrames--;
    if (IsShown()) PadsPoll();
    for (PadEvent event; IsShown() && PadsNextEvent(event);) {
        if (event.mDown) OnPress(event.mPad, event.mButton);
    }
}

void HomeMenu::OnPress(int pad, JoypadButton button) {
    mPad = pad;
    if (button == kPadUp || button == kPadDown) {
        mSelected = (mSelected + 1) % kNumItems;
        return Redraw();
    }
    if (button == kPadSouth && mSelected == kLeave) EventsRequestQuit();
    if (button == kPadSouth || button == kPadEast || button == kPadStart) Close();
}

void HomeMenu::Redraw() {
    mPicture->Clear();
    mPicture->Label({0, 10, 720, 100}, "Just a moment", {44});
    for (int item = 0; item < kNumItems; item++) {
        const OSPicture::Box box = {110, 150 + item * 92.0f, 500, 76};
        const bool selected = item == mSelected;
        mPicture->Use(selected ? OSPicture::kSigns : OSPicture::kWords);
        if (selected) mPicture->Fill(box, 26, 255);
        mPicture->Label(box, kItems[item], {34, static_cast<unsigned char>(selected ? 0 : 255)});
    }
    const bool hasEscape = PadsSource(mPad) == PadSource::Keyboard && PadsKeyboardPlayer(mPad) <= 0;
    PaintKeyHints(*mPicture, 410, mPad,
                  {{kPadSouth, OSPicture::kGreenKeys, "Choose"},
                   {hasEscape ? kPadStart : kPadEast, OSPicture::kRedKeys, "Back"}});
    mPicture->Finish();
}

void HomeMenu::Draw() {
    if (mPicture) mPicture->Draw();
}

void HomeMenu::DrawMenu() {
    if (mCallback) mCallback->HomeMenuDraw();
}

void HomeMenu::DrawIcons() {
    if (mIconFrames == 0 || !mCallback) return;
    static const OSPicture* const sBanned = MakeBannedIcon();
    mCallback->HomeMenuBannedDraw(std::min(255, mIconFrames * 255 / kIconFade), *sBanned);
}
