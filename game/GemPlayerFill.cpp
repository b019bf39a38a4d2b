// The places where the instrument player improvises: drum fills, whose last crash deploys band energy, the
// coda, and what is played after the song's end.
#include "beatmatch/MasterAudio.h"
#include "beatmatch/TimeConversion.h"
#include "core/MakeString.h"
#include "core/TempoMap.h"
#include "game/GameMode.h"
#include "game/GemPlayer.h"

// ---- Where fills are

void GemPlayer::EnableFills(float ms) { mMatcher->SetFillsEnabled(WholeTick(MsToTick(ms + GetSongMs()))); }

// What the track shows already stays as it is.
void GemPlayer::EnableDrumFills(bool enable) {
    if (enable)
        EnableFills(1000 * Hud().TopSeconds());
    else
        DisableFills();
}

bool GemPlayer::ToggleNoFills() {
    mMatcher->SetNoFills(!mMatcher->NoFills());
    return !mMatcher->NoFills();
}

bool GemPlayer::FillsEnabled(int tick) const {
    return TheSongDB->IsInCoda(tick) || mMatcher->FillsEnabled(tick);
}

bool GemPlayer::InFillNow() const {
    const int tick = GetJudgedTick();
    return GetTrackType() == kTrackDrum && (tick <= mLastFillSwingTick || mMatcher->InFill(tick, true));
}

// ---- Playing them

void GemPlayer::FillSwing(int, int fillHits, int slot, int tick, bool, bool) {
    constexpr int kBeyondReady = 100;
    if (IsNet()) return;
    if (!InCoda()) mStats.SetFillCount(mStats.mFillHitCount + 1);
    if (fillHits >= 0) FillInProgress(fillHits, slot);
    PopupHelp(InCoda() ? "rock_ending" : "fill", false);
    // A fill that runs into the coda deploys nothing, so it shows no progress toward it.
    const int coda = TheSongDB->GetCodaStartTick();
    if (!InCoda() && coda >= 0 && coda - tick < kTicksPerBeat) mFillHits = kBeyondReady;
    mLastFillSwingTick = tick;
    if (mDisplay && slot != -1) ShowFillHit(slot);
}

void GemPlayer::ShowFillHit(int lane) {
    ++mFillHits;
    LocalShowFillHit(lane, mController ? mController->GetVelocityBucket(lane) : 0, InCoda());
    RunHook("send_fill_hit", lane, mFillHits, InCoda());
}

void GemPlayer::LocalShowFillHit(int lane, int velocity, bool inCoda) {
    TrackHud& hud = Hud();
    hud.FillNote(lane, velocity);
    if (mFillHits <= mCrashFillReadyHits && !InCoda() && !inCoda) hud.FillHit(mFillHits);
    hud.Mash(lane);
    if (InCoda()) hud.Mash(lane);
}

// The crash itself is no hit toward the deploy.
void GemPlayer::FillComplete(int fillHits, int tick) {
    if (mBehavior.mFillsDeployRovuEnergy && fillHits - 1 >= mCrashFillReadyHits &&
        TheGameMode->Has("enable_star_power")) {
        Hud().CrashFill();
        DeployRovuEnergyIfPossible();
    }
    SetFilling(false, tick);
    mFillCompleted = true;
}

// Comes after a completed fill too.
void GemPlayer::FillReset() {
    FillInProgress(-1, 0);
    mLastMashMs.fill(0);
    Hud().FillReset();
    if (!mFillCompleted && !InCoda()) mStats.mFillReset = true;
    mFillCompleted = false;
}

void GemPlayer::FillInProgress(int fillHits, int lane) {
    if (InCoda() && fillHits >= 0)
        MashCoda(lane);
    else
        SetFilling(fillHits > 0, WholeTick(GetSongPos().mTotalTick));
}

void GemPlayer::SetFilling(bool filling, int tick) {
    if (filling == mInFill) return;
    mStats.SetFillCount(0);
    RunHook("send_fill", filling);
    mInFill = filling;
    const bool fade = mFillsFadeDrums && !IsNet();
    if (filling) {
        if (fade) Mixer().FadeOutDrums(GetTrackNum());
        mFillHits = 0;
    } else {
        if (fade) Mixer().RestoreDrums(GetTrackNum());
        if (mFillsFadeDrums) IgnoreGemsUntil(tick);
    }
}

// Gems under a fill that was played freely are neither hit nor missed.
void GemPlayer::IgnoreGemsUntil(int tick) {
    constexpr int kGraceTicks = 30;
    const GameGemList& gems = TheSongDB->GetGemList(GetTrackNum());
    int gem = gems.NumGems() ? gems.ClosestMarkerIdxAtOrAfterTick(tick + kGraceTicks) : -1;
    if (gem == -1) return;
    if (gems.GetGem(gem).mTick > tick + kGraceTicks) --gem;
    for (; gem >= 0 && !mGems.GetEncountered(gem); --gem) mGems.Set(gem, GemStatus::kIgnored);
}

// ---- The coda

void GemPlayer::EnterCoda() {
    if (!TheGameMode->Has("has_track")) return;
    Player::EnterCoda();
    mMatcher->SetFillsEnabled(true);
    mMatcher->EnterCoda();
    PopupHelp("rock_ending", true);
    Display().SetInCoda(true);
}

// Each lane earns by the time since its last mash, up to a limit; a drum kit has one time for all its pads
// and earns as much as all lanes together.
void GemPlayer::MashCoda(int lane) {
    if (lane < 0 || lane >= kNumLanes) return;
    const bool eachLane = mBehavior.mRequireAllCodaLanes;
    const float rate = eachLane ? mCodaPointRate : mCodaPointRate * kNumLanes;
    float& lastMash = mLastMashMs[eachLane ? lane : 0];
    mCodaPoints += static_cast<int>(rate * std::min(PollMs() - lastMash, mCodaMaxMashMs) / 1000);
    RunHook("send_coda_hit", mCodaPoints, lane);
    lastMash = PollMs();
}

void GemPlayer::AddCodaPoints() {
    AddPoints(static_cast<float>(mCodaPoints), false, false, false);
    mCodaPoints = 0;
}

// The last gem before the coda may be judged when that has begun.
bool GemPlayer::IsCodaGem(int gem) const { return InCoda() && TheSongDB->IsInCoda(Gem(gem).mTick); }

// After the coda's free section, with half a beat of grace, a wrong swing blows it.
bool GemPlayer::IsCodaMiss() const {
    constexpr int kGraceTicks = kTicksPerBeat / 2;
    const int start = TheSongDB->GetCodaStartTick();
    if (start == -1) return false;
    const FillInfo& fills = *TheSongDB->GetData().GetFillInfo(GetTrackNum());
    const int tick = GetJudgedTick();
    FillExtent coda, next;
    if (!fills.NextFillExtents(start, coda)) return true;
    if (fills.NextFillExtents(tick, next) && next.mStart == coda.mStart) return false;
    return !fills.FillAt(tick - kGraceTicks, true);
}

bool GemPlayer::AllCodaGemsHit() const {
    const int start = TheSongDB->GetCodaStartTick();
    if (start == -1) return false;
    const FillInfo& fills = *TheSongDB->GetData().GetFillInfo(GetTrackNum());
    for (int gem = TheSongDB->GetTotalGems(GetTrackNum()) - 1; gem >= 0; --gem) {
        const int tick = Gem(gem).mTick;
        if (tick < start || fills.FillAt(tick, true)) return true;
        if (!mGems.GetHit(gem)) return false;
    }
    return true;
}

bool GemPlayer::GetCodaFreestyleExtents(Extent& extent) const {
    const int start = TheSongDB->GetCodaStartTick();
    const auto& fills = TheSongDB->GetData().GetFillInfo(GetTrackNum())->Fills();
    if (start == -1 || fills.empty() || fills.back().mStart < start) return false;
    extent = {fills.back().mStart, fills.back().mEnd};
    return true;
}

// ---- After the song's end

void GemPlayer::FinaleSwing(int slot) {
    if (IsNet()) return;
    LocalFinaleSwing(slot);
    RunHook("send_finale_hit", slot);
}

void GemPlayer::LocalFinaleSwing(int slot) {
    if (Yrn::Object* world = TheVenue->GetWorld())
        world->Offer(Message(MakeString("endgame_swing_%s_%d", TrackTypeToSym(GetTrackType()), slot)));
}
