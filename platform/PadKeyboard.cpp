#include "platform/PadKeyboard.h"

#include "platform/Events.h"
#include "platform/KBD.h"
#include "platform/PadSources.h"

#include <SDL2/SDL.h>

#include <algorithm>
#include <iterator>
#include <span>
#include <string_view>
#include <utility>

// Up to four players on the computer's keyboard, each with a corner of it. Keys count by their place,
// whatever is written on them. F2 to F4 bring the second to fourth player in and out. The first is there from
// the start when nothing else is, and otherwise from the first key on, so that a keyboard nobody plays takes
// no pad from a controller.

namespace {

struct Key {
    SDL_Scancode mKey;
    JoypadButton mGuitar;
    JoypadButton mDrums;

    JoypadButton ButtonOf(PadKind kind) const { return kind == PadKind::Drums ? mDrums : mGuitar; }
};

// The first player has the digits under the left hand and the arrows under the right; the row from D to K
// with the space bar is a drum kit of its own.
constexpr Key kFirst[] = {
    {SDL_SCANCODE_D, kPadNoButton, kPadEast},     {SDL_SCANCODE_F, kPadNoButton, kPadNorth},
    {SDL_SCANCODE_J, kPadNoButton, kPadWest},     {SDL_SCANCODE_K, kPadNoButton, kPadSouth},
    {SDL_SCANCODE_SPACE, kPadSelect, kPadL1},     {SDL_SCANCODE_1, kPadSouth, kPadEast},
    {SDL_SCANCODE_2, kPadEast, kPadNorth},        {SDL_SCANCODE_3, kPadNorth, kPadWest},
    {SDL_SCANCODE_4, kPadWest, kPadSouth},        {SDL_SCANCODE_5, kPadL1, kPadL1},
    {SDL_SCANCODE_TAB, kPadSelect, kPadSelect},   {SDL_SCANCODE_UP, kPadUp, kPadUp},
    {SDL_SCANCODE_DOWN, kPadDown, kPadDown},      {SDL_SCANCODE_LEFT, kPadLeft, kPadLeft},
    {SDL_SCANCODE_RIGHT, kPadRight, kPadRight},   {SDL_SCANCODE_RETURN, kPadSouth, kPadSouth},
    {SDL_SCANCODE_BACKSPACE, kPadEast, kPadEast}, {SDL_SCANCODE_ESCAPE, kPadStart, kPadStart},
};

constexpr Key kSecond[] = {
    {SDL_SCANCODE_Z, kPadSouth, kPadEast},
    {SDL_SCANCODE_X, kPadEast, kPadNorth},
    {SDL_SCANCODE_C, kPadNorth, kPadWest},
    {SDL_SCANCODE_V, kPadWest, kPadSouth},
    {SDL_SCANCODE_B, kPadL1, kPadL1},
    {SDL_SCANCODE_N, kPadUp, kPadUp},
    {SDL_SCANCODE_M, kPadDown, kPadDown},
    {SDL_SCANCODE_COMMA, kPadSelect, kPadSelect},
    {SDL_SCANCODE_PERIOD, kPadStart, kPadStart},
};

constexpr Key kThird[] = {
    {SDL_SCANCODE_Q, kPadSouth, kPadEast},  {SDL_SCANCODE_W, kPadEast, kPadNorth},
    {SDL_SCANCODE_E, kPadNorth, kPadWest},  {SDL_SCANCODE_R, kPadWest, kPadSouth},
    {SDL_SCANCODE_T, kPadL1, kPadL1},       {SDL_SCANCODE_Y, kPadUp, kPadUp},
    {SDL_SCANCODE_U, kPadDown, kPadDown},   {SDL_SCANCODE_I, kPadSelect, kPadSelect},
    {SDL_SCANCODE_O, kPadStart, kPadStart},
};

constexpr Key kFourth[] = {
    {SDL_SCANCODE_KP_1, kPadSouth, kPadEast},      {SDL_SCANCODE_KP_2, kPadEast, kPadNorth},
    {SDL_SCANCODE_KP_3, kPadNorth, kPadWest},      {SDL_SCANCODE_KP_6, kPadWest, kPadSouth},
    {SDL_SCANCODE_KP_9, kPadL1, kPadL1},           {SDL_SCANCODE_KP_7, kPadUp, kPadUp},
    {SDL_SCANCODE_KP_4, kPadDown, kPadDown},       {SDL_SCANCODE_KP_0, kPadSelect, kPadSelect},
    {SDL_SCANCODE_KP_ENTER, kPadStart, kPadStart},
};

struct Player {
    std::span<const Key> mKeys; // of two for one button, the first is for playing and the last for menus
    SDL_Scancode mJoin;
    SDL_Scancode mWhammy;
    int mPad = kNoPad;
    int mLeftPad = kNoPad; // the last one, for those who have gone
};

Player sPlayers[] = {
    {kFirst, SDL_SCANCODE_F1, SDL_SCANCODE_RSHIFT},
    {kSecond, SDL_SCANCODE_F2, SDL_SCANCODE_SLASH},
    {kThird, SDL_SCANCODE_F3, SDL_SCANCODE_P},
    {kFourth, SDL_SCANCODE_F4, SDL_SCANCODE_KP_PLUS},
};

const char* CapOf(SDL_Scancode key) {
    constexpr std::pair<SDL_Scancode, const char*> kShort[] = {
        {SDL_SCANCODE_RETURN, "Enter"}, {SDL_SCANCODE_ESCAPE, "Esc"},    {SDL_SCANCODE_SPACE, "Space"},
        {SDL_SCANCODE_UP, "↑"},         {SDL_SCANCODE_DOWN, "↓"},        {SDL_SCANCODE_LEFT, "←"},
        {SDL_SCANCODE_RIGHT, "→"},      {SDL_SCANCODE_RSHIFT, "R Shift"}};
    for (const auto& [code, cap] : kShort) {
        if (code == key) return cap;
    }
    // Without a display there is no layout, and the key is called by its place.
    const SDL_Keycode written = SDL_GetKeyFromScancode(key);
    const std::string_view name = written ? SDL_GetKeyName(written) : SDL_GetScancodeName(key);
    constexpr std::string_view kNumberPad = "Keypad ";
    return name.data() + (name.starts_with(kNumberPad) ? kNumberPad.size() : 0);
}

void Join(Player& player) {
    const std::string corner = "keyboard " + std::to_string(&player - sPlayers);
    player.mPad = PadsConnect(PadKind::Guitar, PadSource::Keyboard, corner);
}

void OnKey(Player& player, SDL_Scancode code, bool down) {
    const auto key = std::ranges::find(player.mKeys, code, &Key::mKey);
    const bool plays = key != player.mKeys.end();
    const bool first = &player == sPlayers;
    if (down && player.mPad == kNoPad && (code == player.mJoin || (first && plays))) {
        Join(player);
    } else if (down && code == player.mJoin && !first) {
        player.mLeftPad = std::exchange(player.mPad, kNoPad);
        PadsDisconnect(player.mLeftPad);
    }
    if (player.mPad == kNoPad) return;
    if (code == player.mWhammy) PadsSetAxis(player.mPad, kAxisRX, down ? 1 : 0);
    if (plays) PadsSetButton(player.mPad, key->ButtonOf(PadsKind(player.mPad)), down);
}

void OnPadKeyEvent(const SDL_Event& event) {
    if ((event.type != SDL_KEYDOWN && event.type != SDL_KEYUP) || event.key.repeat) return;
    const SDL_Keysym& key = event.key.keysym;
    const bool down = event.type == SDL_KEYDOWN;
    if (down && key.mod & (KMOD_ALT | KMOD_GUI)) return; // meant for the window or the desktop
    if (down && key.scancode == SDL_SCANCODE_HOME) return PadsPressHome();
    if (down && KBDIsTyping()) return;
    for (Player& player : sPlayers) OnKey(player, key.scancode, down);
}

} // namespace

void StartKeyboardPads() {
    EventsAddListener(OnPadKeyEvent);
    bool alone = true;
    for (int pad = 0; pad < kNumPads; pad++) alone = alone && PadsKind(pad) == PadKind::None;
    if (alone) Join(sPlayers[0]);
}

void PadsShareKeyboard(int pads) {
    if (sPlayers[0].mPad == kNoPad) return;
    int there = 0;
    for (int pad = 0; pad < kNumPads; pad++) there += PadsKind(pad) != PadKind::None;
    for (Player& player : sPlayers) {
        if (player.mPad != kNoPad || there >= pads) continue;
        Join(player);
        there++;
    }
}

int PadsKeyboardPlayer(int pad) {
    const Player* const player = std::ranges::find(sPlayers, pad, &Player::mPad);
    return pad == kNoPad || player == std::end(sPlayers) ? -1 : int(player - sPlayers);
}

int PadsKeyboardPlayerAway(int pad) {
    const Player* const player = std::ranges::find_if(
        sPlayers, [pad](const Player& each) { return each.mPad == kNoPad && each.mLeftPad == pad; });
    return pad == kNoPad || player == std::end(sPlayers) ? -1 : int(player - sPlayers);
}

const char* PadsKeyName(int keyboardPlayer, PadKind kind, JoypadButton button, bool inMenus) {
    if (keyboardPlayer < 0 || keyboardPlayer >= int(std::size(sPlayers))) return "";
    const Key* found = nullptr;
    for (const Key& key : sPlayers[keyboardPlayer].mKeys) {
        if (key.ButtonOf(kind) == button && (inMenus || !found)) found = &key;
    }
    return found ? CapOf(found->mKey) : "";
}

const char* PadsWhammyKeyName(int keyboardPlayer) {
    if (keyboardPlayer < 0 || keyboardPlayer >= int(std::size(sPlayers))) return "";
    return CapOf(sPlayers[keyboardPlayer].mWhammy);
}
