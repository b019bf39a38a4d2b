#pragma once
// One vocal part of a song: notes, phrases, the phrases as lyric lines, tambourine gems, and the sections
// where a singer may improvise. The parser fills the list, NotesDone puts it in order, and singing, scoring
// and the vocal track then read it.

#include "beatmatch/VocalNote.h"

#include <utility>
#include <vector>

class SongData;
class TempoMap;

using TimeSpans = std::vector<std::pair<float, float>>; // start and end in milliseconds

class VocalNoteList {
public:
    explicit VocalNoteList(const SongData* songData);

    // Filling, in the order of time
    void SetSongName(const char* name) { mSongName = name; }
    void SetTrackName(Symbol name) { mTrackName = name; }
    void AddNote(const VocalNote& note);
    void StartPlayerPhrase(int tick, int slot);
    void EndPlayerPhrase(int tick, int slot);
    void AddTambourineGem(int tick) { mTambourineGems.push_back(tick); }
    void AddLyricShift(float ms); // after the last note that begins by then

    // Closing. Harmony parts take the main part's phrases first.
    void CopyPhrasesFrom(const VocalNoteList* other) { mPhrases = other->mPhrases; }
    void CopyLyricPhrases() { mLyricPhrases = mPhrases; }
    void NotesDone(const TempoMap& tempoMap, bool main);

    // Freestyle sections: found by NotesDone from the gaps between notes, then combined over all parts.
    void GenerateLegalFreestyleSections(TimeSpans& out) const; // where nothing unpitched is sung
    void SetFreestyleSections(const TimeSpans& sections) { mFreestyleSections = sections; }
    void RemoveInvalidFreestyleSections(); // those too short
    void CapLastFreestyleSection(float ms);

    // Reading
    const std::vector<VocalPhrase>& Phrases() const { return mPhrases; }
    const std::vector<VocalPhrase>& LyricPhrases() const { return mLyricPhrases; }
    const std::vector<VocalNote>& Notes() const { return mNotes; }
    const std::vector<int>& TambourineGems() const { return mTambourineGems; }
    const TimeSpans& FreestyleSections() const { return mFreestyleSections; }

    const VocalNote* NoteAt(float ms) const;   // null between notes
    const VocalNote* NextNote(float ms) const; // the note at ms, or else the next; null past the last
    float PitchAt(float ms) const;             // 0 between notes
    int HasNoteInRange(int startTick, int endTick) const; // tick of the first pitched note there, or -1
    // Widens the range by the pitched notes that begin in it; an end tick below 0 stands for the song's end.
    void UpdatePitchRangeTickDelimited(int startTick, int endTick, float& low, float& high) const;
    void GetPracticePhrases(std::vector<VocalPhrase>& out, int startTick, int endTick) const;
    int GetNumPracticePhrases(const std::vector<VocalPhrase>& phrases) const;
    void GetPlayerTambourineGems(int slot, std::vector<int>& out) const;

private:
    int TakeNotes(VocalPhrase& phrase, int firstNote, bool main);
    void AddLyricPhrases(const VocalPhrase& phrase);
    void SharePitchRange();
    void PlaceTambourineGems();
    void DeterminePhraseTimes(const TempoMap& tempoMap);
    void ShareUndividedPhrases();
    void AssignPhrases();
    void DetermineFreestyleSections();
    String Tick(int tick) const;

    std::vector<VocalPhrase> mPhrases;
    std::vector<VocalPhrase> mLyricPhrases;
    std::vector<VocalNote> mNotes;
    std::vector<int> mTambourineGems;
    TimeSpans mFreestyleSections;
    String mSongName; // the names are for reports
    Symbol mTrackName;
    const SongData* mSongData;
};
