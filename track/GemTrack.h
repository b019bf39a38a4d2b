#pragma once
// The track of a guitarist, bassist or drummer. Its gem manager shows the notes; the track itself lays down
// everything else as it comes into view: bar lines, fills and the mark that ends them, solos, and the line at
// the song's finish or that of a practised section.

#include "track/GemManager.h"
#include "track/Track.h"
#include "track/TrackDir.h"

class GemTrack : public Track {
    OBJECT_MIXIN(GemTrack, "GemTrack", Track);

public:
    explicit GemTrack(RovuUser* user) : Track(user) {}

    void SetDir(RndDir* dir) override;
    RndDir* GetDir() const override { return mScene; }
    TrackScene* GetRovuTrack() const override { return mScene ? mHud : nullptr; }
    void Init() override;
    void HandleNewSong();
    GemManager* GetGemManager() const { return mGemManager.get(); }

    void Poll(float songMs) override;
    void Jump(float ms) override;

    // What the player does
    void See(float ms, int gem) override;
    void Hit(float ms, int gem, int flags) override;
    void Miss(float ms, int gem, int slot) override;
    void Pass(int gem) override;
    void ReleaseGem(float ms, int gem) override;
    void SetFretButtonPressed(int slot, bool down) override;
    void SetPlayerState(const PlayerState& state) override { mWhammy = state.mWhammy; }
    void UpdateEffects(int effect) override;
    void OnMissPhrase(int phrase) override;
    void SetInCoda(bool inCoda) override;

    // What is shown
    void SetupGems(int startTick) override;
    void UpdateGems() override;
    void UpdateFills();
    void SetBonusGems(bool on) override;
    void SetGemsEnabled(float ms) override;
    void SetGemsEnabledByPlayer() override;
    void SetEnableSlot(int slot, bool enable);
    void RebuildBeats() override;
    bool Lefty() const override { return mConfig.IsLefty(); }
    void UpdateLeftyFlip() override;
    float NextKickNoteMs() const override;

    // The now bar
    RndDir* GetSmasher(int slot) override;
    void SetSmasherGlowing(int slot, bool on) override;
    void PopSmasher(int slot) override;

private:
    static constexpr int kStep = 240; // ticks: half a beat

    int NextStep() const { return kStep * ((mLastTick + kStep) / kStep); } // the first that is not placed
    int BottomTick() const;
    bool IsKick(int gem) const;
    void PlaceAcross(Symbol widget, int tick, float duration = 0);

    // What begins in the step from the tick on
    void PlaceStep(int tick);
    void PlaceBarLine(int tick);
    void DrawFill(const FillInfo& fills, int tick);
    void PlaceSolo(int tick);
    void PlaceFinishLines(int tick);

    void ResetFillLook(const FillExtent& fill);
    void PlaceFillLanes(const FillInfo& fills, const FillExtent& fill);
    void PlaceBeard(const FillExtent& fill);
    void PlaceCrash(const FillExtent& fill);
    void ClearFills();
    void PlaceFillsInView(bool codaOnly);

    ObjPtr<TrackDir> mScene{this};
    TrackScene* mHud = nullptr;              // the same scene
    std::unique_ptr<GemManager> mGemManager; // none without a scene
    int mLastTick = -1;                      // up to which everything is placed
    float mYPerSecond = 0;                   // at which it is
    float mWhammy = 0;
};
