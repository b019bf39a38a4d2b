#pragma once
// Turns the chart of one instrument into gems on the highway. Of all gems of the song it shows those between
// the bottom and the top of the view, each with the look that fits its phrase; it follows the sustain that is
// held, and passes what the player does on to gems and now bar. The lanes stand where the now bar's smashers
// do, and left-handed play turns both round.

#include "game/SongDB.h"
#include "track/Gem.h"
#include "track/GemRepTemplate.h"
#include "track/NowBar.h"

#include <map>
#include <vector>

class DataArray;
class Player;
class TrackDir;

class GemManager {
public:
    GemManager(const TrackConfig& config, TrackDir& scene);
    ~GemManager();

    void SetupGems(int startTick); // the song's; those before the tick stay hidden
    void Poll(float ms, float whammy);
    void Jump(float ms);
    void Rebuild(); // what is in view, at a new speed or on cleared widgets
    void UpdateLeftyFlip();

    // What the player does. Gem -1 stands for none.
    void Hit(int gem, int flags);
    void Miss(float ms, int slot);
    void Pass(int gem);
    void Released(float ms, int gem);
    void OnMissPhrase(int phrase);
    void SetInCoda(bool inCoda) { mInCoda = inCoda; }

    // Looks
    void UpdateGemStates();
    void HideGems();
    void SetGemsEnabled(float ms); // those before are not shown; below 0, none is
    void EnableSlot(int slot) { mDisabledSlots &= ~(1u << slot); }
    void DisableSlot(int slot) { mDisabledSlots |= 1u << slot; }
    bool SlotEnabled(int slot) const { return !(mDisabledSlots >> slot & 1); }
    bool IsGem(int gem) const { return gem >= 0 && gem < static_cast<int>(mGems.size()); }
    const Gem& GetGem(int gem) const { return mGems[gem]; }
    int GetSlotsForGem(int gem) const;                // a mask
    bool HasLaneFills() const { return mCheckFills; } // or one mark for all lanes

    // For the gems and whatever else lies in the lanes
    TrackDir& Scene() const { return mScene; }
    GemRepTemplate& Template() { return mTemplate; }
    TrackWidget* GetGemWidget(int slot, Symbol look); // null when the lane has none for it
    TrackWidget* GetWidgetByName(Symbol name);
    float SlotRoll(int slot) const { return mSlotRolls[slot]; }
    Transform LaneXfm(int slot, float seconds) const; // of what lies in the lane then, rolled as the lane is

    // Fills that are open to the player, their ends included
    bool GetFill(int tick, FillExtent& fill) const;
    bool IsInFill(int tick) const;
    bool IsEndOfFill(int tick) const;

    // The now bar; lane -1 stands for all
    RndDir* GetSmasherObj(int slot);
    void SetSmasherGlowing(int slot, bool on) { mNowBar.SetSmasherGlowing(slot, on); }
    void PopSmasher(int slot) { mNowBar.PopSmasher(slot); }

private:
    RndDir* NowBarDir() const;
    Player* GetPlayer() const;
    const GameGem& ChartGem(int gem) const;

    int ShownLanes(const GameGem& gem, int startTick) const;
    RndGroup* Tails() const;
    void RemoveReps();
    void ClearGems();
    template <class F> void ForStandingGems(F function);
    void AdvanceEnd();
    void AdvanceBegin();
    void PollHitGems(float now);
    void ReleaseHitGems();

    Symbol GetTypeForGem(int gem) const;
    bool IsHiddenByPlayer(int gem) const;
    bool IsSpotlightGem(int gem, bool& unison) const;
    bool InMissedPhrase(int gem) const;
    void UpdateSlotPositions();

    const TrackConfig& mConfig;
    TrackDir& mScene;
    const bool mCheckFills;     // gems give way to fills
    float mTailClipY;           // where a held tail is eaten
    float mTailClipYAdjustment; // from there to where it counts as finished
    GemRepTemplate mTemplate;   // before the gems, whose tails belong to it
    std::vector<Gem> mGems;     // the chart's, in order
    int mBegin = 0, mEnd = 0;   // the gems in view
    int mHeld = -1;             // the gem whose sustain is held
    NowBar mNowBar;
    const DataArray* mGemLooks = nullptr;
    float mSlotRolls[kNumTrackLanes] = {}; // of the gems about y
    unsigned mDisabledSlots = 0;
    std::map<Symbol, TrackWidget*> mWidgets; // as they were asked for; null for those that the scene lacks

    float mGemsEnabledFrom = 0;
    std::vector<Extent> mMissedPhrases; // whose gems are ordinary ones now
    bool mInCoda = false;
};
