#pragma once
// The song catalogue: what is known of every song before it is loaded, from the disc's "songs.dta" and those
// of downloaded packs. Each song has an entry there, ((song (key value) ...) ...), and is known by its short
// name. An entry that cannot be right is refused by name, and the others stay.
//
// Most questions take an entry to look at, for callers who have it; without one they find the song's own.

#include "core/DataArray.h"
#include "core/DateTime.h"
#include "game/ContentMgr.h"
#include "game/Jukebox.h"
#include "game/TrackType.h"

#include <list>
#include <map>
#include <set>
#include <unordered_map>
#include <vector>

class BinStream;
class RovuUserMgr;

// What happens to a band when the song lacks the part of one of them. The numbers belong to the game modes.
enum MissingPartType {
    kEveryPartNeeded = 0,
    kSomePartNeeded = 1, // who has none sits the song out
    kNoPartNeeded = 2
};
MissingPartType MissingPartRule(); // of the mode that is played

class SongMgr : public virtual Yrn::Object, public ContentMgr::Callback {
    OBJECT_MIXIN(SongMgr, "SongMgr");

public:
    SongMgr();
    ~SongMgr() override;

    // Adds the songs of a catalogue; `pack` is the download that they came with.
    void AddSongs(const DataArray* catalogue, Symbol pack);
    void AddDiscSongs() { AddSongsOf("songs.dta", Symbol()); }

    // Songs by name and number
    const std::vector<Symbol>& GetSongs() const { return mOrder; } // as the catalogues list them
    bool HasSong(Symbol song) const { return Data(song) != nullptr; }
    bool HasSong(int id) const { return HasSong(TryGetShortNameFromSongID(id)); }
    DataArray* Data(Symbol song) const;                       // the entry; null for an unknown song
    int TryGetSongIDFromShortName(Symbol song) const;         // 0 for an unknown one
    int GetSongIDFromShortName(Symbol song) const;            // and a notice
    Symbol TryGetShortNameFromSongID(int id) const;           // the empty symbol for an unknown one
    void TakeSongID(Symbol set, int id); // for a set that has results like a song; no song can have it then

    // What the song list shows
    const char* SongName(Symbol song) const;
    const char* SongArtist(Symbol song) const;
    Symbol Venue(Symbol song) const;
    bool DateReleased(Symbol song, DateTime& date) const; // false, and the date stays, when there is none
    bool DateRecorded(Symbol song, DateTime& date) const;
    bool CheckVersion(Symbol song, const DataArray* entry = nullptr) const; // false: needs a newer program

    // Parts and how hard they are: a rank, and the tier that it falls into
    float SongPartRank(Symbol song, Symbol part, const DataArray* entry = nullptr) const; // 0: no such part
    int RankTier(float rank, Symbol part) const;
    Symbol RankTierToken(int tier) const;
    bool PartPlaysInSong(Symbol song, Symbol part, const DataArray* entry = nullptr) const;
    int MissingPartsCount(Symbol song) const;
    int GetNumVocalParts(Symbol song, const DataArray* entry = nullptr) const;
    bool HasVocalHarmony(Symbol song, const DataArray* entry = nullptr) const {
        return GetNumVocalParts(song, entry) > 1;
    }

    // Kinds of songs
    bool IsSinger(Symbol song, Symbol singer, const DataArray* entry = nullptr) const;
    bool IsSongType(Symbol song, Symbol type, const DataArray* entry = nullptr) const;
    bool UsesNewQuillmereConsole(Symbol song, const DataArray* entry = nullptr) const;
    bool IsMedley(Symbol song, const DataArray* entry = nullptr) const;
    bool IsInMedley(Symbol song, Symbol medley, const DataArray* entry = nullptr) const;
    bool IsUnlockable(Symbol song, const DataArray* entry = nullptr) const;
    bool IsUnlocked(Symbol song) const;
    bool IsDownload(Symbol song, const DataArray* entry = nullptr) const;
    bool IsOnDisc(Symbol song, const DataArray* entry = nullptr) const { return !IsDownload(song, entry); }
    bool IsSongUnplayable(Symbol song, MissingPartType rule, const RovuUserMgr& users,
                          const DataArray* entry = nullptr) const;

    // Lists of songs. Ranks of the band below 0 set no bounds.
    void GetRankedSongs(std::list<Symbol>& songs, bool unlockedOnly, const std::vector<Symbol>* parts) const;
    void GetValidSongs(const RovuUserMgr& users, MissingPartType rule, bool unlockedOnly,
                       std::list<Symbol>& songs, float minRank, float maxRank) const;
    // One of these that is not in `taken` and was not drawn for long; the empty symbol when there is none.
    Symbol GetRandomSong(const RovuUserMgr& users, MissingPartType rule, bool unlockedOnly, float minRank,
                         float maxRank, const std::vector<Symbol>& taken);

    // Files. Those of a download are there while its pack is mounted.
    const char* ContentName(Symbol song) const; // the pack; null for a song on the disc
    String SongFilePath(Symbol song, const char* extension) const;
    String MidiFile(Symbol song) const;
    String GetAlbumArtPath(Symbol song) const;
    bool SongHasVisualizer(Symbol song) const { return FindArray(song, "visualizer") != nullptr; }
    void SongVisualizerSets(std::vector<Symbol>& sets, Symbol song) const;
    String SongVideo(Symbol song) const;
    // Recordings that go with a song, by their category.
    int GetNumSoundCategoryEntries(Symbol song, Symbol category, const DataArray* entry = nullptr) const;
    String GetSoundCategoryEntry(Symbol song, Symbol category, int i, const DataArray* entry = nullptr) const;

    // Sound and play
    DataArray* SongAudioData(Symbol song) const; // its chart, channels and effects; null for none
    void SongPreviewTimes(Symbol song, float& startMs, float& endMs) const;
    float TuningOffset(Symbol song) const;            // cents
    float GetSongGuidePitchVolume(Symbol song) const; // decibels
    float SongScrollSpeed(Symbol song) const;         // ms for 16.8 units of the vocal track
    int GetVocalTonicNote(Symbol song, const DataArray* entry = nullptr) const; // -1 when unknown

    // Songs that every machine of a session has
    bool IsSongShared(Symbol song, const DataArray* entry = nullptr) const;
    void ResetSharedSongs(); // to this machine's own
    void ProcessRemoteSharedSongs(const std::vector<Symbol>& songs);
    void SyncSharedSongs(const std::vector<Symbol>& songs) { mSharedSongs = songs; }
    void SendSongsToLeader() const;
    void SendSharedSongList() const;

    // The save file's block: the numbers of downloaded songs, so that results keep their names while a pack
    // is gone.
    void SaveCachedSongInfo(BinStream& stream);
    void LoadCachedSongInfo(BinStream& stream);
    bool SongCacheNeedsWrite() const { return mCacheDirty; }
    void MakeSongCacheDirty() { mCacheDirty = true; } // after a save that failed

private:
    struct Song {
        DataNode mEntry;
        Symbol mPack; // the empty symbol: on the disc
    };

    void ContentStarted() override;
    void ContentMounted(const char* pack, const char* folder) override;
    void ContentLoaded(const char* file, Symbol pack) override;
    const char* ContentPattern() override { return "songs.dta"; }

    void Number(Symbol song, int id);
    void AddSongsOf(const char* file, Symbol pack);
    const char* FindFault(const DataArray* entry) const; // null for a sound entry
    void TellMistakes(const DataArray* entry, Symbol pack) const;
    const Song* Find(Symbol song) const;
    const DataArray* EntryOf(Symbol song, const DataArray* entry) const { return entry ? entry : Data(song); }
    const DataArray* FindArray(Symbol song, Symbol key, const DataArray* entry = nullptr) const;
    bool Lists(Symbol song, Symbol key, Symbol value, const DataArray* entry) const;
    template <class T> T Get(Symbol song, Symbol key, T none, const DataArray* entry = nullptr) const;
    bool GetDate(Symbol song, Symbol key, DateTime& date) const;

    std::unordered_map<Symbol, Song> mSongs;
    std::vector<Symbol> mOrder;
    std::map<int, Symbol> mNames; // by number; also of songs that are not here now
    std::set<Symbol> mSets;       // which have numbers, and are no songs
    std::vector<Symbol> mSharedSongs;
    Jukebox mJukebox{200}; // of the songs that were drawn
    bool mCacheDirty = false;
};

extern SongMgr* TheSongMgr;
