#include "beatmatch/SongData.h"

#include "beatmatch/BeatMatcher.h"
#include "beatmatch/ChartReport.h"
#include "beatmatch/MeasureMap.h"
#include "beatmatch/PlayerTrackConfig.h"
#include "beatmatch/SongParser.h"
#include "core/BeatMap.h"
#include "core/Config.h"
#include "core/DataArray.h"
#include "core/FileStream.h"
#include "core/MakeString.h"
#include "core/MemMgr.h"
#include "core/TempoMap.h"

#include <algorithm>
#include <cstring>

SongData::SongData()
    : mTempoMap(std::make_shared<MultiTempoTempoMap>()), mMeasureMap(std::make_shared<MeasureMap>()),
      mBeatMap(std::make_unique<BeatMap>()) {
    mVocalNoteLists.push_back(std::make_unique<VocalNoteList>(this));
}

SongData::~SongData() {
    ResetTheTempoMap();
    ResetTheBeatMap();
}

// ---- Loading

void SongData::SetSectionBounds(int startTick, int endTick) {
    mBoundsStart = startTick;
    mBoundsEnd = endTick;
}

const char* SongData::MidiFile(const DataArray* song) {
    static String sFile;
    const char* file;
    if (song->FindData("midi_file", file))
        sFile = file;
    else
        sFile = String(song->FindStr("name")) + ".mid";
    return sFile.c_str();
}

const char* SongData::SongName(const DataArray* song) {
    const char* file = MidiFile(song);
    const char* slash = strrchr(file, '/');
    return slash ? slash + 1 : file;
}

void SongData::Load(const DataArray* song, int numDifficulties, PlayerTrackConfigList* config,
                    std::vector<MidiReceiver*>& receivers, bool wait, SongDataValidate validate,
                    Symbol partSuffix) {
    const String file = MidiFile(song);
    ReadChart(file.c_str(), validate);
    Load(file.c_str(), song, numDifficulties, config, receivers, wait, partSuffix);
}

// The parser goes through the chart several times, so the whole file is kept in memory.
void SongData::ReadChart(const char* file, SongDataValidate validate) {
    FileStream stream(file, FileStream::kRead, kBigEndian);
    MemDoTempAllocations temporary;
    mChart = std::make_unique<MemStream>(kBigEndian);
    if (stream.Fail()) return ReportChart("There is no chart %s", file);
    if (validate != kSongDataNoValidation) stream.StartChecksum();
    mChart->Resize(stream.Remaining());
    stream.Read(mChart->Buffer(), mChart->Size());
    if (validate != kSongDataNoValidation) stream.ValidateChecksum();
}

void SongData::Load(const char* file, const DataArray* song, int numDifficulties,
                    PlayerTrackConfigList* config, std::vector<MidiReceiver*>& receivers, bool wait,
                    Symbol partSuffix) {
    mSong = song;
    mNumDifficulties = numDifficulties;
    mPlayers = config;
    int hammerOnThreshold = SystemConfig("beatmatcher", "parser")->FindInt("hopo_threshold");
    song->FindData("hopo_threshold", hammerOnThreshold);
    for (int i = 0; i < numDifficulties; ++i)
        mDifficulties.push_back({std::make_unique<GameGemDB>(hammerOnThreshold),
                                 std::make_unique<GameGemInfoDB>(config), std::make_unique<DrumMixDB>(),
                                 std::make_unique<PhraseDB>()});
    SetTheBeatMap(mBeatMap.get());
    mVocalNoteLists[0]->SetSongName(SongName(song));
    mPitchOffsets = {{-1, 100.0f}};

    const DataArray* tracks = song->FindArray("tracks");
    if (!tracks || !tracks->LiteralArray(1)) return Refuse("the song lists no tracks");
    mParser = std::make_unique<SongParser>(*this, numDifficulties, mSeparateParts, partSuffix, mTempoMap,
                                           mMeasureMap);
    for (MidiReceiver* receiver : receivers) mParser->AddReceiver(receiver);
    mParser->SetNumPlayers(config->NumConfigs());
    mParser->SetSectionBounds(mBoundsStart, mBoundsEnd);
    mParser->ReadMidiFile(*mChart, file, tracks->LiteralArray(1));
    if (!wait) return;
    while (!Poll()) {
    }
}

bool SongData::Poll() {
    if (!mParser) return true;
    mParser->Poll();
    if (!mParser->IsDone()) return false;
    const bool failed = mParser->Failed();
    mParser.reset();
    mChart.reset();
    if (failed)
        Refuse("the chart cannot be read");
    else
        PostLoad();
    mPlayers = nullptr;
    return true;
}

void SongData::Refuse(const char* reason) {
    ReportChart("%s: %s", SongName(mSong), reason);
    mFailed = true;
    mTracks.clear();
    mTrackDifficulties.clear();
    mDrumFills.clear();
    mDrumMaps.clear();
}

// ---- What the parser reports

void SongData::CheckAdded(bool added, const char* what, int tick) const {
    if (!added)
        ReportChart("%s: %s at %s is left out", SongName(mSong), what,
                    TickFormat(tick, *mMeasureMap).c_str());
}

// The tracks "HARM1" to "HARM3" are vocal parts of their own.
void SongData::AddTrack(int track, Symbol trackName, Symbol instrument, bool drumStyle) {
    mTracks.emplace_back(new TrackInfo{trackName, {}, instrument, drumStyle});
    mDrumFills.push_back(std::make_unique<DrumFillInfo>());
    mDrumMaps.push_back(std::make_unique<DrumMap>());
    for (DifficultyData& difficulty : mDifficulties) {
        difficulty.mGems->AddTrack(track);
        difficulty.mGemInfos->AddTrack(track);
        difficulty.mMixes->AddTrack(track);
        difficulty.mPhrases->AddTrack(track);
    }
    const size_t stem = strlen(kHarmonyTracknameStem);
    const char digit =
        strncmp(trackName.Str(), kHarmonyTracknameStem, stem) == 0 ? trackName.Str()[stem] : '\0';
    if (digit >= '1' && digit <= '9') {
        mVocalPart = digit - '1';
        while (GetVocalNoteListCount() <= mVocalPart) {
            mVocalNoteLists.push_back(std::make_unique<VocalNoteList>(this));
            mVocalNoteLists.back()->SetSongName(SongName(mSong));
        }
    }
    if (instrument == "vocals") CurrentVocals().SetTrackName(trackName);
}

void SongData::AddMultiGem(int difficulty, const MultiGemInfo& info) {
    mLatestGemEnd = std::max(mLatestGemEnd, info.mMs + info.mDurationMs);
    const bool added = mDifficulties[difficulty].mGems->AddMultiGem(info);
    if (added) mDifficulties[difficulty].mGemInfos->AddMultiGem(info);
    CheckAdded(added, "a gem too close to the one before", info.mTick);
}

void SongData::AddVocalNote(const VocalNote& note) { CurrentVocals().AddNote(note); }
void SongData::OnTambourineGem(int tick) { CurrentVocals().AddTambourineGem(tick); }
void SongData::StartVocalPlayerPhrase(int tick, int player) {
    CurrentVocals().StartPlayerPhrase(tick, player);
}
void SongData::EndVocalPlayerPhrase(int tick, int player) { CurrentVocals().EndPlayerPhrase(tick, player); }
void SongData::AddLyricShift(int tick) {
    CurrentVocals().AddLyricShift(mTempoMap->TickToTime(static_cast<float>(tick)));
}

void SongData::AddPitchOffset(int tick, float offset) {
    if (tick >= mPitchOffsets.back().mTick) mPitchOffsets.push_back({tick, offset});
}

void SongData::AddPhrase(BeatmatchPhraseType type, int difficulty, int track, float ms, int tick,
                         float durationMs, int durationTicks) {
    for (int i = 0; i < mNumDifficulties; ++i)
        if (difficulty == -1 || difficulty == i)
            mDifficulties[i].mPhrases->AddPhrase(type, track, ms, tick, durationMs, durationTicks);
}

// The lanes go where the fill went when it was moved onto its grid.
void SongData::AddDrumFill(int track, int lanes, int startTick, int endTick) {
    DrumFillInfo& fills = *mDrumFills[track];
    const bool added =
        fills.AddFill(startTick, endTick - startTick) && fills.AddLanes(fills.Fills().back().mStart, lanes);
    CheckAdded(added, "a fill that overlaps another", startTick);
}

void SongData::AddMix(int track, int tick, int difficulty, const char* mixName) {
    CheckAdded(mDifficulties[difficulty].mMixes->AddMix(track, tick, mixName), "a mix out of order", tick);
}

void SongData::AddLyricEvent(int track, int tick, const char* text) {
    CheckAdded(mTracks[track]->mTexts.AddInfo(tick, text), "a text out of order", tick);
}

void SongData::DrumMapLane(int track, int tick, int lane, bool on) {
    DrumMap& map = *mDrumMaps[track];
    CheckAdded(on ? map.LaneOn(tick, lane) : map.LaneOff(tick, lane), "a drum map note that changes nothing",
               tick);
}

void SongData::AddBeat(int tick, int downbeat) {
    CheckAdded(mBeatMap->AddBeat(tick, downbeat), "a beat that is not after the last", tick);
}

bool SongData::UsePartTrack(const char* trackName) {
    if (mPlayers->UseVocalHarmony()) return strcmp(trackName, "PART VOCALS") != 0;
    return strncmp(trackName, kHarmonyTracknameStem, strlen(kHarmonyTracknameStem)) != 0;
}

// ---- After reading

void SongData::PostLoad() {
    if (!FixUpTracks()) {
        std::string names;
        for (const auto& track : mTracks)
            names += std::string(names.empty() ? "" : ", ") + track->mName.Str();
        return Refuse(MakeString("a player's instrument has no track in the chart; those it can use are: %s",
                                 names.empty() ? "none" : names.c_str()));
    }
    for (SongParserSink* sink : mSinks) sink->SetNumTracks(GetNumTracks());
    for (DifficultyData& difficulty : mDifficulties) {
        difficulty.mGems->Finalize();
        difficulty.mGemInfos->Finalize();
    }
    mTempoMap->Finalize();
    for (int track = 0; track < GetNumTracks(); ++track) PostLoadTrack(track);
    for (BeatMatcher* matcher : mBeatMatchers) matcher->PostLoad();
    PostLoadVocals();
}

// Gives every player a track, with copies where an instrument has more players than tracks.
bool SongData::FixUpTracks() {
    std::vector<Symbol> instruments;
    for (const auto& track : mTracks) instruments.push_back(track->mInstrument);
    if (!mPlayers->Process(instruments)) return false;
    for (int track = GetNumTracks(); track < mPlayers->NumTracks(); ++track)
        DuplicateTrack(mPlayers->SourceTrack(track));
    for (int track = 0; track < mPlayers->NumTracks(); ++track)
        mTrackDifficulties.push_back(std::clamp(mPlayers->TrackDifficulty(track), 0, mNumDifficulties - 1));
    return true;
}

void SongData::DuplicateTrack(int source) {
    const TrackInfo& info = *mTracks[source];
    mTracks.emplace_back(new TrackInfo{info.mName, {}, info.mInstrument, info.mDrumStyle}); // without texts
    mDrumFills.push_back(std::make_unique<DrumFillInfo>(*mDrumFills[source]));
    mDrumMaps.push_back(std::make_unique<DrumMap>(*mDrumMaps[source]));
    for (DifficultyData& difficulty : mDifficulties) {
        difficulty.mGems->CopyTrack(source);
        difficulty.mGemInfos->CopyTrack(source);
        difficulty.mMixes->CopyTrack(source);
        difficulty.mPhrases->CopyTrack(source);
    }
}

// A part that has notes, but none for whoever plays it now.
void SongData::ReportMissingDifficulty(int track) const {
    constexpr int kFirstNote = 60, kNotesApart = 12;
    const int played = TrackDifficulty(track), first = kFirstNote + kNotesApart * played;
    for (int difficulty = 0; difficulty < mNumDifficulties; ++difficulty) {
        if (GetGemListByDiff(difficulty, track)->NumGems() == 0) continue;
        return ReportChart("%s: %s has no notes on this difficulty, where they go from %d to %d",
                           SongName(mSong), mTracks[track]->mName.Str(), first, first + 4);
    }
}

void SongData::PostLoadTrack(int track) {
    const TrackInfo& info = *mTracks[track];
    for (BeatMatcher* matcher : mBeatMatchers)
        matcher->AddTrack(track, info.mName, info.mInstrument, info.mDrumStyle);
    for (SongParserSink* sink : mSinks) sink->AddTrack(track, info.mName, info.mInstrument, info.mDrumStyle);
    UnflipGems(track);
    for (int i = 0; i < kNumPhraseTypes; ++i) {
        const auto type = static_cast<BeatmatchPhraseType>(i);
        for (const Phrase& phrase : GetPhraseList(track, type).Phrases())
            for (SongParserSink* sink : mSinks) sink->AddPhrase(type, track, phrase);
    }
    const GameGemList& gems = *GetGemList(track);
    if (gems.NumGems() == 0) ReportMissingDifficulty(track);
    for (int i = 0; i < gems.NumGems(); ++i)
        for (SongParserSink* sink : mSinks) sink->AddMultiGem(track, gems.GetGem(i));
}

// Some mixes mark sections whose chart has lanes 1 and 2 the other way round. A section that was put right
// gets the name of a mix without that mark, so that copies of the track, which share it, leave it alone.
void SongData::UnflipGems(int track) {
    const DataArray* flippedMixes = SystemConfig("beatmatcher", "audio", "flipped_submixes");
    auto& sections = GetSubmixes(track)->Infos();
    if (!mPlayers->Unflip() || !flippedMixes || sections.empty()) return;

    const auto enter = [flippedMixes](TickedInfo<String>& section) {
        const DataArray* replacement = flippedMixes->FindArray(Symbol(section.mInfo.c_str()));
        if (replacement) section.mInfo = replacement->Str(1);
        return replacement != nullptr;
    };
    GameGemList& gems = *GetGemList(track);
    auto next = sections.begin();
    bool flipped = enter(*next++);
    for (int i = 0; i < gems.NumGems(); ++i) {
        while (next != sections.end() && next->mTick <= gems.GetGem(i).mTick) flipped = enter(*next++);
        if (flipped) gems.GetGem(i).Flip();
    }
}

// Harmony parts have the main part's phrases; the second part's own ones only lay out its lyrics.
void SongData::PostLoadVocals() {
    for (int i = 0; i < GetVocalNoteListCount(); ++i) {
        VocalNoteList& list = *mVocalNoteLists[i];
        if (i == 1) list.CopyLyricPhrases();
        if (i > 0) list.CopyPhrasesFrom(mVocalNoteLists[0].get());
        list.NotesDone(*mTempoMap, i == 0);
        if (i == 1 && list.LyricPhrases().empty()) {
            ReportChart("%s: the second vocal part has no phrases for its lyrics", SongName(mSong));
            list.CopyLyricPhrases();
        }
    }
    CombineFreestyleSections();
    FindPitchRanges();
    CheckVocalPhrases();
}

// Nobody improvises while another part is spoken, and the two harmony parts do it together.
void SongData::CombineFreestyleSections() {
    const auto intersect = [](const TimeSpans& a, const TimeSpans& b) {
        TimeSpans both;
        IntersectTimeSpans(a, b, both);
        return both;
    };
    TimeSpans legal;
    for (const auto& list : mVocalNoteLists) {
        TimeSpans own;
        list->GenerateLegalFreestyleSections(own);
        legal = list == mVocalNoteLists[0] ? own : intersect(legal, own);
    }
    for (const auto& list : mVocalNoteLists)
        list->SetFreestyleSections(intersect(list->FreestyleSections(), legal));
    if (GetVocalNoteListCount() == 3) {
        const TimeSpans both =
            intersect(mVocalNoteLists[1]->FreestyleSections(), mVocalNoteLists[2]->FreestyleSections());
        mVocalNoteLists[1]->SetFreestyleSections(both);
        mVocalNoteLists[2]->SetFreestyleSections(both);
    }
    for (const auto& list : mVocalNoteLists) list->RemoveInvalidFreestyleSections();
}

void SongData::FindPitchRanges() {
    mRangeSections = {{0, 0.0f, VocalPhrase::kNoPitch, -VocalPhrase::kNoPitch}};
    for (const auto& [tick, shift] : mRangeShifts)
        mRangeSections.push_back({tick, shift, VocalPhrase::kNoPitch, -VocalPhrase::kNoPitch});
    for (size_t i = 0; i < mRangeSections.size(); ++i) {
        RangeSection& section = mRangeSections[i];
        const int end = i + 1 < mRangeSections.size() ? mRangeSections[i + 1].mStartTick : -1;
        for (const auto& list : mVocalNoteLists)
            list->UpdatePitchRangeTickDelimited(section.mStartTick, end, section.mLowPitch,
                                                section.mHighPitch);
    }
}

// A singer earns energy phrase by phrase, so an energy phrase should begin with a vocal one.
void SongData::CheckVocalPhrases() const {
    const auto& phrases = mVocalNoteLists[0]->LyricPhrases();
    for (int track = 0; track < GetNumTracks(); ++track) {
        if (mTracks[track]->mInstrument != "vocals") continue;
        for (const Phrase& energy : GetPhraseList(track, kEnergyPhrase).Phrases()) {
            const bool found = std::any_of(phrases.begin(), phrases.end(), [&](const VocalPhrase& phrase) {
                return phrase.mTick == energy.mTick;
            });
            if (!found)
                ReportChart("%s: no vocal phrase begins with the energy phrase at %s", SongName(mSong),
                            TickFormat(energy.mTick, *mMeasureMap).c_str());
        }
        return;
    }
}

void IntersectTimeSpans(const TimeSpans& a, const TimeSpans& b, TimeSpans& out) {
    for (size_t i = 0, j = 0; i < a.size() && j < b.size();) {
        const float start = std::max(a[i].first, b[j].first);
        const float end = std::min(a[i].second, b[j].second);
        if (start < end) out.emplace_back(start, end);
        const bool aEnds = a[i].second <= end, bEnds = b[j].second <= end;
        i += aEnds;
        j += bEnds;
    }
}

// ---- Look-ups

int SongData::TrackNamed(Symbol name) const {
    for (int track = 0; track < GetNumTracks(); ++track)
        if (mTracks[track]->mName == name) return track;
    return -1;
}

GameGemList* SongData::GetGemListByDiff(int difficulty, int track) const {
    return mDifficulties[difficulty].mGems->GetGemList(track);
}

GameGemInfoList* SongData::GetGemInfoList(const UserGuid& player, int track) const {
    GameGemInfoPlayerDB* infos = mDifficulties[TrackDifficulty(track)].mGemInfos->GetPlayerDB(player);
    return infos ? infos->GetGemInfoList(track) : nullptr;
}

const PhraseList& SongData::GetPhraseList(int track, BeatmatchPhraseType type) const {
    return mDifficulties[TrackDifficulty(track)].mPhrases->GetPhraseList(track, type);
}

DrumMixDB::MixList* SongData::GetSubmixes(int track) const {
    return mDifficulties[TrackDifficulty(track)].mMixes->GetMixList(track);
}

VocalNoteList* SongData::GetVocalNoteList(int part) const {
    return part >= 0 && part < GetVocalNoteListCount() ? mVocalNoteLists[part].get() : nullptr;
}

SongPos SongData::CalcSongPos(float ms) const {
    SongPos pos;
    pos.mTotalTick = mTempoMap->TimeToTick(ms);
    const int tick = WholeTick(pos.mTotalTick);
    mMeasureMap->TickToMeasureBeatTick(tick, pos.mMeasure, pos.mBeat, pos.mTick);
    pos.mTotalBeat = mBeatMap->Beat(tick);
    return pos;
}

// ---- Changing a loaded song

void SongData::RecalculateGemTimes(int track) { GetGemList(track)->RecalculateGemTimes(*mTempoMap); }

void SongData::CopyGems(int difficulty, int startTick, int endTick, int destTick, int count, int destTrack,
                        int sourceTrack, int limitTick, const UserGuid& player) {
    DifficultyData& data = mDifficulties[difficulty];
    data.mGems->CopyGems(startTick, endTick, destTick, count, destTrack, sourceTrack, limitTick);
    if (GameGemInfoPlayerDB* infos = data.mGemInfos->GetPlayerDB(player))
        infos->GetGemInfoList(destTrack)->Reset();
}

void SongData::EnableGems(int track, float startMs, float endMs) {
    GameGemList& gems = *GetGemList(track);
    for (int i = 0; i < gems.NumGems(); ++i) {
        GameGem& gem = gems.GetGem(i);
        const float end = gem.mIgnoreDuration ? gem.mMs : gem.mMs + gem.mDurationMs;
        const bool inside = gem.mMs >= startMs && end < endMs;
        gem.mPlayers = inside ? gem.mPlayers & ~GameGem::kOff : gem.mPlayers | GameGem::kOff;
    }
}
