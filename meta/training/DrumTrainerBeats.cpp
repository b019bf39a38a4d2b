#include "meta/training/DrumTrainerBeats.h"

#include "beatmatch/DataEventList.h"
#include "beatmatch/TimeConversion.h"
#include "core/Debug.h"
#include "core/MakeString.h"
#include "game/SongDB.h"

#include <algorithm>
#include <cmath>

void BeatData::Finalize() {
    for (int* const tick : {&mFillStart, &mFillEnd})
        if (*tick > 0) *tick -= mStartTick;
}

bool BeatData::HasTwoTabColumns() const {
    constexpr int kLongestColumn = 5760; // three measures of four
    return Length() > kLongestColumn;
}

namespace {

class BeatReader {
public:
    std::vector<BeatData> Read(const DataEventList& events) {
        for (int i = 0; i < events.Size(); ++i)
            if (const DataArray* const message = events.Event(i)->Msg())
                Take(*message, static_cast<int>(std::lround(BeatToTick(events.Event(i)->mStart))));
        return std::move(mBeats);
    }

private:
    // A message: a spare node, the event's name, then its arguments.
    void Take(const DataArray& message, int tick) {
        const Symbol event = message.Sym(1);
        const auto has = [&](int count) { return message.Size() >= 2 + count; };
        if (event == "start_drum_trainer_beat" && has(1)) {
            mBeat.mName = message.ForceSym(2);
            mBeat.mStartTick = tick;
        } else if (event == "end_drum_trainer_beat") {
            mBeat.mEndTick = tick;
            if (mBeat.mFillStart < 0 || mBeat.mFillEnd >= 1) Complete();
        } else if (event == "start_drum_trainer_fill") {
            mBeat.mFillStart = tick;
        } else if (event == "end_drum_trainer_fill") {
            mBeat.mFillEnd = tick;
            if (mBeat.mEndTick > 0) Complete();
        } else if (event == "drum_trainer_track_speed" && has(1)) {
            mBeat.mTrackSpeed = message.Float(2);
        } else if (event == "disco_beat") {
            mBeat.mDiscoBeat = true;
        } else if (event == "tom_beat") {
            mBeat.mTomBeat = true;
        } else if (event == "bpm" && has(1)) {
            mBeat.mDefaultBPM = message.Int(2);
        } else if (event == "set_sample" && has(2)) {
            SetSample(message.Int(2), message.ForceSym(3));
        } else if (event == "time_signature" && has(2)) {
            mBeat.mNumerator = message.Int(2);
            mBeat.mDenominator = message.Int(3);
        }
    }

    void SetSample(int slot, Symbol sample) {
        if (slot < 0 || slot >= kNumDrumSlots) return;
        mBeat.mFillSamples[slot] = sample;
        if (mBeat.mFillStart < 0) mBeat.mSamples[slot] = sample;
    }

    void Complete() {
        const bool makesSense = mBeat.mStartTick >= 0 && mBeat.Length() > 0 && mBeat.mDefaultBPM > 0 &&
                                mBeat.mNumerator > 0 && mBeat.mDenominator > 0 &&
                                (mBeat.mFillStart < 0 || mBeat.mFillEnd > mBeat.mFillStart);
        mBeat.Finalize();
        if (makesSense)
            mBeats.push_back(mBeat);
        else
            TheDebug.Notify(MakeString("The drum trainer leaves out the beat %s", mBeat.mName));
        mBeat = BeatData();
    }

    BeatData mBeat;
    std::vector<BeatData> mBeats;
};

} // namespace

std::vector<BeatData> InitBeatData(const DataEventList& events) { return BeatReader().Read(events); }

// A chord counts as several notes, and a fill as one more than it has.
void GetNoteCount(std::vector<BeatData>& beats) {
    for (BeatData& beat : beats) {
        const int count = TheSongDB->GetTotalGems(kAuthoredTrack);
        int gem = 0;
        while (gem < count && TheSongDB->GetGem(kAuthoredTrack, gem).mTick < beat.mStartTick) ++gem;
        if (gem == count) return;
        int notes = 0, fillNotes = 0;
        for (; gem < count && TheSongDB->GetGem(kAuthoredTrack, gem).mTick <= beat.mEndTick; ++gem) {
            const GameGem& note = TheSongDB->GetGem(kAuthoredTrack, gem);
            const int tick = note.mTick - beat.mStartTick;
            notes += note.NumSlots();
            if (tick >= beat.mFillStart && tick <= beat.mFillEnd) fillNotes += note.NumSlots();
        }
        beat.mNoteCount = notes;
        beat.mFillNoteCount = fillNotes + 1;
    }
}
