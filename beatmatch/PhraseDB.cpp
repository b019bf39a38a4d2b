#include "beatmatch/PhraseDB.h"

#include <algorithm>

namespace {

template <class T>
bool IsInPhrase(const std::vector<Phrase>& phrases, T value, T Phrase::*start, T Phrase::*duration) {
    const auto found =
        std::lower_bound(phrases.begin(), phrases.end(), value,
                         [=](const Phrase& phrase, T v) { return phrase.*start + phrase.*duration < v; });
    return found != phrases.end() && (*found).*start <= value;
}

} // namespace

void PhraseList::AddPhrase(float ms, int tick, float durationMs, int durationTicks) {
    mPhrases.emplace_back(ms, tick, durationMs, durationTicks);
}

bool PhraseList::IsMsInPhrase(float ms) const {
    return IsInPhrase(mPhrases, ms, &Phrase::mMs, &Phrase::mDurationMs);
}
bool PhraseList::IsTickInPhrase(int tick) const {
    return IsInPhrase(mPhrases, tick, &Phrase::mTick, &Phrase::mDurationTicks);
}

void PhraseDB::AddTrack(int) { mCollections.push_back(std::make_shared<PhraseListCollection>()); }
void PhraseDB::CopyTrack(int index) { mCollections.push_back(std::shared_ptr(mCollections[index])); }

void PhraseDB::AddPhrase(BeatmatchPhraseType type, int track, float ms, int tick, float durationMs,
                         int durationTicks) {
    (*mCollections[track])[type].AddPhrase(ms, tick, durationMs, durationTicks);
}
