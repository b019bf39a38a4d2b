#include "hud/RovuCrowdMeter.h"

#include "core/MakeString.h"
#include "core/Record.h"
#include "render/EventTrigger.h"
#include "render/Mat.h"
#include "track/TrackPanelInterface.h"

#include <algorithm>

namespace {

constexpr int kRovuCrowdMeterRevision = 2; // 1: peak value; 2: level colours

// On the slots' animations 0 to 1 is the gauge; above it the stack begins.
constexpr float kStackBottom = 2;

constexpr int kTopExcitement = 4;

TrackInstrument Instrument(Args args) { return GetTrackInstrument(args.Sym(0)); }

} // namespace

const Messages<RovuCrowdMeter> RovuCrowdMeter::kMessages = {
    {"reset", &RovuCrowdMeter::Reset},
    {"reset_crowd_meter", &RovuCrowdMeter::Reset},
    {"is_enabled", [](RovuCrowdMeter& meter) { return !meter.mDisabled; }},
    {"update_excitement", &RovuCrowdMeter::UpdateExcitement},
    {"get_peak_value", &RovuCrowdMeter::GetPeakValue},
    {"show_peak_arrow", [](RovuCrowdMeter& meter) { meter.ShowPeakArrow(true); }},
    {"hide_peak_arrow", [](RovuCrowdMeter& meter) { meter.ShowPeakArrow(false); }},
    {"set_player_icon_state",
     [](RovuCrowdMeter& meter, Args args) {
         meter.SetPlayerIconState(Instrument(args), static_cast<CrowdMeterState>(args.Int(1)));
     }},
    {"deploy", [](RovuCrowdMeter& meter, Args args) { meter.Deploy(Instrument(args)); }},
    {"stop_deploy", [](RovuCrowdMeter& meter, Args args) { meter.StopDeploy(Instrument(args)); }},
    {"enable_player", [](RovuCrowdMeter& meter, Args args) { meter.EnablePlayer(Instrument(args)); }},
    {"disable_player", [](RovuCrowdMeter& meter, Args args) { meter.DisablePlayer(Instrument(args)); }},
    {"worst_case", &RovuCrowdMeter::OnShowWorstCase},
};

template <int I>
bool RovuCrowdMeter::SyncSlotAnim(RovuCrowdMeter& meter, DataNode& value, DataArray* path, int index,
                                  PropOp op) {
    return PropSync(meter.mSlotAnims[I], value, path, index, op);
}
template <int I>
bool RovuCrowdMeter::SyncValue(RovuCrowdMeter& meter, DataNode& value, DataArray* path, int index,
                               PropOp op) {
    return PropSync(meter.mSlots[I].mValue, value, path, index, op);
}

const Properties<RovuCrowdMeter> RovuCrowdMeter::kProperties = {
    {"guitar_slot_anim", &SyncSlotAnim<kInstrumentGuitar>},
    {"drum_slot_anim", &SyncSlotAnim<kInstrumentDrum>},
    {"bass_slot_anim", &SyncSlotAnim<kInstrumentBass>},
    {"vocals_slot_anim", &SyncSlotAnim<kInstrumentVocals>},
    {"guitar", &SyncValue<kInstrumentGuitar>},
    {"drum", &SyncValue<kInstrumentDrum>},
    {"bass", &SyncValue<kInstrumentBass>},
    {"vocals", &SyncValue<kInstrumentVocals>},
    {"maxed", &RovuCrowdMeter::Maxed, &RovuCrowdMeter::SetMaxed},
    {"peak_value", &RovuCrowdMeter::mPeakValue},
    {"level_colors", &RovuCrowdMeter::mLevelColors},
    {"value", &RovuCrowdMeter::mCrowd, &RovuCrowdMeter::CrowdChanged},
};

RovuCrowdMeter::RovuCrowdMeter()
    : mIcons{ObjPtr<CrowdMeterIcon>(this), ObjPtr<CrowdMeterIcon>(this), ObjPtr<CrowdMeterIcon>(this),
             ObjPtr<CrowdMeterIcon>(this)},
      mLevelColors(kLevels, Yrn::Color(0, 0, 0)) {
    mSlotAnims.resize(kInstruments);
}

float RovuCrowdMeter::StartValue() const {
    return mTrackPanel ? mTrackPanel->CrowdRatingDefaultVal("easy") : 0.5f;
}

// The icons start where the ratings do; a track tells its rating only once that changes.
void RovuCrowdMeter::Reset() {
    const float start = StartValue();
    mPeakStack.clear();
    mSlots.fill(Slot{start});
    for (CrowdMeterIcon* icon : mIcons) {
        if (!icon) continue;
        icon->Reset();
        icon->ArrowShow(true);
    }
    Fire(mHidePeakArrow);
    for (const char* name : kInstrumentNames) ShowFrame(this, MakeString("%s.grp", name), start);
    Fire(mDisabledStop);
    HandleType(Message("reset"));
}

// ---- The band

void RovuCrowdMeter::SetCrowd(float rating) {
    ShowFrame(mGaugeAnim, rating);
    UpdateExcitement();
}

void RovuCrowdMeter::UpdateExcitement() {
    if (Disabled()) return;
    if (mTrackPanel) mExcitement = mTrackPanel->GetGameExcitement();
    const bool maxed = mExcitement == kTopExcitement;
    if (mMaxed != maxed) SetMaxed(maxed);
    const bool known = mExcitement >= 0 && mExcitement < static_cast<int>(mLevelColors.size());
    if (!mGauge || Draining() || !known) return;
    const Yrn::Color& color = mLevelColors[mExcitement];
    const Yrn::Color& shown = mGauge->GetColor();
    if (shown.r != color.r || shown.g != color.g || shown.b != color.b) mGauge->SetColor(color);
}

void RovuCrowdMeter::SetMaxed(bool maxed) {
    mMaxed = maxed;
    if (mTrackPanel) mTrackPanel->PushCrowdReaction(maxed);
}

// ---- A player

bool RovuCrowdMeter::Deploying() const {
    return std::any_of(mSlots.begin(), mSlots.end(), [](const Slot& slot) { return slot.mDeploying; });
}
bool RovuCrowdMeter::Draining() const {
    return std::any_of(mSlots.begin(), mSlots.end(), [](const Slot& slot) { return slot.mDraining; });
}

void RovuCrowdMeter::SetVal(TrackInstrument instrument, float rating) { mSlots[instrument].mValue = rating; }

void RovuCrowdMeter::SetPlayerIconState(TrackInstrument instrument, CrowdMeterState state) {
    if (mIcons[instrument]) mIcons[instrument]->SetState(state);
}

void RovuCrowdMeter::Deploy(TrackInstrument instrument) {
    if (Disabled()) return;
    if (!Deploying()) Fire(mEnergyDeploy);
    if (mIcons[instrument]) mIcons[instrument]->Deploy();
    mSlots[instrument].mDeploying = true;
}

void RovuCrowdMeter::StopDeploy(TrackInstrument instrument) {
    if (Disabled()) return;
    mSlots[instrument].mDeploying = false;
    if (!Deploying()) Fire(mEnergyStop);
    if (mIcons[instrument]) mIcons[instrument]->StopDeploy();
}

void RovuCrowdMeter::DisablePlayer(TrackInstrument instrument) {
    if (mSlots[instrument].mDraining) return;
    if (!Draining()) Fire(mDisabledStart);
    mSlots[instrument].mDraining = true;
}

void RovuCrowdMeter::EnablePlayer(TrackInstrument instrument) {
    if (!mSlots[instrument].mDraining) return;
    mSlots[instrument].mDraining = false;
    if (Draining()) return;
    Fire(mDisabledStop);
    UpdateExcitement();
}

// ---- The icons' places

float RovuCrowdMeter::GetPeakValue() const {
    const bool anyAtTop =
        std::any_of(mSlots.begin(), mSlots.end(), [](const Slot& slot) { return slot.mValue >= 1; });
    return !mPeakStack.empty() && anyAtTop ? mPeakValue : 1;
}

void RovuCrowdMeter::Poll() {
    RndDir::Poll();
    if (Disabled()) return;
    const int stacked = mPeakStack.size();
    const float peak = GetPeakValue();
    for (int i = 0; i < kInstruments; ++i) MoveIcon(i, peak);
    MoveStack();
    HandleType(mIconsMoved);
    SortDrawables();
    if (mPeakStack.size() != stacked) ShowPeakArrow(!mPeakStack.empty());
}

void RovuCrowdMeter::MoveIcon(int instrument, float peak) {
    Slot& slot = mSlots[instrument];
    RndGroup* const place = mSlotAnims[instrument];
    const bool atPeak = slot.mValue >= peak;
    if (atPeak != slot.mAtPeak) {
        slot.mAtPeak = atPeak;
        if (place && atPeak)
            mPeakStack.push_back(place);
        else
            mPeakStack.remove(place);
        if (mIcons[instrument]) mIcons[instrument]->ArrowShow(!atPeak);
    }
    // One that has risen above the gauge is moved by the stack.
    if (place && (place->GetFrame() <= peak || !atPeak)) place->SetFrame(slot.mValue, 1);
}

// Each glides to its place by arrival, fast while it is far.
void RovuCrowdMeter::MoveStack() {
    float target = kStackBottom;
    for (RndGroup* place : mPeakStack) {
        const float way = target++ - place->GetFrame();
        const float step = std::min(std::abs(way), 0.1f * std::max(std::abs(way), 1.0f));
        if (way != 0) place->SetFrame(place->GetFrame() + std::copysign(step, way), 1);
    }
}

void RovuCrowdMeter::ShowPeakArrow(bool on) { Fire(on ? mShowPeakArrow : mHidePeakArrow); }

// For whoever designs it: as many icons in the stack as there can be.
void RovuCrowdMeter::OnShowWorstCase() {
    ShowFrame(this, "guitar.grp", 3);
    ShowFrame(this, "bass.grp", 5);
    ShowFrame(this, "drum.grp", 4);
    ShowFrame(this, "vocals.grp", 0);
}

// ---- As an object

void RovuCrowdMeter::SyncObjects() {
    for (int i = 0; i < kInstruments; ++i) FindMissing(this, mIcons[i], kInstrumentNames[i]);
    FindMissing(this, mEnergyDeploy, "rovu_energy_deploy.trig");
    FindMissing(this, mEnergyStop, "rovu_energy_stop.trig");
    FindMissing(this, mDisabledStart, "disabled_start.trig");
    FindMissing(this, mDisabledStop, "disabled_stop.trig");
    FindMissing(this, mShowPeakArrow, "show_peak_arrow.trig");
    FindMissing(this, mHidePeakArrow, "hide_peak_arrow.trig");
    FindMissing(this, mGauge, "crowd_meter.mat");
    FindMissing(this, mGaugeAnim, "crowd_meter.mnm");
    RndDir::SyncObjects();
}

// Its fields stand before the directory's record.
void RovuCrowdMeter::SyncFields(Record& record, int revision) {
    if (record.Copying() || OwnsRecord()) {
        record(mSlotAnims);
        mSlotAnims.resize(kInstruments);
        if (revision > 1) record(mLevelColors);
    }
    if (revision > 0) record(mPeakValue);
}

void RovuCrowdMeter::Save(BinStream& stream) {
    Record record(stream, Record::kSave);
    SyncFields(record, record.Revision(kRovuCrowdMeterRevision));
    RndDir::Save(stream);
}

void RovuCrowdMeter::PreLoad(BinStream& stream) {
    Record record(stream, Record::kLoad);
    SyncFields(record, record.Revision(kRovuCrowdMeterRevision));
    RndDir::PreLoad(stream);
}

void RovuCrowdMeter::Copy(const Yrn::Object* from, CopyType type) {
    RndDir::Copy(from, type);
    const auto* other = dynamic_cast<const RovuCrowdMeter*>(from);
    if (!other || type == kCopyPartial) return;
    Record::CopyFields(*other, *this, [](RovuCrowdMeter& each, Record& record) {
        each.SyncFields(record, kRovuCrowdMeterRevision);
    });
}
