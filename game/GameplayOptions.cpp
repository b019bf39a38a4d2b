#include "game/GameplayOptions.h"

#include "game/GameHost.h"

const Messages<GameplayOptions> GameplayOptions::kMessages = {
    {"get_lefty", &GameplayOptions::GetLefty},
    {"set_lefty", &GameplayOptions::SetLefty},
    {"get_vocal_style", &GameplayOptions::GetVocalStyle},
    {"set_vocal_style",
     [](GameplayOptions& options, Args args) {
         options.SetVocalStyle(args.Int(0) == kVocalStatic ? kVocalStatic : kVocalScrolling);
     }},
    {"get_vocal_volume", &GameplayOptions::GetVocalVolume},
    {"set_vocal_volume", &GameplayOptions::SetVocalVolume},
};
const Properties<GameplayOptions> GameplayOptions::kProperties;

GameplayOptions& GameplayOptions::operator=(const GameplayOptions& other) {
    SetLefty(other.GetLefty());
    SetVocalStyle(other.GetVocalStyle());
    SetVocalVolume(other.GetVocalVolume());
    return *this;
}

void GameplayOptions::SetVocalVolume(int step) {
    if (step >= 0 && step < TheProfiles->GetSliderStepCount()) Change(mVocalVolume, step);
}

void GameplayOptions::Reset() {
    SetLefty(false);
    SetVocalStyle(kVocalScrolling);
    SetVocalVolume(kLoudest);
}

void GameplayOptions::Save(BinStream& stream) const {
    stream << mLefty << mVocalVolume << mVocalStyle;
    mDirty = false;
}

void GameplayOptions::Load(BinStream& stream, int version) {
    int volume;
    int style = mVocalStyle;
    stream >> mLefty >> volume;
    if (version > 0) stream >> style;
    SetVocalVolume(volume);
    mVocalStyle = style == kVocalStatic ? kVocalStatic : kVocalScrolling;
    mDirty = false;
}
