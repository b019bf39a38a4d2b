#include "stage/RovuCamShot.h"

#include "core/Contains.h"
#include "core/DataUtl.h"
#include "core/Task.h"
#include "world/RecordLists.h"

#include <cstring>

// ---- Script face

const Messages<RovuCamShot> RovuCamShot::kMessages = {
    {"test_delta", &RovuCamShot::TestDelta},
    {"duration", &RovuCamShot::GetTotalDuration},
    {"duration_seconds", &RovuCamShot::GetTotalDurationSeconds},
    {"num_shots", &RovuCamShot::GetNumShots},
    {"initial_shot", &RovuCamShot::InitialShot},
    {"list_all_next_shots", &RovuCamShot::AllNextShots},
    {"allowable_next_shots", &RovuCamShot::AllowableNextShots},
    {"store", &RovuCamShot::Store},
    {"view", &RovuCamShot::View},
    {"view_freeze", &RovuCamShot::ViewFreeze},
    {"stop", &RovuCamShot::Stop},
    {"add_target", &RovuCamShot::AddTarget},
    {"remove_target", [](RovuCamShot& shot, Args args) { shot.RemoveTarget(args.Str(0)); }},
    {"adjust_ik",
     [](RovuCamShot&, Args args) {
         AdjustIK(args.Obj<RndTransformable>(0), args.Obj<RndTransformable>(1),
                  args.Obj<RndTransformable>(2));
     }},
};

const Properties<RovuCamShot> RovuCamShot::kProperties = {
    {"targets", SyncTargets},
    {"triggers", &RovuCamShot::mTriggers, &RovuCamShot::SortTriggers},
    {"zero_time", &RovuCamShot::mZeroTime},
    {"event_at_start", &RovuCamShot::mEventAtStart},
    {"event_at_end", &RovuCamShot::mEventAtEnd},
    {"reset_event_at_start", &RovuCamShot::mResetEventAtStart},
    {"min_time", &RovuCamShot::mMinTime},
    {"max_time", &RovuCamShot::mMaxTime},
    {"crowd_audio_volume", &RovuCamShot::mCrowdAudioVolume},
    {"next_shots", &RovuCamShot::mNextShots, &RovuCamShot::SyncNextShots},
    {"dof_tint", &RovuCamShot::mDofTint},
    {"dof_tint_color", &RovuCamShot::mDofTintColor},
};

static const Properties<RovuCamShot::Target> kTargetProperties = {
    {"target", [](RovuCamShot::Target& target) { return target.target.Ptr(); },
     [](RovuCamShot::Target& target, const DataNode& value) {
         target.UpdateTarget(dynamic_cast<RndTransformable*>(value.GetObj()));
     }},
    {"anim", &RovuCamShot::Target::anim},
    {"teleport", &RovuCamShot::Target::teleport},
    {"teleport_hold", &RovuCamShot::Target::teleportHold},
    {"return", &RovuCamShot::Target::comesBack},
    {"freeze", &RovuCamShot::Target::freeze},
    {"lod_exception", &RovuCamShot::Target::lodException},
    {"to", &RovuCamShot::Target::to},
    {"freeze_delay", &RovuCamShot::Target::freezeDelay},
    {"fast_forward", &RovuCamShot::Target::fastForward},
    {"forward_event", &RovuCamShot::Target::forwardEvent},
    {"env_override", &RovuCamShot::Target::envOverride},
    {"focus_interest", &RovuCamShot::Target::focusInterest},
    {"focus_dir", &RovuCamShot::Target::focusDir},
    {"focus_start", &RovuCamShot::Target::focusStart},
    {"focus_duration", &RovuCamShot::Target::focusDuration},
    {"focus_headweight", &RovuCamShot::Target::focusHeadWeight},
    {"focus_headblend_in", &RovuCamShot::Target::focusHeadBlendIn},
    {"focus_headblend_out", &RovuCamShot::Target::focusHeadBlendOut},
};

static const Properties<RovuCamShot::TimedTrigger> kTriggerProperties = {
    {"frame", &RovuCamShot::TimedTrigger::frame},
    {"trigger", &RovuCamShot::TimedTrigger::trigger},
    {"trigger_group", &RovuCamShot::TimedTrigger::group},
};

bool PropSync(RovuCamShot::Target& target, DataNode& value, DataArray* path, int index, PropOp op) {
    return kTargetProperties.Sync(target, value, path, index, op);
}

bool PropSync(RovuCamShot::TimedTrigger& trigger, DataNode& value, DataArray* path, int index, PropOp op) {
    return kTriggerProperties.Sync(trigger, value, path, index, op);
}

// Who runs starts anew when somebody is to play something else.
bool RovuCamShot::SyncTargets(RovuCamShot& shot, DataNode& value, DataArray* path, int index, PropOp op) {
    const bool found = PropSync(shot.mTargets, value, path, index, op);
    const DataNode& last = path->Node(path->Size() - 1);
    const bool anim = last.Type() == kDataSymbol && last.LiteralSym() == "anim";
    if (found && op == kPropSet && anim && sCurrent == &shot) shot.StartAnim();
    return found;
}

RovuCamShot::RovuCamShot() {
    SetProperty("near_plane", 10.0f);
    SetProperty("far_plane", 10000.0f);
}

// ---- Targets

void RovuCamShot::Target::UpdateTarget(RndTransformable* object) {
    if (object != target) anim = "";
    target = object;
    Store();
}

void RovuCamShot::Target::Store() {
    if (target) to = saved = target->LocalXfm();
}

void RovuCamShot::AddTarget(RndTransformable* object) {
    if (!object) return;
    mTargets.push_back();
    mTargets.back().UpdateTarget(object);
}

void RovuCamShot::RemoveTarget(const char* name) {
    std::erase_if(mTargets, [=](const Target& target) {
        return target.target && std::strcmp(target.target->Name(), name) == 0;
    });
}

void RovuCamShot::Replace(Yrn::Object* from, Yrn::Object* to) {
    for (Target& target : mTargets)
        if (target.target.Object() == from) target.target = dynamic_cast<RndTransformable*>(to);
    CamShot::Replace(from, to);
}

void RovuCamShot::Store() {
    for (Target& target : mTargets) target.Store();
}

void RovuCamShot::View() {
    for (const Target& target : mTargets) {
        if (target.target && target.teleport) TeleportTarget(target.target, target.to, false);
        if (Character* const figure = target.Figure()) figure->SetFrozen(false);
    }
    StartAnim();
}

void RovuCamShot::ViewFreeze() {
    View();
    TheTaskMgr.SetSecondsAndBeat(TheTaskMgr.Seconds(TaskMgr::kSet), TheTaskMgr.Beat(), false);
    for (const Target& target : mTargets)
        if (Character* const figure = target.Figure()) figure->Poll();
    Stop();
}

void RovuCamShot::Stop() {
    for (const Target& target : mTargets)
        if (Character* const figure = target.Figure()) figure->SetFrozen(true);
}

// Brings `a` to `c`, as it stands to `b`.
void RovuCamShot::AdjustIK(RndTransformable* a, RndTransformable* b, RndTransformable* c) {
    if (!a || !b || !c) return;
    Transform place = c->WorldXfm(), inverse;
    if (a != b) {
        Invert(b->WorldXfm(), inverse);
        Multiply(a->WorldXfm(), inverse, place);
        Multiply(place, c->WorldXfm(), place);
    }
    if (a->TransParent()) {
        Invert(a->TransParent()->WorldXfm(), inverse);
        Multiply(place, inverse, place);
    }
    a->SetLocalXfm(place);
}

// ---- The chain

// Depth first. False when it leads back to a shot that is being walked.
bool RovuCamShot::Walk(std::vector<RovuCamShot*>& shots) {
    constexpr std::size_t kMaxShots = 256; // for shots that each name the next one several times
    if (mVisiting) return false;
    mVisiting = true;
    for (auto at = mNextShots.begin(); at != mNextShots.end() && shots.size() < kMaxShots;) {
        const std::size_t length = shots.size();
        shots.push_back(*at);
        if (*at && (*at)->Walk(shots)) {
            ++at;
        } else {
            shots.resize(length);
            at = mNextShots.erase(at);
        }
    }
    mVisiting = false;
    return true;
}

std::vector<RovuCamShot*> RovuCamShot::ListNextShots() {
    std::vector<RovuCamShot*> shots;
    Walk(shots);
    return shots;
}

float RovuCamShot::GetTotalDuration() {
    float frames = OwnDuration();
    for (RovuCamShot* const shot : ListNextShots()) frames += shot->OwnDuration();
    return frames;
}

float RovuCamShot::GetTotalDurationSeconds() {
    float seconds = GetDurationSeconds();
    for (const RovuCamShot* const shot : ListNextShots()) seconds += shot->GetDurationSeconds();
    return seconds;
}

RovuCamShot* RovuCamShot::InitialShot() {
    std::vector<RovuCamShot*> seen{this};
    for (bool found = true; found && Dir();) {
        found = false;
        for (ObjDirItr<RovuCamShot> shot(Dir(), true); shot && !found; ++shot) {
            found = shot->mNextShots.find(seen.back()) != shot->mNextShots.end() && !Contains(seen, shot);
            if (found) seen.push_back(shot);
        }
    }
    return seen.back();
}

static DataNode ArrayOf(const std::vector<RovuCamShot*>& shots) {
    const DataArrayPtr array;
    for (RovuCamShot* const shot : shots) array->Append(DataNode(shot));
    return DataNode(array);
}

DataNode RovuCamShot::AllNextShots() { return ArrayOf(ListNextShots()); }

DataNode RovuCamShot::AllowableNextShots() {
    std::vector<RovuCamShot*> shots;
    for (ObjDirItr<RovuCamShot> shot(Dir(), true); shot; ++shot) {
        if (shot == this || mNextShots.find(shot) != mNextShots.end()) continue;
        const std::vector<RovuCamShot*> leadsTo = shot->ListNextShots();
        if (!Contains(leadsTo, this)) shots.push_back(shot);
    }
    // The one that an editor is about to change.
    const DataNode& editing = DataVariable("tolv_prop_path");
    if (editing.Type() == kDataArray && editing.LiteralArray()->Size() == 2)
        if (RovuCamShot* const edited = Chained(editing.LiteralArray()->Int(1))) shots.push_back(edited);
    return ArrayOf(shots);
}

bool RovuCamShot::TestDelta(float delta) const {
    return (mMinTime == 0 || delta >= static_cast<float>(mMinTime)) &&
           (mMaxTime == 0 || delta <= static_cast<float>(mMaxTime));
}

void RovuCamShot::SyncNextShots() {
    ListNextShots();
    ResetNextShot();
}

// ---- The record: two revisions share its first word

void RovuCamShot::Target::SyncRecord(Record& record, int revision, int secondRevision) {
    constexpr int kOldest = 10, kSinceFreeze = 11; // `teleport` came with the latter
    record(target);
    if (revision > kOldest) record(teleport);
    record(to);
    if (revision == 0) record.Skip<Transform>();
    record(anim, comesBack);
    if (revision > 2) record(freeze, freezeDelay);
    if (revision > 2 && revision <= kSinceFreeze) record.Skip<int>();
    if (revision > 3) record(fastForward);
    if (revision > kOldest) record(forwardEvent);
    if (revision > 5) record.Skip<bool>();
    if (revision > 6) {
        record.Skip<bool>();
        record.Skip<bool>();
    }
    for (const int since : {7, 8}) {
        if (revision <= since) continue;
        record.Skip<String>();
        record.Skip<String>();
    }
    if (revision > 9) record(envOverride);
    if (revision > 16) record(teleportHold);
    if (revision > 20) record(forceLod);
    if (revision > 21) record(focusInterest, focusDir, focusStart, focusDuration);
    if (revision <= 23) return;
    record(focusHeadWeight, focusHeadBlendIn, focusHeadBlendOut);
    if (secondRevision) record(lodException);
}

void RovuCamShot::SyncRecord(Record& record) {
    int revisions = kRevisions;
    record(revisions);
    if ((revisions & 0xFFFF) > 4) CamShot::SyncRecord(record);
    SyncFields(record, revisions);
}

void RovuCamShot::SyncFields(Record& record, int revisions) {
    const int revision = revisions & 0xFFFF, second = revisions >> 16;
    SyncEach(record, mTargets, [&](Target& target) { target.SyncRecord(record, revision, second); });
    if (revision > 1 && revision < 19) {
        ObjPtr<RovuCamShot> next(this);
        record(next);
        mNextShots.clear();
        if (next) mNextShots.push_back(next);
    }
    if (revision > 3) record(mZeroTime);
    if (revision < 5) CamShot::SyncRecord(record);
    if (revision == 13) {
        bool perPixel;
        record(perPixel);
        SetProperty("ps3_per_pixel", perPixel);
    }
    if (revision > 14) {
        SyncEach(record, mTriggers, [&](TimedTrigger& trigger) {
            record(trigger.frame, trigger.trigger);
            if (revision > 27) record(trigger.group);
        });
    }
    if (revision > 15) record(mEventAtStart, mEventAtEnd);
    if (revision > 17) record(mMinTime, mMaxTime);
    if (revision > 18) record(mNextShots);
    if (revision > 19) record(mCrowdAudioVolume);
    if (revision > 22) record(mResetEventAtStart);
    if (second > 1) record(mDofTint, mDofTintColor);
    if (record.Saving()) return;
    TakeOldProperties(revision);
    SortTriggers();
    ResetNextShot();
}

// Some settings were properties of the shot's type at first.
void RovuCamShot::TakeOldProperties(int revision) {
    const auto take = [this](const char* name, auto use) {
        if (const DataNode* const value = Props().KeyValue(name)) use(*value);
        Props().ClearKeyValue(name);
    };
    const auto trigger = [](const DataNode& value) {
        return value.Type() == kDataObject ? dynamic_cast<EventTrigger*>(value.GetObj()) : nullptr;
    };
    if (revision < 16 && Type() == "rovu") {
        take("event_start", [&](const DataNode& value) { mEventAtStart = trigger(value); });
        take("event_end", [&](const DataNode& value) { mEventAtEnd = trigger(value); });
    }
    if (revision < 18) {
        take("min_time", [&](const DataNode& value) { mMinTime = value.Int(); });
        take("max_time", [&](const DataNode& value) { mMaxTime = value.Int(); });
    }
}
