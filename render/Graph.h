#pragma once
// Debug marks in the world and on the screen, collected during a frame and drawn at the end of its
// world, or with its own end when they come later.

#include "core/Color.h"
#include "core/Geo.h"
#include "core/Str.h"

#include <functional>
#include <vector>

class RndGraph {
public:
    // The marks of the current frame.
    static RndGraph* GetOneFrame();
    static void DrawAll();
    static void Terminate();

    void AddSphere(const Vector3& center, float radius, const Yrn::Color& color, int segments);
    void AddString(const char* text, const Vector2& position, const Yrn::Color& color);

private:
    std::vector<std::function<void()>> mMarks;
};
