#include "meta/story/StoryMediaPanel.h"

#include "meta/story/Story.h"
#include "meta/story/StoryProgress.h"
#include "ui/UIList.h"
#include "ui/UIListLabel.h"

const Messages<StoryMediaPanel> StoryMediaPanel::kMessages = {
    {"get_selected_media", &StoryMediaPanel::SelectedMedia},
};
const Properties<StoryMediaPanel> StoryMediaPanel::kProperties;

void StoryMediaPanel::FinishLoad() {
    UIPanel::FinishLoad();
    const StoryProgress* const progress = TheStory->GetProgress();
    mMedia = std::make_unique<MediaProvider>(progress ? progress->GetUnlockedMedia() : std::vector<Symbol>());
    if (auto* const list = LoadedDir()->TryFind<UIList>("media.lst")) list->SetProvider(mMedia.get());
}

void StoryMediaPanel::Unload() {
    UIPanel::Unload();
    mMedia.reset();
}

Symbol StoryMediaPanel::SelectedMedia() const {
    const auto* const list = LoadedDir() ? LoadedDir()->TryFind<UIList>("media.lst") : nullptr;
    return list ? list->SelectedSym() : Symbol();
}

void MediaProvider::Text(int, int data, UIListLabel* slot, UILabel* label) const {
    label->SetTextToken(slot->Matches("media_item") ? DataSymbol(data) : Symbol());
}
