#include "game/Stats.h"

#include "core/BinStream.h"

#include <algorithm>
#include <cmath>

// ---- Singers

SingerStats::SingerStats(int parts) {
    for (int part = 0; part < parts; ++part) mParts.push_back({part, 0});
}

void SingerStats::SetPartPercentage(int part, float percent) {
    for (PartPercentage& entry : mParts)
        if (entry.mPart == part) {
            entry.mPercent = percent;
            return;
        }
    mParts.push_back({part, percent});
}

void SingerStats::Finalize() { std::stable_sort(mParts.begin(), mParts.end(), PartPercentageSorter); }

void Stats::SetVocalSingerAndPartCounts(int singers, int parts) {
    mSingerCount = singers;
    mVocalPartCount = parts;
    mVocalPartPercentages.resize(parts);
    mMaxVocalPhrasePercentages.assign(parts, 0);
    mSingers.assign(singers, SingerStats(parts));
}

void Stats::SetSingerPartPercentage(int singer, int part, float percent) {
    if (singer >= 0 && singer < mSingerCount && part >= 0 && part < mVocalPartCount)
        mSingers[singer].SetPartPercentage(part, percent);
}

const SingerStats::PartPercentage& Stats::Ranked(int singer, int place) const {
    static const SingerStats::PartPercentage sNone;
    if (singer < 0 || singer >= mSingerCount) return sNone;
    const auto& parts = mSingers[singer].Parts();
    return place >= 0 && place < static_cast<int>(parts.size()) ? parts[place] : sNone;
}

void Stats::SetVocalPartPercentage(int part, float percent) {
    if (part >= 0 && part < mVocalPartCount) mVocalPartPercentages[part] = percent;
}

float Stats::GetVocalPartPercentage(int part) const {
    return part >= 0 && part < mVocalPartCount ? mVocalPartPercentages[part] : 0;
}

float Stats::GetMaxVocalPhrasePercentage(int part) const {
    return part >= 0 && part < mVocalPartCount ? mMaxVocalPhrasePercentages[part] : 0;
}

void Stats::UpdateMaxVocalPhrasePercentage(int part, float percent) {
    if (part < 0 || part >= mVocalPartCount) return;
    mMaxVocalPhrasePercentages[part] = std::max(mMaxVocalPhrasePercentages[part], percent);
}

// ---- Counting

void Stats::Streak() {
    mLongestStreak = std::max(mLongestStreak, ++mCurrentStreak);
    mLongestSongStreak = std::max(mLongestSongStreak, ++mSongStreak);
}

// It may have begun in the song before.
void Stats::FollowStreak(int streak) {
    const int grown = streak - mCurrentStreak;
    mSongStreak = grown > 0 ? mSongStreak + grown : streak;
    mLongestSongStreak = std::max(mLongestSongStreak, mSongStreak);
    SetCurrentStreak(streak);
}

void Stats::SetCurrentStreak(int streak) {
    mCurrentStreak = streak;
    mLongestStreak = std::max(mLongestStreak, streak);
}

void Stats::SetFinalized(bool finalized) {
    mFinalized = finalized;
    if (!finalized) return;
    for (SingerStats& singer : mSingers) singer.Finalize();
}

void Stats::SetFillCount(int count) {
    mFillHitCount = count;
    mBestFillHitCount = std::max(mBestFillHitCount, count);
}

void Stats::UpdateBestSolo(int percent) {
    mSoloPercentage = std::max(mSoloPercentage, percent);
    mAllSolosPerfect = mAllSolosPerfect && percent >= 100;
}

// ---- The record

template <class Self, class Visit> void Stats::VisitHead(Self& s, Visit visit) {
    visit(s.mHitCount, s.mCurrentStreak, s.mLongestStreak, s.mNotesHitFraction, s.mFailedDeploy,
          s.mSavedCount, s.mDeployCount, s.mFillHitCount, s.mBestFillHitCount, s.mStrummedUp, s.mStrummedDown,
          s.mSoloPercentage, s.mPerfectSoloWithSoloButtons, s.mSoloWithoutSoloButtons, s.mSingerCount,
          s.mVocalPartCount, s.mDoubleHarmonyHit, s.mDoubleHarmonyTotal, s.mTripleHarmonyHit,
          s.mTripleHarmonyTotal);
}

template <class Self, class Visit> void Stats::VisitTail(Self& s, Visit visit) {
    visit(s.mSongStreak, s.mLongestSongStreak, s.mMissedUnisonPhrase, s.mCompletedUnisonPhrase,
          s.mAllSolosPerfect, s.mFillReset, s.mTambourineFailed, s.mTambourineSucceeded, s.mGemsHit,
          s.mMissedGem, s.mWhammyCount, s.mDeployed, s.mPausedBySystemUI);
}

void Stats::SaveForEndGame(BinStream& stream) const {
    const auto write = [&stream](const auto&... fields) { (stream << ... << fields); };
    VisitHead(*this, write);
    for (float percent : mVocalPartPercentages) stream << percent;
    for (float percent : mMaxVocalPhrasePercentages) stream << percent;
    for (const SingerStats& singer : mSingers)
        for (int i = 0; i < mVocalPartCount; ++i)
            stream << singer.Parts()[i].mPart << singer.Parts()[i].mPercent;
    VisitTail(*this, write);
}

bool Stats::LoadForEndGame(BinStream& stream) {
    constexpr int kMaxSingers = 4;
    constexpr int kMaxParts = 3;
    const auto read = [&stream](auto&... fields) { (stream >> ... >> fields); };
    const auto readNumber = [&stream] {
        float number;
        stream >> number;
        return std::isfinite(number) ? number : 0;
    };

    Stats stats;
    VisitHead(stats, read);
    const int singers = stats.mSingerCount, parts = stats.mVocalPartCount;
    if (stream.Fail() || singers < 0 || singers > kMaxSingers || parts < 0 || parts > kMaxParts) return false;
    if (!std::isfinite(stats.mNotesHitFraction)) stats.mNotesHitFraction = 0;

    stats.SetVocalSingerAndPartCounts(singers, parts);
    for (float& percent : stats.mVocalPartPercentages) percent = readNumber();
    for (float& percent : stats.mMaxVocalPhrasePercentages) percent = readNumber();
    for (SingerStats& singer : stats.mSingers) {
        for (int i = 0; i < parts; ++i) {
            int part;
            stream >> part;
            singer.SetPartPercentage(part, readNumber());
        }
        singer.Finalize();
    }
    VisitTail(stats, read);
    if (stream.Fail()) return false;
    *this = stats;
    return true;
}
