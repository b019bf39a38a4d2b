#pragma once
// A keepsake that the band earns: pictures, or a film, made from a collection of the type "Memorabilia". It
// belongs to a song or chapter; with an award number it is a prize, and belongs to a challenge.

#include "core/Str.h"
#include "meta/story/DataDrivenCollection.h"

class StoryChapter;
class UILabel;

class StoryMemorabilia : public Yrn::Object {
    OBJECT_MIXIN(StoryMemorabilia, "StoryMemorabilia");

public:
    explicit StoryMemorabilia(DataDrivenCollection& collection);

    // Its texts, as tokens
    Symbol GetName() const { return mCollection.CollectionName(); }
    Symbol GetDescriptionToken() const { return mDescription; }
    Symbol GetHowWasEarnedToken() const { return mHowWasEarned; }
    // Says how it was earned. Where its name doesn't tell, the label stays as it is.
    void ApplyName(UILabel* label) const;
    void ApplyUnlockDescription(UILabel* label) const;

    // Its pictures, by name
    const char* GetImage(int i) const; // the first one for a number that it does not have
    int NumImages() const { return static_cast<int>(mImages.size()); }
    Symbol GetFullPhoto() const { return mFullPhoto; }
    Symbol GetVideo() const { return mVideo; }
    bool HasVideo() const { return !mVideo.Null(); }
    bool HasFullPhoto() const { return mVideo.Null(); }

    // How it is earned
    bool IsPrize() const { return mAwardNumber != kNoAward; }
    int GetAwardNumber() const { return mAwardNumber; }
    bool Is3StarMemorabilia() const;
    bool Is5StarMemorabilia() const;
    Symbol GetAssociatedSymbol() const; // the song or chapter; "default_assoc_symbol" for a prize of any set
    bool IsAlwaysUnlocked() const { return mCollection.IsAlwaysUnlocked(); }
    bool IsUnlockable(const StoryChapter& chapter) const; // by a set of that chapter
    bool IsCompletionCriteriaMet() const { return mCollection.IsCompletionCriteriaMet(); }

private:
    bool BelongsTo(const StoryChapter& chapter) const;

    static constexpr int kNoAward = -1;

    DataDrivenCollection& mCollection;
    Symbol mDescription;
    Symbol mHowToEarn;
    Symbol mHowWasEarned;
    int mAwardNumber = kNoAward;
    Symbol mVideo;
    std::vector<String> mImages;
    Symbol mFullPhoto;
};
