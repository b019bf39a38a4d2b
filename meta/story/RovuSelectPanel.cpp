#include "meta/story/RovuSelectPanel.h"

#include "core/DataFunc.h"
#include "core/Dir.h"
#include "core/MakeString.h"
#include "game/GameMode.h"
#include "game/RovuUser.h"
#include "meta/profile/ProfileMgr.h"
#include "meta/story/StoryProgress.h"
#include "system/PlatformMgr.h"
#include "ui/UIList.h"
#include "ui/UIListLabel.h"
#include "ui/UIListMesh.h"

static std::unique_ptr<RovuProvider> sRovuProvider;
static std::unique_ptr<PlayerEntryProvider> sPlayerEntryProvider;

void RovuProvider::Init() {
    sRovuProvider = std::make_unique<RovuProvider>();
    sPlayerEntryProvider = std::make_unique<PlayerEntryProvider>();
    DataRegisterFunc("get_rovu_provider",
                     [](DataArray*) { return DataNode(static_cast<Yrn::Object*>(sRovuProvider.get())); });
    DataRegisterFunc("get_player_entry_provider", [](DataArray*) {
        return DataNode(static_cast<Yrn::Object*>(sPlayerEntryProvider.get()));
    });
}

void RovuProvider::Terminate() {
    sRovuProvider.reset();
    sPlayerEntryProvider.reset();
}

// ---- The bands

const Messages<RovuProvider> RovuProvider::kMessages = {
    {"get_progress", &RovuProvider::GetProgress},
    {"is_rovu_local", [](RovuProvider&) { return 1; }},
    {"is_pos_create_save",
     [](RovuProvider& rows, Args args) { return rows.IsPos(args.Int(0), kCreateSave); }},
    {"is_pos_join_online",
     [](RovuProvider& rows, Args args) { return rows.IsPos(args.Int(0), kJoinOnline); }},
    {"is_pos_save", [](RovuProvider& rows, Args args) { return rows.IsPos(args.Int(0), kSave); }},
    {"is_pos_slot", &RovuProvider::IsPosSlot},
    {"get_default_pos", &RovuProvider::GetDefaultPos},
    {"does_user_own_save",
     [](RovuProvider& rows, Args args) { return rows.IsPos(args.Int(1), kSave) && rows.CanSaveHere(args); }},
    {"does_user_own_slot",
     [](RovuProvider& rows, Args args) { return rows.IsPosSlot(args.Int(1)) && rows.CanSaveHere(args); }},
    {"are_all_connected_users_signed_in", [](RovuProvider&) { return 1; }},
    {"get_pos_user",
     [](RovuProvider& rows, Args args) -> Yrn::Object* {
         const SaveEntry* const entry = rows.GetEntry(args.Int(0));
         return entry ? entry->mUser : nullptr;
     }},
    {"get_pos_slot",
     [](RovuProvider& rows, Args args) {
         const SaveEntry* const entry = rows.GetEntry(args.Int(0));
         return entry ? entry->mSlot : -1;
     }},
};
const Properties<RovuProvider> RovuProvider::kProperties;

void RovuProvider::Reload() {
    mEntries.clear();
    Add(TheGameMode->Has("local_network") ? kBlank : kJoinOnline);
    const Profile* const profile = TheProfileMgr.GetProfile();
    if (!profile) return;
    if (!profile->HasValidSaveData()) {
        for (const SaveEntryType type : {kBlank, kBlank, kGuest, kBlank}) Add(type);
        return;
    }
    Add(kBlank);
    for (int slot = 0; slot < Profile::MaxProgressSaves(); ++slot)
        mEntries.push_back({profile->GetProgress(slot) ? kSave : kCreateSave, profile->GetFirstUser(), slot});
}

const RovuProvider::SaveEntry* RovuProvider::GetEntry(int row) const {
    return row >= 0 && row < NumData() ? &mEntries[row] : nullptr;
}

bool RovuProvider::IsPos(int row, SaveEntryType type) const {
    const SaveEntry* const entry = GetEntry(row);
    return entry && entry->mType == type;
}

bool RovuProvider::IsActive(int data) const { return IsPosSlot(data) || IsPos(data, kJoinOnline); }

RndMat* RovuProvider::Mat(int, int data, UIListMesh* slot) const {
    return IsActive(data) ? slot->DefaultMat() : nullptr;
}

// The save may have been deleted since the rows were made.
StoryProgress* RovuProvider::GetProgress(int row) const {
    return IsPos(row, kSave) ? TheProfileMgr.GetProfile()->GetProgress(mEntries[row].mSlot) : nullptr;
}

bool RovuProvider::CanSaveHere(Args args) const {
    const auto* const user = args.Obj<LocalRovuUser>(0);
    const Profile* const profile = user ? TheProfileMgr.GetSaveData(user, false) : nullptr;
    return profile && profile == TheProfileMgr.GetProfile();
}

// The band that was chosen last, or else the one whose story began last.
int RovuProvider::GetDefaultPos() const {
    int latest = 0;
    unsigned latestDate = 0;
    for (int row = 0; row < NumData(); ++row) {
        const StoryProgress* const progress = GetProgress(row);
        if (!progress) continue;
        if (progress == mSelected) return row;
        const auto date = static_cast<unsigned>(progress->GetCreationDate().ToCode());
        if (latest != 0 && date <= latestDate) continue;
        latest = row;
        latestDate = date;
    }
    return IsPos(0, kJoinOnline) ? 0 : latest;
}

static void ShowSave(const StoryProgress& progress, const UIListLabel& slot, UILabel& label) {
    if (slot.Matches("timestamp")) return label.SetDateTime(progress.GetCreationDate(), "date_format");
    if (slot.Matches("chapternum")) {
        if (progress.IsFinaleComplete()) return label.SetTextToken("story_complete");
        return label.SetTokenFmt("story_saveselect_credits_banked", progress.GetCreditsBanked());
    }
    if (slot.Matches("photos_progress")) {
        int earned, total;
        progress.GetMemoEarnedAndTotal(earned, total);
        return label.SetTokenFmt("story_saveselect_memorabilia_progress", earned, total);
    }
    label.SetTextToken(Symbol());
}

void RovuProvider::Text(int, int data, UIListLabel* slot, UILabel* label) const {
    static constexpr struct {
        SaveEntryType mType;
        const char* mSlot;
        const char* mToken;
    } kTexts[] = {
        {kCreateSave, "empty", "story_saveselect_empty"},
        {kNotSignedIn, "information", "story_saveselect_notsignedin"},
        {kNotConnected, "information", "story_saveselect_notconnected"},
        {kGuest, "information", "story_saveselect_guest"},
        {kJoinOnline, "instruction", "rovu_chooser_join"},
    };
    if (IsPosSlot(data) && slot->Matches("slot_number"))
        return label->SetTextToken(MakeString("story_saveselect_slot%i", mEntries[data].mSlot + 1));
    if (const StoryProgress* const progress = GetProgress(data)) return ShowSave(*progress, *slot, *label);
    for (const auto& [type, name, token] : kTexts)
        if (IsPos(data, type) && slot->Matches(name)) return label->SetTextToken(token);
    label->SetTextToken(Symbol());
}

// ---- The players

const Messages<PlayerEntryProvider> PlayerEntryProvider::kMessages;
const Properties<PlayerEntryProvider> PlayerEntryProvider::kProperties;

void PlayerEntryProvider::Reload() {
    mEntries.clear();
    if (const Profile* const profile = TheProfileMgr.GetProfile())
        mEntries.push_back({profile->HasValidSaveData() ? kWithSave : kWithoutSave, profile->GetFirstUser()});
}

void PlayerEntryProvider::Text(int, int data, UIListLabel* slot, UILabel* label) const {
    static constexpr const char* kHeaders[] = {"rovu_chooser_profile_signin", "rovu_chooser_profile_connect",
                                               "rovu_chooser_profile_header", "rovu_chooser_profile_header"};
    const auto& [type, user] = mEntries[data];
    if (!user) return label->SetTextToken(Symbol());
    if (slot->Matches("padnum")) return label->SetInt(user->GetPadNum(), false);
    if (slot->Matches("gamertag"))
        return label->SetTokenFmt(kHeaders[type], ThePlatformMgr.GetName(user->GetPadNum()));
    if (slot->Matches("instrument")) {
        const int controller = user->ConnectedControllerType();
        return label->SetIcon(controller >= 0 && controller < 3 ? "DGV"[controller] : '\0');
    }
    label->SetTextToken(Symbol());
}

// ---- The panel

const Messages<RovuSelectPanel> RovuSelectPanel::kMessages = {
    {"delete_selected_progress", &RovuSelectPanel::DeleteSelectedProgress},
    {"component_scroll", &RovuSelectPanel::OnScroll},
};
const Properties<RovuSelectPanel> RovuSelectPanel::kProperties;

int RovuSelectPanel::SelectedIndex() const {
    const auto* const list = LoadedDir() ? LoadedDir()->TryFind<UIList>("rovu.lst") : nullptr;
    return list ? list->SelectedData() : -1;
}

void RovuSelectPanel::DeleteSelectedProgress() {
    if (const StoryProgress* const progress = sRovuProvider->GetProgress(SelectedIndex()))
        TheProfileMgr.GetProfile()->DeleteProgress(progress);
}

DataNode RovuSelectPanel::OnScroll() {
    sRovuProvider->HandleNewSelection(SelectedIndex());
    return DataNode::Unhandled();
}

void RovuSelectPanel::Unload() {
    sRovuProvider->Clear();
    sPlayerEntryProvider->Clear();
    UIPanel::Unload();
}
