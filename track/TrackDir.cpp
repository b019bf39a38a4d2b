#include "track/TrackDir.h"

#include "core/Record.h"
#include "render/Cam.h"
#include "render/Env.h"
#include "render/Group.h"
#include "track/SongTime.h"
#include "track/TrackWidget.h"

#include <cstring>

namespace {

bool HasPrefix(const char* name, const char* prefix) {
    return std::strncmp(name, prefix, std::strlen(prefix)) == 0;
}

} // namespace

const Messages<TrackDir> TrackDir::kMessages = {
    {"toggle_running", &TrackDir::ToggleRunning},
    {"add_test_widget", &TrackDir::AddTestWidget},
    {"clear_all", &TrackDir::ClearAllWidgets},
};

const Properties<TrackDir> TrackDir::kProperties = {
    {"draw_group", &TrackDir::mDrawGroup},
    {"anim_group", &TrackDir::mAnimGroup},
    {"y_per_second", &TrackDir::mYPerSecond},
    {"top_y", &TrackDir::mTopY},
    {"bottom_y", &TrackDir::mBottomY},
    {"slots", &TrackDir::mSlots},
    {"warn_on_resort", &TrackDir::mWarnOnResort},
};

// ---- Time and place

float TrackDir::CutOffY() const { return mBottomY + SecondsToY(SongSeconds()); }

void TrackDir::SetYPerSecond(float speed) {
    mYPerSecond = speed;
    FollowSong();
}

void TrackDir::SetScrollSpeed(float viewSeconds) {
    if (viewSeconds > 0) SetYPerSecond(mTopY / viewSeconds);
}

void TrackDir::FollowSong() {
    if (mAnimGroup && mRunning) mAnimGroup->SetFrame(SecondsToY(SongSeconds()), 1);
}

// ---- Lanes

TrackDir::SlotPosition TrackDir::GetSlotPosition(int slot) const {
    return slot >= 0 && slot < static_cast<int>(mSlots.size()) ? mSlots[slot] : SlotPosition();
}

void TrackDir::SetSlotPosition(int slot, SlotPosition position) {
    if (slot >= static_cast<int>(mSlots.size())) mSlots.resize(slot + 1);
    mSlots[slot] = position;
}

void TrackDir::MakeSlotXfm(int slot, Transform& xfm) const {
    const SlotPosition position = GetSlotPosition(slot);
    xfm.Reset();
    xfm.v.Set(position.x, 0, position.z);
}

void TrackDir::MakeSecondsXfm(float seconds, Transform& xfm) const {
    xfm.Reset();
    xfm.v.y = SecondsToY(seconds);
}

void TrackDir::MakeWidgetXfm(int slot, float seconds, Transform& xfm) const {
    MakeSlotXfm(slot, xfm);
    xfm.v.y = SecondsToY(seconds);
}

// ---- Widgets

void TrackDir::ClearAllWidgets() {
    for (ObjDirItr<TrackWidget> widget(this, true); widget; ++widget) widget->Clear();
}

void TrackDir::ClearAllFillWidgets() {
    for (ObjDirItr<TrackWidget> widget(this, true); widget; ++widget)
        if (HasPrefix(widget->Name(), "gem_mash") || HasPrefix(widget->Name(), "drum_mash")) widget->Clear();
}

void TrackDir::ToggleRunning() {
    if (mRunning && mAnimGroup) mAnimGroup->SetFrame(0, 1);
    mRunning = !mRunning;
}

void TrackDir::AddTestWidget(TrackWidget* widget, int slot) {
    if (!mRunning || !widget || slot < 0 || slot >= static_cast<int>(mSlots.size())) return;
    Transform xfm;
    MakeSlotXfm(slot, xfm);
    xfm.v.y = SecondsToY(SongSeconds()) + mTopY;
    widget->AddInstance(xfm, 0);
}

// ---- Running

void TrackDir::Poll() {
    PanelDir::Poll();
    FollowSong();
}

void TrackDir::DrawShowing() {
    const bool stoppedAlone = !mRunning && TopLevel();
    if (!mDrawGroup || stoppedAlone) {
        PanelDir::DrawShowing();
        return;
    }
    RndCam* const previous = Cam() ? RndCam::sCurrent : nullptr;
    if (Cam()) Cam()->Select();
    const RndEnvironTracker lit(Environ(), nullptr);
    if (mDrawGroup->Showing()) {
        PreDraw();
        mDrawGroup->DrawShowing();
        PostDraw();
    }
    if (previous) previous->Select();
}

void TrackDir::SyncObjects() {
    PanelDir::SyncObjects();
    ClearAllWidgets();
}

// ---- As an object

void TrackDir::SyncFields(Record& record, int revision) {
    if (!record.Copying() && !OwnsRecord()) return;
    if (revision > 0) record(mDrawGroup);
    if (revision > 1) record(mAnimGroup);
    if (revision > 0) record(mYPerSecond, mTopY, mBottomY);
    if (revision > 2) record(mSlots);
    if (revision > 4) record(mWarnOnResort);
    if (revision > 3) {
        record.Skip<String>();
        record.Skip<int>();
    }
}

bool PropSync(TrackDir::SlotPosition& slot, DataNode& value, DataArray* path, int index, PropOp op) {
    if (index == path->Size()) return true;
    static const Symbol kX("x"), kZ("z");
    const Symbol part = path->Sym(index);
    if (part == kX) return PropSync(slot.x, value, path, index + 1, op);
    return part == kZ && PropSync(slot.z, value, path, index + 1, op);
}

BinStream& operator<<(BinStream& stream, const TrackDir::SlotPosition& slot) {
    return stream << slot.x << slot.z;
}
BinStream& operator>>(BinStream& stream, TrackDir::SlotPosition& slot) { return stream >> slot.x >> slot.z; }
