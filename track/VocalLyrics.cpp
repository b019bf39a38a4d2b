#include "track/VocalLyrics.h"

#include "beatmatch/TimeConversion.h"
#include "core/DataArray.h"
#include "core/Interp.h"
#include "game/SongDB.h"

#include <algorithm>
#include <cmath>

namespace {

float StartOf(const VocalPhrase& phrase) { return TickToMs(phrase.mTick); }
float EndOf(const VocalPhrase& phrase) { return TickToMs(phrase.EndTick()); }

RndTransformable* Scroller(const VocalView& view, bool lead) {
    return view.scene.Find<RndTransformable>(view.scrolling ? "scroller.trans"
                                             : lead         ? "lead_lyric_scroller.trans"
                                                            : "harmony_lyric_scroller.trans");
}

void MoveScroller(VocalTrackScene& scene, bool lead, float x) {
    auto* const scroller =
        scene.Find<RndTransformable>(lead ? "lead_lyric_scroller.trans" : "harmony_lyric_scroller.trans");
    if (!scroller) return;
    const Vector3& place = scroller->LocalXfm().v;
    scroller->SetLocalPos({x, place.y, place.z});
}

} // namespace

void VocalLyrics::ReadTimingData(const DataArray& config) {
    const DataArray& fixed = *config.FindArray("static_vocal_parameters");
    mOverlapMs = config.FindFloat("lyric_overlap_ms");
    mDeploySize = fixed.FindFloat("static_deploy_x_size");
    mDeployBuffer = fixed.FindFloat("static_deploy_buffer_x");
    mMargin = fixed.FindFloat("static_phrase_margin_x");
    const DataArray& shift = *fixed.FindArray("lyric_shift_ms");
    mShiftMs = shift.Float(1);
    mFastShiftMs = shift.Float(2);
    mAnticipationMs = fixed.FindFloat("lyric_shift_anticipation_ms");
    mMinHighlightMs = fixed.FindFloat("min_lyric_highlight_ms");
    mPhraseHighlightMs = fixed.FindFloat("phrase_highlight_ms");
}

void VocalLyrics::ClearLyrics(VocalTrackScene* scene) {
    for (Line& line : mLines) {
        line = Line();
        line.mEndX = line.mScrollerX = mMargin;
        if (scene) MoveScroller(*scene, &line == &mLines[0], mMargin);
    }
    std::fill_n(mNotes, kParts, 0);
}

// ---- On the track

void VocalLyrics::PollLyricAnimations(VocalTrackScene& scene, float songMs, bool scrolling, bool recycle) {
    for (Line& line : mLines) {
        auto& plates = line.mPlates;
        const auto isGone = [&](const LyricPlate& plate) {
            return (scrolling && plate.CurrentEndX() < scene.mTrackLeft) || plate.RecycleTime() < songMs;
        };
        while (recycle && !plates.empty() && !plates.front()->Empty() && isGone(*plates.front())) {
            plates.front()->Reset();
            std::rotate(plates.begin(), plates.begin() + 1, plates.end());
        }
        for (const auto& plate : plates) {
            if (plate->Empty()) break;
            if (plate->CurrentStartX() >= scene.mTrackRight) continue;
            const bool almostConsumed = !scrolling && plate->CurrentEndX() - scene.mNowBar < 2 * mMargin;
            plate->Poll(songMs, almostConsumed);
        }
    }
}

void VocalLyrics::FollowShifts(const VocalView& view, bool lead) {
    Line& line = mLines[!lead];
    const auto duration = [this](const LyricShift& shift) { return shift.mFast ? mFastShiftMs : mShiftMs; };
    for (; !line.mShifts.empty() && line.mShifts.front().mMs < view.songMs - duration(line.mShifts.front());
         line.mShifts.pop_front()) {
        line.mScrollerX = line.mShifts.front().mX;
        MoveScroller(view.scene, lead, line.mScrollerX);
    }
    if (line.mShifts.empty() || line.mShifts.front().mMs >= view.songMs) return;
    const LyricShift& shift = line.mShifts.front();
    const float done = std::clamp((view.songMs - shift.mMs) / duration(shift), 0.0f, 1.0f);
    MoveScroller(view.scene, lead, Interp(line.mScrollerX, shift.mX, done));
}

void VocalLyrics::UpdateLyricZ(const VocalView& view) {
    bool changed[2] = {};
    view.scene.RecalculateLyricZ(&changed[0], &changed[1]);
    for (int i = 0; i < 2; ++i) {
        const VocalTrackScene::LyricZ& z = i == 0 ? view.scene.mLeadLyricZ : view.scene.mHarmonyLyricZ;
        if (!changed[i]) continue;
        for (const auto& plate : mLines[i].mPlates)
            if (plate->IsSetUp()) plate->MoveTo(z.mSung, z.mSpoken);
    }
}

// ---- Layout

void VocalLyrics::Layout(const VocalView& view) {
    if (!view.scrolling) {
        FollowShifts(view, true);
        FollowShifts(view, false);
    }
    UpdateLyricZ(view);
    // The second harmony goes along with the first one, unless one part is shown alone.
    const int isolated = view.Isolated();
    for (int part = 0; part < std::min(view.player.NumVocalParts(), kParts); ++part)
        if (part == isolated || (isolated == -1 && part != 2)) LayoutPart(view, part);
}

void VocalLyrics::LayoutPart(const VocalView& view, int part) {
    const bool lead = part == 0;
    const VocalNoteList* const list = VocalView::Notes(part);
    const bool shown = lead ? view.scene.mLeadLyrics : view.scene.mHarmonyLyrics;
    if ((list != nullptr) != shown) view.scene.Reset();
    if (!list || !shown) return;

    const VocalNoteList* const timing = part == 2 ? VocalView::Notes(1) : list;
    const VocalNoteList* const merged = part == 1 && view.Isolated() == -1 ? VocalView::Notes(2) : nullptr;
    Line& line = mLines[!lead];
    const Lyric* const last = GetLastLyric(line);
    if (last) line.mEndX = last->EndPos();
    Job job{view,
            line,
            lead,
            {&list->Notes(), mNotes[part]},
            {merged ? &merged->Notes() : nullptr, mNotes[2]},
            timing->LyricPhrases(),
            list->FreestyleSections(),
            line.mEndX,
            line.mDeploy};
    FillPlates(job);
    SetUpPlates(job);
    if (view.scrolling && !view.practice) BuildScrollingDeployZones(job);
}

const Lyric* VocalLyrics::GetLastLyric(const Line& line) {
    const Lyric* last = nullptr;
    for (const auto& plate : line.mPlates) {
        if (plate->Empty()) break;
        last = plate->LatestLyric();
    }
    return last;
}

const Lyric* VocalLyrics::GetLastBakedLyric(const Line& line) {
    const Lyric* last = nullptr;
    for (const auto& plate : line.mPlates) {
        if (!plate->IsSetUp()) break;
        last = plate->LatestLyric();
    }
    return last;
}

// ---- Phrases become plates

void VocalLyrics::FillPlates(Job& job) {
    for (; job.line.mPhrase < static_cast<int>(job.phrases.size()); ++job.line.mPhrase) {
        const VocalPhrase& phrase = job.phrases[job.line.mPhrase];
        if (IsTooEarly(job, phrase)) return;
        if (IsOver(job, phrase)) {
            SkipPhrase(job, LastNoteMs(job));
            continue;
        }
        LyricPlate& plate = GetNextLyricPlate(job);
        if (!job.view.scrolling) plate.SetRecycleTime(StartOf(phrase));
        FillPlate(job, plate, LastNoteMs(job));
        if (!job.view.scrolling && plate.LatestLyric()) plate.LatestLyric()->SetChunkEnd(true);
    }
}

// Up to when notes belong to the line's next phrase. One on the border between two begins the second.
float VocalLyrics::LastNoteMs(const Job& job) {
    const size_t phrase = job.line.mPhrase;
    const float end = EndOf(job.phrases[phrase]);
    return phrase + 1 < job.phrases.size() ? std::min(end, TickToMs(job.phrases[phrase + 1].mTick - 1)) : end;
}

// A static line takes phrases as long as there is room, or when their time has come.
bool VocalLyrics::IsTooEarly(const Job& job, const VocalPhrase& phrase) const {
    constexpr float kSlackMs = 100;
    const VocalView& view = job.view;
    const float start = StartOf(phrase);
    if (start > view.section.end - kSlackMs) return true;
    if (view.scrolling) return start > view.endMs;
    const float visible = view.scene.mTrackRight - view.scene.mNowBar - job.line.mScrollerX;
    return job.estimatedEnd > visible && start - mPhraseHighlightMs > view.songMs;
}

bool VocalLyrics::IsOver(const Job& job, const VocalPhrase& phrase) const {
    const VocalView& view = job.view;
    const float end = EndOf(phrase);
    if (end < (view.scrolling ? view.pastMs : view.songMs)) return true;
    if (!view.practice) return false;
    const auto reachesSection = [&](const Source& source) {
        if (!source.mNotes) return false;
        return std::any_of(
            source.mNotes->begin() + source.mNext, source.mNotes->end(),
            [&](const VocalNote& note) { return note.mMs <= end && note.EndMs() > view.section.start; });
    };
    return end <= view.section.start || !(reachesSection(job.notes) || reachesSection(job.merged));
}

void VocalLyrics::SkipPhrase(Job& job, float endMs) {
    while (job.notes.Begins(endMs)) ++job.notes.mNext;
    while (job.merged.Begins(endMs)) ++job.merged.mNext;
    int& deploy = job.line.mDeploy;
    while (deploy < static_cast<int>(job.deploys.size()) && job.deploys[deploy].second < endMs) ++deploy;
    job.deploy = std::max(job.deploy, deploy);
}

LyricPlate& VocalLyrics::GetNextLyricPlate(Job& job) {
    auto& plates = job.line.mPlates;
    auto next = std::find_if(plates.begin(), plates.end(), [](const auto& plate) { return plate->Empty(); });
    VocalTrackScene& scene = job.view.scene;
    if (next == plates.end()) {
        plates.push_back(std::make_unique<LyricPlate>(*scene.LyricText(job.lead, false),
                                                      *scene.LyricText(job.lead, true)));
        next = plates.end() - 1;
    }
    (*next)->HookUpParents(scene.Find<RndGroup>(job.lead ? "lyrics.grp" : "lyrics_harmony.grp"),
                           Scroller(job.view, job.lead));
    return **next;
}

// The words of both harmonies in the order of time.
void VocalLyrics::FillPlate(Job& job, LyricPlate& plate, float endMs) {
    while (job.notes.Begins(endMs) || job.merged.Begins(endMs)) {
        const bool mergedFirst = job.merged.Begins(endMs) &&
                                 !(job.notes.Begins(endMs) && job.notes.Note().mMs <= job.merged.Note().mMs);
        if (mergedFirst)
            TakeMerged(job, plate);
        else
            TakeNote(job, plate);
    }
}

// Most harmonies share their words: those are shown once.
void VocalLyrics::TakeMerged(Job& job, LyricPlate& plate) {
    const VocalNote& note = job.merged.Note();
    const Lyric* const previous = plate.LatestLyric();
    const bool doubled = (!job.notes.Done() && IdenticalLyric(note, job.notes.Note())) ||
                         (previous && IdenticalLyric(note, *previous->mNote));
    Lyric lyric;
    if (!note.mContinuation && note.mShowLyric && !doubled && CreateLyric(job.view, job.merged, lyric))
        AddLyric(job, plate, lyric);
    ++job.merged.mNext;
}

void VocalLyrics::TakeNote(Job& job, LyricPlate& plate) {
    const VocalNote& note = job.notes.Note();
    const bool shown = !note.mContinuation && (!job.merged.mNotes || note.mShowLyric);
    Lyric lyric;
    if (CreateLyric(job.view, job.notes, lyric) && shown) AddLyric(job, plate, lyric);
    ++job.notes.mNext;
}

bool VocalLyrics::IdenticalLyric(const VocalNote& a, const VocalNote& b) const {
    return std::fabs(a.mMs - b.mMs) < mOverlapMs;
}

// One syllable with all the notes that it is sung on; the source stands at the last of them then.
bool VocalLyrics::CreateLyric(const VocalView& view, Source& source, Lyric& lyric) const {
    const VocalNote& note = source.Note();
    const bool sungHere = view.IsSungHere(note);
    lyric.mNote = &note;
    lyric.mText = UpdateSyllableText(note.mLyric, !view.scrolling, lyric.mWordEnd);
    lyric.mStart = note.mMs;
    lyric.mEnd = note.EndMs();
    const auto count = static_cast<int>(source.mNotes->size());
    while (source.mNext + 1 < count && (*source.mNotes)[source.mNext + 1].mContinuation) {
        ++source.mNext;
        lyric.mEnd = std::max(lyric.mEnd, source.Note().EndMs());
    }
    return sungHere;
}

// Freestyle sections before a word part it from the one before, and take room in a static line.
void VocalLyrics::CheckDeploySections(Job& job, Lyric& lyric, Lyric* previous) const {
    for (; job.deploy < static_cast<int>(job.deploys.size()) && job.deploys[job.deploy].first < lyric.mStart;
         ++job.deploy) {
        lyric.SetAfterDeploy(job.deploy);
        if (job.view.scrolling) continue;
        job.estimatedEnd += mDeploySize;
        if (previous) previous->SetChunkEnd(true);
    }
}

void VocalLyrics::AddLyric(Job& job, LyricPlate& plate, Lyric& lyric) {
    CheckDeploySections(job, lyric, plate.LatestLyric());
    if (!job.view.scrolling) job.estimatedEnd += plate.EstimateLyricWidth(lyric);
    plate.AddLyric(lyric);
}

// ---- Plates get their looks and places

LyricPlate::Colors VocalLyrics::GetColors(const Job& job, bool energy) const {
    const int key = (job.view.scrolling ? 0 : kLyricStatic) + (job.lead ? kLyricLead : 0);
    LyricPlate::Colors colors;
    for (int state = kLyricPreview; state <= kLyricPast; ++state) {
        colors[state] = job.view.scene.GetLyricColor(key + state + (energy ? kLyricOverdrive : 0));
        colors[state].a = job.view.scene.GetLyricAlpha(key + state);
    }
    return colors;
}

void VocalLyrics::SetUpPlates(Job& job) {
    const Lyric* previous = GetLastBakedLyric(job.line);
    for (const auto& plate : job.line.mPlates) {
        if (plate->Empty()) break;
        if (plate->IsSetUp()) continue;
        if (!job.view.scrolling) plate->UpdateStaticTiming(mPhraseHighlightMs);
        const bool energy = job.view.InCommonPhrase(plate->GetBeginMs());
        plate->SetUp(GetColors(job, energy), GetColors(job, false));
        if (job.view.scrolling)
            PlaceScrolling(job, *plate);
        else
            PlaceStatic(job, *plate, previous);
        previous = plate->LatestLyric();
    }
    const bool allLaidOut = job.line.mPhrase >= static_cast<int>(job.phrases.size());
    if (!job.view.scrolling && allLaidOut) PlaceLastDeploys(job, previous);
}

void VocalLyrics::PlaceScrolling(Job& job, LyricPlate& plate) {
    const VocalTrackScene::LyricZ& z = job.lead ? job.view.scene.mLeadLyricZ : job.view.scene.mHarmonyLyricZ;
    float& endX = job.line.mEndX;
    for (Lyric& lyric : plate.Lyrics()) {
        lyric.mX = std::max(job.view.X(TickToMs(lyric.StartTick())), endX);
        lyric.mZ = lyric.PitchNote() ? z.mSung : z.mSpoken;
        plate.BakeLyric(lyric);
        endX = lyric.EndPos();
    }
}

void VocalLyrics::PlaceStatic(Job& job, LyricPlate& plate, const Lyric* previous) {
    const VocalTrackScene::LyricZ& z = job.lead ? job.view.scene.mLeadLyricZ : job.view.scene.mHarmonyLyricZ;
    float& endX = job.line.mEndX;
    for (Lyric& lyric : plate.Lyrics()) {
        lyric.mX = endX;
        lyric.mZ = lyric.PitchNote() ? z.mSung : z.mSpoken;
        if (lyric.mAfterDeploy < job.line.mDeploy) lyric.SetAfterDeploy(-1); // the section is gone
        if (lyric.mAfterDeploy != -1) {
            const bool lineIsEmpty = endX < mMargin + 0.01f;
            const int sections = lyric.mAfterDeploy - job.line.mDeploy;
            lyric.mX += (lineIsEmpty ? 0 : mMargin) + mDeploySize + sections * (mDeploySize + mDeployBuffer);
        }
        plate.BakeLyric(lyric);
        endX = lyric.EndPos();
        if (previous && previous->mChunkEnd) ShiftAfter(job, *previous, lyric);
        PlaceDeploysBefore(job, lyric);
        previous = &lyric;
    }
}

// The end of a sung chunk goes to the left margin, early enough to read on, but not before its last word
// could be read itself.
void VocalLyrics::ShiftAfter(Job& job, const Lyric& chunkEnd, const Lyric& next) {
    const float wanted = std::min(chunkEnd.mEnd, next.mStart - mShiftMs - mAnticipationMs);
    const float ms = std::max(wanted, std::min(chunkEnd.mStart + mMinHighlightMs, chunkEnd.mEnd));
    const bool fast = next.mStart - ms - mShiftMs < mAnticipationMs;
    job.line.mShifts.push_back({ms, mMargin - chunkEnd.EndPos(), fast});
}

// Strips for the freestyle sections before a word. When one is over, the line goes on to the next, or to the
// word.
void VocalLyrics::PlaceDeploysBefore(Job& job, const Lyric& lyric) {
    for (int& section = job.line.mDeploy; section <= lyric.mAfterDeploy; ++section) {
        const int left = lyric.mAfterDeploy - section;
        const float back = left * (mDeploySize + mDeployBuffer);
        const float startX = lyric.mX - mDeploySize - mMargin - back, endX = lyric.mX - 2 * mMargin - back;
        const float overMs = job.deploys[section].second;
        if (left > 0)
            job.line.mShifts.push_back(
                {std::max(overMs + mShiftMs, job.deploys[section + 1].first), -endX - mDeployBuffer});
        else
            job.line.mShifts.push_back({overMs, -endX});
        BuildStaticDeploy(job, section, startX, endX);
    }
}

// Those after the last word.
void VocalLyrics::PlaceLastDeploys(Job& job, const Lyric* previous) {
    const int count = static_cast<int>(job.deploys.size());
    int& section = job.line.mDeploy;
    float& endX = job.line.mEndX;
    if (section < count && previous)
        job.line.mShifts.push_back({previous->mEnd, -endX - mDeployBuffer + mMargin});
    for (; section < count; ++section) {
        const float startX = endX + mDeployBuffer, overMs = job.deploys[section].second;
        endX = startX + mDeploySize - mMargin;
        job.line.mShifts.push_back({overMs, -endX});
        if (section + 1 < count)
            job.line.mShifts.push_back({std::max(overMs + mShiftMs, job.deploys[section + 1].first),
                                        -endX - mDeployBuffer + mMargin});
        BuildStaticDeploy(job, section, startX, endX);
    }
}

void VocalLyrics::BuildStaticDeploy(Job& job, int section, float startX, float endX) {
    auto* const group =
        job.view.scene.Find<RndGroup>(job.lead ? "lead_lyric_scroll.grp" : "harmony_lyric_scroll.grp");
    mTubes.BuildDeploy(job.view.scene, {job.lead, startX, endX, group}, job.deploys[section]);
}

// At their own time, but not over the words before them.
void VocalLyrics::BuildScrollingDeployZones(Job& job) {
    const VocalView& view = job.view;
    auto* const group = view.scene.Find<RndGroup>("pitch_scroll.grp");
    int& section = job.line.mDeploy;
    for (; section < static_cast<int>(job.deploys.size()) && job.deploys[section].first < view.endMs;
         ++section) {
        const auto& [start, end] = job.deploys[section];
        if (end <= view.pastMs) continue;
        float wordsEnd = view.X(start) - mDeployBuffer;
        for (const auto& plate : job.line.mPlates) {
            if (plate->GetBeginMs() > end) break;
            const float x = plate->GetLastLyricXBeforeMS(start);
            if (x != 0) wordsEnd = std::max(wordsEnd, x);
        }
        mTubes.BuildDeploy(view.scene, {job.lead, wordsEnd + mDeployBuffer, view.X(end), group});
    }
}
