#include "system/HomeMenu.h"

#include "platform/Events.h"

#include <algorithm>

namespace {

enum Item { kGoOn, kLeave, kNumItems };
constexpr const char* kItems[kNumItems] = {"Go on", "Leave the game"};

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
    mPicture = std::make_unique<OSPicture>(720, 400);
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
        if (event.mDown) OnPress(event.mButton);
    }
}

void HomeMenu::OnPress(JoypadButton button) {
    if (button == kPadUp || button == kPadDown) {
        mSelected = (mSelected + 1) % kNumItems;
        return Redraw();
    }
    if (button == kPadSouth && mSelected == kLeave) EventsRequestQuit();
    if (button == kPadSouth || button == kPadEast || button == kPadStart) Close();
}

void HomeMenu::Redraw() {
    mPicture->Clear();
    mPicture->Label({0, 10, 720, 100}, "HOME", {52, 150});
    for (int item = 0; item < kNumItems; item++) {
        const OSPicture::Box box = {60, 150 + item * 120.0f, 600, 96};
        const bool selected = item == mSelected;
        if (selected) mPicture->Fill(box, 48, 255);
        mPicture->Label(box, kItems[item], {40, static_cast<unsigned char>(selected ? 0 : 255)});
    }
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
