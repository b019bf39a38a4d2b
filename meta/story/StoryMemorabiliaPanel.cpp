#include "meta/story/StoryMemorabiliaPanel.h"

#include "core/Dir.h"
#include "game/RovuUser.h"
#include "meta/story/Story.h"
#include "meta/story/StoryProgress.h"
#include "ui/UIList.h"
#include "ui/UIListLabel.h"
#include "ui/UIPicture.h"

#include <algorithm>
#include <cstring>
#include <string_view>

// ---- The rows

MemorabiliaProvider::MemorabiliaProvider() : GalleryProvider("header.mat", "entry") {
    for (const auto& chapter : TheStory->GetChapterData()) {
        if (chapter->IsChallenge()) continue;
        AddHeader(chapter->ChapterName());
        for (const Symbol song : chapter->Songs()) AddItemsOf(song, false);
        if (chapter->IsComplete()) AddItemsOf(chapter->ChapterName(), true);
    }
}

void MemorabiliaProvider::AddItemsOf(Symbol songOrChapter, bool prizesToo) {
    std::vector<StoryMemorabilia*> items = TheStory->GetMemosForSymbol(songOrChapter);
    std::ranges::stable_sort(items, [](const StoryMemorabilia* a, const StoryMemorabilia* b) {
        return std::strcmp(a->GetName().Str(), b->GetName().Str()) < 0;
    });
    for (const StoryMemorabilia* const item : items)
        if (prizesToo || !item->IsPrize()) AddItem(item->GetName());
}

void MemorabiliaProvider::ShowHeader(Symbol name, UILabel& label) const {
    const StoryProgress* const progress = TheStory->GetProgress();
    const StoryChapter* const chapter = TheStory->FindChapter(name);
    if (progress && chapter)
        label.SetTokenFmt("story_memorabilia_header", name, progress->GetMemoUnlockedForChapter(*chapter),
                          progress->GetMemoTotalForChapter(*chapter));
}

void MemorabiliaProvider::Text(int, int data, UIListLabel* slot, UILabel* label) const {
    label->SetTextToken(Symbol());
    if (IsHeader(data)) {
        if (slot->Matches("header")) ShowHeader(DataSymbol(data), *label);
        return;
    }
    if (slot->Matches("memorabilia")) {
        label->SetTextToken(IsUnlocked(data) ? DataSymbol(data) : "story_photo_secret");
        if (IsUnlocked(data)) GetItem(data)->ApplyName(label);
    }
    ShowMarks(data, *slot, *label, "story_memo_new");
}

void MemorabiliaProvider::ShowName(const StoryMemorabilia& item, UILabel& label) const {
    label.SetTextToken(item.GetName());
}

Symbol MemorabiliaProvider::GetDescription(const StoryMemorabilia& item) const {
    return item.GetHowWasEarnedToken();
}

void MemorabiliaProvider::UpdateExtendedCustom(int, int data, Yrn::Object* object) const {
    auto* const picture = dynamic_cast<UIPicture*>(object);
    if (!picture || !GetItem(data)) return;
    const std::string_view name = object->Name();
    const Symbol item = DataSymbol(data);
    if (name == "memo_art.pic")
        picture->SetTex(IsUnlocked(data) ? FilePath(TheStory->GetMemorabiliaImagePath(item).c_str())
                                         : FilePath());
    if (name == "photo_thumbnail.pic")
        picture->SetTex(IsUnlocked(data) ? FilePath(TheStory->GetMemorabiliaThumbnailImagePath(item).c_str())
                                         : FilePath());
}

// ---- The panel

const Messages<StoryMemorabiliaPanel> StoryMemorabiliaPanel::kMessages = {
    {"get_selected_memorabilia", &StoryMemorabiliaPanel::SelectedMemorabilia},
    {"toggle_showing_zoomed_info", [](StoryMemorabiliaPanel& panel) { panel.ToggleText(); }},
    {"select_associated_photo_for_song", &StoryMemorabiliaPanel::SelectAssociatedPhoto},
    {"select_associated_photo_for_challenge", &StoryMemorabiliaPanel::SelectAssociatedPhoto},
    {"selection_is_playable_video",
     [](StoryMemorabiliaPanel& panel) { return !panel.GetSelectedVideo().Null(); }},
    {"get_selected_video", &StoryMemorabiliaPanel::GetSelectedVideo},
    {"component_scroll", &StoryMemorabiliaPanel::OnScroll},
};
const Properties<StoryMemorabiliaPanel> StoryMemorabiliaPanel::kProperties;

std::unique_ptr<GalleryProvider> StoryMemorabiliaPanel::MakeProvider() const {
    return std::make_unique<MemorabiliaProvider>();
}

void StoryMemorabiliaPanel::Refresh() {
    const StoryProgress* const progress = TheStory->GetProgress();
    auto* const label = LoadedDir() ? LoadedDir()->TryFind<UILabel>("progress.lbl") : nullptr;
    if (progress && label) {
        int earned, total;
        progress->GetMemoEarnedAndTotal(earned, total);
        label->SetTokenFmt("story_memorabilia_progress", earned, total);
    }
    StoryGalleryPanel::Refresh();
}

void StoryMemorabiliaPanel::UpdateForSelection() {
    if (mCloseupShown) HandleSelectionViewed();
}

DataNode StoryMemorabiliaPanel::OnScroll() {
    if (GetState() == kUp) UpdateForSelection();
    return DataNode::Unhandled();
}

Symbol StoryMemorabiliaPanel::SelectedMemorabilia() const {
    return SelectedRow() < 0 ? Symbol() : mRows->DataSymbol(SelectedRow());
}

Symbol StoryMemorabiliaPanel::GetSelectedVideo() const {
    const int row = SelectedRow();
    return row >= 0 && IsUnlocked(row) ? mRows->GetItem(row)->GetVideo() : Symbol();
}

void StoryMemorabiliaPanel::SelectAssociatedPhoto(Symbol songOrChallenge) {
    if (!mRows) return;
    int found = 0;
    for (int row = mRows->NumData(); --row >= 0;) {
        const StoryMemorabilia* const item = mRows->GetItem(row);
        if (item && item->GetAssociatedSymbol() == songOrChallenge) found = row;
    }
    Select(found);
    UpdateForSelection();
}

// ---- Buttons

void StoryMemorabiliaPanel::TellWithUser(const char* message, const ButtonDownMsg& press) {
    Offer(Message(message, DataNode(static_cast<Yrn::Object*>(press.GetUser()))));
}

void StoryMemorabiliaPanel::OnCloseupButton(const ButtonDownMsg& press) {
    const auto isUnlocked = [this](int row) { return IsUnlocked(row); };
    switch (press.GetAction()) {
    case kActionCancel:
        HideCloseup();
        return TellWithUser("handle_hide_closeup", press);
    case kActionDown:
        SelectNext(1, 1, isUnlocked);
        return TellWithUser("handle_scroll_photo", press);
    case kActionUp:
        SelectNext(1, -1, isUnlocked);
        return TellWithUser("handle_scroll_photo", press);
    case kActionOption:
    case kActionOptionAlt:
        ToggleText();
        return TellWithUser("handle_toggle_text", press);
    default:;
    }
}

DataNode StoryMemorabiliaPanel::OnButton(const ButtonDownMsg& press) {
    if (mCloseupShown) {
        OnCloseupButton(press);
        return 1;
    }
    const JoypadAction action = press.GetAction();
    const auto* const user = dynamic_cast<const LocalRovuUser*>(press.GetUser());
    if (action == kActionConfirm) {
        if (!GetSelectedVideo().Null())
            Offer(Message("play_memo_video", DataNode(0)));
        else if (SelectedRow() >= 0 && IsUnlocked(SelectedRow()))
            ShowCloseup();
    } else if (action == kActionOption || action == kActionOptionAlt) {
        GotoNextCategory();
        TellWithUser("handle_next_category", press);
    } else if (press.GetButton() == kPadL1 && user && user->ConnectedControllerType() == kControllerMic) {
        GotoPreviousCategory();
        TellWithUser("handle_previous_category", press);
    }
    return DataNode::Unhandled();
}
