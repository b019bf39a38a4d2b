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
#include "tools/disc/Faults.h"

#include <algorithm>
#include <bit>
#include <cmath>
#include <vector>

namespace {

constexpr float kReach = 10.5f; // of a cell, so that pictures don't bleed into one another
constexpr int kSamples = 3;     // of a texel, each way

Vector2 Point(const DataArray& step, int i) {
    const DataArray& point = *step.LiteralArray(i);
    return {point.Float(0), point.Float(1)};
}

bool InDisc(const DataArray& disc, const Vector2& at) {
    const float across = disc.Float(3), upright = disc.Size() > 4 ? disc.Float(4) : across;
    return std::hypot((at.x - disc.Float(1)) / across, (at.y - disc.Float(2)) / upright) <= 1;
}

bool OnLine(const DataArray& line, const Vector2& at) {
    for (int i = 3; i < line.Size(); ++i) {
        const Vector2 from = Point(line, i - 1), to = Point(line, i);
        const float x = at.x - from.x, y = at.y - from.y, runX = to.x - from.x, runY = to.y - from.y;
        const float nearest = std::clamp((x * runX + y * runY) / (runX * runX + runY * runY), 0.0f, 1.0f);
        if (std::hypot(x - nearest * runX, y - nearest * runY) <= line.Float(1)) return true;
    }
    return false;
}

// From inside, the way to the right crosses the outline an odd number of times.
bool InShape(const DataArray& shape, const Vector2& at) {
    bool inside = false;
    for (int i = 1; i < shape.Size(); ++i) {
        const Vector2 from = Point(shape, i), to = Point(shape, i + 1 < shape.Size() ? i + 1 : 1);
        if ((from.y > at.y) == (to.y > at.y)) continue;
        inside ^= at.x < from.x + (to.x - from.x) * (at.y - from.y) / (to.y - from.y);
    }
    return inside;
}

Vector2 Unturned(const Vector2& at, float degrees) {
    const float sine = std::sin(degrees * kPi / 180), cosine = std::cos(degrees * kPi / 180);
    return {at.x * cosine - at.y * sine, at.x * sine + at.y * cosine};
}

// The steps stand behind the list's first word.
bool Covers(const DataArray& steps, Vector2 at) {
    static const Symbol kDisc("disc"), kLine("line"), kShape("shape"), kCut("cut"), kTurn("turn");
    bool covered = false;
    for (int i = 1; i < steps.Size(); ++i) {
        const DataArray& step = *steps.LiteralArray(i);
        const Symbol kind = step.LiteralSym(0);
        if (kind == kTurn) at = Unturned(at, step.Float(1));
        if (kind == kCut) covered = covered && !Covers(step, at);
        covered = covered || (kind == kDisc && InDisc(step, at)) || (kind == kLine && OnLine(step, at)) ||
                  (kind == kShape && InShape(step, at));
    }
    return covered;
}

uint8_t Coverage(const DataArray& icon, int side, int x, int y) {
    const auto place = [side](int texel, int sample) {
        return kReach * (2 * (texel + (sample + 0.5f) / kSamples) / side - 1);
    };
    int covered = 0;
    for (int i = 0; i < kSamples * kSamples; ++i)
        covered += Covers(icon, {place(x, i % kSamples), -place(y, i / kSamples)});
    return uint8_t(255 * covered / (kSamples * kSamples));
}

DataNode Misplaced(const DataArray* command, const char* needs) {
    Fault(command, MakeString("this needs %s", needs));
    return DataNode(0);
}

// The pictures stand in one row.
DataNode DrawIcons(DataArray* command) {
    auto* const font = dynamic_cast<RndFont*>(gDataThis);
    RndTex* const tex = font && font->GetMat() ? font->GetMat()->DiffuseTex() : nullptr;
    if (!tex) return Misplaced(command, "a font with a texture");
    const int side = int(std::bit_ceil(unsigned(std::clamp(command->Int(1), 8, 128))));
    const int count = command->Size() - 2, width = side * int(std::bit_ceil(unsigned(count)));
    std::vector<GXColor> texels(size_t(width) * side, GXColor{255, 255, 255, 0});
    font->SetCells(float(side), float(side));
    for (int cell = 0; cell < count; ++cell) {
        const DataArray& icon = *command->LiteralArray(2 + cell);
        font->SetGlyph(icon.Str(0)[0], {.mCellX = cell, .mWidth = 1, .mAdvance = 1});
        for (int y = 0; y < side; ++y)
            for (int x = 0; x < side; ++x) texels[y * width + cell * side + x].a = Coverage(icon, side, x, y);
    }
    tex->SetBitmap(width, side, 32, RndTex::kRegular, false, nullptr);
    RndBitmap picture;
    tex->LockBitmap(picture, RndTex::kLockWrite);
    picture.SetPixels(texels.data());
    tex->UnlockBitmap();
    return DataNode(0);
}

// The letter, with its room in a line, covers what a whole texture would.
DataNode ShowLetter(DataArray* command) {
    auto* const mat = dynamic_cast<RndMat*>(gDataThis);
    const auto* const font = dynamic_cast<RndFont*>(command->GetObj(1));
    const unsigned short letter = command->Str(2)[0];
    if (!mat || !font || font->CharWidth(letter) == 0)
        return Misplaced(command, "a material, and a font with that letter");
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
