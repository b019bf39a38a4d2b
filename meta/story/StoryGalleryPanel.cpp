#include "meta/story/StoryGalleryPanel.h"

#include "core/Dir.h"
#include "meta/story/Story.h"
#include "meta/story/StoryProgress.h"
#include "render/Anim.h"
#include "render/Mat.h"
#include "ui/UIList.h"
#include "ui/UIListLabel.h"
#include "ui/UIListMesh.h"

#include <string_view>

// ---- The rows

void GalleryProvider::InitData(RndDir* look) {
    mHeaderMat = look ? look->TryFind<RndMat>(mHeaderMatName) : nullptr;
}

RndMat* GalleryProvider::Mat(int, int data, UIListMesh* slot) const {
    return IsHeader(data) && mHeaderMat && slot->Matches(mHeaderSlot) ? mHeaderMat : slot->DefaultMat();
}

StoryMemorabilia* GalleryProvider::GetItem(int data) const {
    return IsHeader(data) ? nullptr : TheStory->FindMemorabilia(mRows[data].mName);
}

bool GalleryProvider::IsUnlocked(int data) const {
    const StoryProgress* const progress = TheStory->GetProgress();
    const StoryMemorabilia* const item = GetItem(data);
    return progress && item && progress->IsMemorabiliaUnlocked(item->GetName());
}

UIComponent::State GalleryProvider::ComponentStateOverride(int, int data, UIComponent::State state) const {
    return IsHeader(data) || IsUnlocked(data) ? state : UIComponent::kDisabled;
}

void GalleryProvider::ShowMarks(int data, UIListLabel& slot, UILabel& label, Symbol newMark) const {
    const StoryProgress* const progress = TheStory->GetProgress();
    if (slot.Matches("locked_icon") && !IsUnlocked(data)) label.SetIcon('L');
    if (slot.Matches("new") && progress && progress->IsBonusItemNew(DataSymbol(data)))
        label.SetTextToken(newMark);
}

// Beside a header stays what was there.
void GalleryProvider::UpdateExtendedText(int, int data, UILabel* label) const {
    const StoryMemorabilia* const item = GetItem(data);
    if (!item) return;
    const std::string_view name = label->Name();
    label->SetTextToken(Symbol());
    if (name == "unlock_description.lbl" && !IsUnlocked(data)) item->ApplyUnlockDescription(label);
    if (!IsUnlocked(data)) return;
    if (name == "name.lbl" || name == "zoomed_name.lbl") ShowName(*item, *label);
    if (name == "description.lbl" || name == "zoomed_description.lbl")
        label->SetTextToken(GetDescription(*item));
}

// ---- Coming and going

const Messages<StoryGalleryPanel> StoryGalleryPanel::kMessages = {
    {"goto_next_category", &StoryGalleryPanel::GotoNextCategory},
    {"goto_previous_category", &StoryGalleryPanel::GotoPreviousCategory},
    {"show_closeup", &StoryGalleryPanel::ShowCloseup},
    {"hide_closeup", &StoryGalleryPanel::HideCloseup},
    {"is_showing_closeup", [](StoryGalleryPanel& panel) { return panel.mCloseupShown; }},
    {"is_showing_zoomed_info", [](StoryGalleryPanel& panel) { return panel.mZoomedInfo; }},
    {"selection_is_unlocked",
     [](StoryGalleryPanel& panel) { return panel.mRows && panel.mRows->IsUnlocked(panel.SelectedRow()); }},
    {"button_down",
     [](StoryGalleryPanel& panel, Args args) { return panel.OnButton(ButtonDownMsg(args.Message())); }},
};
const Properties<StoryGalleryPanel> StoryGalleryPanel::kProperties;

void StoryGalleryPanel::FinishLoad() {
    UIPanel::FinishLoad();
    mRows = MakeProvider();
    if (UIList* const list = FindList()) list->SetProvider(mRows.get());
    mReveal = LoadedDir()->TryFind<RndAnimatable>("reveal.anim");
}

void StoryGalleryPanel::Unload() {
    UIPanel::Unload();
    mRows.reset();
}

void StoryGalleryPanel::Enter() {
    UIPanel::Enter();
    if (mRows) SelectFirst();
    HideCloseup();
}

void StoryGalleryPanel::Exit() {
    mCloseupShown = false;
    UIPanel::Exit();
}

void StoryGalleryPanel::Poll() {
    UIPanel::Poll();
    if (!mCloseupHiding || (mReveal && mReveal->IsAnimating())) return;
    mCloseupHiding = mCloseupShown = false;
    Tell("refresh_helpbar");
}

// ---- The selection

UIList* StoryGalleryPanel::FindList() const {
    return LoadedDir() ? LoadedDir()->TryFind<UIList>(mListName) : nullptr;
}

int StoryGalleryPanel::SelectedRow() const {
    const UIList* const list = FindList();
    return list ? list->SelectedData() : -1;
}

void StoryGalleryPanel::Select(int row) {
    if (UIList* const list = FindList()) list->SetSelected(row, row == 0 ? 0 : -1); // with its first header
}

void StoryGalleryPanel::SelectDefault() {
    const StoryProgress* const progress = TheStory->GetProgress();
    int row = 0;
    while (row < mRows->NumData() && !(progress && progress->IsBonusItemNew(mRows->DataSymbol(row)))) ++row;
    Select(row < mRows->NumData() ? row : 0);
}

void StoryGalleryPanel::GotoNextCategory() {
    SelectNext(1, 1, [this](int row) { return mRows->IsHeader(row); });
}

// The row above may be the header of the selected row's own category.
void StoryGalleryPanel::GotoPreviousCategory() {
    SelectNext(2, -1, [this](int row) { return mRows->IsHeader(row); });
}

void StoryGalleryPanel::HandleSelectionViewed() {
    StoryProgress* const progress = TheStory->GetProgress();
    const int row = SelectedRow();
    if (!progress || row < 0) return;
    progress->HandleBonusItemViewed(mRows->DataSymbol(row));
    FindList()->Refresh();
}

// ---- The closeup

void StoryGalleryPanel::ShowCloseup() {
    if (mReveal) mReveal->Animate(0, false, 0);
    mCloseupShown = mZoomedInfo = true;
    mCloseupHiding = false; // it may have been on its way out
    Refresh();
}

static void PlayTo(RndAnimatable& anim, float end) { anim.Animate(anim.GetFrame(), end, anim.Units(), 0, 0); }

void StoryGalleryPanel::HideCloseup() {
    if (mReveal) PlayTo(*mReveal, mReveal->StartFrame());
    mCloseupHiding = true;
    mZoomedInfo = false;
    Refresh();
}

void StoryGalleryPanel::ToggleText() {
    mZoomedInfo = !mZoomedInfo;
    Refresh();
}

void StoryGalleryPanel::Refresh() {
    UpdateForSelection();
    PlayInfoAnim();
    Tell("refresh_helpbar");
}

void StoryGalleryPanel::PlayInfoAnim() {
    auto* const info = LoadedDir() ? LoadedDir()->TryFind<RndAnimatable>("zoomed_info_show.anim") : nullptr;
    if (info) PlayTo(*info, mZoomedInfo ? info->EndFrame() : info->StartFrame());
}
