#include "meta/story/StoryPrizePanel.h"

#include "core/Dir.h"
#include "core/MakeString.h"
#include "meta/story/Story.h"
#include "meta/story/StoryProgress.h"
#include "ui/UIListLabel.h"
#include "ui/UIPicture.h"

#include <algorithm>
#include <string_view>

// ---- The rows

PrizeProvider::PrizeProvider() : GalleryProvider("background_header.mat", "background") {
    AddHeader("story_prize_header");
    std::vector<const StoryMemorabilia*> prizes;
    for (const auto& item : TheStory->GetMemorabilia())
        if (item->IsPrize()) prizes.push_back(item.get());
    std::ranges::stable_sort(prizes, {}, &StoryMemorabilia::GetAwardNumber);
    for (const StoryMemorabilia* const prize : prizes) AddItem(prize->GetName());
}

// Pictures go by the challenge that brought them.
void PrizeProvider::ShowName(const StoryMemorabilia& prize, UILabel& label) const {
    if (prize.HasVideo())
        label.SetTextToken(prize.GetVideo());
    else
        label.SetTokenFmt("prize_photo_name", prize.GetAssociatedSymbol());
}

void PrizeProvider::Text(int, int data, UIListLabel* slot, UILabel* label) const {
    label->SetTextToken(Symbol());
    if (IsHeader(data)) {
        if (slot->Matches("header")) label->SetTextToken(DataSymbol(data));
        return;
    }
    if (slot->Matches("prize")) {
        label->SetTextToken("story_prize_secret");
        if (IsUnlocked(data)) ShowName(*GetItem(data), *label);
    }
    ShowMarks(data, *slot, *label, "story_prize_new");
}

Symbol PrizeProvider::GetDescription(const StoryMemorabilia& prize) const {
    return prize.GetDescriptionToken();
}

void PrizeProvider::UpdateExtendedCustom(int, int data, Yrn::Object* object) const {
    static constexpr const char* kImages[] = {"prize_art.pic", "prize_art2.pic", "prize_art3.pic"};
    auto* const picture = dynamic_cast<UIPicture*>(object);
    const StoryMemorabilia* const prize = GetItem(data);
    if (!picture || !prize) return;
    const auto show = [&](const char* image) {
        picture->SetTex(IsUnlocked(data) && *image
                            ? FilePath(MakeString("ui/story/memo_art/%s_keep.png", image))
                            : FilePath());
    };
    const std::string_view name = object->Name();
    for (int i = 0; i < 3; ++i) // no picture is shown twice
        if (name == kImages[i]) show(i < prize->NumImages() ? prize->GetImage(i) : "");
    if (name == "memo_art.pic" && prize->HasFullPhoto()) show(prize->GetFullPhoto().Str());
}

// ---- The panel

const Messages<StoryPrizePanel> StoryPrizePanel::kMessages = {
    {"component_scroll",
     [](StoryPrizePanel& panel) {
         panel.UpdateForSelection();
         return DataNode::Unhandled();
     }},
    {"get_selected_video", &StoryPrizePanel::GetSelectedVideo},
    {"selection_is_playable_video", &StoryPrizePanel::IsSelectionAPlayableVideo},
    {"handle_select_video_watched", [](StoryPrizePanel& panel) { panel.HandleSelectionViewed(); }},
    {"set_saved_prize_position", [](StoryPrizePanel& panel) { panel.mSavedPosition = panel.SelectedRow(); }},
    {"clear_saved_prize_position", [](StoryPrizePanel& panel) { panel.mSavedPosition = -1; }},
};
const Properties<StoryPrizePanel> StoryPrizePanel::kProperties;

std::unique_ptr<GalleryProvider> StoryPrizePanel::MakeProvider() const {
    return std::make_unique<PrizeProvider>();
}

void StoryPrizePanel::SelectFirst() {
    if (mSavedPosition < 0) return SelectDefault();
    Select(std::min(mSavedPosition, mRows->NumData() - 1));
}

Symbol StoryPrizePanel::GetSelectedVideo() const {
    const StoryMemorabilia* const prize = mRows ? mRows->GetItem(SelectedRow()) : nullptr;
    return prize ? prize->GetVideo() : Symbol();
}

bool StoryPrizePanel::IsSelectionAPlayableVideo() const {
    return !GetSelectedVideo().Null() && mRows->IsUnlocked(SelectedRow());
}

DataNode StoryPrizePanel::OnButton(const ButtonDownMsg& press) {
    const int row = SelectedRow();
    const bool hasPicture = row >= 0 && mRows->IsUnlocked(row) && mRows->GetItem(row)->HasFullPhoto();
    const JoypadAction action = press.GetAction();
    if (mCloseupShown) {
        if (hasPicture && action == kActionCancel) HideCloseup();
        if (hasPicture && action == kActionOption) ToggleText();
        return 0;
    }
    if (!hasPicture || action != kActionConfirm) return DataNode::Unhandled();
    ShowCloseup();
    return 0;
}
