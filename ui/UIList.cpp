#include "ui/UIList.h"

#include "core/Record.h"
#include "core/Task.h"
#include "render/Mesh.h"
#include "system/JoypadMsgs.h"
#include "system/User.h"
#include "ui/PanelDir.h"
#include "ui/UI.h"
#include "ui/UILabel.h"
#include "ui/UIListArrow.h"
#include "ui/UIListCustom.h"
#include "ui/UIListHighlight.h"
#include "ui/UIListLabel.h"
#include "ui/UIListMesh.h"
#include "ui/UIListSubList.h"
#include "ui/UIMsgs.h"
#include "ui/Utl.h"

#include <algorithm>

constexpr int kUIListRevision = 17;

const Messages<UIList> UIList::kMessages = {
    {"button_down", [](UIList& list, Args args) { return list.OnMsg(ButtonDownMsg(args.Message())); }},
    {"selected_sym", &UIList::SelectedSym},
    {"selected_pos", &UIList::Selected},
    {"selected_data", &UIList::SelectedData},
    {"num_display", &UIList::NumDisplay},
    {"first_showing", &UIList::FirstShowing},
    {"refresh_provider",
     [](UIList& list, Args args) {
         if (auto* const provider = dynamic_cast<UIListProvider*>(args.Obj(0)))
             list.RefreshProvider(provider);
     }},
    {"set_provider",
     [](UIList& list, Args args) {
         if (auto* const provider = dynamic_cast<UIListProvider*>(args.Obj(0))) list.SetProvider(provider);
     }},
    {"set_data", &UIList::OnSetData},
    {"num_data", [](UIList& list) { return list.mDataProvider ? list.mDataProvider->NumData() : 0; }},
    {"disable_data",
     [](UIList& list, Args args) {
         if (list.mDataProvider) list.mDataProvider->Disable(args.Sym(0));
     }},
    {"set_selected", &UIList::OnSetSelected},
    {"set_selected_simulate_scroll", &UIList::OnSetSelectedSimulateScroll},
    {"refresh", &UIList::Refresh},
    {"scroll", &UIList::OnScroll},
    {"is_scrolling", &UIList::IsScrolling},
    {"store", [](UIList& list) { list.Store(); }},
    {"undo", [](UIList& list, Args args) { list.RevertScrollSelect(&list, args.Obj<User>(0), nullptr); }},
    {"confirm", [](UIList& list) { list.Reset(); }},
    {"set_num_display", &UIList::SetNumDisplay},
    {"auto_scroll", &UIList::AutoScroll},
    {"stop_auto_scroll", &UIList::StopAutoScroll},
};

const Properties<UIList> UIList::kProperties = {
    {"display_num", &UIList::NumDisplay, &UIList::SetNumDisplay},
    {"circular", [](UIList& list) { return list.mListState.Circular(); },
     [](UIList& list, const DataNode& value) { list.SetCircular(value.Int() != 0); }},
    {"scroll_time", [](UIList& list) { return list.mListState.Speed(); },
     [](UIList& list, const DataNode& value) { list.mListState.SetSpeed(value.Float()); }},
    {"paginate", &UIList::mPaginate},
    {"min_display", [](UIList& list) { return list.mListState.MinDisplay(); },
     [](UIList& list, const DataNode& value) { list.mListState.SetMinDisplay(value.Int()); }},
    {"scroll_past_min_display", [](UIList& list) { return list.mListState.ScrollPastMinDisplay(); },
     [](UIList& list, const DataNode& value) { list.mListState.SetScrollPastMinDisplay(value.Int() != 0); }},
    {"max_display", [](UIList& list) { return list.mListState.MaxDisplay(); },
     [](UIList& list, const DataNode& value) { list.mListState.SetMaxDisplay(value.Int()); }},
    {"scroll_past_max_display", [](UIList& list) { return list.mListState.ScrollPastMaxDisplay(); },
     [](UIList& list, const DataNode& value) { list.mListState.SetScrollPastMaxDisplay(value.Int() != 0); }},
    {"num_data", &UIList::mNumData, &UIList::Update},
    {"auto_scroll_pause", &UIList::mAutoScrollPause},
    {"extended_label_entries", &UIList::mExtendedLabels},
    {"extended_mesh_entries", &UIList::mExtendedMeshes},
    {"extended_custom_entries", &UIList::mExtendedCustoms},
};

void UIList::Init() {
    Register<UIList>();
    Register<UIListArrow>();
    Register<UIListCustom>();
    Register<UIListDir>();
    Register<UIListHighlight>();
    Register<UIListLabel>();
    Register<UIListMesh>();
    Register<UIListSlot>();
    Register<UIListSubList>();
    Register<UIListWidget>();
    if (TheUI) TheUI->InitResources(StaticClassName());
}

UIList::UIList() : UITransitionHandler(this), mUser(this), mExtendedLabels(this), mExtendedMeshes(this) {}
UIList::~UIList() = default;

// ---- Rows

void UIList::SetProvider(UIListProvider* provider) {
    EndStep();
    mListState.SetProvider(provider, ResourceDir());
    SetSelected(0, -1);
}

void UIList::RefreshProvider(UIListProvider* provider) {
    EndStep();
    mListState.RefreshProvider(provider, ResourceDir());
    Refresh();
    PollSubList();
}

void UIList::Refresh() {
    if (mListDir) mListDir->FillElements(mListState, mWidgets);
}

// Elements in the middle of a step go back to their places.
void UIList::EndStep() {
    if (mListDir) mListDir->CompleteScroll(mListState, mWidgets);
}

// So that a list inside the selected row is up to date at once.
void UIList::PollSubList() {
    if (mListDir && mListDir->SubList(SelectedDisplay(), mWidgets)) Poll();
}

// ---- The selection

Symbol UIList::SelectedSym() const {
    const int data = SelectedData();
    return data == -1 ? Symbol() : mListState.Provider()->DataSymbol(data);
}

void UIList::SetSelected(int showing, int first) {
    EndStep();
    mListState.SetSelected(showing, first, true);
    Refresh();
    PollSubList();
    StartValueChange();
}

bool UIList::SetSelected(Symbol name, bool /*warn*/, int first) {
    const int row = mListState.Provider()->DataIndex(name);
    if (row != -1) SetSelected(row, first);
    return row != -1;
}

void UIList::SetSelectedSimulateScroll(int showing) {
    EndStep();
    mListState.SetSelectedSimulateScroll(showing);
    Refresh();
    PollSubList();
}

bool UIList::SetSelectedSimulateScroll(Symbol name, bool /*warn*/) {
    const int row = mListState.Provider()->DataIndex(name);
    if (row != -1) SetSelectedSimulateScroll(row);
    return row != -1;
}

// ---- The window

void UIList::Update() {
    UIComponent::Update();
    mListDir = dynamic_cast<UIListDir*>(ResourceDir());
    if (mListDir)
        mListDir->CreateElements(this, mWidgets, NumDisplay());
    else
        mWidgets.clear();
    Refresh();
}

void UIList::SetNumDisplay(int count) {
    mListState.SetNumDisplay(count, true);
    Update();
}

void UIList::SetCircular(bool circular) {
    mListState.SetCircular(circular, true);
    Update();
}

void UIList::StartScroll(const UIListState& state, int direction, bool moving) {
    if (mListDir) mListDir->StartScroll(state, mWidgets, direction, moving);
}

void UIList::CompleteScroll(const UIListState& state) {
    if (mListDir) mListDir->CompleteScroll(state, mWidgets);
    if (mAutoScrolling) ContinueAutoScroll();
    const int data = SelectedData();
    if (data == -1 || !mListState.Provider()->IsActive(data)) return;
    const ObjPtr<UIList> alive(nullptr, this);
    TellUI(UIComponentScrollMsg(this, mUser));
    if (alive) StartValueChange();
}

// ---- Scrolling by itself

void UIList::AutoScroll() {
    mAutoScrolling = mListState.Provider()->NumData() > NumDisplay();
    if (!mAutoScrolling) return;
    mAutoScrollDirection = 1;
    mNextAutoScroll = TheTaskMgr.UISeconds() + mAutoScrollPause;
}

// It stays for a while at each end, and at every row where only one is shown at a time.
void UIList::ContinueAutoScroll() {
    const bool atEnd = Selected() == 0 || Selected() + NumDisplay() == mListState.Provider()->NumData();
    if (atEnd) mAutoScrollDirection = -mAutoScrollDirection;
    if (atEnd || NumDisplay() == 1)
        mNextAutoScroll = TheTaskMgr.UISeconds() + mAutoScrollPause;
    else
        mListState.Scroll(mAutoScrollDirection, false);
}

void UIList::PollAutoScroll() {
    if (!mAutoScrolling || mNextAutoScroll < 0) return;
    const float now = TheTaskMgr.UISeconds();
    // The clock may have started again meanwhile.
    mNextAutoScroll = std::min(mNextAutoScroll, now + mAutoScrollPause);
    if (now < mNextAutoScroll) return;
    mNextAutoScroll = -1;
    mListState.Scroll(mAutoScrollDirection, false);
}

// ---- Frames

void UIList::Enter() {
    UIComponent::Enter();
    Reset();
}

void UIList::Poll() {
    UIComponent::Poll();
    PollAutoScroll();
    mListState.Poll(TheTaskMgr.UISeconds());
    if (mListDir) mListDir->PollWidgets(mWidgets);
    UpdateHandler();
}

void UIList::FinishValueChange() {
    const UIListProvider& provider = *mListState.Provider();
    const int display = SelectedDisplay(), data = SelectedData();
    for (UILabel* label : mExtendedLabels)
        if (label) provider.UpdateExtendedText(display, data, label);
    for (RndMesh* mesh : mExtendedMeshes)
        if (mesh) provider.UpdateExtendedMesh(display, data, mesh);
    for (Yrn::Object* object : mExtendedCustoms)
        if (object) provider.UpdateExtendedCustom(display, data, object);
    UITransitionHandler::FinishValueChange();
}

// ---- Drawing and collision

void UIList::DrawShowing() {
    if (mListDir) mListDir->DrawWidgets(mListState, mWidgets, WorldXfm(), DrawState(this), nullptr);
}

void UIList::CalcBoundingBox(Box& box) {
    box.GrowToContain(WorldXfm().v, true);
    if (mListDir) mListDir->DrawWidgets(mListState, mWidgets, WorldXfm(), DrawState(this), &box);
}

// Corner i of the box takes its greater x, y and z where bit 0, 1 and 2 are set.
static Vector3 Corner(const Box& box, int i) {
    return {i & 1 ? box.max.x : box.min.x, i & 2 ? box.max.y : box.min.y, i & 4 ? box.max.z : box.min.z};
}

std::vector<Triangle> UIList::BoundingBoxTriangles() {
    constexpr int kCorners[][3] = {
        {1, 5, 7}, {1, 3, 7}, {0, 4, 6}, {0, 2, 6}, // x
        {2, 6, 7}, {2, 3, 7}, {0, 4, 5}, {0, 1, 5}, // y
        {4, 6, 7}, {4, 5, 7}, {0, 2, 3}, {0, 1, 3}, // z
    };
    Box box;
    CalcBoundingBox(box);
    std::vector<Triangle> triangles;
    for (const auto& [a, b, c] : kCorners)
        triangles.emplace_back().Set(Corner(box, a), Corner(box, b), Corner(box, c));
    return triangles;
}

RndDrawable* UIList::CollideShowing(const Segment& segment, float& distance, Plane& plane) {
    Segment left = segment;
    distance = 1;
    RndDrawable* hit = nullptr;
    for (const Triangle& triangle : BoundingBoxTriangles()) {
        float t;
        if (!Intersect(left, triangle, false, t)) continue;
        Interp(left.start, left.end, t, left.end);
        distance *= t;
        plane.Set(triangle.origin, triangle.normal);
        hit = this;
    }
    return hit;
}

int UIList::CollidePlane(const Plane& plane) {
    Box box;
    CalcBoundingBox(box);
    int before = 0;
    for (int i = 0; i < 8; ++i) before += Corner(box, i) <= plane;
    return before == 8 ? 1 : before == 0 ? -1 : 0;
}

// ---- Buttons

// Directions and pages. False when the press is none, or means something else here.
bool UIList::Navigate(const ButtonDownMsg& press, DataNode& answer) {
    if (!CanScroll()) return false;
    const Symbol controllerType = JoypadControllerTypePadNum(press.GetPadNum());
    answer = DataNode(1);
    if (const int direction = ScrollDirection(press, controllerType,
                                              !mListDir || mListDir->Orientation() == UIListDir::kVertical)) {
        // At an end the focus may move on.
        if (!mListState.Scroll(direction, false)) answer = DataNode::Unhandled();
        return true;
    }
    if (const int page = PageDirection(press.GetAction())) {
        if (mPaginate) mListState.PageScroll(page);
        return mPaginate;
    }
    return CatchNavAction(press.GetAction());
}

DataNode UIList::OnMsg(const ButtonDownMsg& press) {
    User* const user = press.GetUser();
    mUser = user;
    DataNode answer;
    if (Navigate(press, answer)) return answer;
    if (IsScrolling()) return DataNode::Unhandled();
    if (press.GetAction() == kActionConfirm) {
        if (SelectScrollSelect(this, user)) return DataNode(1);
        if (UIList* const child = mListDir ? mListDir->SubList(SelectedDisplay(), mWidgets) : nullptr)
            SelectChildList(child);
        SendSelect(user);
        return DataNode(1);
    }
    if (press.GetAction() == kActionCancel) {
        if (RevertScrollSelect(this, user, nullptr)) return DataNode(1);
        if (mParent) {
            SelectParentList();
            return DataNode(1);
        }
    }
    return DataNode::Unhandled();
}

void UIList::SelectChildList(UIList* child) {
    if (auto* const scene = dynamic_cast<PanelDir*>(Dir())) scene->SetFocusComponent(child, Symbol());
}

void UIList::SelectParentList() {
    auto* const scene = mParent ? dynamic_cast<PanelDir*>(mParent->Dir()) : nullptr;
    if (scene) scene->SetFocusComponent(mParent, Symbol());
}

// ---- Script messages

// {list set_data (rows ...) offset}
DataNode UIList::OnSetData(Args args) {
    DataArray* const data = args.Array(0);
    if (!data) return DataNode(0);
    auto provider = std::make_unique<DataProvider>(data, args.Int(1));
    EndStep();
    mListState.SetProvider(provider.get(), ResourceDir());
    mDataProvider = std::move(provider); // the old one was in use until now
    Refresh();
    return DataNode(1);
}

static bool IsText(const DataNode& value) {
    return value.Type() == kDataSymbol || value.Type() == kDataString;
}

// By number or by name: {list set_selected row [first]}, {list set_selected name [warn [first]]}
DataNode UIList::OnSetSelected(Args args) {
    const DataNode row = args.Value(0);
    if (row.Type() == kDataInt) {
        SetSelected(row.Int(), args.Size() == 2 ? args.Int(1) : -1);
        return DataNode(1);
    }
    return DataNode(IsText(row) && SetSelected(row.ForceSym(), true, args.Size() == 3 ? args.Int(2) : -1));
}

DataNode UIList::OnSetSelectedSimulateScroll(Args args) {
    const DataNode row = args.Value(0);
    if (row.Type() == kDataInt) {
        SetSelectedSimulateScroll(row.Int());
        return DataNode(1);
    }
    return DataNode(IsText(row) && SetSelectedSimulateScroll(row.ForceSym(), true));
}

DataNode UIList::OnScroll(Args args) {
    mUser = args.Obj<User>(1);
    mListState.Scroll(args.Int(0), false);
    return DataNode(1);
}

// ---- The record

void UIList::SyncRecord(Record& record) { SyncRecordWithRev(record, record.Revision(kUIListRevision)); }

static void SkipOldSettings(Record& record, int revision) {
    record.Skip<int>();
    record.Skip<int>();
    if (revision == 5 || revision == 6) record.Skip<bool>();
    if (revision >= 7) {
        record.Skip<int>();
        record.Skip<bool>();
    }
    if (revision >= 9) record.Skip<bool>();
    if (revision >= 11) record.Skip<int>();
    record.Skip<int>();
}

void UIList::SyncRecordWithRev(Record& record, int revision) {
    UIComponent::SyncRecord(record);
    if (revision < 15) SkipOldSettings(record, revision);
    SyncState(record, revision);
    if (revision == 1) {
        record.Skip<int>();
        record.Skip<int>();
    }
    if (revision >= 12) record(mNumData);
    if (revision >= 14) record(mAutoScrollPause);
    if (revision >= 16) record(mExtendedLabels, mExtendedMeshes, mExtendedCustoms);
    if (revision >= 17) SyncHandlerData(record);
}

void UIList::SyncState(Record& record, int revision) {
    int numDisplay = NumDisplay(), minDisplay = mListState.MinDisplay(), maxDisplay = mListState.MaxDisplay();
    bool circular = mListState.Circular(), pastMin = mListState.ScrollPastMinDisplay(),
         pastMax = mListState.ScrollPastMaxDisplay();
    float speed = mListState.Speed();
    if (record.Loading()) {
        pastMin = false;
        pastMax = true;
        minDisplay = 0;
        maxDisplay = -1;
    }
    record(numDisplay, circular, speed);
    if (revision >= 13) record(pastMin);
    if (revision >= 8) record(pastMax);
    if (revision >= 3) record(mPaginate);
    if (revision >= 4) record(mSelectToScroll);
    if (revision >= 10) record(minDisplay);
    if (revision >= 6) record(maxDisplay);
    if (record.Saving()) return;
    mListState.SetNumDisplay(numDisplay, false);
    mListState.SetCircular(circular, false);
    mListState.SetSpeed(speed);
    mListState.SetScrollPastMinDisplay(pastMin);
    mListState.SetScrollPastMaxDisplay(pastMax);
    mListState.SetMinDisplay(minDisplay);
    mListState.SetMaxDisplay(maxDisplay);
}

void UIList::Copy(const Yrn::Object* from, CopyType type) {
    UIComponent::Copy(from, type);
    const auto* other = dynamic_cast<const UIList*>(from);
    if (!other) return;
    const UIListState& state = other->mListState;
    mListState.SetCircular(state.Circular(), true);
    mListState.SetNumDisplay(state.NumDisplay(), true);
    mListState.SetSpeed(state.Speed());
    mPaginate = other->mPaginate;
    CopySettings(*other);
    mListState.SetMinDisplay(state.MinDisplay());
    mListState.SetScrollPastMinDisplay(state.ScrollPastMinDisplay());
    mListState.SetMaxDisplay(state.MaxDisplay());
    mListState.SetScrollPastMaxDisplay(state.ScrollPastMaxDisplay());
    mNumData = other->mNumData;
    mAutoScrollPause = other->mAutoScrollPause;
    mExtendedLabels = other->mExtendedLabels;
    mExtendedMeshes = other->mExtendedMeshes;
    mExtendedCustoms = other->mExtendedCustoms;
    CopyHandlerData(other);
    Update();
}
