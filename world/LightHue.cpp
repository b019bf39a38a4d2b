#include "world/LightHue.h"

#include "core/BufStream.h"
#include "core/Color.h"
#include "core/Loader.h"
#include "core/MemMgr.h"
#include "core/Record.h"
#include "render/Bitmap.h"

#include <algorithm>

const Messages<LightHue> LightHue::kMessages = {
    {"save_default", [](LightHue&, Args args) { SaveDefault(args.Str(0)); }},
};

const Properties<LightHue> LightHue::kProperties = {
    {"path", &LightHue::mPath, &LightHue::Sync},
};

LightHue::LightHue() = default;
LightHue::~LightHue() = default;

// ---- The map

void LightHue::Sync() {
    mKeys.clear();
    if (mPath.empty()) return;
    if (!mLoader) mLoader = std::make_unique<FileLoader>(mPath, mPath.c_str(), kLoadFront);
    TheLoadMgr.PollUntilLoaded(mLoader.get());
    int size = 0;
    char* const data = std::exchange(mLoader, nullptr)->GetBuffer(&size);
    BufStream stream(data, size, kLittleEndian);
    RndBitmap bitmap;
    if (data) bitmap.LoadBmp(stream);
    MemFree(data);
    for (int x = 0; x < bitmap.Width(); ++x) {
        uint8_t r, g, b, a;
        bitmap.PixelColor(x, 0, r, g, b, a);
        Vector3 hsl;
        MakeHSL(Yrn::Color(r / 255.0f, g / 255.0f, b / 255.0f), hsl.x, hsl.y, hsl.z);
        mKeys.push_back({hsl, float(x) / bitmap.Width()});
    }
}

// A map that changes next to nothing, to begin with.
void LightHue::SaveDefault(const char* file) {
    constexpr int kWidth = 256, kHeight = 8;
    RndBitmap bitmap;
    bitmap.Create(kWidth, kHeight, 0, 24, RndBitmap::kOrderRows, nullptr, nullptr);
    for (int x = 0; x < kWidth; ++x) {
        Yrn::Color color;
        MakeColor(x / 255.0f, 1, 0.5f, color);
        for (int y = 0; y < kHeight; ++y)
            bitmap.SetPixelColor(x, y, uint8_t(color.r * 255), uint8_t(color.g * 255), uint8_t(color.b * 255),
                                 255);
    }
    bitmap.SaveBmp(file);
}

// A light brighter than 1 stays as bright.
Yrn::Color LightHue::TranslateColor(const Yrn::Color& color) const {
    if (mKeys.empty()) return color;
    const float strength = std::max({1.0f, color.r, color.g, color.b});
    Yrn::Color result;
    Multiply(color, 1 / strength, result);
    float hue, saturation, lightness;
    MakeHSL(result, hue, saturation, lightness);
    Vector3 mapped;
    mKeys.AtFrame(hue, mapped);
    MakeColor(mapped.x, saturation * mapped.y, Clamp(0, 1, 2 * lightness * mapped.z), result);
    Multiply(result, strength, result);
    return result;
}

// ---- The record. A built file has the map itself; beside a source stands the bitmap.

void LightHue::Save(BinStream& stream) {
    stream << 0;
    Yrn::Object::Save(stream);
    stream << mPath;
    if (stream.Cached()) stream << mKeys;
}

void LightHue::PreLoad(BinStream& stream) {
    int anyRevision;
    stream >> anyRevision;
    Yrn::Object::Load(stream);
    stream >> mPath;
    if (stream.Cached())
        stream >> mKeys;
    else if (!mPath.empty())
        mLoader = std::make_unique<FileLoader>(mPath, mPath.c_str(), kLoadFront);
}

void LightHue::PostLoad(BinStream& stream) {
    if (!stream.Cached()) Sync();
}

void LightHue::Copy(const Yrn::Object* from, CopyType type) {
    Yrn::Object::Copy(from, type);
    const auto* const other = dynamic_cast<const LightHue*>(from);
    if (!other) return;
    mPath = other->mPath;
    mKeys = other->mKeys;
}
