#include "meta/story/Achievements.h"

#include "core/Dir.h"

Achievements& TheAchievements = *new Achievements;

const Messages<Achievements> Achievements::kMessages = {
    {"submit", [](Achievements&) {}},
    {"test_submit_all", [](Achievements&) {}},
    {"send_remote_coattails", [](Achievements&) {}},
    {"set_allow_achievements", [](Achievements& self, Args args) { self.mAllowed = args.Int(0) != 0; }},
};
const Properties<Achievements> Achievements::kProperties;

void Achievements::Init() { SetName("achievements", ObjectDir::sMainDir); }
