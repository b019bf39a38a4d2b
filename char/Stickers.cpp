#include "char/Stickers.h"

#include "core/Config.h"
#include "core/DirLoader.h"
#include "core/FileUtil.h"

#include <algorithm>
#include <cstring>

namespace {

std::unique_ptr<StickerLibrary> sLibrary;

// Paths in the configuration are relative to the file that they stand in.
FilePath PathBeside(const DataArray& entry, const char* path) {
    return FilePath(FileMakePath(FileRoot(), FileGetPath(entry.File().Str())), path);
}

template <class T> T Setting(Yrn::Object& texture, const char* name, T (DataNode::*read)() const) {
    const DataNode* const value = texture.TryProperty(Symbol(name));
    return value ? (value->*read)() : T();
}

} // namespace

StickerLibrary& StickerLibrary::Get() {
    if (!sLibrary) {
        sLibrary = std::make_unique<StickerLibrary>();
        sLibrary->Load();
    }
    return *sLibrary;
}

void StickerLibrary::Terminate() { sLibrary.reset(); }

// (patch (resource file) (stickers (category file) (category number) ...))
void StickerLibrary::Load() {
    const DataArray* const config = SystemConfig("objects", "CompositeCharacter", "patch");
    if (!config) return;
    if (const DataArray* const resource = config->FindArray("resource")) {
        mDrawing.LoadFile(PathBeside(*resource, resource->Str(1)), false, true, kLoadFront);
        if (mDrawing) {
            mMat = mDrawing->Find<RndMat>("patch.mat");
            mSelectAnim = mDrawing->Find<RndAnimatable>("select.anim");
            mBendAnim = mDrawing->Find<RndAnimatable>("bend.anim");
            mPalette = mDrawing->Find<ColorPalette>("stickers.pal");
        }
    }
    const DataArray* const categories = config->FindArray("stickers");
    for (int i = 1; categories && i < categories->Size(); ++i)
        if (const DataArray* const entry = categories->Array(i)) LoadCategory(*entry);
}

void StickerLibrary::LoadCategory(const DataArray& entry) {
    Category& category = mCategories.emplace_back();
    category.name = entry.ForceSym(0);
    if (entry.Type(1) == kDataInt) {
        category.stickers.resize(std::clamp(entry.Int(1), 0, 64));
        return;
    }
    category.dir.LoadFile(PathBeside(entry, entry.Str(1)), false, true, kLoadFront);
    for (ObjDirItr<RndTex> texture(category.dir, true); texture; ++texture) {
        Sticker& sticker = category.stickers.emplace_back();
        sticker.texture = texture;
        sticker.displayName = Setting(*texture, "display_name", &DataNode::ForceSym);
        sticker.sizeX = Setting(*texture, "sizex", &DataNode::Float);
        sticker.sizeY = Setting(*texture, "sizey", &DataNode::Float);
        sticker.paletteIndex = Setting(*texture, "palette_index", &DataNode::Int);
        sticker.allowColor = Setting(*texture, "allow_color", &DataNode::Int) != 0;
    }
    std::sort(category.stickers.begin(), category.stickers.end(), [](const Sticker& a, const Sticker& b) {
        return std::strcmp(a.texture->Name(), b.texture->Name()) < 0;
    });
}

int StickerLibrary::FindCategory(Symbol name) const {
    const auto found = std::find_if(mCategories.begin(), mCategories.end(),
                                    [=](const Category& each) { return each.name == name; });
    return found != mCategories.end() ? static_cast<int>(found - mCategories.begin()) : -1;
}

Symbol StickerLibrary::CategoryName(int category) const {
    const bool known = category >= 0 && category < static_cast<int>(mCategories.size());
    return known ? mCategories[category].name : Symbol();
}

int StickerLibrary::NumStickers(Symbol category) const {
    const int i = FindCategory(category);
    return i >= 0 ? static_cast<int>(mCategories[i].stickers.size()) : 0;
}

const Sticker* StickerLibrary::Find(Symbol category, int sticker) const {
    return sticker >= 0 && sticker < NumStickers(category)
               ? &mCategories[FindCategory(category)].stickers[sticker]
               : nullptr;
}
