// What a song needs of the figures: the clips that the band will play, and what the people around it wear.
#include "char/CharClipSamples.h"
#include "char/OutfitCoordinator.h"
#include "core/MakeString.h"
#include "core/Msg.h"
#include "core/Rand.h"
#include "stage/RovuCamShot.h"
#include "stage/V6Character.h"
#include "stage/V6Director.h"

#include <algorithm>

// ---- The band. It is loaded once, before whatever waits, and dressed for each song.

void V6Director::LoadBand() {
    const bool begun = mCharsDir || !mCharsDir.GetFile().empty();
    if (!begun) mCharsDir.LoadFile(FilePath("world/shared/chars.tolv"), true, true, kLoadFront);
}

V6Character* V6Director::GetCharacter(int member) const {
    const bool known = mCharsDir && member >= 0 && member < kNumBandMembers;
    return known ? mCharsDir->TryFind<V6Character>(sCharNames[member]) : nullptr;
}

bool V6Director::AllCharsLoaded() const {
    for (int i = 0; i < kNumBandMembers; ++i) {
        const V6Character* const figure = GetCharacter(i);
        if (figure && figure->IsLoading()) return false;
    }
    return true;
}

void V6Director::DressBand() {
    auto* const performer = ObjectDir::sMainDir->FindObject("meta_performer");
    const DataNode bonus = performer ? performer->Offer(Message("use_bonus_outfit")) : DataNode::Unhandled();
    const Symbol outfit = mSongPref->GetOutfit(bonus.Type() == kDataInt && bonus.Int());
    for (int i = 0; i < kNumBandMembers; ++i)
        if (V6Character* const figure = GetCharacter(i)) Dress(i, *figure, outfit);
}

// The loader's scripts choose clips by what the member knows of the song.
void V6Director::Dress(int member, V6Character& figure, Symbol outfit) {
    figure.SetSong({mSongPref->Tempo(), mSongPref->GetEra(), mSongPref->SongClips(), mVenue});
    if (const DataArray* const forced = ForcedOutfit(sCharNames[member])) {
        std::list<Symbol> instruments;
        for (int i = 2; i < forced->Size(); ++i) instruments.push_back(forced->ForceSym(i));
        figure.SetOutfits(forced->ForceSym(1), forced->ForceSym(1), instruments);
    } else {
        const bool drums = member == CharIndex(sCharDrummer);
        figure.SetOutfits(outfit, "none",
                          drums ? V6SongPref::Symbols{mSongPref->GetDrumSet()}
                                : mSongPref->Instruments(member));
    }
    if (TheOutfitCoordinator) figure.CoordinateOutfit(*TheOutfitCoordinator);
}

const DataArray* V6Director::ForcedOutfit(Symbol member) const {
    if (mForcedOutfits.Type() != kDataArray) return nullptr;
    const DataArray* const entry = mForcedOutfits.LiteralArray()->FindArray(member);
    return entry && entry->Size() > 1 ? entry : nullptr;
}

// ---- The people around. Their base figures choose clips that suit how fast the song is.

void V6Director::LoadCrowd(ObjectDir* base) {
    if (!base) return;
    const Symbol tempo = mSongPref ? mSongPref->Tempo() : Symbol();
    base->HandleType(Message("load_tempo", tempo.Null() ? Symbol("medium") : tempo, mOutfitLoader->Async(),
                             static_cast<Yrn::Object*>(TheOutfitCoordinator)));
}

// ---- Required clips. A member brings only the samples that the song will play.

bool V6Director::CharClipSamplesLoadTest(Symbol member, Symbol clip) {
    return !TheV6Director || TheV6Director->IsRequiredAnimation(member, clip);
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

// What the keys name must be known before the band changes; what the shots name is known once the venue is
// there.
void V6Director::GatherRequiredAnimations(ObjectDir* shots) {
    mRequiredClips = {};
    for (const char* const member : sCharNames)
        for (const Symbol clip : SymbolsOf(mSongAnim, this, MakeString("hist_clip_%s", member)))
            AddRequiredAnimation(member, clip);
    for (const Symbol shot : SymbolsOf(mSongAnim, this, "shot")) AddRequiredAnimationsForShot(shots, shot);
    if (!mSongPref) return;
    AddRequiredAnimationsForShot(shots, mSongPref->SongIntroCam());
    AddRequiredAnimationsForShot(shots, mSongPref->WinCam());
}

void V6Director::AddRequiredAnimationsForShot(ObjectDir* shots, Symbol name) {
    const auto* const shot = shots && !name.Null() ? shots->TryFind<RovuCamShot>(name.Str()) : nullptr;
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
    loader->SortLoad();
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
