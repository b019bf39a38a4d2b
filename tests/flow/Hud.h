#pragma once
// Finds what stands on the HUD of the song being played.

#include "track/TrackPanel.h"
#include "ui/PanelDir.h"

#include <initializer_list>
#include <stdexcept>
#include <string>

// The last name is the object's, those before lead from scene to scene.
template <class T> T& OnHud(std::initializer_list<const char*> path) {
    Yrn::Object* found = GetTrackPanel()->LoadedDir();
    for (const char* name : path) {
        auto* const scene = dynamic_cast<ObjectDir*>(found);
        found = scene ? scene->FindObject(name) : nullptr;
    }
    if (auto* object = dynamic_cast<T*>(found)) return *object;
    throw std::runtime_error(std::string("the HUD has no such ") + path.end()[-1]);
}

// The HUD is flat; a unit of it is twenty dots, from the middle of the screen.
constexpr float kDotsAUnit = 20;
