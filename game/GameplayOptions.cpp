#include "game/GameplayOptions.h"

const Messages<GameplayOptions> GameplayOptions::kMessages = {
    {"get_lefty", &GameplayOptions::GetLefty},
    {"set_lefty", &GameplayOptions::SetLefty},
    {"get_vocal_style", &GameplayOptions::GetVocalStyle},
    {"set_vocal_style",
     [](GameplayOptions& options, Args args) {
         options.SetVocalStyle(args.Int(0) == kVocalStatic ? kVocalStatic : kVocalScrolling);
     }},
};
const Properties<GameplayOptions> GameplayOptions::kProperties;

void GameplayOptions::Reset() {
    mLefty = false;
    mVocalStyle = kVocalScrolling;
}
