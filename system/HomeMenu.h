#pragma once
// The system's own menu, over whatever the game shows: go on, or leave the game. It opens with a controller's
// guide button or the keyboard's Home key, as far as the game allows it; while it is open the game draws
// nothing and hears no controller. The renderer registers itself to draw it.

#include "platform/OSPicture.h"
#include "platform/Pads.h"

#include <memory>

class HomeMenu {
public:
    class Callback {
    public:
        virtual ~Callback() = default;
        virtual void HomeMenuOpen(bool) {}
        virtual void HomeMenuClose(bool) {}
        // Calls HomeMenu::Draw back with a projection from (-416, 228) at the top left to (416, -228).
        virtual void HomeMenuDraw() {}
        // Icons in the corners of the game's picture; alpha is 0 to 255.
        virtual void HomeMenuBannedDraw(short /*alpha*/, const OSPicture& /*icon*/) {}
        virtual void SDIconDraw(short /*alpha*/, const OSPicture& /*icon*/) {}
    };

    void RegisterCallback(Callback* callback) { mCallback = callback; }
    // Whether the current screen lets the menu open.
    void SetAllowedTest(bool (*allowed)()) { mAllowed = allowed; }

    bool IsShown() const { return mPicture != nullptr; }
    void Toggle();
    void ShowBannedIcon(); // tells that the menu cannot open now

    void Poll();
    void Draw();      // the menu's content, with the projection that the callback has set
    void DrawMenu();  // a whole frame
    void DrawIcons(); // inside a frame of the game

private:
    void Open();
    void Close();
    void OnPress(int pad, JoypadButton button);
    void Redraw();

    Callback* mCallback = nullptr;
    bool (*mAllowed)() = nullptr;
    int mSelected = 0;
    int mPad = 0;                        // whose keys are shown
    int mIconFrames = 0;                 // how long the icon stays
    std::unique_ptr<OSPicture> mPicture; // while it is shown
};
