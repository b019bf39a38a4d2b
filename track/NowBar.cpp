#include "track/NowBar.h"

#include "core/MakeString.h"
#include "core/Msg.h"
#include "game/SongDB.h"
#include "track/TrackConfig.h"

#include <bit>
#include <utility>

// ---- One lane

void GemSmasher::Send(Symbol event) {
    if (mScene) mScene->HandleType(Message(event));
}

void GemSmasher::Send(Symbol event, bool on) {
    if (mScene) mScene->HandleType(Message(event, DataNode(int(on))));
}

bool GemSmasher::Glowing() const {
    const DataNode* const glow = mScene ? mScene->Property("glow", false) : nullptr;
    return glow && glow->Int() != 0;
}

// ---- All of them

namespace {

template <size_t... Lane>
std::array<GemSmasher, NowBar::kLanes> FindSmashers(ObjectDir* scene, std::index_sequence<Lane...>) {
    const auto find = [&](size_t lane) {
        const char* const name = MakeString("gem_smasher%d", static_cast<int>(lane));
        return GemSmasher(scene ? scene->Find<RndDir>(name, false) : nullptr);
    };
    return {find(Lane)...};
}

} // namespace

NowBar::NowBar(ObjectDir* scene, const TrackConfig& config)
    : mSmashers(FindSmashers(scene, std::make_index_sequence<kLanes>())), mConfig(config) {}

GemSmasher* NowBar::FindSmasher(int lane) { return lane >= 0 && lane < kLanes ? &mSmashers[lane] : nullptr; }

template <class F> void NowBar::ForSmashers(int lane, F function) {
    for (int i = 0; i < kLanes; ++i)
        if (lane == -1 || lane == i) function(mSmashers[i]);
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
    for (int lane = 0; lane < kLanes; ++lane) {
        if (!gem.HasSlot(lane)) continue;
        mSmashers[lane].Send(hit);
        if (mBurning) mSmashers[lane].Send(burn);
    }
}

void NowBar::StopBurning() {
    if (!std::exchange(mBurning, false)) return;
    ForSmashers(-1, [](GemSmasher& smasher) { smasher.Send("stop_burn"); });
}

// The frets held down were meant as well.
void NowBar::Miss(int lane) {
    for (int i = 0; i < kLanes; ++i)
        if (i == lane || mSmashers[i].Glowing()) mSmashers[i].Send("miss");
}
