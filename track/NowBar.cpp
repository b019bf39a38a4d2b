#include "track/NowBar.h"

#include "core/MakeString.h"
#include "core/Msg.h"
#include "game/SongDB.h"
#include "track/TrackConfig.h"

#include <utility>

// ---- One lane

void GemSmasher::Send(Symbol event) {
    if (mScene) mScene->HandleType(Message(event));
}

void GemSmasher::Send(Symbol event, bool on) {
    if (mScene) mScene->HandleType(Message(event, DataNode(int(on))));
}

bool GemSmasher::Glowing() const {
    const DataNode* const glow = mScene ? mScene->TryProperty("glow") : nullptr;
    return glow && glow->Int() != 0;
}

GemSmasher NewGemSmasher(int lane, RndDir* scene) { return {lane, scene}; }

// ---- All of them

NowBar::NowBar(ObjectDir* scene, const TrackConfig& config) : mConfig(config) {
    for (int lane = 0; lane < kNumTrackLanes; ++lane) {
        RndDir* const smasher = scene ? scene->TryFind<RndDir>(MakeString("gem_smasher%d", lane)) : nullptr;
        mSmashers.push_back(NewGemSmasher(lane, smasher));
    }
}

GemSmasher* NowBar::FindSmasher(int lane) {
    return lane >= 0 && lane < kNumTrackLanes ? &mSmashers[lane] : nullptr;
}

template <class F> void NowBar::ForSmashers(int lane, F function) {
    for (GemSmasher& smasher : mSmashers)
        if (lane == -1 || lane == smasher.Slot()) function(smasher);
}

void NowBar::Reset() {
    ForSmashers(-1, [](GemSmasher& smasher) { smasher.Send("reset"); });
    mBurning = false;
}

void NowBar::PopSmasher(int lane) {
    ForSmashers(lane, [](GemSmasher& smasher) { smasher.Send("miss"); });
}

void NowBar::SetSmasherGlowing(int lane, bool on) {
    ForSmashers(lane, [on](GemSmasher& smasher) { smasher.SetGlowing(on); });
}

// A drum set's lane 1 is the snare; the others stand for a tom where the song says so.
Symbol NowBar::HitEvent(const GameGem& gem, int flags) const {
    if (flags & kSpotlight) return flags & kSpotlightEnd ? "combo" : "hit_bonus";
    if (!mConfig.IsDrumTrack()) return "hit";
    const bool drum =
        gem.HasSlot(1) || TheSongDB->IsAlternateGem(mConfig.TrackNum(), gem.mTick, gem.GetSlot());
    return drum ? "hit_drum" : "hit_cymbal";
}

void NowBar::Hit(const GameGem& gem, bool inCoda, int flags) {
    StopBurning();
    const Symbol hit = inCoda ? Symbol("coda_hit") : HitEvent(gem, flags);
    const Symbol burn = inCoda ? "coda_burn" : flags & kSpotlight ? "burn_bonus" : "burn";
    mBurning = !gem.mIgnoreDuration;
    for (GemSmasher& smasher : mSmashers) {
        if (!gem.HasSlot(smasher.Slot())) continue;
        smasher.Send(hit);
        if (mBurning) smasher.Send(burn);
    }
}

void NowBar::StopBurning() {
    if (!std::exchange(mBurning, false)) return;
    ForSmashers(-1, [](GemSmasher& smasher) { smasher.Send("stop_burn"); });
}

// The frets held down were meant as well.
void NowBar::Miss(int lane) {
    if (!FindSmasher(lane)) return;
    for (GemSmasher& smasher : mSmashers)
        if (smasher.Slot() == lane || smasher.Glowing()) smasher.Send("miss");
}

// By the time that it is too late for a gem, the gem has all but left the track: its lanes say so.
void NowBar::Pass(const GameGem& gem) {
    for (GemSmasher& smasher : mSmashers)
        if (gem.HasSlot(smasher.Slot())) smasher.Send("pass");
}
