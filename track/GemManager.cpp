#include "track/GemManager.h"

#include "core/Config.h"
#include "core/Rot.h"
#include "game/GameConfig.h"
#include "game/GameMode.h"
#include "game/GemPlayer.h"
#include "game/Ruza.h"
#include "game/Scoring.h"
#include "render/Group.h"
#include "track/Tail.h"
#include "track/TrackConfig.h"
#include "track/TrackDir.h"
#include "track/TrackWidget.h"

#include <algorithm>
#include <bit>
#include <limits>

namespace {

// The ends of what is practised, or everything.
ExtentMs GetPlayedRange() {
    if (TheGameMode->Has("has_song_sections")) return TheGameConfig->GetPracticeBounds();
    return {-std::numeric_limits<float>::max(), std::numeric_limits<float>::max()};
}

} // namespace

GemManager::GemManager(const TrackConfig& config, TrackDir& scene)
    : mConfig(config), mScene(scene), mCheckFills(ScoringBlock("star_power").FindInt("fills") != 0),
      mTailClipY(SystemConfig("track_graphics")->FindFloat("nowbar_tail_clip")),
      mTailClipYAdjustment(SystemConfig("track_graphics")->FindFloat("tail_clip_y_adjustment")),
      mTemplate(config, scene), mNowBar(NowBarDir(), config) {
    mTemplate.Init(scene.Find<ObjectDir>("gem_tail"));
    SetupGems(0);
    UpdateLeftyFlip();
}

GemManager::~GemManager() { RemoveReps(); }

RndDir* GemManager::NowBarDir() const {
    return mScene.TryFind<RndDir>(mConfig.IsDrumTrack() ? "smasher_plate_drum" : "smasher_plate_guitar");
}

Player* GemManager::GetPlayer() const { return mConfig.GetRovuUser()->GetPlayer(); }
const GameGem& GemManager::ChartGem(int gem) const { return TheSongDB->GetGem(mConfig.TrackNum(), gem); }

// ---- The song's gems

void GemManager::SetupGems(int startTick) {
    for (int i = mBegin; i < mEnd; ++i) mGems[i].RemoveAllInstances();
    RemoveReps();
    mGems.clear();
    mMissedPhrases.clear();
    mBegin = mEnd = 0;
    mHeld = -1;

    const int count = TheSongDB->GetTotalGems(mConfig.TrackNum());
    const bool separate = TheGameMode->Has("separate_parts");
    const int slot = mConfig.GetRovuUser()->GetSlot();
    const ExtentMs range = GetPlayedRange();
    mGems.reserve(count);
    for (int i = 0; i < count; ++i) {
        const GameGem& gem = ChartGem(i);
        const float end = gem.mIgnoreDuration ? gem.mMs : gem.mMs + gem.mDurationMs;
        const bool mine = !separate || gem.PlayableBy(slot);
        const bool played = gem.mMs >= range.start && end < range.end;
        const int lanes = mine && played ? ShownLanes(gem, startTick) : 0;
        // Somebody else's gem before it has to be strummed after.
        const bool hammerOn = gem.mNoStrum && i > 0 && (!separate || ChartGem(i - 1).PlayableBy(slot));
        mGems.emplace_back(*this, lanes, gem.mMs / 1000, end / 1000, hammerOn);
    }
    if (TheGameMode->Has("has_song_sections"))
        TheSongDB->EnableGems(mConfig.TrackNum(), range.start, range.end);
}

// None before the start, nor where the player improvises: anywhere in the coda, and in the fills of all
// instruments but the drums, whose player may also ignore them.
int GemManager::ShownLanes(const GameGem& gem, int startTick) const {
    if (gem.mTick < startTick) return 0;
    const FillInfo* const fills = TheSongDB->GetFillInfo(mConfig.TrackNum(), gem.mTick);
    const bool givesWay = (mCheckFills && !mConfig.IsDrumTrack()) || TheSongDB->IsInCoda(gem.mTick);
    return fills && givesWay && fills->FillAt(gem.mTick, false) ? 0 : gem.mSlots;
}

// ---- The gems in view

void GemManager::Poll(float ms, float whammy) {
    const float now = ms / 1000, top = now + mScene.TopSeconds();
    const int count = static_cast<int>(mGems.size());
    int gone = mBegin;
    while (gone < count && !mGems[gone].OnScreen(now)) ++gone;
    mEnd = std::max(mEnd, gone);
    while (mEnd < count && mGems[mEnd].Start() < top) AdvanceEnd();
    while (mBegin < gone) AdvanceBegin();
    PollHitGems(now);
    for (int i = mBegin; i < mEnd; ++i) mGems[i].Poll(now, whammy);
}

void GemManager::AdvanceEnd() {
    mGems[mEnd].AddRep(Tails(), GetTypeForGem(mEnd));
    ++mEnd;
}

void GemManager::AdvanceBegin() { mGems[mBegin++].RemoveRep(); }

void GemManager::RemoveReps() {
    while (mBegin < mEnd) AdvanceBegin();
}

void GemManager::Jump(float ms) {
    RemoveReps();
    for (Gem& gem : mGems) gem.Reset();
    mMissedPhrases.clear();
    mHeld = -1;
    mNowBar.Reset();
    mBegin = mEnd = 0;
    Poll(ms, 0);
}

void GemManager::Rebuild() {
    for (int i = mBegin; i < mEnd; ++i) {
        mGems[i].RemoveRep();
        mGems[i].AddRep(Tails(), GetTypeForGem(i));
    }
}

RndGroup* GemManager::Tails() const { return mScene.TryFind<RndGroup>("tails.grp"); }

// ---- The sustain that is held

void GemManager::PollHitGems(float now) {
    if (mHeld == -1) return;
    Gem& gem = mGems[mHeld];
    const float clip = now + mScene.YToSeconds(mTailClipY);
    if (gem.End() > clip + mScene.YToSeconds(mTailClipYAdjustment))
        gem.SetTailOffset(clip - gem.Start());
    else
        ReleaseHitGems();
}

void GemManager::ReleaseHitGems() {
    mNowBar.StopBurning();
    if (mHeld == -1) return;
    mGems[mHeld].KillDuration();
    mGems[mHeld].Release();
    mHeld = -1;
}

// ---- What the player does

void GemManager::Hit(int gem, int flags) {
    ReleaseHitGems();
    if (!IsGem(gem)) return;
    mGems[gem].Hit();
    if (mGems[gem].Sustained()) mHeld = gem;
    bool unison;
    if (IsSpotlightGem(gem, unison)) {
        const std::vector<int>& phrases = TheSongDB->GetPhraseIDs(mConfig.TrackNum());
        const bool last = !IsGem(gem + 1) || phrases[gem + 1] != phrases[gem];
        flags |= NowBar::kSpotlight | (last ? NowBar::kSpotlightEnd : 0);
    }
    mNowBar.Hit(ChartGem(gem), mInCoda, flags);
}

void GemManager::Miss(float ms, int slot) {
    if (slot == -1) return;
    if (mHeld != -1) Released(ms, mHeld);
    mNowBar.Miss(slot);
}

void GemManager::Pass(int gem) {
    if (IsGem(gem) && mGems[gem].Miss()) mNowBar.Pass(ChartGem(gem));
}

void GemManager::Released(float ms, int gem) {
    if (!IsGem(gem) || !mGems[gem].Sustained() || mGems[gem].IsReleased()) return;
    const float now = ms / 1000;
    mGems[gem].Release();
    if (mGems[gem].End() > now)
        mGems[gem].SetTailOffset(now - mGems[gem].Start());
    else
        mGems[gem].KillDuration();
    mNowBar.StopBurning();
    if (gem == mHeld) mHeld = -1;
}

void GemManager::OnMissPhrase(int phrase) {
    Extent extent;
    if (TheSongDB->GetCommonPhraseExtent(mConfig.TrackNum(), phrase, extent))
        mMissedPhrases.push_back(extent);
    UpdateGemStates();
}

// ---- Looks

// Those whose look still depends on what goes on around them.
template <class F> void GemManager::ForStandingGems(F function) {
    for (int i = mBegin; i < mEnd; ++i) {
        const Gem& gem = mGems[i];
        const bool done = gem.IsMissed() || gem.IsReleased() || (gem.IsHit() && !gem.Sustained());
        if (!done) function(i);
    }
}

void GemManager::UpdateGemStates() {
    ForStandingGems([this](int i) { mGems[i].SetType(GetTypeForGem(i)); });
}

void GemManager::ClearGems() {
    ForStandingGems([this](int i) { mGems[i].RemoveAllInstances(); });
}

void GemManager::HideGems() {
    for (int i = mBegin; i < mEnd; ++i) mGems[i].SetType("invisible");
}

void GemManager::SetGemsEnabled(float ms) {
    mGemsEnabledFrom = ms;
    UpdateGemStates();
}

int GemManager::GetSlotsForGem(int gem) const { return IsGem(gem) ? ChartGem(gem).mSlots : 0; }

Symbol GemManager::GetTypeForGem(int gem) const {
    static const Symbol kInvisible("invisible"), kUnison("unison"), kStar("star"), kTom("tom"),
        kNormal("normal");
    const GameGem& chart = ChartGem(gem);
    const bool enabled = mGemsEnabledFrom >= 0 && chart.mMs >= mGemsEnabledFrom;
    if (!enabled || IsHiddenByPlayer(gem)) return kInvisible;
    bool unison;
    if (!InMissedPhrase(gem) && IsSpotlightGem(gem, unison)) return unison ? kUnison : kStar;
    const bool tom =
        mConfig.IsDrumTrack() && TheSongDB->IsAlternateGem(mConfig.TrackNum(), chart.mTick, chart.GetSlot());
    return tom ? kTom : kNormal;
}

bool GemManager::IsHiddenByPlayer(int gem) const {
    const auto* player = dynamic_cast<GemPlayer*>(GetPlayer());
    if (!player) return false;
    if (player->GetGemStatus().Is(gem, GemStatus::kIgnored)) return true;
    return mCheckFills && TheGameMode->Has("dont_show_gems_in_fills") && IsInFill(ChartGem(gem).mTick);
}

bool GemManager::IsSpotlightGem(int gem, bool& unison) const {
    const std::vector<int>& phrases = TheSongDB->GetPhraseIDs(mConfig.TrackNum());
    const int phrase = gem < static_cast<int>(phrases.size()) ? phrases[gem] : -1;
    if (phrase == -1) return false;
    Player* const player = GetPlayer();
    if (player && player->GetRovu()->GetCapturer().DidTrackFail(phrase, mConfig.TrackNum())) return false;
    unison = !std::has_single_bit(static_cast<unsigned>(TheSongDB->GetSpotlightPhraseInfo()[phrase]));
    return true;
}

bool GemManager::InMissedPhrase(int gem) const {
    const int tick = ChartGem(gem).mTick;
    return std::any_of(mMissedPhrases.begin(), mMissedPhrases.end(),
                       [tick](const Extent& phrase) { return phrase.start <= tick && tick <= phrase.end; });
}

TrackWidget* GemManager::GetGemWidget(int slot, Symbol look) {
    const DataArray* const lane = mGemLooks ? mGemLooks->FindArray(slot) : nullptr;
    const DataArray* const widget = lane ? lane->FindArray(look) : nullptr;
    return widget ? GetWidgetByName(widget->ForceSym(1)) : nullptr;
}

TrackWidget* GemManager::GetWidgetByName(Symbol name) {
    const auto [known, isNew] = mWidgets.try_emplace(name);
    if (isNew) known->second = mScene.TryFind<TrackWidget>(name.Str());
    return known->second;
}

// ---- Fills

bool GemManager::GetFill(int tick, FillExtent& fill) const {
    const Player* const player = GetPlayer();
    const FillInfo* const fills = TheSongDB->GetFillInfo(mConfig.TrackNum(), tick);
    return player && player->FillsEnabled(tick) && fills && fills->FillAt(tick, fill, true);
}

bool GemManager::IsInFill(int tick) const {
    FillExtent fill;
    return (GetPlayer() && GetPlayer()->AreFillsForced()) || GetFill(tick, fill);
}

bool GemManager::IsEndOfFill(int tick) const {
    FillExtent fill;
    return GetFill(tick, fill) && fill.mEnd == tick;
}

// ---- Lanes

Transform GemManager::LaneXfm(int slot, float seconds) const {
    Transform xfm;
    mScene.MakeWidgetXfm(slot, seconds, xfm);
    MakeRotMatrix(Vector3(0, SlotRoll(slot), 0), xfm.m, false);
    return xfm;
}

RndDir* GemManager::GetSmasherObj(int slot) {
    const GemSmasher* const smasher = mNowBar.FindSmasher(slot);
    return smasher ? smasher->GetDir() : nullptr;
}

void GemManager::UpdateSlotPositions() {
    for (int lane = 0; lane < kNumTrackLanes; ++lane) {
        RndDir* const smasher = GetSmasherObj(lane);
        if (!smasher) continue;
        const Transform& place = smasher->WorldXfm();
        Vector3 angles;
        MakeEuler(place.m, angles);
        mScene.SetSlotPosition(lane, {place.v.x, place.v.z});
        mSlotRolls[lane] = angles.y;
    }
}

void GemManager::UpdateLeftyFlip() {
    ClearGems();
    if (RndDir* const bar = NowBarDir())
        bar->Offer(Message("set_lefty", DataNode(int(mConfig.UseLeftyGems()))));
    UpdateSlotPositions();
    const bool leftyDrums = mConfig.IsDrumTrack() && mConfig.IsLefty();
    mGemLooks =
        SystemConfig("track_graphics", "gem", "gems", leftyDrums ? Symbol("drum_lefty") : mConfig.Type());
    UpdateGemStates();
}
