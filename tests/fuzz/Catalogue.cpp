// Song catalogues of downloads, with every question that the game asks of their songs, and the block of the
// save file that remembers them.
#include "core/DataFile.h"
#include "game/RovuUserMgr.h"
#include "game/SongMgr.h"
#include "tests/fuzz/driver/Driver.h"
#include "tests/fuzz/driver/Streams.h"

std::vector<std::string> FuzzSeeds() {
    return {R"((lanterns
        (name "Lanterns") (artist "The Band") (song_id 1001) (version 1) (format 4) (game_origin own)
        (song (name "songs/lanterns/lanterns") (tracks ((drum (0 1)) (guitar 2))) (pans (-1.0 1.0 0.0))
              (vols (0 0 -1.5)) (cores (-1 -1 1)) (vocal_parts 2) (midi_file "songs/lanterns/lanterns.mid"))
        (rank (drum 124) (guitar 215) (vocals 1) (band 170)) (preview 30000 60000) (song_scroll_speed 2300)
        (year_released 2001) (date_released 3 4 2001) (date_recorded 2000) (vocal_tonic_note 7)
        (tuning_offset_cents 5) (guide_pitch_volume -3.0) (singer (ann bob)) (medley (a b))
        (visualizer (one two)) (video "film") (sounds (crowd "a" "b")))
       (other (song_id 7) (song (name "b"))))",
            std::string("\0\0\0\2\0\0\0\7\0\0\0\3abc\0\0\0\10\0\0\0\1d", 24)};
}

static void AskAll(const SongMgr& songs, Symbol song, const RovuUserMgr& users) {
    DateTime date;
    float start, end;
    std::vector<Symbol> sets;
    songs.SongName(song), songs.SongArtist(song), songs.Venue(song), songs.SongVideo(song);
    songs.DateReleased(song, date), songs.DateRecorded(song, date), songs.CheckVersion(song);
    for (const char* part : {"drum", "guitar", "bass", "vocals", "band"}) {
        songs.RankTierToken(songs.RankTier(songs.SongPartRank(song, part), part));
        songs.PartPlaysInSong(song, part);
    }
    songs.MissingPartsCount(song), songs.GetNumVocalParts(song), songs.GetVocalTonicNote(song);
    songs.IsSinger(song, "ann"), songs.IsSongType(song, "own"), songs.UsesNewQuillmereConsole(song);
    songs.IsMedley(song), songs.IsInMedley(song, "a"), songs.IsUnlockable(song), songs.IsUnlocked(song);
    songs.IsSongUnplayable(song, kEveryPartNeeded, users), songs.IsSongShared(song);
    songs.ContentName(song), songs.MidiFile(song), songs.GetAlbumArtPath(song), songs.SongAudioData(song);
    songs.SongVisualizerSets(sets, song), songs.SongPreviewTimes(song, start, end);
    for (int i = 0; i < songs.GetNumSoundCategoryEntries(song, "crowd"); ++i)
        songs.GetSoundCategoryEntry(song, "crowd", i);
    songs.TuningOffset(song), songs.GetSongGuidePitchVolume(song), songs.SongScrollSpeed(song);
}

void FuzzRead(const std::string& input) {
    RovuUserMgr users;
    SongMgr songs;
    if (DataArray* catalogue = DataReadStream(StreamOf(input).get(), ScriptTrust::kOutside)) {
        songs.AddSongs(catalogue, "pack");
        catalogue->Release();
    }
    for (Symbol song : songs.GetSongs()) AskAll(songs, song, users);
    std::list<Symbol> found;
    songs.GetValidSongs(users, kSomePartNeeded, false, found, -1, -1);
    songs.GetRandomSong(users, kNoPartNeeded, false, -1, -1, {});
    songs.LoadCachedSongInfo(*StreamOf(input, kBigEndian));
    MemStream saved;
    songs.SaveCachedSongInfo(saved);
}
