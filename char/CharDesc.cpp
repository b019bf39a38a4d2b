#include "char/CharDesc.h"

#include "char/CompositeCharacter.h"
#include "core/Config.h"

#include <algorithm>

const Messages<CharDesc> CharDesc::kMessages = {
    {"get_char_name", [](CharDesc&) { return ""; }},
    {"get_char_data", [](CharDesc& desc) { return DataNode(desc.mData); }},
    {"get_gender", &CharDesc::Gender},
    {"selected_outfit", &CharDesc::SelectedOutfit},
    {"configure_char",
     [](CharDesc& desc, Args args) {
         if (auto* const character = args.Obj<CompositeCharacter>(0)) desc.ConfigureChar(*character);
     }},
};

const Properties<CharDesc> CharDesc::kProperties = {};

CharDesc::Patch::Patch(Symbol patchName, const DataArray* layers)
    : name(patchName), dir(nullptr, new PatchDir) {
    dir->LoadArray(layers);
}

CharDesc::CharDesc(DataArray* prefab) {
    mData = prefab;
    const DataArray* const outfits = prefab->FindArray("outfit");
    for (int i = 1; outfits && i < outfits->Size(); ++i) {
        const DataArray* const entry = outfits->Array(i);
        const DataArray* const patch = entry ? entry->FindArray("patch") : nullptr;
        if (patch) mPatches.emplace_back(entry->ForceSym(0), patch->Array(1));
    }
    const DataArray* const tattoos = prefab->FindArray("tattoo");
    for (int i = 1; tattoos && i < tattoos->Size(); ++i)
        if (const DataArray* const entry = tattoos->Array(i))
            mTattoos.emplace_back(entry->ForceSym(0), entry->Array(1));
}

PatchDir* CharDesc::FindPatch(const std::list<Patch>& patches, Symbol name) {
    const auto found =
        std::find_if(patches.begin(), patches.end(), [=](const Patch& patch) { return patch.name == name; });
    return found != patches.end() ? found->dir.Ptr() : nullptr;
}

// (category outfit (colors first second) (patch layers))
const DataArray* CharDesc::FindOutfit(Symbol category) const {
    const DataArray* const outfits = mData->FindArray("outfit");
    return outfits ? outfits->FindArray(category) : nullptr;
}

Symbol CharDesc::SelectedOutfit(Symbol category) const {
    const DataArray* const entry = FindOutfit(category);
    return entry ? entry->ForceSym(1) : Symbol();
}

int CharDesc::OutfitColor(Symbol category, int slot) const {
    const DataArray* const entry = FindOutfit(category);
    const DataArray* const colors = entry ? entry->FindArray("colors") : nullptr;
    return colors && slot >= 0 ? colors->Int(slot + 1) : 0;
}

void CharDesc::ConfigureChar(CompositeCharacter& character) const {
    const DataArray* const outfits = mData->FindArray("outfit");
    for (int i = 1; outfits && i < outfits->Size(); ++i) {
        const Symbol category = outfits->Array(i) ? outfits->Array(i)->ForceSym(0) : Symbol();
        if (OutfitLoader* const loader = character.Outfits())
            loader->Select(category, SelectedOutfit(category), 1);
        for (const int slot : {0, 1}) character.SetOutfitColor(category, slot, OutfitColor(category, slot));
        character.SetPatch(category, OutfitPatch(category));
    }
    // ((slot name directory) ...): where each tattoo is drawn.
    const DataArray* const slots = SystemConfig("objects", "CompositeCharacter", "tattoos");
    for (int i = 1; slots && i < slots->Size(); ++i) {
        const DataArray* const slot = slots->Array(i);
        if (slot)
            character.SetTattooPatch(slot->ForceSym(2), slot->ForceSym(0), TattooPatch(slot->ForceSym(0)));
    }
    character.SetSkinColor(SkinColor(), true);
    character.SetEyeColor(EyeColor());
    character.SetEyebrowColor(EyebrowColor());
    character.SetAttitude(Attitude());
    character.SetWeight(Weight());
    character.SetHeight(Height());
}
