#include "meta/story/StoryMemorabilia.h"

#include "core/Locale.h"
#include "game/SongMgr.h"
#include "meta/story/Story.h"
#include "ui/UILabel.h"

#include <cstring>
#include <string_view>

const Messages<StoryMemorabilia> StoryMemorabilia::kMessages = {
    {"get_image", &StoryMemorabilia::GetImage},
    {"get_name", &StoryMemorabilia::GetName},
};
const Properties<StoryMemorabilia> StoryMemorabilia::kProperties;

// "Image1" to "Image9" name a picture's place, from 0; -1 for any other type.
static int ImageSlot(std::string_view type) {
    constexpr std::string_view kImage = "Image";
    if (type.size() != kImage.size() + 1 || !type.starts_with(kImage)) return -1;
    const char digit = type.back();
    return digit >= '1' && digit <= '9' ? digit - '1' : -1;
}

StoryMemorabilia::StoryMemorabilia(DataDrivenCollection& collection) : mCollection(collection) {
    const auto token = [&collection](const char* name) {
        const DataNode* const value = collection.TryProperty(name);
        return value ? value->ForceSym() : Symbol();
    };
    mDescription = token("description_text");
    mHowToEarn = token("how_to_earn_text");
    mHowWasEarned = token("how_was_earned_text");
    if (const DataNode* const award = collection.TryProperty("award_number")) mAwardNumber = award->Int();

    for (const CollectionAsset& asset : collection.Assets()) {
        if (asset.mType == "Video") mVideo = asset.mName;
        if (asset.mType == "FullImage") mFullPhoto = asset.mName;
        const int slot = ImageSlot(asset.mType.Str());
        if (slot < 0) continue;
        if (slot >= NumImages()) mImages.resize(slot + 1);
        mImages[slot] = asset.mName.Str();
    }
    if (HasFullPhoto() && mFullPhoto.Null()) mFullPhoto = GetImage(0);
}

const char* StoryMemorabilia::GetImage(int i) const {
    if (mImages.empty()) return "";
    return mImages[i >= 0 && i < NumImages() ? i : 0].c_str();
}

// ---- Its texts

static bool Begins(Symbol name, const char* prefix) {
    return std::string_view(name.Str()).starts_with(prefix);
}
bool StoryMemorabilia::Is3StarMemorabilia() const { return Begins(GetName(), "memo_3star"); }
bool StoryMemorabilia::Is5StarMemorabilia() const { return Begins(GetName(), "memo_5star"); }

void StoryMemorabilia::ApplyName(UILabel* label) const {
    const Symbol owner = GetAssociatedSymbol();
    if (const StoryChapter* const chapter = TheStory->FindChapter(owner))
        return label->SetTokenFmt(chapter->IsChallenge() ? "memo_challenge" : "memo_chapter", owner);
    if (!Is3StarMemorabilia() && !Is5StarMemorabilia()) return;
    const bool five = Is5StarMemorabilia();
    label->SetTokenFmt(five ? "memo_get_5stars" : "memo_get_3stars", TheSongMgr->SongName(owner));
    label->SetPreserveTruncText(Localize(five ? "memo_get_5stars_postfix" : "memo_get_3stars_postfix"));
}

void StoryMemorabilia::ApplyUnlockDescription(UILabel* label) const { label->SetTextToken(mHowToEarn); }

// ---- How it is earned

Symbol StoryMemorabilia::GetAssociatedSymbol() const {
    const auto& criteria = mCollection.CompletionCriteria();
    if (!criteria.empty() && !criteria[0].mSongs.empty()) return criteria[0].mSongs[0];
    const Symbol element = mCollection.UnlockedBy().mElemName;
    const DataDrivenCollection* const unlocking =
        element.Null() ? nullptr : mCollection.FindCollection(element);
    if (unlocking) return unlocking->CollectionName();
    return IsPrize() ? Symbol("default_assoc_symbol") : Symbol();
}

// Prizes are for challenges, and everything else for the songs of a chapter or the whole of it.
bool StoryMemorabilia::BelongsTo(const StoryChapter& chapter) const {
    const Symbol owner = GetAssociatedSymbol();
    if (owner == "default_assoc_symbol") return true;
    if (IsPrize() != chapter.IsChallenge()) return false;
    return owner == chapter.ChapterName() || (!IsPrize() && chapter.HasSong(owner));
}

bool StoryMemorabilia::IsUnlockable(const StoryChapter& chapter) const {
    return BelongsTo(chapter) && mCollection.IsUnlockable();
}
