// What a song needs of the figures: the clips that the band will play, and what the people around it wear.
#include "char/CharClipSamples.h"
#include "char/OutfitLoader.h"
#include "core/MakeString.h"
#include "core/Rand.h"
#include "stage/RovuCamShot.h"
#include "stage/V6Director.h"

#include <algorithm>

// ---- Required clips. A member brings only the samples that the song will play.

bool V6Director::CharClipSamplesLoadTest(Symbol member, Symbol clip) {
    if (!TheV6Director || TheV6Director->IsRequiredAnimation(member, clip)) return true;
    const int i = CharIndex(member);
    if (i >= 0) TheV6Director->mMissingClips[i].insert(clip);
    return false;
}

bool V6Director::IsRequiredAnimation(Symbol member, Symbol clip) const {
    const int i = CharIndex(member);
    return i >= 0 && mRequiredClips[i].contains(clip);
}

void V6Director::AddRequiredAnimation(Symbol member, Symbol clip) {
    const int i = CharIndex(member);
    if (i >= 0 && !clip.Null()) mRequiredClips[i].insert(clip);
}

static std::vector<Symbol> SymbolsOf(const RndPropAnim* song, V6Director* director, const char* property) {
    PropKeys* const track =
        song ? song->GetKeys(director, DataArrayPtr{DataNode(Symbol(property))}) : nullptr;
    std::vector<Symbol> values;
    if (Keys<Symbol, Symbol>* const keys = track ? track->AsSymbolKeys() : nullptr)
        for (const Key<Symbol>& key : *keys) values.push_back(key.value);
    return values;
}

// What the keys name must be known before the venue comes, because the band comes with it; what the shots
// name is known only afterwards, and counts from the next song on.
void V6Director::GatherRequiredAnimations(const RndPropAnim* song, ObjectDir* shots) {
    mRequiredClips = {};
    for (const char* const member : sCharNames)
        for (const Symbol clip : SymbolsOf(song, this, MakeString("hist_clip_%s", member)))
            AddRequiredAnimation(member, clip);
    for (const Symbol shot : SymbolsOf(song, this, "shot")) AddRequiredAnimationsForShot(shots, shot);
    if (!mSongPref) return;
    AddRequiredAnimationsForShot(shots, mSongPref->SongIntroCam());
    AddRequiredAnimationsForShot(shots, mSongPref->WinCam());
}

void V6Director::AddRequiredAnimationsForShot(ObjectDir* shots, Symbol name) {
    const auto* const shot = shots && !name.Null() ? shots->Find<RovuCamShot>(name.Str(), false) : nullptr;
    if (!shot) return;
    for (const RovuCamShot::Target& target : shot->Targets())
        if (target.target) AddRequiredAnimation(target.target->Name(), target.anim.c_str());
}

// ---- Extras: each outfit is worn once before one is worn again

void V6Director::SelectExtras(OutfitLoader* loader) {
    if (!loader) return;
    if (loader != mExtrasLoader) {
        mExtrasLoader = loader;
        ShuffleExtras();
    }
    for (const OutfitLoader::Category& category : loader->Categories())
        loader->Select(category.Name(), PickExtra(category), 1);
    loader->StartLoad(true);
}

void V6Director::ShuffleExtras() {
    mExtras.clear();
    for (const OutfitLoader::Category& category : mExtrasLoader->Categories())
        for (const OutfitLoader::Outfit& outfit : category.outfits) mExtras.push_back(outfit.Name());
    std::sort(mExtras.begin(), mExtras.end());
    mExtras.erase(std::unique(mExtras.begin(), mExtras.end()), mExtras.end());
    const int count = static_cast<int>(mExtras.size());
    for (int i = 0; i < count; ++i) std::swap(mExtras[i], mExtras[RandomInt(i, count)]);
}

Symbol V6Director::PickExtra(const OutfitLoader::Category& category) {
    const auto wears = [&](Symbol extra) {
        return std::any_of(category.outfits.begin(), category.outfits.end(),
                           [=](const OutfitLoader::Outfit& outfit) { return outfit.Name() == extra; });
    };
    const auto found = std::find_if(mExtras.begin(), mExtras.end(), wears);
    if (found == mExtras.end()) return Symbol();
    const Symbol extra = *found;
    std::rotate(found, found + 1, mExtras.end());
    return extra;
}
