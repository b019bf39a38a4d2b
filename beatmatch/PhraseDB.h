#pragma once
// Stretches of an instrument track that mean something to play: energy phrases, solos, and the parts that two
// players take in turn. One PhraseDB stands beside each difficulty's GameGemDB; copied tracks share phrases.

#include <array>
#include <memory>
#include <vector>

enum BeatmatchPhraseType {
    kEnergyPhrase = 0,
    kSoloPhrase = 1,
    kPlayer0Phrase = 2, // the part of the player in slot 0
    kPlayer1Phrase = 3,
    kNumPhraseTypes = 4,
};

struct Phrase {
    Phrase(float ms, int tick, float durationMs, int durationTicks)
        : mMs(ms), mDurationMs(durationMs), mTick(tick), mDurationTicks(durationTicks) {}

    float mMs;
    float mDurationMs;
    int mTick;
    int mDurationTicks;
};

class PhraseList {
public:
    void AddPhrase(float ms, int tick, float durationMs, int durationTicks); // in the order of time

    // A phrase holds both its start and its end.
    bool IsMsInPhrase(float ms) const;
    bool IsTickInPhrase(int tick) const;

    const std::vector<Phrase>& Phrases() const { return mPhrases; }

private:
    std::vector<Phrase> mPhrases;
};

using PhraseListCollection = std::array<PhraseList, kNumPhraseTypes>;

class PhraseDB {
public:
    void AddTrack(int track);
    void CopyTrack(int index);
    void AddPhrase(BeatmatchPhraseType type, int track, float ms, int tick, float durationMs,
                   int durationTicks);
    const PhraseList& GetPhraseList(int track, BeatmatchPhraseType type) const {
        return (*mCollections[track])[type];
    }

private:
    std::vector<std::shared_ptr<PhraseListCollection>> mCollections; // by track
};
