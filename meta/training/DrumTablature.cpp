#include "meta/training/DrumTablature.h"

#include "core/Dir.h"
#include "core/MakeString.h"
#include "core/TempoMap.h"
#include "game/SongDB.h"

#include <algorithm>

static constexpr int kLanes = 4;

void DrumTablature::FindObjects(ObjectDir* scene) {
    if (!scene) return;
    mKick = scene->TryFind<RndGroup>("tabs_kick.grp");
    mNote = scene->TryFind<RndGroup>("tabs_note.grp");
    mColumn = scene->TryFind<RndMesh>("2d_track.mesh");
    const struct {
        ObjPtr<RndAnimatable>& mAnimation;
        const char* mName;
    } kAnimations[] = {{mColor, "tab_color.mnm"},        {mInfo, "tab_info.mnm"},
                       {mLane, "tab_note_lane.tnm"},     {mKickTime, "tab_kick_time.tnm"},
                       {mNoteTime, "tab_note_time.tnm"}, {mShift, "tab_shift.tnm"},
                       {mCrash, "tab_crash.anim"}};
    for (const auto& [animation, name] : kAnimations) animation = scene->TryFind<RndAnimatable>(name);
    for (int i = 0; i < static_cast<int>(mNumbers.size()); ++i) {
        mNumbers[i] = scene->TryFind<UILabel>(MakeString("tab_0%d.lbl", i + 1));
        if (mNumbers[i]) mNumbers[i]->SetInt(i + 1, false);
    }
}

void DrumTablature::Forget() {
    mMarks.clear();
    mKick = mNote = nullptr;
    mColumn = nullptr;
    for (ObjPtr<RndAnimatable>* const animation :
         {&mColor, &mInfo, &mLane, &mKickTime, &mNoteTime, &mShift, &mCrash})
        *animation = nullptr;
    for (ObjPtr<UILabel>& number : mNumbers) number = nullptr;
}

// Notes that lie a hair outside stand at the edge.
void DrumTablature::PopulateTabData(const BeatData& beat, bool fill) {
    constexpr int kSlack = 5; // ticks
    mMarks.clear();
    mMeasures = 0;
    const int from = beat.mStartTick + (fill ? beat.mFillStart : 0),
              to = fill ? beat.mStartTick + beat.mFillEnd : beat.mEndTick;
    if (to <= from) return;
    const int measure = 4 * kTicksPerBeat * beat.mNumerator / beat.mDenominator;
    mMeasures = (to - from + kSlack) / measure;
    for (int i = 0; i < TheSongDB->GetTotalGems(kAuthoredTrack); ++i) {
        const GameGem& gem = TheSongDB->GetGem(kAuthoredTrack, i);
        if (gem.mTick <= from - kSlack || gem.mTick >= to + kSlack) continue;
        TabData mark;
        mark.mPosition =
            static_cast<float>(std::clamp(gem.mTick, from, to) - from) / static_cast<float>(to - from);
        mark.mColumn = 0.5f;
        if (beat.HasTwoTabColumns()) {
            mark.mColumn = mark.mPosition < 0.5f ? 0 : 1;
            mark.mPosition = 2 * mark.mPosition - mark.mColumn;
        }
        if (gem.HasSlot(0)) {
            mark.mKick = true;
            mMarks.push_back(mark);
            mark.mKick = false;
        }
        for (mark.mLane = 0; mark.mLane < kLanes; ++mark.mLane)
            if (gem.HasSlot(mark.mLane + 1)) mMarks.push_back(mark);
    }
}

// ---- Drawing

static void SetFrame(RndAnimatable* animation, float frame) {
    if (animation) animation->SetFrame(frame, 1);
}
static void Draw(RndDrawable* object) {
    if (object) object->Draw();
}
static void Show(RndDrawable* object, bool showing) {
    if (object) object->SetShowing(showing);
}

void DrumTablature::SetLefty(bool lefty) { SetFrame(mCrash, lefty ? 0 : 1); }

void DrumTablature::RenderTabData(bool lefty, bool twoColumns) {
    if (!mKick) return;
    DrawColumns(twoColumns);
    DrawMarks(lefty);
    DrawNumbers(twoColumns);
}

static constexpr float kColumns[] = {0, 1}, kOnlyColumn = 0.5f;

void DrumTablature::DrawColumns(bool twoColumns) {
    Show(mColumn, true);
    for (const float column : kColumns) {
        SetFrame(mShift, twoColumns ? column : kOnlyColumn);
        ::Draw(mColumn);
        if (!twoColumns) break;
    }
    Show(mColumn, false);
}

void DrumTablature::DrawMarks(bool lefty) {
    for (const bool kick : {true, false}) {
        RndGroup* const group = kick ? mKick : mNote;
        Show(group, true);
        for (const TabData& mark : mMarks) {
            if (mark.mKick != kick) continue;
            SetFrame(kick ? mKickTime : mNoteTime, mark.mPosition);
            SetFrame(mShift, mark.mColumn);
            if (!kick) {
                const int lane = lefty ? kLanes - 1 - mark.mLane : mark.mLane;
                SetFrame(mColor, static_cast<float>(lane));
                SetFrame(mLane, static_cast<float>(lane));
                SetFrame(mInfo, 0);
            }
            ::Draw(group);
        }
        Show(group, false);
    }
}

// Each half of a column has a number where it is a measure; otherwise the first tells where to begin.
void DrumTablature::DrawNumbers(bool twoColumns) {
    const int halves = twoColumns ? 4 : 2;
    for (int i = 0; i < (mMeasures == halves ? halves : 1); ++i) {
        const bool second = i >= 2;
        SetFrame(mShift, twoColumns ? kColumns[second] : kOnlyColumn);
        Show(mNumbers[i], true);
        ::Draw(mNumbers[i]);
    }
    for (const ObjPtr<UILabel>& number : mNumbers) Show(number, false);
}
