#pragma once
// Gives a venue's lights other colours: a map from each hue to the one in its place, with how much of the
// colour's strength and lightness stays. It is the first row of a bitmap.

#include "core/FilePath.h"
#include "core/Geo.h"
#include "core/Keys.h"
#include "core/Object.h"

#include <memory>

class FileLoader;

class LightHue : public virtual Yrn::Object {
    OBJECT_CLASS(LightHue, "LightHue");

public:
    LightHue();
    ~LightHue() override;

    // Hue, saturation and lightness, each 0 to 1; the frame is the old hue. A lightness of 0.5 keeps the
    // colour's.
    using Map = Keys<Vector3, Vector3>;

    Yrn::Color TranslateColor(const Yrn::Color& color) const;
    void SetMap(const Map& map) { mKeys = map; }

    void Save(BinStream& stream) override;
    void Load(BinStream& stream) override { PreLoad(stream), PostLoad(stream); }
    void PreLoad(BinStream& stream) override;
    void PostLoad(BinStream& stream) override;
    void Copy(const Yrn::Object* from, CopyType type) override;

private:
    void Sync(); // with the bitmap, which it waits for
    static void SaveDefault(const char* file);

    FilePath mPath;
    std::unique_ptr<FileLoader> mLoader; // of the bitmap, on its way
    Map mKeys;
};
