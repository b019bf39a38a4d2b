#pragma once
// The list behind the credit store: the challenges that are still locked, by their numbers, and a last row to
// leave by. It is the object "unlockable_chapter_provider"; scripts move its current row and ask it what that
// challenge needs:
//
//     {unlockable_chapter_provider set_curr_index {challenges.lst selected_data}}
//     {needed.lbl set text_token {unlockable_chapter_provider get_challenge_criteria}}

#include "core/Object.h"
#include "core/Str.h"
#include "ui/UIListProvider.h"

class StoryChapter;

class UnlockableChapterProvider : public UIListProvider, public Yrn::Object {
    OBJECT_MIXIN(UnlockableChapterProvider, "UnlockableChapterProvider");

public:
    static void Init(); // makes the one that there is, unless it is there already
    static void Terminate();
    UnlockableChapterProvider();

    void Text(int showing, int data, UIListLabel* slot, UILabel* label) const override;
    int NumData() const override { return static_cast<int>(mRows.size()); }
    UIComponent::State ComponentStateOverride(int showing, int data, UIComponent::State state) const override;
    void InitData(RndDir* look) override;

private:
    // Rows without a challenge are the last one, and those outside of the list.
    const StoryChapter* GetChallenge(int row) const;
    bool IsExit(int row) const { return row >= 0 && row == NumData() - 1; }
    bool IsEnabled(int row) const;

    bool OnSelectChapter(int row);
    void SetCurrIndex(int row);

    // Of the current row; without a challenge left, nothing
    const StoryChapter* CurrentChallenge() const;
    Symbol GetCurrentChallengeName() const;
    Symbol GetCurrentChallengeVenue() const;
    Symbol GetCurrentChallengeCriteria() const; // a text that says what it needs
    String GetCurrentChallengeAlbumArtPath() const;
    Symbol GetStoryChapterNameForChallenge() const; // which opens it when it is completed
    Symbol GetDeniedToken() const;                  // why it stays locked
    int GetPrice() const;                           // in credits

    int GetLowestPrice() const; // of all that credits can open by now; 0 for none

    std::vector<Symbol> mRows;
    int mCurrentIndex = 0;
    bool mExitSelected = false;
};
