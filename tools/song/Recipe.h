#pragma once
// Sound effects from recipes: each sound of a file under data/sfx is a few layers, one a line.
// data/sfx/README.md lists what a layer can be.

#include "tools/song/Signal.h"

#include <string>
#include <string_view>
#include <vector>

namespace song {

struct Effect {
    std::string name;
    Stereo sound;
    bool loops = false;
};

// fileName is for complaints, which are ScoreErrors and name the line.
std::vector<Effect> MakeEffects(std::string_view recipes, std::string_view fileName);

} // namespace song
