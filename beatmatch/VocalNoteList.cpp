#include "beatmatch/VocalNoteList.h"

#include "beatmatch/ChartReport.h"
#include "beatmatch/MeasureMap.h"
#include "beatmatch/SongData.h"
#include "core/Config.h"
#include "core/DataArray.h"
#include "core/MemMgr.h"
#include "core/TempoMap.h"

#include <algorithm>
#include <bit>

namespace {

constexpr int kLongGap = 4 * kTicksPerBeat; // after which a tambourine phrase does not reach back
constexpr int kPhraseLead = 640;            // how long before its notes a phrase begins
constexpr float kSongEnd = VocalPhrase::kNoPitch;

float gFreestyleMinDuration = 1500; // milliseconds, as is the distance kept from sung notes
float gFreestylePad = 250;

void Widen(float& low, float& high, const VocalNote& note) {
    low = std::min({low, static_cast<float>(note.mStartPitch), static_cast<float>(note.mEndPitch)});
    high = std::max({high, static_cast<float>(note.mStartPitch), static_cast<float>(note.mEndPitch)});
}

// The first phrase that ends after the tick.
auto PhraseEndingAfter(const std::vector<VocalPhrase>& phrases, int tick) {
    return std::upper_bound(phrases.begin(), phrases.end(), tick,
                            [](int t, const VocalPhrase& phrase) { return t < phrase.EndTick(); });
}

auto NoteStartingAfter(const std::vector<VocalNote>& notes, float ms) {
    return std::upper_bound(notes.begin(), notes.end(), ms,
                            [](float t, const VocalNote& note) { return t < note.mMs; });
}

} // namespace

VocalNoteList::VocalNoteList(const SongData* songData) : mSongData(songData) {
    const DataArray* config = SystemConfig("scoring", "vocals");
    if (!config) return;
    config->FindData("freestyle_min_duration", gFreestyleMinDuration);
    config->FindData("freestyle_pad", gFreestylePad);
}

String VocalNoteList::Tick(int tick) const { return TickFormat(tick, *mSongData->GetMeasureMap()); }

void VocalNoteList::AddNote(const VocalNote& note) {
    if (!mNotes.empty() && mNotes.back().mTick == note.mTick)
        return ReportChart("%s (%s): double note-on at %s", mSongName.c_str(), mTrackName.Str(),
                           Tick(note.mTick).c_str());
    MemDoTempAllocations temporary;
    mNotes.push_back(note);
}

// Both players' markers may open one phrase together.
void VocalNoteList::StartPlayerPhrase(int tick, int slot) {
    if (mPhrases.empty() || mPhrases.back().mDurationTicks != -1) {
        mPhrases.emplace_back().mTick = tick;
    } else if (tick - mPhrases.back().mTick > kTicksPerBeat) {
        ReportChart("%s (%s): confused by vocal phrase overlap around tick %s", mSongName.c_str(),
                    mTrackName.Str(), Tick(tick).c_str());
    }
    mPhrases.back().mPlayers |= 1 << slot;
}

void VocalNoteList::EndPlayerPhrase(int tick, int /*slot*/) {
    if (mPhrases.empty()) return;
    VocalPhrase& phrase = mPhrases.back();
    const bool closedLongAgo = phrase.mDurationTicks != -1 && tick - phrase.EndTick() > kTicksPerBeat;
    phrase.mDurationTicks = tick - phrase.mTick;
    if (closedLongAgo || phrase.mDurationTicks < kTicksPerBeat)
        ReportChart("%s (%s): confused by vocal phrase overlap around tick %s", mSongName.c_str(),
                    mTrackName.Str(), Tick(tick).c_str());
}

void VocalNoteList::AddLyricShift(float ms) {
    const auto next = NoteStartingAfter(mNotes, ms);
    if (next == mNotes.begin())
        return ReportChart("%s: Added lyric shift before lyrics at time %f", mSongName.c_str(), ms);
    mNotes[next - mNotes.begin() - 1].mLyricShift = true;
}

void VocalNoteList::NotesDone(const TempoMap& tempoMap, bool main) {
    if (mPhrases.empty()) {
        if (!mNotes.empty())
            ReportChart("%s (%s): no vocal phrases found!\n", mSongName.c_str(), mTrackName.Str());
        return;
    }
    VocalPhrase& last = mPhrases.back();
    if (last.mDurationTicks == -1) // the chart never closed it
        last.mDurationTicks = mNotes.empty() ? 0 : std::max(0, mNotes.back().EndTick() - last.mTick);
    ShareUndividedPhrases();
    if (main) {
        VocalPhrase lead;
        const int first = mPhrases.front().mTick;
        lead.mTick = 0;
        lead.mDurationTicks = first > kPhraseLead ? first - kPhraseLead : first;
        mPhrases.insert(mPhrases.begin(), lead);
    }
    int note = 0;
    for (VocalPhrase& phrase : mPhrases) {
        note = TakeNotes(phrase, note, main);
        if (main) AddLyricPhrases(phrase);
    }
    SharePitchRange();
    if (note < static_cast<int>(mNotes.size())) {
        ReportChart("%s (%s): vocal notes past end of last phrase are being discarded", mSongName.c_str(),
                    mTrackName.Str());
        mNotes.resize(note);
    }
    PlaceTambourineGems();
    if (main) DeterminePhraseTimes(tempoMap);
    AssignPhrases();
    mNotes = std::vector<VocalNote>(mNotes);
    DetermineFreestyleSections();
}

// Gives the phrase its notes, from firstNote on; answers the first note of the next phrase. Notes in front of
// a phrase join it, and the main part's phrase grows to hold them.
int VocalNoteList::TakeNotes(VocalPhrase& phrase, int firstNote, bool main) {
    phrase.mSinging = false;
    phrase.mFirstNote = phrase.mEndNote = firstNote;
    for (; phrase.mEndNote < static_cast<int>(mNotes.size()); ++phrase.mEndNote) {
        const VocalNote& note = mNotes[phrase.mEndNote];
        if (note.mTick >= phrase.EndTick()) break;
        if (note.mTick < phrase.mTick && main) {
            ReportChart("%s (%s): vocal note at tick %s is outside any phrases", mSongName.c_str(),
                        mTrackName.Str(), Tick(note.mTick).c_str());
            phrase.mDurationTicks += phrase.mTick - note.mTick;
            phrase.mTick = note.mTick;
        } else if (note.mTick < phrase.mTick) {
            ReportChart("%s (%s): vocal note [%d-%d] at tick %s is outside any phrases", mSongName.c_str(),
                        mTrackName.Str(), note.mStartPitch, note.mEndPitch, Tick(note.mTick).c_str());
        } else if (main && note.EndTick() > phrase.EndTick()) {
            ReportChart("%s (%s): vocal note at tick %s extends beyond phrase", mSongName.c_str(),
                        mTrackName.Str(), Tick(note.mTick).c_str());
        }
        if (note.mUnpitched) continue;
        phrase.mSinging = true;
        Widen(phrase.mLowPitch, phrase.mHighPitch, note);
    }
    return phrase.mEndNote;
}

// A phrase is one line of lyrics, or several where its notes carry a lyric shift.
void VocalNoteList::AddLyricPhrases(const VocalPhrase& phrase) {
    mLyricPhrases.push_back(phrase);
    for (int i = phrase.mFirstNote; i < phrase.mEndNote; ++i) {
        if (!mNotes[i].mLyricShift) continue;
        VocalPhrase& line = mLyricPhrases.back();
        VocalPhrase next;
        next.mTick = mNotes[i].EndTick();
        next.mDurationTicks = line.EndTick() - next.mTick;
        line.mDurationTicks = next.mTick - line.mTick;
        mLyricPhrases.push_back(next);
    }
}

void VocalNoteList::SharePitchRange() {
    VocalPhrase range;
    for (const VocalPhrase& phrase : mPhrases) {
        range.mLowPitch = std::min(range.mLowPitch, phrase.mLowPitch);
        range.mHighPitch = std::max(range.mHighPitch, phrase.mHighPitch);
    }
    for (VocalPhrase& phrase : mPhrases) {
        phrase.mLowPitch = range.mLowPitch;
        phrase.mHighPitch = range.mHighPitch;
    }
}

// Tambourine gems live in phrases without singing; others are dropped.
void VocalNoteList::PlaceTambourineGems() {
    auto phrase = mPhrases.begin();
    const auto misplaced = [&](int tick) {
        while (phrase != mPhrases.end() && phrase->EndTick() <= tick) ++phrase;
        if (phrase != mPhrases.end() && phrase->mTick <= tick && !phrase->mSinging) {
            phrase->mTambourine = true;
            return false;
        }
        ReportChart(
            "NOTIFY: %s (%s): tambourine gem at tick %s not in phrase or in singing phrase; discarding\n",
            mTrackName.Str(), mSongName.c_str(), Tick(tick).c_str());
        return true;
    };
    std::vector<int> kept;
    for (int tick : mTambourineGems)
        if (!misplaced(tick)) kept.push_back(tick);
    mTambourineGems = std::move(kept);
}

// Every phrase begins where the one before it ends; only before a tambourine phrase does a long gap get a
// phrase of its own.
void VocalNoteList::DeterminePhraseTimes(const TempoMap& tempoMap) {
    int previousEnd = 0;
    for (size_t i = 0; i < mPhrases.size(); ++i) {
        const int gap = mPhrases[i].mTick - previousEnd;
        if (i > 0 && mPhrases[i].mTambourine && gap > kLongGap) {
            VocalPhrase filler;
            filler.mTick = previousEnd;
            filler.mDurationTicks = gap - kPhraseLead;
            filler.mFirstNote = filler.mEndNote = mPhrases[i].mFirstNote;
            filler.mTambourine = mPhrases[i - 1].mTambourine;
            mPhrases.insert(mPhrases.begin() + i, filler);
        }
        VocalPhrase& phrase = mPhrases[i];
        phrase.mDurationTicks += phrase.mTick - previousEnd;
        phrase.mTick = previousEnd;
        previousEnd = phrase.EndTick();
        phrase.mMs = tempoMap.TickToTime(static_cast<float>(phrase.mTick));
        phrase.mDurationMs = tempoMap.TickToTime(static_cast<float>(previousEnd)) - phrase.mMs;
    }
}

// Many charts mark every phrase for the first singer, and none for a second: then singers don't take turns.
void VocalNoteList::ShareUndividedPhrases() {
    constexpr uint8_t kEverybody = 0xFF;
    uint8_t players = 0;
    for (const VocalPhrase& phrase : mPhrases) players |= phrase.mPlayers;
    if (std::has_single_bit(players))
        for (VocalPhrase& phrase : mPhrases) phrase.mPlayers = kEverybody;
}

void VocalNoteList::AssignPhrases() {
    for (size_t i = 0; i < mPhrases.size(); ++i) {
        for (int note = mPhrases[i].mFirstNote; note < mPhrases[i].mEndNote; ++note) {
            mNotes[note].mPhrase = static_cast<int>(i);
            mNotes[note].mPlayers = mPhrases[i].mPlayers;
        }
    }
}

void VocalNoteList::DetermineFreestyleSections() {
    const float minGap = 2 * gFreestylePad + gFreestyleMinDuration;
    float previousEnd = 0;
    mFreestyleSections.clear();
    for (const VocalNote& note : mNotes) {
        if (note.mMs - previousEnd > minGap)
            mFreestyleSections.emplace_back(previousEnd + gFreestylePad, note.mMs - gFreestylePad);
        previousEnd = note.EndMs();
    }
    mFreestyleSections.emplace_back(previousEnd + gFreestylePad, kSongEnd);
}

void VocalNoteList::GenerateLegalFreestyleSections(TimeSpans& out) const {
    float previousEnd = 0;
    for (const VocalNote& note : mNotes) {
        if (!note.mUnpitched) continue;
        const float end = note.mMs - gFreestylePad;
        if (end > previousEnd) out.emplace_back(previousEnd, end);
        previousEnd = note.EndMs() + gFreestylePad;
    }
    out.emplace_back(previousEnd, kSongEnd);
}

void VocalNoteList::RemoveInvalidFreestyleSections() {
    std::erase_if(mFreestyleSections,
                  [](const auto& section) { return section.second - section.first < gFreestyleMinDuration; });
}

void VocalNoteList::CapLastFreestyleSection(float ms) {
    while (!mFreestyleSections.empty() && mFreestyleSections.back().first >= ms)
        mFreestyleSections.pop_back();
    if (!mFreestyleSections.empty())
        mFreestyleSections.back().second = std::min(mFreestyleSections.back().second, ms);
}

const VocalNote* VocalNoteList::NoteAt(float ms) const {
    const auto next = NoteStartingAfter(mNotes, ms);
    if (next == mNotes.begin()) return nullptr;
    const VocalNote& note = *(next - 1);
    return ms <= note.EndMs() ? &note : nullptr;
}

const VocalNote* VocalNoteList::NextNote(float ms) const {
    if (const VocalNote* note = NoteAt(ms)) return note;
    const auto next = NoteStartingAfter(mNotes, ms);
    return next == mNotes.end() ? nullptr : &*next;
}

float VocalNoteList::PitchAt(float ms) const {
    const VocalNote* note = NoteAt(ms);
    if (!note) return 0;
    const float f = note->mDurationMs > 0 ? std::max(0.0f, ms - note->mMs) / note->mDurationMs : 0;
    return f * note->mEndPitch + (1 - f) * note->mStartPitch;
}

int VocalNoteList::HasNoteInRange(int startTick, int endTick) const {
    for (const VocalNote& note : mNotes)
        if (!note.mUnpitched && note.mTick <= endTick && note.EndTick() >= startTick) return note.mTick;
    return -1;
}

void VocalNoteList::UpdatePitchRangeTickDelimited(int startTick, int endTick, float& low, float& high) const {
    for (const VocalNote& note : mNotes) {
        const bool inside = note.mTick >= startTick && (endTick < 0 || note.mTick <= endTick);
        if (inside && !note.mUnpitched) Widen(low, high, note);
    }
}

void VocalNoteList::GetPracticePhrases(std::vector<VocalPhrase>& out, int startTick, int endTick) const {
    for (const VocalPhrase& phrase : mPhrases)
        if (phrase.mTick < endTick && phrase.EndTick() > startTick) out.push_back(phrase);
}

int VocalNoteList::GetNumPracticePhrases(const std::vector<VocalPhrase>& phrases) const {
    return static_cast<int>(std::count_if(phrases.begin(), phrases.end(), [this](const VocalPhrase& phrase) {
        return HasNoteInRange(phrase.mTick, phrase.EndTick()) != -1;
    }));
}

void VocalNoteList::GetPlayerTambourineGems(int slot, std::vector<int>& out) const {
    out.clear();
    for (int tick : mTambourineGems) {
        const auto phrase = PhraseEndingAfter(mPhrases, tick);
        if (phrase != mPhrases.end() && phrase->PlayableBy(slot)) out.push_back(tick);
    }
}
