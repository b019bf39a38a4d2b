#include "platform/PadSources.h"

#include "platform/Events.h"

#include <SDL2/SDL.h>

#include <algorithm>
#include <iterator>

// Up to four players on the computer's keyboard, each with a corner of it. F1 to F4 put the next instrument
// into a player's hands: guitar, drums, none but the voice; the second to fourth also leave that way. The
// first player is there from the start when nothing else is, and otherwise from the first key on, so that a
// keyboard nobody plays takes no pad from a controller.

namespace {

struct Key {
    SDL_Scancode mKey;
    JoypadButton mGuitar;
    JoypadButton mDrums;
};

// The first player has the digits under the left hand and the arrows under the right; the row from D to K
// with the space bar is a drum kit of its own.
constexpr Key kFirst[] = {
    {SDL_SCANCODE_1, kPadSouth, kPadEast},
    {SDL_SCANCODE_2, kPadEast, kPadNorth},
    {SDL_SCANCODE_3, kPadNorth, kPadWest},
    {SDL_SCANCODE_4, kPadWest, kPadSouth},
    {SDL_SCANCODE_5, kPadL1, kPadL1},
    {SDL_SCANCODE_D, kPadNoButton, kPadEast},
    {SDL_SCANCODE_F, kPadNoButton, kPadNorth},
    {SDL_SCANCODE_J, kPadNoButton, kPadWest},
    {SDL_SCANCODE_K, kPadNoButton, kPadSouth},
    {SDL_SCANCODE_SPACE, kPadSelect, kPadL1},
    {SDL_SCANCODE_TAB, kPadSelect, kPadSelect},
    {SDL_SCANCODE_UP, kPadUp, kPadUp},
    {SDL_SCANCODE_DOWN, kPadDown, kPadDown},
    {SDL_SCANCODE_LEFT, kPadLeft, kPadLeft},
    {SDL_SCANCODE_RIGHT, kPadRight, kPadRight},
    {SDL_SCANCODE_RETURN, kPadSouth, kPadSouth},
    {SDL_SCANCODE_BACKSPACE, kPadEast, kPadEast},
    {SDL_SCANCODE_ESCAPE, kPadStart, kPadStart},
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
    const Key* mKeys;
    int mNumKeys;
    SDL_Scancode mSwitch;
    SDL_Scancode mWhammy;
    int mPad = kNoPad;
};

template <int N> constexpr Player MakePlayer(const Key (&keys)[N], SDL_Scancode change, SDL_Scancode whammy) {
    return {keys, N, change, whammy};
}

Player sPlayers[] = {
    MakePlayer(kFirst, SDL_SCANCODE_F1, SDL_SCANCODE_RSHIFT),
    MakePlayer(kSecond, SDL_SCANCODE_F2, SDL_SCANCODE_SLASH),
    MakePlayer(kThird, SDL_SCANCODE_F3, SDL_SCANCODE_P),
    MakePlayer(kFourth, SDL_SCANCODE_F4, SDL_SCANCODE_KP_PLUS),
};

void SwitchInstrument(Player& player) {
    if (player.mPad == kNoPad) {
        player.mPad = PadsConnect(PadKind::Guitar, PadSource::Keyboard);
        return;
    }
    const PadKind kind = PadsKind(player.mPad);
    if (kind == PadKind::Plain && &player != &sPlayers[0]) {
        PadsDisconnect(player.mPad);
        player.mPad = kNoPad;
    } else {
        PadsSetKind(player.mPad, PadsNextKind(kind));
    }
}

const Key* FindKey(const Player& player, SDL_Scancode key) {
    const Key* end = player.mKeys + player.mNumKeys;
    const Key* found = std::find_if(player.mKeys, end, [key](const Key& row) { return row.mKey == key; });
    return found == end ? nullptr : found;
}

void OnKey(Player& player, SDL_Scancode key, bool down) {
    if (key == player.mSwitch && down) return SwitchInstrument(player);
    const Key* row = FindKey(player, key);
    if (row && down && player.mPad == kNoPad && &player == &sPlayers[0]) SwitchInstrument(player);
    if (player.mPad == kNoPad) return;
    if (key == player.mWhammy) PadsSetAxis(player.mPad, kAxisRX, down ? 1 : 0);
    if (!row) return;
    const bool drums = PadsKind(player.mPad) == PadKind::Drums;
    PadsSetButton(player.mPad, drums ? row->mDrums : row->mGuitar, down);
}

void OnEvent(const SDL_Event& event) {
    if ((event.type != SDL_KEYDOWN && event.type != SDL_KEYUP) || event.key.repeat) return;
    for (Player& player : sPlayers) OnKey(player, event.key.keysym.scancode, event.type == SDL_KEYDOWN);
}

} // namespace

void StartKeyboardPads() {
    EventsAddListener(OnEvent);
    bool alone = true;
    for (int pad = 0; pad < kNumPads; pad++) alone = alone && PadsKind(pad) == PadKind::None;
    if (alone) SwitchInstrument(sPlayers[0]);
}

int PadsKeyboardPlayer(int pad) {
    const auto player = std::find_if(std::begin(sPlayers), std::end(sPlayers),
                                     [pad](const Player& each) { return pad != kNoPad && each.mPad == pad; });
    return player == std::end(sPlayers) ? -1 : int(player - std::begin(sPlayers));
}
