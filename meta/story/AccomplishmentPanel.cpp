#include "meta/story/AccomplishmentPanel.h"

#include "core/Dir.h"
#include "core/Locale.h"
#include "core/MakeString.h"
#include "game/RovuUser.h"
#include "meta/profile/ProfileMgr.h"
#include "meta/shell/MeterDisplay.h"
#include "meta/shell/UIEventMgr.h"
#include "meta/story/AccomplishmentManager.h"
#include "render/EventTrigger.h"
#include "ui/UIList.h"
#include "ui/UIListCustom.h"
#include "ui/UIListLabel.h"
#include "ui/UIListMesh.h"

#include <algorithm>
#include <tuple>

static constexpr char kSecretIcon[] = "acc_secret";

// ---- The accomplishments

AccomplishmentProvider::AccomplishmentProvider(const Profile* profile, Icons icons)
    : mProfile(profile), mIcons(std::move(icons)) {
    for (const auto& accomplishment : TheAccomplishmentMgr.GetAccomplishments())
        mRows.push_back(accomplishment.get());
    std::ranges::sort(mRows, {}, [this](const Accomplishment* row) {
        return std::tuple(IsAccomplished(row->GetName()), IsSecret(*row), row->GetListIndex());
    });
}

bool AccomplishmentProvider::IsAccomplished(Symbol name) const {
    return mProfile && mProfile->HasAccomplishment(name);
}

bool AccomplishmentProvider::IsSecret(const Accomplishment& accomplishment) const {
    const Symbol prereq = accomplishment.GetRevealPrereq();
    return !prereq.Null() && !IsAccomplished(prereq) && !IsAccomplished(accomplishment.GetName());
}
bool AccomplishmentProvider::IsSecret(int data) const { return IsSecret(Get(data)); }

int AccomplishmentProvider::NumEarned() const {
    return static_cast<int>(
        std::ranges::count_if(mRows, [this](const auto* row) { return IsAccomplished(row->GetName()); }));
}

Symbol AccomplishmentProvider::GetAccompImage(int data) const {
    if (IsSecret(data)) return kSecretIcon;
    const Symbol name = DataSymbol(data);
    return IsAccomplished(name) ? name : Symbol(MakeString("%s_gray", name));
}

Symbol AccomplishmentProvider::DataSymbol(int data) const { return Get(data).GetName(); }

void AccomplishmentProvider::Text(int, int data, UIListLabel* slot, UILabel* label) const {
    const Accomplishment& row = Get(data);
    const bool secret = IsSecret(data), earned = IsAccomplished(row.GetName());
    int best, total;
    label->SetTextToken(Symbol());
    if (slot->Matches("name")) label->SetTextToken(secret ? "accomplishment_secret_title" : row.GetName());
    if (slot->Matches("description"))
        label->SetTextToken(secret   ? "accomplishment_secret_desc"
                            : earned ? row.GetDescription()
                                     : row.GetHowToDescription());
    if (slot->Matches("best_score") && earned && row.ShowBestAfterEarn() &&
        row.InqProgressValues(mProfile, best, total))
        label->SetTokenFmt("accomplishment_bestscore", LocalizeSeparatedInt(best));
}

RndMat* AccomplishmentProvider::Mat(int, int data, UIListMesh* slot) const {
    return slot->Matches("icon") ? FindIcon(data) : slot->DefaultMat();
}
void AccomplishmentProvider::UpdateExtendedMesh(int, int data, RndMesh* mesh) const {
    mesh->SetMat(data < 0 ? nullptr : FindIcon(data));
}
RndMat* AccomplishmentProvider::FindIcon(int data) const {
    RndMat* const icon = mIcons(GetAccompImage(data));
    return icon ? icon : mIcons(kSecretIcon);
}

void AccomplishmentProvider::Custom(int, int data, UIListCustom* slot, Yrn::Object* object) const {
    auto* const meter = dynamic_cast<MeterDisplay*>(object);
    if (!meter || !slot->Matches("progress")) return;
    const Accomplishment& row = Get(data);
    int current, total;
    const bool shown = !IsSecret(data) && row.InqProgressValues(mProfile, current, total);
    meter->SetShowing(shown);
    if (!shown) return;
    meter->SetShowText(!(row.ShowBestAfterEarn() && IsAccomplished(row.GetName())));
    meter->SetValues(current, total);
}

UIComponent::State AccomplishmentProvider::ComponentStateOverride(int, int data,
                                                                  UIComponent::State state) const {
    return IsAccomplished(DataSymbol(data)) ? state : UIComponent::kDisabled;
}

// ---- The entries of one

AccomplishmentEntryProvider::AccomplishmentEntryProvider(const Profile* profile,
                                                         const Accomplishment& accomplishment, bool secret)
    : mProfile(profile), mAccomplishment(accomplishment) {
    if (!secret) mEntries = accomplishment.GetIncrementalSymbols(profile);
}

void AccomplishmentEntryProvider::Text(int, int data, UIListLabel* slot, UILabel* label) const {
    const Symbol entry = DataSymbol(data);
    label->SetTextToken(Symbol());
    if (slot->Matches("name")) mAccomplishment.UpdateIncrementalEntryName(label, entry);
    if (slot->Matches("check"))
        label->SetIcon(mAccomplishment.IsSymbolEntryFulfilled(mProfile, entry) ? '+' : 'i');
}

// ---- The panel

const Messages<AccomplishmentPanel> AccomplishmentPanel::kMessages = {
    {"selected_name", &AccomplishmentPanel::SelectedName},
    {"set_other_user_to_view",
     [](AccomplishmentPanel& panel, Args args) { panel.mOtherUser = args.Obj<LocalRovuUser>(0); }},
    {"get_user", &AccomplishmentPanel::GetUser},
    {"num_accomplishments", [](AccomplishmentPanel& panel) { return panel.mRows ? panel.mRows->NumData() : 0; }},
    {"num_earned", [](AccomplishmentPanel& panel) { return panel.mRows ? panel.mRows->NumEarned() : 0; }},
    {"can_navigate_list", &AccomplishmentPanel::CanNavigateList},
    {"is_navigating_list", [](AccomplishmentPanel& panel) { return panel.mNavigatingEntries; }},
    {"start_navigating_list", &AccomplishmentPanel::StartNavigatingList},
    {"stop_navigating_list", &AccomplishmentPanel::StopNavigatingList},
    {"component_scroll", &AccomplishmentPanel::OnScroll},
    {"signin_changed", &AccomplishmentPanel::OnSigninChanged},
};
const Properties<AccomplishmentPanel> AccomplishmentPanel::kProperties;

LocalRovuUser* AccomplishmentPanel::GetUser() {
    if (mOtherUser) return mOtherUser;
    const DataNode* const user = TryProperty("user");
    return user && user->Type() == kDataObject ? dynamic_cast<LocalRovuUser*>(user->GetObj()) : nullptr;
}

void AccomplishmentPanel::Load() {
    TexLoadPanel::Load();
    const auto findIcon = [this](Symbol name) {
        const DynamicTex* const icon = FindTex(name);
        return icon ? icon->OwnMat() : nullptr;
    };
    mRows = std::make_unique<AccomplishmentProvider>(TheProfileMgr.GetSaveData(GetUser(), false), findIcon);
    LoadIcon(kSecretIcon);
    constexpr int kFirstRows = 5;
    for (int row = 0; row < std::min(kFirstRows, mRows->NumData()); ++row)
        LoadIcon(mRows->GetAccompImage(row));
}

void AccomplishmentPanel::Unload() {
    mOtherUser = nullptr;
    TexLoadPanel::Unload();
    mEntries.reset();
    mRows.reset();
}

void AccomplishmentPanel::Enter() {
    TexLoadPanel::Enter();
    if (mNavigatingEntries) StopNavigatingList();
    ThePlatformMgr.AddSink(this, SigninChangedMsg::Type());
    UIList* const list = FindList("accomplishments.lst");
    if (!list) return;
    list->SetProvider(mRows.get());
    UpdateForSelection();
}

void AccomplishmentPanel::Exit() {
    TexLoadPanel::Exit();
    ThePlatformMgr.RemoveSink(this, SigninChangedMsg::Type());
}

DataNode AccomplishmentPanel::OnSigninChanged() {
    const LocalRovuUser* const user = GetUser();
    if (user && ThePlatformMgr.HasUserSigninChanged(user))
        TheUIEventMgr->TriggerEvent("sign_out", Message("init", 0));
    return 1;
}

// ---- The selection

UIList* AccomplishmentPanel::FindList(const char* name) const {
    return LoadedDir() ? LoadedDir()->TryFind<UIList>(name) : nullptr;
}

int AccomplishmentPanel::SelectedRow() const {
    const UIList* const list = mRows ? FindList("accomplishments.lst") : nullptr;
    return list ? list->SelectedData() : -1;
}

Symbol AccomplishmentPanel::SelectedName() const {
    return SelectedRow() < 0 ? Symbol() : mRows->DataSymbol(SelectedRow());
}

DataNode AccomplishmentPanel::OnScroll(Args args) {
    if (GetState() == kUp && args.Obj<UIList>(0) == FindList("accomplishments.lst")) UpdateForSelection();
    return DataNode::Unhandled();
}

void AccomplishmentPanel::UpdateForSelection() {
    const int row = SelectedRow();
    if (row < 0) return;
    const Profile* const profile = TheProfileMgr.GetSaveData(GetUser(), false);
    auto entries =
        std::make_unique<AccomplishmentEntryProvider>(profile, mRows->Get(row), mRows->IsSecret(row));
    if (UIList* const list = FindList("entries.lst")) list->SetProvider(entries.get());
    mEntries = std::move(entries); // the list has let go of the others
    UpdateAccomplishmentTextures();
    Offer(Message("handle_new_selection"));
}

// Those of the rows on screen and of their neighbours, so that the next one is there when it comes into view
void AccomplishmentPanel::UpdateAccomplishmentTextures() {
    constexpr int kMargin = 1;
    UIList& list = *FindList("accomplishments.lst");
    const int first = std::max(list.FirstShowing() - kMargin, 0);
    const int end = std::min(list.FirstShowing() + list.NumDisplay() + kMargin, mRows->NumData());
    std::vector<Symbol> icons{kSecretIcon};
    for (int row = first; row < end; ++row) icons.push_back(mRows->GetAccompImage(row));
    KeepTex(icons);
    for (const Symbol icon : icons) LoadIcon(icon);
    list.Refresh();
}

// While the panel loads it waits for its pictures; later ones are there at once.
void AccomplishmentPanel::LoadIcon(Symbol icon) {
    if (FindTex(icon)) return;
    const char* const path = MakeString("ui/accomplishments/accomplishment_art/%s_keep.png", icon);
    DynamicTex* const tex = AddTex(path, icon.Str(), true);
    if (LoadedDir()) tex->Attach(LoadedDir());
}

// ---- Going through the entries

bool AccomplishmentPanel::CanNavigateList() const {
    const UIList* const entries = FindList("entries.lst");
    return GetState() == kUp && !mNavigatingEntries && entries && mEntries &&
           mEntries->NumData() > entries->NumDisplay();
}

void AccomplishmentPanel::StartNavigatingList() {
    FocusList("entries.lst", "entry_select.trg");
    mNavigatingEntries = true;
}

void AccomplishmentPanel::StopNavigatingList() {
    FocusList("accomplishments.lst", "entry_unselect.trg");
    mNavigatingEntries = false;
}

void AccomplishmentPanel::FocusList(const char* name, const char* triggerName) {
    if (UIList* const list = FindList(name)) SetFocusComponent(list);
    auto* const trigger = LoadedDir() ? LoadedDir()->TryFind<EventTrigger>(triggerName) : nullptr;
    if (trigger) trigger->Trigger();
}
