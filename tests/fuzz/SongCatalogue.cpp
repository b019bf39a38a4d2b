// The catalogue of a download, and every question that the game asks of its songs.
#include "core/DataFile.h"
#include "game/RovuUserMgr.h"
#include "game/SongMgr.h"
#include "tests/fuzz/Driver.h"

std::vector<std::string> FuzzSeeds() {
    return {R"(
(moon
   (name "Moon") (artist "The Owls") (song_id 7) (version 1) (date_released "3/14/2009") (unlockable 1)
   (preview 32308 47308) (rank (drum 205) (guitar 260.5) (vocals 190) (rovu 215)) (singer female) (songtype rock)
   (medley sun) (visualizer stars) (video "moon.bik") (loading_sounds "hello" "there") (tuning_offset_cents -12.5)
   (song
      (name "songs/moon/moon") (name_alt "songs/moon/alt") (midi_file "songs/moon/moon.mid")
      (tracks ((drum (0 1)) (guitar (2)) (vocals (3)))) (vocal_parts 2)))
(sun (song_id 8) (song (name "sun"))))"};
}

int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    const std::string text(reinterpret_cast<const char*>(data), size);
    DataArray* const catalogue = DataReadString(text.c_str(), ScriptTrust::kOutside);
    if (!catalogue) return 0;
    SongMgr songs;
    RovuUserMgr users;
    songs.AddSongs(catalogue, "pack");
    catalogue->Release();

    std::list<Symbol> list;
    songs.GetValidSongs(users, kEveryPartNeeded, true, list, 0, 1000);
    songs.GetRandomSong(users, kNoPartNeeded, false, -1, -1);
    for (Symbol song : songs.GetSongs()) {
        DateTime date;
        float start = 0, end = 0;
        std::vector<Symbol> sets;
        songs.SongName(song), songs.SongArtist(song), songs.Venue(song), songs.SongVideo(song);
        songs.DateReleased(song, date), songs.CheckVersion(song), songs.IsUnlocked(song);
        songs.RankTierToken(songs.RankTier(songs.SongPartRank(song, "guitar"), "guitar"));
        songs.GetNumVocalParts(song), songs.MissingPartsCount(song), songs.IsInMedley("sun", song);
        songs.IsSinger(song, "female"), songs.IsSongType(song, "rock"), songs.SongVisualizerSets(sets, song);
        songs.MidiFile(song), songs.GetAlbumArtPath(song), songs.SongPreviewTimes(song, start, end);
        songs.TuningOffset(song), songs.SongScrollSpeed(song), songs.GetVocalTonicNote(song);
        for (int i = 0; i <= songs.GetNumSoundCategoryEntries(song, "loading_sounds"); ++i)
            songs.GetSoundCategoryEntry(song, "loading_sounds", i);
    }
    return 0;
}
