#include "meta/training/TutorialLevelProvider.h"

#include "game/GameMode.h"
#include "meta/profile/ProfileMgr.h"
#include "meta/training/TutorialPanel.h"
#include "ui/UILabel.h"
#include "ui/UIListLabel.h"
#include "ui/UIListMesh.h"

#include <memory>

static std::unique_ptr<TutorialLevelProvider> sProvider;

const Messages<TutorialLevelProvider> TutorialLevelProvider::kMessages = {
    {"reload", &TutorialLevelProvider::Reload},
};
const Properties<TutorialLevelProvider> TutorialLevelProvider::kProperties = {};

void TutorialLevelProvider::Init() {
    sProvider = std::make_unique<TutorialLevelProvider>();
    sProvider->SetName("tutorial_level_provider", ObjectDir::sMainDir);
}

void TutorialLevelProvider::Terminate() { sProvider.reset(); }

void TutorialLevelProvider::InitData(RndDir* dir) {
    mCheckedMat = dir->Find<RndMat>("checked.mat");
    mUncheckedMat = dir->Find<RndMat>("unchecked.mat");
    Reload();
}

void TutorialLevelProvider::Reload() {
    mLevels.clear();
    auto* const panel = ObjectDir::sMainDir->Find<TutorialPanel>(TheGameMode->GetSymbol("main_panel").Str());
    const DataNode* const levels = panel ? panel->Property("levels") : nullptr;
    const DataArray* const names = levels ? levels->Array() : nullptr;
    const Profile* const profile = TheProfileMgr.GetProfile();
    for (int i = 0; names && i < names->Size(); ++i) {
        auto* const level = ObjectDir::sMainDir->Find<Yrn::Object>(names->ForceSym(i).Str());
        const DataNode* const title = level ? level->Property("title") : nullptr;
        if (!title) continue;
        const Symbol token = title->Sym();
        mLevels.push_back({level->Name(), token, profile && profile->IsLessonComplete(token)});
    }
}

Symbol TutorialLevelProvider::DataSymbol(int data) const { return mLevels[static_cast<size_t>(data)].mName; }

void TutorialLevelProvider::Text(int, int data, UIListLabel* slot, UILabel* label) const {
    label->SetTextToken(slot->Matches("levelname") ? mLevels[static_cast<size_t>(data)].mTitle : Symbol());
}

RndMat* TutorialLevelProvider::Mat(int, int data, UIListMesh* slot) const {
    if (!slot->Matches("check")) return slot->DefaultMat();
    return mLevels[static_cast<size_t>(data)].mCompleted ? mCheckedMat : mUncheckedMat;
}
