#pragma once
// The scene of a scrolling highway. It knows how time becomes a place: x runs across the track, y along it
// and away from the player, z up, and what happens s seconds into the song lies at y = s * y_per_second.
// Nothing on the track ever moves; the animation group, frame by frame of track units, carries the view
// along.
//
// Whatever lies on the track is an instance of one of its widgets (track/TrackWidget.h).

#include "render/Group.h"
#include "ui/PanelDir.h"

class TrackWidget;

class TrackDir : public PanelDir {
    OBJECT_CLASS(TrackDir, "TrackDir", PanelDir);
    DIR_RECORD(TrackDir, 5, PanelDir);

public:
    struct SlotPosition {
        float x = 0, z = 0;
        bool operator==(const SlotPosition&) const = default;
    };

    TrackDir() = default;

    // Time and place. Seconds and y from the now line on: the bottom lies behind it, below 0.
    float TopSeconds() const { return YToSeconds(mTopY); }
    float BottomSeconds() const { return YToSeconds(mBottomY); }
    float SecondsToY(float seconds) const { return seconds * mYPerSecond; }
    float YToSeconds(float y) const { return mYPerSecond > 0 ? y / mYPerSecond : 0; }
    float ViewTimeSeconds() const { return TopSeconds(); }
    float Length() const { return mTopY - mBottomY; }
    float CutOffY() const; // what lies before it has left the track
    float YPerSecond() const { return mYPerSecond; }
    void SetYPerSecond(float speed);
    void SetScrollSpeed(float viewSeconds); // how much of the song the track shows; 0 changes nothing

    // Lanes
    SlotPosition GetSlotPosition(int slot) const;
    void SetSlotPosition(int slot, SlotPosition position);
    void MakeSlotXfm(int slot, Transform& xfm) const;
    void MakeSecondsXfm(float seconds, Transform& xfm) const;
    void MakeWidgetXfm(int slot, float seconds, Transform& xfm) const;

    // Widgets, here and in the subdirectories
    void ClearAllWidgets();
    void ClearAllFillWidgets();
    RndGroup* DrawGroup() const { return mDrawGroup; } // null where the whole directory is drawn

    // For the editor: stops the track, and lets something come down it.
    void ToggleRunning();
    void AddTestWidget(TrackWidget* widget, int slot);

    void Poll() override;
    void DrawShowing() override;
    void SyncObjects() override;

protected:
    // Around the drawing of the track.
    virtual void PreDraw() {}
    virtual void PostDraw() {}

private:
    void FollowSong();

    bool mRunning = true;
    ObjPtr<RndGroup> mDrawGroup{this}; // drawn in place of the whole directory
    ObjPtr<RndGroup> mAnimGroup{this}; // its frame is the y of the now line
    float mYPerSecond = 10;
    float mTopY = 10;
    float mBottomY = -3;
    std::vector<SlotPosition> mSlots;
    bool mWarnOnResort = false; // for the editor
};

bool PropSync(TrackDir::SlotPosition& slot, DataNode& value, DataArray* path, int index, PropOp op);
BinStream& operator<<(BinStream& stream, const TrackDir::SlotPosition& slot);
BinStream& operator>>(BinStream& stream, TrackDir::SlotPosition& slot);
