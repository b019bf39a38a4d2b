#include "meta/story/UnlockableChapterProvider.h"

#include "core/Dir.h"
#include "core/MakeString.h"
#include "meta/story/CollectionTests.h"
#include "meta/story/Story.h"
#include "meta/story/StoryProgress.h"
#include "ui/UIListLabel.h"

#include <algorithm>

using Rows = UnlockableChapterProvider;

const Messages<Rows> Rows::kMessages = {
    {"select_chapter", &Rows::OnSelectChapter},
    {"exit_on_select", &Rows::IsExit},
    {"refresh_chapters", [](Rows& rows) { rows.InitData(nullptr); }},
    {"num_locked_challenges", [](Rows& rows) { return std::max(0, rows.NumData() - 1); }},
    {"set_curr_index", &Rows::SetCurrIndex},
    {"show_unlocked_info",
     [](Rows& rows) { return rows.CurrentChallenge() && rows.CurrentChallenge()->CanUnlockWithCred(); }},
    {"get_challenge_criteria", &Rows::GetCurrentChallengeCriteria},
    {"album_art_path", &Rows::GetCurrentChallengeAlbumArtPath},
    {"get_token", &Rows::GetCurrentChallengeName},
    {"get_venue", &Rows::GetCurrentChallengeVenue},
    {"is_challenge", [](Rows&) { return 1; }},
    {"cred_earned", [](Rows&) { return 0; }},
    {"chapter_for_curr_challenge", &Rows::GetStoryChapterNameForChallenge},
    {"is_exit_selected", [](Rows& rows) { return rows.mExitSelected; }},
    {"num_data", &Rows::NumData},
    {"get_denied_token", &Rows::GetDeniedToken},
    {"get_price", &Rows::GetPrice},
    {"get_lowest_price", &Rows::GetLowestPrice},
};
const Properties<Rows> Rows::kProperties;

static std::unique_ptr<Rows> sUnlockableChapterProvider;

void Rows::Init() {
    if (!sUnlockableChapterProvider) sUnlockableChapterProvider = std::make_unique<Rows>();
}

void Rows::Terminate() { sUnlockableChapterProvider.reset(); }

Rows::UnlockableChapterProvider() { SetName("unlockable_chapter_provider", ObjectDir::sMainDir); }

// ---- The rows

void Rows::InitData(RndDir*) {
    mRows.clear();
    std::vector<const StoryChapter*> locked;
    StoryProgress* const progress = TheStory->GetProgress();
    for (const auto& chapter : TheStory->GetChapterData())
        if (chapter->IsValidChallenge() && progress && progress->IsChapterLocked(*chapter))
            locked.push_back(chapter.get());
    std::ranges::stable_sort(locked, {}, &StoryChapter::ChapterNumber);
    for (const StoryChapter* const challenge : locked) mRows.push_back(challenge->ChapterName());
    mRows.push_back("story_cred_store_none");
}

const StoryChapter* Rows::GetChallenge(int row) const {
    return row >= 0 && row < NumData() - 1 ? TheStory->FindChapter(mRows[row]) : nullptr;
}

bool Rows::IsEnabled(int row) const {
    const StoryChapter* const challenge = GetChallenge(row);
    return IsExit(row) || (challenge && challenge->CanUnlockWithCred());
}

void Rows::Text(int, int data, UIListLabel* slot, UILabel* label) const {
    const bool inside = data >= 0 && data < NumData();
    if (inside && slot->Matches("chapter")) return label->SetTextToken(mRows[data]);
    const bool needsMore = inside && slot->Matches("cred_label") && !IsEnabled(data);
    label->SetTextToken(needsMore ? "story_cred_store_credits" : "");
}

// The highlighted row stays legible.
UIComponent::State Rows::ComponentStateOverride(int, int data, UIComponent::State state) const {
    if (IsEnabled(data) || (data == mCurrentIndex && !mExitSelected)) return state;
    return UIComponent::kDisabled;
}

// ---- Choosing. Credits are a threshold: opening a challenge costs none.

bool Rows::OnSelectChapter(int row) {
    if (IsExit(row)) return true;
    const StoryChapter* const challenge = GetChallenge(row);
    StoryProgress* const progress = TheStory->GetProgress();
    if (!challenge || !progress || !challenge->IsUnlockable()) return false;
    progress->UnlockChapter(*challenge);
    return true;
}

void Rows::SetCurrIndex(int row) {
    if (row < 0 || row >= NumData()) return;
    mExitSelected = IsExit(row);
    if (!mExitSelected) mCurrentIndex = row;
}

// ---- The current one. Rows may have gone since it was chosen.

const StoryChapter* Rows::CurrentChallenge() const {
    return GetChallenge(std::min(mCurrentIndex, NumData() - 2));
}

Symbol Rows::GetCurrentChallengeName() const {
    const StoryChapter* const challenge = CurrentChallenge();
    return challenge ? challenge->ChapterName() : Symbol();
}

Symbol Rows::GetCurrentChallengeVenue() const {
    const StoryChapter* const challenge = CurrentChallenge();
    return challenge ? challenge->GetVenue() : Symbol();
}

Symbol Rows::GetCurrentChallengeCriteria() const {
    return CurrentChallenge() ? Symbol(MakeString("%s_criteria", GetCurrentChallengeName())) : Symbol();
}

String Rows::GetCurrentChallengeAlbumArtPath() const {
    const StoryChapter* const challenge = CurrentChallenge();
    if (!challenge) return "";
    const int code = challenge->UnlockableResult() & ~kUnlockNeedsMore;
    const bool withinReach = code == kUnlockable || code == kUnlockNeedsCredits;
    return withinReach ? challenge->TeaserImage() : challenge->LockedTeaserImage();
}

Symbol Rows::GetStoryChapterNameForChallenge() const {
    const StoryChapter* const challenge = CurrentChallenge();
    if (!challenge) return Symbol();
    const UnlockedByNode& root = challenge->Collection().UnlockedBy();
    Symbol name = root.mElemName;
    if (name.Null())
        for (const UnlockedByNode& node : root.mList)
            if (!node.mElemName.Null()) name = node.mElemName;
    const DataDrivenCollection* const chapter = challenge->Collection().FindCollection(name);
    return chapter ? chapter->CollectionName() : Symbol();
}

Symbol Rows::GetDeniedToken() const {
    const StoryChapter* const challenge = CurrentChallenge();
    const int code = challenge ? challenge->UnlockableResult() : 0;
    if (code & kUnlockNeedsCredits) return "challenge_unlock_cred_denied";
    return code & kUnlockNeedsCompletion ? "challenge_unlock_story_denied" : "";
}

int Rows::GetPrice() const {
    return CurrentChallenge() ? QLMDataDrivenCollectionHook::CreditsNeeded(*CurrentChallenge()) : 0;
}

int Rows::GetLowestPrice() const {
    int lowest = 0;
    for (int row = 0; row < NumData() - 1; ++row) {
        const StoryChapter* const challenge = GetChallenge(row);
        if (!challenge || !challenge->CanUnlockWithCred()) continue;
        const int price = QLMDataDrivenCollectionHook::CreditsNeeded(*challenge);
        lowest = lowest == 0 ? price : std::min(lowest, price);
    }
    return lowest;
}
