#pragma once
// One look of a composite figure, as a script lists it: what it wears in which colours and with which
// stickers, and its own colours and build.

#include "char/PatchDir.h"

class CompositeCharacter;

class CharDesc : public Yrn::Object {
    OBJECT_MIXIN(CharDesc, "CharDesc");

public:
    explicit CharDesc(DataArray* prefab);

    Symbol Gender() const { return mData->FindSym("gender"); }
    int Attitude() const { return mData->FindInt("attitude"); }
    int SkinColor() const { return mData->FindInt("skin_color_index"); }
    int EyeColor() const { return mData->FindInt("eye_color_index"); }
    int EyebrowColor() const { return mData->FindInt("eyebrow_color_index"); }
    float Height() const { return mData->FindFloat("height"); }
    float Weight() const { return mData->FindFloat("weight"); }
    Symbol SelectedOutfit(Symbol category) const;
    int OutfitColor(Symbol category, int slot) const;
    PatchDir* OutfitPatch(Symbol category) const { return FindPatch(mPatches, category); }
    PatchDir* TattooPatch(Symbol slot) const { return FindPatch(mTattoos, slot); }

    // Selects the outfits, whose files somebody loads later, and sets everything that is there already.
    void ConfigureChar(CompositeCharacter& character) const;

private:
    // Its stickers, unless somebody else has deleted them.
    struct Patch {
        Symbol name;
        ObjPtr<PatchDir> dir;

        Patch(Symbol patchName, const DataArray* layers);
        ~Patch() { delete dir.Ptr(); }
        Patch(const Patch&) = delete;
        Patch& operator=(const Patch&) = delete;
    };
    static PatchDir* FindPatch(const std::list<Patch>& patches, Symbol name);
    const DataArray* FindOutfit(Symbol category) const;

    DataArrayPtr mData;
    std::list<Patch> mPatches, mTattoos; // by category, and by slot
};
