#pragma once
// A picture that is painted shape by shape, x to the right and y down. A shape is known by how far each point
// is from its edge, which gives smooth edges, outlines and glows alike. Scenes paint through Sketches.cpp.

#include "core/Color.h"
#include "core/Geo.h"
#include "platform/GXTypes.h"

#include <functional>
#include <vector>

class Canvas {
public:
    using Contour = std::vector<Vector2>;

    struct Shape {
        std::function<float(const Vector2&)> mDistance; // below 0 inside
        Vector2 mLow, mHigh;                            // the corners of a box around it
    };
    static Shape Rect(const Vector2& low, const Vector2& size, float radius);
    static Shape Oval(const Vector2& middle, const Vector2& radii);
    static Shape Stroke(Contour path, float width);
    static Shape Area(std::vector<Contour> contours);         // one that runs the other way round is a hole
    static Contour Curve(const Contour& points, bool closed); // through all of them

    struct Ink {
        Yrn::Color mTop{1, 1, 1, 1}, mBottom{1, 1, 1, 1};
        float mSoft = 0;     // the width of the edge
        float mOutline = 0;  // the width of a line along the edge, in place of the whole shape
        float mGlow = 0;     // how far it shines
        float mCore = 0;     // from so far inside on it is white with heat
        bool mLight = false; // adds to what is there
    };

    Canvas(int width, int height);
    int Width() const { return mWidth; }
    int Height() const { return mHeight; }

    // Where shapes land: (x y 1) times this is a place on the canvas, once divided by its z.
    Yrn::Matrix3 mFrame;

    void Paint(const Shape& shape, const Ink& ink);
    // What lies below the horizon is seen in wet ground: drawn out downwards, and rippled sideways.
    void Ripple(float horizon, float length, float sway);

    std::vector<GXColor> Texels() const; // in rows

private:
    Yrn::Color& At(int x, int y) { return mColors[y * mWidth + x]; }
    void FindBounds(const Shape& shape, float margin, Vector2& low, Vector2& high) const;

    int mWidth, mHeight;
    std::vector<Yrn::Color> mColors; // multiplied by their alpha
};
