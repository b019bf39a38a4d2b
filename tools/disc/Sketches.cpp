// Paints a texture shape by shape, in texels from its top left corner. Between the shapes may stand loops and
// whatever else scripts can do.
//
//     (Tex sign.tex {sketch 128 64
//        {rect 0 0 128 64 (round 8) (color "1B2148" "0B0E23")}
//        {lettering "LeagueSpartan-Bold.otf" "OPEN" 64 44 36 (color "FF4D5E") (outline 2) (glow 10)}})
//
//     {rect left top width height}    (round radius)
//     {oval x y radius upright_radius}
//     {stroke width (x y) (x y) ...}  (curved TRUE) bends it through the points
//     {area (x y) (x y) (x y) ...}    the same
//     {lettering font text x y size}  the place is the middle of the line that the letters stand on
//
// Every shape also knows (color top bottom), (soft width), (outline width), (glow reach), (core depth) and
// (light TRUE): see Canvas::Ink.
//
//     {placed x y scale degrees shapes...}            moved, scaled and turned clockwise
//     {in_depth (x y z) (x y z) (x y z) shapes...}    on a plane in space, seen from the origin: which way
//                                                     its x runs, which its y, and where it begins
//     {ripple horizon length sway}                    see Canvas::Ripple
//
// A source "name.sketch" holds one such command, and becomes the picture file "name.png". Behind it may stand
// other files for the same picture: ("small/name.bmp" small) has a quarter of its width, ("name_gray.png"
// gray) has lost its colours. A source "name.film" holds {film width height frames ($time) shapes...} and
// becomes the film "name.ogv"; its time runs from 0 to 1. (1200 10) in place of a number is so many frames,
// with 10 of them a second instead of 30.
#include "tools/disc/Disc.h"

#include "core/DataFile.h"
#include "core/DataFunc.h"
#include "core/FileStream.h"
#include "core/FileUtil.h"
#include "core/Trig.h"
#include "render/Tex.h"
#include "tools/disc/Canvas.h"
#include "tools/disc/Faults.h"
#include "tools/disc/Settings.h"

#include <ft2build.h>
#include FT_FREETYPE_H
#include FT_OUTLINE_H

namespace {

Canvas* sCanvas = nullptr; // of the sketch that is running

template <class T> T Setting(const DataArray* command, const char* name) {
    T value{};
    command->FindData(name, value);
    return value;
}

Vector2 Pair(const DataArray* array, int first) { return {array->Float(first), array->Float(first + 1)}; }

DataNode Paint(const DataArray* command, const Canvas::Shape& shape) {
    if (!sCanvas) return Fault(command, "shapes like this belong in a sketch");
    Canvas::Ink ink{.mSoft = Setting<float>(command, "soft"),
                    .mOutline = Setting<float>(command, "outline"),
                    .mGlow = Setting<float>(command, "glow"),
                    .mCore = Setting<float>(command, "core"),
                    .mLight = Setting<bool>(command, "light")};
    if (const DataArray* const color = command->FindArray("color")) {
        ink.mBottom = ink.mTop = ReadColor(color->Str(1));
        if (color->Size() > 2) ink.mBottom = ReadColor(color->Str(2));
    }
    sCanvas->Paint(shape, ink);
    return 0;
}

// ---- Shapes

Canvas::Contour ReadPoints(const DataArray* command, bool closed) {
    Canvas::Contour points;
    for (int i = 1; i < command->Size(); ++i)
        if (command->Type(i) == kDataArray && command->Array(i)->Type(0) != kDataSymbol)
            points.push_back(Pair(command->Array(i), 0));
    return Setting<bool>(command, "curved") ? Canvas::Curve(points, closed) : points;
}

DataNode Rect(DataArray* command) {
    const Vector2 corner = Pair(command, 1), size = Pair(command, 3);
    return Paint(command, Canvas::Rect(corner, size, Setting<float>(command, "round")));
}

DataNode Oval(DataArray* command) {
    const Vector2 middle = Pair(command, 1), radii = Pair(command, 3);
    return Paint(command, Canvas::Oval(middle, radii));
}

DataNode Stroke(DataArray* command) {
    const float width = command->Float(1);
    return Paint(command, Canvas::Stroke(ReadPoints(command, false), width));
}

DataNode Area(DataArray* command) { return Paint(command, Canvas::Area({ReadPoints(command, true)})); }

// Follows the outlines of letters, in the font's units.
struct Pen {
    std::vector<Canvas::Contour> mContours;
    float mX = 0; // where the letter begins

    // Bends towards the points before the last one.
    static int Draw(void* self, std::initializer_list<const FT_Vector*> points) {
        constexpr int kSteps = 4;
        Pen& pen = *static_cast<Pen*>(self);
        Canvas::Contour& contour = pen.mContours.back();
        Canvas::Contour frame(contour.end() - !contour.empty(), contour.end());
        for (const FT_Vector* point : points) frame.emplace_back(pen.mX + point->x, -point->y);
        for (int step = points.size() > 1 ? 1 : kSteps; step <= kSteps; ++step) {
            Canvas::Contour left = frame;
            for (; left.size() > 1; left.pop_back())
                for (size_t i = 1; i < left.size(); ++i)
                    Interp(left[i - 1], left[i], float(step) / kSteps, left[i - 1]);
            contour.push_back(left[0]);
        }
        return 0;
    }

    void Write(FT_Face face, const char* text) {
        using Point = const FT_Vector*;
        static constexpr FT_Outline_Funcs kMoves = {
            [](Point to, void* pen) {
                return static_cast<Pen*>(pen)->mContours.emplace_back(), Draw(pen, {to});
            },
            [](Point to, void* pen) { return Draw(pen, {to}); },
            [](Point by, Point to, void* pen) {
                return Draw(pen, {by, to});
            },
            [](Point by, Point then, Point to, void* pen) {
                return Draw(pen, {by, then, to});
            },
            0,
            0};
        for (; *text && !FT_Load_Char(face, *text, FT_LOAD_NO_SCALE); ++text) {
            FT_Outline_Decompose(&face->glyph->outline, &kMoves, this);
            mX += face->glyph->advance.x;
        }
    }
};

DataNode Lettering(DataArray* command) {
    FT_Library library = nullptr;
    FT_Face face = nullptr;
    Pen pen;
    float scale = 0;
    if (!FT_Init_FreeType(&library) && !FT_New_Face(library, FindFont(command->Str(1)).c_str(), 0, &face)) {
        pen.Write(face, command->Str(2));
        scale = command->Float(5) / face->units_per_EM;
    }
    FT_Done_FreeType(library);
    if (pen.mContours.empty()) return Fault(command, "there is no such font, or nothing to write");
    const Vector2 at = Pair(command, 3);
    for (Canvas::Contour& contour : pen.mContours)
        for (Vector2& point : contour)
            point = {at.x + (point.x - pen.mX / 2) * scale, at.y + point.y * scale};
    return Paint(command, Canvas::Area(std::move(pen.mContours)));
}

// ---- Where they land

DataNode PaintInFrame(DataArray* command, int first, const Yrn::Matrix3& frame) {
    if (!sCanvas) return Fault(command, "this belongs in a sketch");
    const Yrn::Matrix3 outer = sCanvas->mFrame;
    Multiply(frame, outer, sCanvas->mFrame);
    for (int i = first; i < command->Size(); ++i) command->Evaluate(i);
    sCanvas->mFrame = outer;
    return 0;
}

DataNode Placed(DataArray* command) {
    const Vector2 at = Pair(command, 1);
    const float scale = command->Float(3), angle = command->Float(4) * kRadiansPerDegree;
    const float cosine = scale * std::cos(angle), sine = scale * std::sin(angle);
    return PaintInFrame(command, 5, {{cosine, sine, 0}, {-sine, cosine, 0}, {at.x, at.y, 1}});
}

DataNode InDepth(DataArray* command) {
    const auto vector = [command](int i) {
        const DataArray* const parts = command->Array(i);
        return parts ? Vector3(parts->Float(0), parts->Float(1), parts->Float(2)) : Vector3();
    };
    return PaintInFrame(command, 4, {vector(1), vector(2), vector(3)});
}

DataNode Ripple(DataArray* command) {
    if (!sCanvas) return Fault(command, "this belongs in a sketch");
    sCanvas->Ripple(command->Float(1), command->Float(2), command->Float(3));
    return 0;
}

// ---- Whole pictures

Canvas PaintSketch(DataArray* command, int first = 3) {
    const auto side = [command](int i) { return std::clamp(command->Int(i), 1, RndBitmap::kMaxSize); };
    Canvas canvas(side(1), side(2));
    Canvas* const outer = std::exchange(sCanvas, &canvas);
    PaintInFrame(command, first, Yrn::Matrix3());
    sCanvas = outer;
    return canvas;
}

DataNode Sketch(DataArray* command) {
    auto* const tex = CommandTarget<RndTex>(command);
    if (!tex) return 0;
    const Canvas canvas = PaintSketch(command);
    SetTexels(*tex, canvas.Width(), canvas.Height(), canvas.Texels().data());
    return 0;
}

std::string PictureFile(const std::string& source) {
    return MakeString("%s/gen/%s.png_wii", FileGetPath(source.c_str()), FileGetBase(source.c_str()));
}

// Pictures of their own are shown large and small, so they get their smaller levels.
void SavePicture(RndBitmap& picture, const char* path) {
    picture.GenerateMips();
    FileStream file(path, FileStream::kWrite, kLittleEndian);
    picture.Save(file);
}

RndBitmap Shrink(const RndBitmap& picture) {
    constexpr int kQuarter = 2; // levels down
    const RndBitmap* level = &picture;
    for (int i = 0; i < kQuarter && level->NextMip(); ++i) level = level->NextMip();
    RndBitmap small;
    small.Create(*level, 32, RndBitmap::kOrderTiled);
    return small;
}

RndBitmap WithoutColors(const RndBitmap& picture) {
    RndBitmap gray;
    gray.Create(picture, 32, RndBitmap::kOrderTiled);
    for (int y = 0; y < gray.Height(); ++y)
        for (int x = 0; x < gray.Width(); ++x) {
            const GXColor color = gray.Pixel(x, y);
            const auto light = static_cast<uint8_t>((3 * color.r + 6 * color.g + color.b) / 16); // and darker
            gray.SetPixel(x, y, {light, light, light, color.a});
        }
    return gray;
}

void BuildPicture(const std::string& source) {
    RndBitmap picture = RunPictureSource(source);
    SavePicture(picture, PictureFile(source).c_str());
    const DataArrayPtr entries(ReadSource(source));
    for (int i = 1; entries && i < entries->Size(); ++i) {
        const DataArray* const form = entries->Type(i) == kDataArray ? entries->Array(i) : nullptr;
        const Symbol kind = form && form->Size() == 2 ? form->Sym(1) : Symbol();
        if (kind != "small" && kind != "gray")
            return void(Fault(nullptr, "a form is (file small) or (file gray)"));
        const std::string path = FileMakePath(FileGetPath(source.c_str()), form->Str(0));
        RndBitmap other = kind == "small" ? Shrink(picture) : WithoutColors(picture);
        SavePicture(other, MakeString("%s/gen/%s.%s_wii", FileGetPath(path.c_str()),
                                      FileGetBase(path.c_str()), FileGetExt(path.c_str())));
    }
}

std::string FilmOf(const std::string& source) {
    return MakeString("%s/%s.ogv", FileGetPath(source.c_str()), FileGetBase(source.c_str()));
}

void BuildFilm(const std::string& source) {
    const DataArrayPtr commands(ReadSource(source));
    DataArray* const command = commands ? commands->Command(0) : nullptr;
    const DataArray* const variables = command ? command->Array(4) : nullptr;
    if (!variables || !variables->Var(0)) return void(Fault(command, "a film needs ($time)"));
    const DataArray* const slow = command->Type(3) == kDataArray ? command->Array(3) : nullptr;
    const auto paint = [&](float time) {
        *variables->Var(0) = time;
        return PaintSketch(command, 5).Texels();
    };
    const bool written = WriteFilm(FilmOf(source).c_str(), command->Int(1), command->Int(2),
                                   slow ? slow->Int(0) : command->Int(3), paint, slow ? slow->Int(1) : 30);
    if (!written) Fault(command, "the film cannot be written");
}

} // namespace

const DiscBuilder kFilmBuilder = {"film", FilmOf, BuildFilm};
const DiscBuilder kSketchBuilder = {"sketch", PictureFile, BuildPicture};

void AddSketches() {
    DataRegisterFuncs({{"sketch", Sketch},
                       {"rect", WithArguments<Rect, 4>},
                       {"oval", WithArguments<Oval, 4>},
                       {"stroke", WithArguments<Stroke, 1>},
                       {"area", Area},
                       {"lettering", WithArguments<Lettering, 5>},
                       {"placed", WithArguments<Placed, 4>},
                       {"in_depth", InDepth},
                       {"ripple", WithArguments<Ripple, 3>}});
}
