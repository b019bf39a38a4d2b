#include "game/SongDB.h"

#include "beatmatch/BeatMatchController.h"
#include "beatmatch/ChartReport.h"
#include "beatmatch/DataEventList.h"
#include "beatmatch/MeasureMap.h"
#include "beatmatch/TimeConversion.h"
#include "core/BeatMap.h"
#include "core/TempoMap.h"
#include "game/GameConfig.h"
#include "game/RovuUserMgr.h"
#include "game/Scoring.h"

#include <algorithm>

SongDB* TheSongDB = nullptr;

SongDB::SongDB(SongData& data) : mData(data) { TheSongDB = this; }
SongDB::~SongDB() { TheSongDB = nullptr; }

void SongDB::PostLoad(const DataEventList* markers) {
    mDurationMs = mData.GetLatestGemEnd();
    for (int part = 0; part < GetVocalNoteListCount(); ++part) {
        const auto& phrases = GetVocalNoteList(part)->Phrases();
        if (!phrases.empty())
            mDurationMs = std::max(mDurationMs, phrases.back().mMs + phrases.back().mDurationMs);
    }
    if (markers) ReadMarkers(*markers);
    AnalyzePhrases();
    CountPoints();
}

// A song without an end or beats of its own plays, but seldom as whoever wrote it meant.
void SongDB::ReadMarkers(const DataEventList& markers) {
    bool ended = false;
    for (int i = 0; i < markers.Size(); ++i) {
        const DataEvent* event = markers.Event(i);
        if (!event->Msg()) continue;
        const Symbol name = event->Msg()->Sym(1);
        const int tick = WholeTick(BeatToTick(event->mStart) + 0.5f);
        if (name == "section")
            mSections.push_back({event->Msg()->ForceSym(2), tick});
        else if (name == "coda")
            mCodaStart = tick;
        else if (name == "end") {
            mDurationMs = TickToMs(static_cast<float>(tick));
            ended = true;
        }
    }
    if (!ended)
        ReportChart("%s: no text [end] in the track EVENTS, so the song is over with its last note",
                    mData.Name());
    if (mData.GetBeatMap()->Empty())
        ReportChart("%s: no notes in the track BEAT, so every quarter note counts as a beat", mData.Name());
}

Symbol SongDB::GetSectionName(int section) const {
    return section >= 0 && section < GetNumSections() ? mSections[section].mName : Symbol();
}

int SongDB::FindSection(Symbol name) const {
    const auto found = std::ranges::find(mSections, name, &Section::mName);
    return found == mSections.end() ? -1 : static_cast<int>(found - mSections.begin());
}

Extent SongDB::GetSectionBounds(int section) const {
    const bool exists = section >= 0 && section < GetNumSections();
    const bool followed = exists && section < GetNumSections() - 1;
    return {exists ? mSections[section].mTick : 0,
            followed ? mSections[section + 1].mTick : WholeTick(MsToTick(mDurationMs))};
}

MBT SongDB::GetMBT(int tick) const {
    MBT mbt;
    mData.GetMeasureMap()->TickToMeasureBeatTick(tick, mbt.mMeasure, mbt.mBeat, mbt.mTick);
    return mbt;
}

int SongDB::GetBeatsPerMeasure(int tick) const {
    MBT mbt;
    int beats = 0;
    mData.GetMeasureMap()->TickToMeasureBeatTick(tick, mbt.mMeasure, mbt.mBeat, mbt.mTick, beats);
    return beats;
}

bool SongDB::IsAlternateGem(int track, int tick, int lane) const {
    const DrumMap* lanes = mData.GetDrumMap(track);
    return lanes && lane >= 0 && lane < kNumLanes && lanes->LanesAt(tick) >> lane & 1;
}

// ---- Phrases

// Only tracks that somebody plays can share a phrase. Singers' phrases stay their own, and so do everybody's
// in a contest.
void SongDB::AnalyzePhrases() {
    const PlayerTrackConfigList& players = TheGameConfig->GetTrackConfig();
    for (int track = 0; track < GetNumTracks(); ++track) {
        if (!players.TrackUsed(track)) continue;
        const bool separate =
            mData.GetTrackInfo(track).mInstrument == "vocals" || TheGameConfig->IsMultiplayerVs();
        for (const Phrase& phrase : mData.GetPhraseList(track, kEnergyPhrase).Phrases())
            mAnalyzer.AddInfo(track, phrase.mTick, phrase.mTick + phrase.mDurationTicks, separate);
    }
    mAnalyzer.Analyze();
    for (int track = 0; track < GetNumTracks(); ++track) {
        std::vector<int>& ids = mPhraseIDs.emplace_back();
        for (int gem = 0; gem < GetTotalGems(track); ++gem)
            ids.push_back(GetCommonPhraseID(track, GetGem(track, gem).mTick));
    }
}

int SongDB::GetCommonPhraseID(int track, int tick) const {
    for (const RawPhrase& phrase : mAnalyzer.GetRawPhrases())
        if (phrase.mTrack == track && phrase.mStartTick <= tick && tick < phrase.mEndTick) return phrase.mID;
    return -1;
}

bool SongDB::GetCommonPhraseExtent(int track, int phrase, Extent& extent) const {
    for (const RawPhrase& raw : mAnalyzer.GetRawPhrases()) {
        if (raw.mTrack != track || raw.mID != phrase) continue;
        extent = {raw.mStartTick, raw.mEndTick};
        return true;
    }
    return false;
}

bool SongDB::GetPhraseExtents(BeatmatchPhraseType type, int track, int tick, Extent& extent) const {
    for (const Phrase& phrase : mData.GetPhraseList(track, type).Phrases()) {
        if (tick < phrase.mTick) return false;
        extent = {phrase.mTick, phrase.mTick + phrase.mDurationTicks};
        if (tick < extent.end) return true;
    }
    return false;
}

bool SongDB::IsInPhrase(BeatmatchPhraseType type, int track, int gem) const {
    Extent phrase;
    return GetPhraseExtents(type, track, GetGem(track, gem).mTick, phrase);
}

// A track that the chart doesn't divide is everybody's.
bool SongDB::IsActive(float ms, int track, int slot) const {
    const PhraseList &first = mData.GetPhraseList(track, kPlayer0Phrase),
                     &second = mData.GetPhraseList(track, kPlayer1Phrase);
    if (slot != 0 && slot != 1) return false;
    return first.Phrases().empty() || second.Phrases().empty() || (slot == 0 ? first : second).IsMsInPhrase(ms);
}

float SongDB::GetPitchOffsetForTick(int tick) const {
    float offset = 0;
    for (const SongData::PitchOffset& change : mData.GetPitchOffsets()) {
        if (change.mTick > tick) break;
        offset = change.mOffset;
    }
    return offset;
}

// ---- Points

void SongDB::CountPoints() {
    const PlayerTrackConfigList& players = TheGameConfig->GetTrackConfig();
    for (int i = 0; i < players.NumConfigs(); ++i) {
        const PlayerTrackConfig& player = players.GetConfig(i);
        SetBasePoints(player.mUser, CountPoints(player));
    }
}

// The coda's gems earn nothing by themselves.
SongDB::BasePoints SongDB::CountPoints(const PlayerTrackConfig& player) const {
    const TrackType type = SymToTrackType(player.mInstrument);
    if (type >= kTrackVocals) return {};
    const int track = player.GetTrackNum();
    BasePoints points;
    int streak = 0;
    for (int i = 0; i < GetTotalGems(track); ++i) {
        const GameGem& gem = GetGem(track, i);
        if (IsInCoda(gem.mTick)) break;
        if (!gem.PlayableBy(player.mSlot)) continue;
        int worth = TheScoring->GetHeadPoints(type);
        if (!gem.mIgnoreDuration) worth += TheScoring->GetTailPoints(type, gem.mDurationTicks);
        worth *= gem.NumSlots();
        points.mMax += worth;
        points.mMaxStreak += worth * TheScoring->GetStreakMult(++streak, player.mInstrument);
    }
    if (type != kTrackBass) points.mBonus = CountSoloPoints(track, "guitar", player.mSlot);
    return points;
}

int SongDB::CountSoloPoints(int track, Symbol instrument, int slot) const {
    int award = 0;
    Symbol name;
    TheScoring->GetSoloAward(100, instrument, award, name);
    int gems = 0;
    for (int i = 0; i < GetTotalGems(track); ++i)
        gems += GetGem(track, i).PlayableBy(slot) && IsInPhrase(kSoloPhrase, track, i);
    return gems * award;
}

const SongDB::BasePoints& SongDB::PointsOf(const UserGuid& user) const {
    static const BasePoints sNone;
    for (const UserPoints& entry : mPoints)
        if (entry.mUser == user) return entry.mPoints;
    return sNone;
}

void SongDB::SetBasePoints(const UserGuid& user, const BasePoints& points) {
    for (UserPoints& entry : mPoints)
        if (entry.mUser == user) {
            entry.mPoints = points;
            return;
        }
    mPoints.push_back({user, points});
}

float SongDB::GetScoreNormalizationFactor(int slot) const {
    const RovuUser* user = TheRovuUserMgr->GetUserFromSlot(slot);
    const int own = user ? GetBaseMaxPoints(user->GetUserGuid()) : 0;
    int richest = own;
    for (const UserPoints& entry : mPoints) richest = std::max(richest, entry.mPoints.mMax);
    return own > 0 ? static_cast<float>(richest) / static_cast<float>(own) : 1.0f;
}
