// Paints textures and films by rule:
//
//     (Tex checks.tex {paint 64 ($x $y) {if_else {== {< $x 0.5} {< $y 0.5}} {pack_color 1 1 1} 0}})
//     (Tex halo.tex {paint 32 ($x $y) 0xFFFFFF {- 1 {dist $x 0 $y 0.5 0 0.5}}})
//     (TexMovie dawn.mov (tex dawn.tex) {paint_film "dawn.ogv" 48 90 ($x $y $t) {pack_color $t $y 0}})
//     (Movie noise.mov (loop 1) {paint_raw_film "noise.siv" 32 8 ($x $y $t) {random_int 0 0xFFFFFF}})
//
// The number is the side in texels. For each, the rule gives a colour from its place, 0 to 1 from the left
// and the top; a second rule gives alpha, 0 to 1. A film has a second number, of frames, 30 of them a second;
// its rule knows the time as well, 0 to 1. {film_sound 2.5 ($seconds) rule} gives the film that much sound,
// from -1 to 1. A raw film is for screens in a scene: small and short, since it is kept as it is.
//
// A source "name.bmp.paint" holds one {paint ...}, and becomes the picture file "name.bmp".
#include "tools/disc/Disc.h"

#include "core/DataFile.h"
#include "core/DataFunc.h"
#include "core/DataUtl.h"
#include "core/FilePath.h"
#include "core/FileStream.h"
#include "core/FileUtil.h"
#include "platform/Film.h"
#include "render/FilmFile.h"
#include "render/Movie.h"
#include "render/SIVideo.h"
#include "render/Tex.h"
#include "render/TexMovie.h"
#include "synth/MoggWriter.h"
#include "synth/SongKey.h"
#include "tools/disc/Faults.h"

#include <algorithm>
#include <future>
#include <vector>

namespace {

uint8_t Byte(int value) { return static_cast<uint8_t>(value); }

// Evaluates the rules for each texel, in rows.
std::vector<GXColor> PaintRows(int side, const DataArray* place, DataArray* rules, int first) {
    std::vector<GXColor> texels;
    DataNode &x = *place->Var(0), &y = *place->Var(1);
    for (int i = 0; i < side * side; ++i) {
        x = (float(i % side) + 0.5f) / float(side);
        y = (float(i / side) + 0.5f) / float(side);
        const int color = rules->Int(first);
        const float alpha = rules->Size() > first + 1 ? std::clamp(rules->Float(first + 1), 0.f, 1.f) : 1;
        texels.push_back({Byte(color), Byte(color >> 8), Byte(color >> 16), Byte(int(255 * alpha))});
    }
    return texels;
}

DataNode Paint(DataArray* command) {
    auto* const tex = CommandTarget<RndTex>(command);
    if (!tex) return 0;
    const int side = command->Int(1);
    SetTexels(*tex, side, side, PaintRows(side, command->LiteralArray(2), command, 3).data());
    return 0;
}

// {product a b c ...}, for rules: the scripts' own * takes two numbers.
DataNode Product(DataArray* command) {
    float product = 1;
    for (int i = 1; i < command->Size(); ++i) product *= command->Float(i);
    return product;
}

RndBitmap CopyOfPicture(RndTex& tex) {
    RndBitmap locked, picture;
    tex.LockBitmap(locked, RndTex::kLockRead);
    picture.Create(locked, 32, RndBitmap::kOrderTiled);
    tex.UnlockBitmap();
    return picture;
}

// {make_mips}: smaller copies of what was painted, so that it doesn't glitter in the distance.
DataNode MakeMips(DataArray* command) {
    auto* const tex = CommandTarget<RndTex>(command);
    if (!tex) return 0;
    RndBitmap picture = CopyOfPicture(*tex);
    picture.GenerateMips();
    tex->TakeBitmap(std::move(picture));
    return 0;
}

DataNode PaintFilm(DataArray* command) {
    if (!DataThis()) return 0;
    const int side = command->Int(2);
    const DataArray* const place = command->LiteralArray(4);
    DataThis()->SetProperty("movie_file", command->Str(1));
    const bool written =
        WriteFilm(FilePath(command->Str(1)).c_str(), side, side, command->Int(3), [&](float time) {
            *place->Var(2) = time;
            return PaintRows(side, place, command, 5);
        });
    return written ? DataNode(0) : Fault(command, "the film cannot be written");
}

DataNode PaintRawFilm(DataArray* command) {
    auto* const movie = CommandTarget<RndMovie>(command);
    if (!movie) return 0;
    const int side = command->Int(2), frames = command->Int(3);
    const DataArray* const place = command->LiteralArray(4);
    const FilePath file(command->Str(1));
    {
        FileStream stream(file.c_str(), FileStream::kWrite, kLittleEndian);
        stream << SIVideo::kMagic << 0 << side << side << frames << SIVideo::kCompressed;
        for (int i = 0; i < frames; ++i) {
            *place->Var(2) = float(i) / float(frames);
            RndBitmap rows, picture;
            rows.Create(side, side, 0, 32, RndBitmap::kOrderRows, nullptr, nullptr);
            rows.SetPixels(PaintRows(side, place, command, 5).data());
            picture.Create(rows, 4, RndBitmap::kOrderTiled | RndBitmap::kOrderCompressed);
            stream.Write(picture.Pixels(), picture.PixelBytes());
        }
        if (stream.Fail()) return Fault(command, "the film cannot be written");
    }
    movie->SetProperty("movie_file", command->Str(1));
    return 0;
}

DataNode FilmSound(DataArray* command) {
    constexpr int kSampleRate = 24000;
    const TexMovie* const movie = CommandTarget<TexMovie>(command);
    const DataArray* const variables = command->Array(2);
    if (!movie || movie->File().empty() || !variables || !variables->Var(0))
        return Fault(command, "a film and ($seconds) are needed");
    std::vector<float> samples(std::max(int(command->Float(1) * kSampleRate), 1));
    for (size_t i = 0; i < samples.size(); ++i) {
        *variables->Var(0) = float(i) / kSampleRate;
        samples[i] = command->Float(3);
    }
    const std::vector<uint8_t> bytes = MakeMogg({samples}, kSampleRate);
    const char* const film = movie->File().c_str();
    FileStream stream(MakeString("%s/%s.mogg", FileGetPath(film), FileGetBase(film)), FileStream::kWrite,
                      kLittleEndian);
    stream.Write(bytes.data(), int(bytes.size()));
    return stream.Fail() ? Fault(command, "the sound cannot be written") : DataNode(0);
}

std::string PaintedFile(const std::string& source) {
    return MakeString("%s/gen/%s_wii", FileGetPath(source.c_str()), FileGetBase(source.c_str()));
}

void BuildPainted(const std::string& source) {
    RndBitmap picture = RunPictureSource(source);
    FileStream file(PaintedFile(source).c_str(), FileStream::kWrite, kLittleEndian);
    picture.Save(file);
}

} // namespace

const DiscBuilder kPaintBuilder = {"paint", PaintedFile, BuildPainted};

bool WriteFilm(const char* file, int width, int height, int frames,
               const std::function<std::vector<GXColor>(float time)>& paint, int framesPerSecond) {
    constexpr int kQuality = 40;
    std::vector<uint8_t> bytes;
    const auto keep = [&](const void* data, int size) {
        std::copy_n(static_cast<const uint8_t*>(data), size, std::back_inserter(bytes));
    };
    FilmWriter film(keep, width, height, framesPerSecond, kQuality);
    std::future<void> encoded; // each frame, while the next one is painted
    for (int i = 0; i < frames; ++i) {
        std::vector<GXColor> rows = paint(float(i) / float(frames));
        if (encoded.valid()) encoded.get();
        encoded = std::async(std::launch::async, [&film, rows = std::move(rows), last = i + 1 == frames] {
            film.AddFrame(rows.data(), last);
        });
    }
    if (encoded.valid()) encoded.get();
    if (const std::optional<MoggKey> key = SongKey()) bytes = EncipherFilm(bytes, *key);
    FileStream stream(file, FileStream::kWrite, kLittleEndian);
    stream.Write(bytes.data(), int(bytes.size()));
    return !stream.Fail();
}

RndBitmap RunPictureSource(const std::string& source) {
    const DataArrayPtr commands(ReadSource(source));
    RndTex tex;
    const DataThisScope scope(&tex);
    if (DataArray* const command = commands ? commands->Command(0) : nullptr) command->Execute();
    return CopyOfPicture(tex);
}

void SetTexels(RndTex& tex, int width, int height, const GXColor* rows) {
    tex.SetBitmap(width, height, 32, RndTex::kRegular, false, nullptr);
    RndBitmap picture;
    tex.LockBitmap(picture, RndTex::kLockWrite);
    picture.SetPixels(rows);
    tex.UnlockBitmap();
}

void AddPictures() {
    DataRegisterFuncs({{"paint", Paint},
                       {"product", Product},
                       {"make_mips", MakeMips},
                       {"paint_film", PaintFilm},
                       {"paint_raw_film", PaintRawFilm},
                       {"film_sound", FilmSound}});
}
