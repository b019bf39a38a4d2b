// Looks of composite figures that are kept in the types' script, and how one that was put together becomes
// such a text.
#include "char/CompositeCharacter.h"

#include "char/OutfitConfig.h"
#include "core/DataFile.h"
#include "core/DataUtl.h"
#include "core/MakeString.h"

#include <cstring>

// (prefab (name (gender male) ...) ...)
DataArray* CompositeCharacter::GetPrefabArray() const {
    return TypeDef() ? TypeDef()->FindArray("prefab") : nullptr;
}

DataNode CompositeCharacter::ListPrefabs() const {
    const DataArrayPtr names{DataNode("<None>")};
    const DataArray* const prefabs = GetPrefabArray();
    for (int i = 1; prefabs && i < prefabs->Size(); ++i) {
        const DataArray* const prefab = prefabs->Array(i);
        if (prefab && prefab->FindSym("gender") == mGender) names->Append(prefab->Node(0));
    }
    return DataNode(names);
}

void CompositeCharacter::LoadPrefab() {
    mPrefab.reset();
    if (mPrefabName.Null() || mPrefabName == "<None>") return;
    DataArray* const prefabs = GetPrefabArray();
    LoadPrefabArray(prefabs ? prefabs->FindArray(mPrefabName) : nullptr);
}

// Once for what is there, and again when its outfits have come.
void CompositeCharacter::LoadPrefabArray(DataArray* prefab) {
    mPrefab.reset();
    if (prefab) {
        mPrefab = std::make_unique<CharDesc>(prefab);
        mPrefab->ConfigureChar(*this);
    }
    mPrefabPending = true;
}

namespace {

DataNode Keyed(const char* key, const DataNode& value) {
    return DataNode(DataArrayPtr(DataNode(Symbol(key)), value));
}

const char* Behind(const char* underscore) { return underscore ? underscore + 1 : ""; }

} // namespace

DataNode CompositeCharacter::MakeConfig() {
    const DataArrayPtr outfits{DataNode(Symbol("outfit"))};
    const ObjDirItr<OutfitLoader> loader(this, true);
    for (int i = 0; loader && i < static_cast<int>(loader->Categories().size()); ++i) {
        const OutfitLoader::Category& category = loader->Categories()[i];
        Symbol outfit = category.OutfitName(category.selected);
        const char* const last = std::strrchr(outfit.Str(), '_');
        if (category.Name() == "drum" && last) outfit = Symbol(last + 1);
        const DataArrayPtr worn(DataNode(category.Name()), DataNode(outfit));
        if (const auto* const config = TryFind<OutfitConfig>(MakeString("%s.cfg", category.Name())))
            worn->Append(config->MakeColorConfig());
        outfits->Append(DataNode(worn));
    }
    const DataArrayPtr config;
    for (const DataNode& entry :
         {Keyed("gender", DataNode(mGender)),
          Keyed("instrument", DataNode(Symbol(Behind(std::strchr(Name(), '_'))))),
          Keyed("attitude", DataNode(DataGetMacroByInt(mPlayFlags & kAttitudes, "kGenre"))),
          Keyed("weight", DataNode(mWeight)), Keyed("height", DataNode(mHeight)),
          Keyed("skin_color_index", DataNode(mSkinColor)), Keyed("eye_color_index", DataNode(mEyeColor)),
          Keyed("eyebrow_color_index", DataNode(mEyebrowColor)), DataNode(outfits)})
        config->Append(entry);
    return DataNode(config);
}

void CompositeCharacter::WriteConfig() {
    DataWriteFile("character_config.dta", MakeConfig().LiteralArray(), 0);
}
