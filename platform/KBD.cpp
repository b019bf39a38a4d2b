#include "platform/KBD.h"

#include "platform/Events.h"

#include <SDL2/SDL.h>

#include <deque>

namespace {

std::deque<KBDPress> sPresses;
bool sTyping = false;

struct KeyRow {
    SDL_Keycode mHost;
    int mKey;
};

constexpr KeyRow kKeys[] = {
    {SDLK_INSERT, kKeyInsert}, {SDLK_HOME, kKeyHome},         {SDLK_END, kKeyEnd}, {SDLK_PAGEUP, kKeyPageUp},
    {SDLK_LEFT, kKeyLeft},     {SDLK_PAGEDOWN, kKeyPageDown}, {SDLK_UP, kKeyUp},   {SDLK_RIGHT, kKeyRight},
    {SDLK_DOWN, kKeyDown},     {SDLK_KP_ENTER, kKeyEnter},
};

int KeyOf(SDL_Keycode key) {
    if (key > 0 && key < 128) return key;
    if (key >= SDLK_F1 && key <= SDLK_F12) return kKeyF1 + key - SDLK_F1;
    for (const KeyRow& row : kKeys) {
        if (row.mHost == key) return row.mKey;
    }
    return 0;
}

void OnTyping(const SDL_Event& event) {
    if (event.type == SDL_TEXTINPUT && sTyping)
        sPresses.push_back({kKeyText, false, false, false, event.text.text});
    if (event.type != SDL_KEYDOWN) return;
    const int key = KeyOf(event.key.keysym.sym);
    const int modifiers = event.key.keysym.mod;
    if (!key) return;
    sPresses.push_back(
        {key, (modifiers & KMOD_SHIFT) != 0, (modifiers & KMOD_CTRL) != 0, (modifiers & KMOD_ALT) != 0});
}

} // namespace

void KBDInit() { EventsAddListener(OnTyping); }

void KBDSetTyping(bool typing) {
    sTyping = typing;
    typing ? SDL_StartTextInput() : SDL_StopTextInput();
}

bool KBDIsTyping() { return sTyping; }

bool KBDNextPress(KBDPress& press) {
    if (sPresses.empty()) return false;
    press = sPresses.front();
    sPresses.pop_front();
    return true;
}
