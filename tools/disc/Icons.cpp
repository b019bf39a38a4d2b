// Draws a font whose letters are small pictures, and lets materials show single letters:
//
//     (Font icons.font (mat icons.mat)
//        {draw_icons 64
//           ("O" (disc 0 0 9) (cut (disc 0 0 6)))
//           ("!" (turn 10) (line 1.5 (0 8) (0 -2)) (shape (0 -5) (2 -7) (0 -9) (-2 -7)))})
//     (Mat seven.mat {show_letter figures.font "7"})
//
// The number is the side of a picture in texels. A picture reaches from -10 to 10, x to the right and y
// upwards, and is drawn step by step:
//
//     (disc x y radius [upright_radius])
//     (line radius (x y) (x y) ...)      with round ends
//     (shape (x y) (x y) (x y) ...)      any outline
//     (cut steps ...)                    takes away what they would draw
//     (turn degrees)                     what follows is turned clockwise
#include "tools/disc/Disc.h"

#include "core/DataFunc.h"
#include "core/DataUtl.h"
#include "core/MakeString.h"
#include "core/Trig.h"
#include "render/Font.h"
#include "tools/disc/Canvas.h"
#include "tools/disc/Faults.h"

#include <algorithm>
#include <bit>
#include <cmath>

namespace {

constexpr float kReach = 10.5f; // of a cell, so that pictures don't bleed into one another

Canvas::Contour ReadContour(const DataArray& step, int first) {
    Canvas::Contour points;
    for (int i = first; i < step.Size(); ++i)
        points.emplace_back(step.LiteralArray(i)->Float(0), step.LiteralArray(i)->Float(1));
    return points;
}

Vector2 Unturned(const Vector2& at, float degrees) {
    const float sine = std::sin(degrees * kRadiansPerDegree), cosine = std::cos(degrees * kRadiansPerDegree);
    return {at.x * cosine - at.y * sine, at.x * sine + at.y * cosine};
}

Canvas::Shape Drawing(const DataArray& steps);

Canvas::Shape ShapeOf(const DataArray& step) {
    const Symbol kind = step.LiteralSym(0);
    if (kind == "disc")
        return Canvas::Oval({step.Float(1), step.Float(2)}, {step.Float(3), step.Float(step.Size() - 1)});
    if (kind == "line") return Canvas::Stroke(ReadContour(step, 2), 2 * step.Float(1));
    if (kind == "shape") return Canvas::Area({ReadContour(step, 1)});
    if (kind != "cut") Fault(&step, MakeString("an icon has no step %s", kind));
    return Drawing(step);
}

// The steps, which stand behind the list's first word, as one shape.
Canvas::Shape Drawing(const DataArray& steps) {
    Canvas::Shape all{[](const Vector2&) { return kReach; }, {-kReach, -kReach}, {kReach, kReach}};
    float degrees = 0;
    for (int i = 1; i < steps.Size(); ++i) {
        const DataArray& step = *steps.LiteralArray(i);
        if (step.LiteralSym(0) == "turn") {
            degrees += step.Float(1);
            continue;
        }
        all.mDistance = [before = all.mDistance, next = ShapeOf(step).mDistance, degrees,
                         cuts = step.LiteralSym(0) == "cut"](const Vector2& at) {
            const float distance = next(Unturned(at, degrees));
            return cuts ? std::max(before(at), -distance) : std::min(before(at), distance);
        };
    }
    return all;
}

// The pictures stand in one row.
DataNode DrawIcons(DataArray* command) {
    auto* const font = dynamic_cast<RndFont*>(DataThis());
    RndTex* const tex = font && font->GetMat() ? font->GetMat()->DiffuseTex() : nullptr;
    if (!tex) return Fault(command, "this needs a font with a texture");
    const int side = int(std::bit_ceil(unsigned(std::clamp(command->Int(1), 8, 128))));
    const int count = command->Size() - 2, width = side * int(std::bit_ceil(unsigned(count)));
    Canvas canvas(width, side);
    canvas.mFrame.x.x = side / (2 * kReach);
    canvas.mFrame.y.y = -canvas.mFrame.x.x;
    font->SetCells(float(side), float(side));
    for (int cell = 0; cell < count; ++cell) {
        const DataArray& icon = *command->LiteralArray(2 + cell);
        font->SetGlyph(icon.Str(0)[0], {.mCellX = cell, .mWidth = 1, .mAdvance = 1});
        canvas.mFrame.z = Vector3((cell + 0.5f) * side, 0.5f * side, 1);
        canvas.Paint(Drawing(icon), {});
    }
    SetTexels(*tex, width, side, canvas.Texels().data());
    return DataNode(0);
}

// The letter, with its room in a line, covers what a whole texture would.
DataNode ShowLetter(DataArray* command) {
    auto* const mat = dynamic_cast<RndMat*>(DataThis());
    const auto* const font = dynamic_cast<RndFont*>(command->GetObj(1));
    const unsigned short letter = command->Str(2)[0];
    if (!mat || !font || font->CharWidth(letter) == 0)
        return Fault(command, "this needs a material, and a font with that letter");
    Vector2 from, to;
    font->GetTexCoords(letter, from, to);
    Transform part;
    part.m.x.x = (to.x - from.x) * font->CharAdvance(letter) / font->CharWidth(letter);
    part.m.y.y = to.y - from.y;
    part.v = Vector3(from.x, from.y, 0);
    mat->SetDiffuseTex(font->GetMat()->DiffuseTex());
    mat->mTexGen = RndMat::kTexGenXfmOrigin;
    mat->SetTexXfm(part);
    return DataNode(0);
}

} // namespace

void AddIcons() { DataRegisterFuncs({{"draw_icons", DrawIcons}, {"show_letter", ShowLetter}}); }
