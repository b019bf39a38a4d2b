#include "game/SongMgr.h"

#include "beatmatch/SlotChannelMapping.h"
#include "core/BinStream.h"
#include "core/Config.h"
#include "core/Contains.h"
#include "core/DataFile.h"
#include "core/Debug.h"
#include "core/Dir.h"
#include "core/FileStream.h"
#include "core/FileUtil.h"
#include "core/MakeString.h"
#include "core/UTF8.h"
#include "game/GameHost.h"
#include "game/GameMode.h"
#include "game/RovuUserMgr.h"

#include <algorithm>
#include <cstdio>
#include <cstring>
#include <string_view>

SongMgr* TheSongMgr = nullptr;

const Messages<SongMgr> SongMgr::kMessages = {
    // Those of the disc that no list shows lie beside what plays them.
    {"add_songs_of", [](SongMgr& songs, Args args) { songs.AddSongsOf(args.Str(0), Symbol()); }},
    {"has_song", [](SongMgr& songs, Args args) { return songs.HasSong(args.Sym(0)); }},
    {"song_name", &SongMgr::SongName},
    {"song_artist", &SongMgr::SongArtist},
    {"venue", &SongMgr::Venue},
    {"part_tier", // how hard the part is; -1 for a song without it
     [](SongMgr& songs, Args args) {
         const float rank = songs.SongPartRank(args.Sym(0), args.Sym(1));
         return rank > 0 ? songs.RankTier(rank, args.Sym(1)) : -1;
     }},
    {"num_vocal_parts", [](SongMgr& songs, Args args) { return songs.GetNumVocalParts(args.Sym(0)); }},
    {"album_art_path", &SongMgr::GetAlbumArtPath},
    {"staging_path", // where it may have a show of its own
     [](SongMgr& songs, Args args) { return songs.SongFilePath(args.Sym(0), ".tolv"); }},
    {"has_film", // to be shown while the song is played
     [](SongMgr& songs, Args args) {
         return songs.SongHasVisualizer(args.Sym(0)) || !songs.SongVideo(args.Sym(0)).empty();
     }},
    {"num_songs", [](SongMgr& songs) { return static_cast<int>(songs.mOrder.size()); }},
    {"song",
     [](SongMgr& songs, Args args) {
         const size_t i = args.Int(0);
         return i < songs.mOrder.size() ? songs.mOrder[i] : Symbol();
     }},
};
const Properties<SongMgr> SongMgr::kProperties;

SongMgr::SongMgr() {
    TheSongMgr = this;
    SetName("song_mgr", ObjectDir::sMainDir);
    if (TheContentMgr) TheContentMgr->RegisterCallback(this);
}

SongMgr::~SongMgr() {
    if (TheContentMgr) TheContentMgr->UnregisterCallback(this);
    TheSongMgr = nullptr;
}

// ---- The catalogue

namespace {

constexpr int kVersion = 1; // of what a song may ask of the program
constexpr int kMaxVocalParts = 3;

// Where the files of a downloaded song are while its pack is mounted.
constexpr const char* kPackFolder = "dlc/content/%s";

// Whether a path stays in the folder of its catalogue. Folders may be parted by either slash
// (core/FileUtil.h).
bool IsInside(std::string path) {
    std::ranges::replace(path, '\\', '/');
    return !path.empty() && path[0] != '/' && path.find(':') == path.npos && path != ".." &&
           !path.starts_with("../") && path.find("/../") == path.npos && !path.ends_with("/..");
}

constexpr const char* kPathKeys[] = {"name", "name_alt", "midi_file"};

// Every pack's catalogue has the same path, so notices name the pack.
String SourceName(Symbol pack) { return pack.Null() ? "The disc" : MakeString("The download \"%s\"", pack); }

} // namespace

namespace {

bool IsPart(Symbol part) {
    static const Symbol kParts[] = {"drum", "bass", "guitar", "vocals", "rovu"};
    return Contains(kParts, part);
}

// The pictures of packs are read as Windows bitmaps, whatever their names say.
bool IsBitmap(FileStream& file) {
    char head[2] = {};
    file.Read(head, sizeof head);
    return head[0] == 'B' && head[1] == 'M';
}

// Whoever can play needs a track in the sound. A recording without tracks of its own is everybody's: what no
// other part has, or all of it.
void AddMissingTracks(const DataArray& entry, DataArray& audio) {
    const DataArray *const ranks = entry.FindArray("rank"), *const levels = audio.FindArray("vols");
    if (!ranks || !levels || levels->Type(1) != kDataArray) return;
    if (!audio.FindArray("tracks"))
        audio.Append(DataNode::Adopt(DataReadString("tracks ()", ScriptTrust::kOutside)));
    DataArray* const list = audio.FindArray("tracks");
    if (list->Size() < 2 || list->Type(1) != kDataArray) return;
    DataArray& tracks = *list->LiteralArray(1);

    std::vector<int> taken;
    for (const DataNode& track : tracks) CollectIntegers(track, taken);
    std::string rest, all;
    for (int channel = 0; channel < levels->LiteralArray(1)->Size(); ++channel) {
        const std::string number = " " + std::to_string(channel);
        all += number;
        if (!Contains(taken, channel)) rest += number;
    }
    for (const DataNode& rank : *ranks) {
        if (rank.Type() != kDataArray) continue;
        const Symbol part = rank.LiteralArray()->LiteralSym(0);
        if (part == "rovu" || !IsPart(part) || tracks.FindArray(part)) continue;
        const std::string track = std::string(part.Str()) + " (" + (rest.empty() ? all : rest) + ")";
        tracks.Append(DataNode::Adopt(DataReadString(track.c_str(), ScriptTrust::kOutside)));
    }
}

// What drummers hear of their own in fills and in the big ending: the game's kit, for want of the song's.
void AddMissingDrums(DataArray& audio) {
    if (!audio.FindArray("drum_solo"))
        audio.Append(DataNode::Adopt(DataReadString("drum_solo (seqs ())", ScriptTrust::kOutside)));
}

} // namespace

// The disc's catalogue is compiled like every script; that of a download is text.
void SongMgr::AddSongsOf(const char* file, Symbol pack) {
    DataArray* catalogue;
    if (pack.Null()) {
        catalogue = DataReadFile(file);
    } else {
        // More than ten thousand songs need. A small archive can unpack to any size.
        constexpr int kMostBytes = 16 << 20;
        FileStream stream(file, FileStream::kRead, kLittleEndian);
        const bool isReadable = !stream.Fail() && stream.Size() <= kMostBytes;
        catalogue = isReadable ? DataReadStream(&stream, ScriptTrust::kOutside) : nullptr;
    }
    if (!catalogue) return TheDebug.Tell(MakeString("%s: its catalogue cannot be read", SourceName(pack)));
    AddSongs(catalogue, pack);
    catalogue->Release();
}

void SongMgr::AddSongs(const DataArray* catalogue, Symbol pack) {
    for (const DataNode& node : *catalogue) {
        DataArray* const entry = node.Type() == kDataArray ? node.LiteralArray() : nullptr;
        if (const char* fault = entry ? FindFault(entry) : "it is no entry") {
            const Symbol song = entry ? entry->LiteralSym(0) : node.LiteralSym();
            TheDebug.Tell(MakeString("%s: the song \"%s\" is left out: %s", SourceName(pack), song, fault));
            continue;
        }
        const Symbol song = entry->LiteralSym(0);
        DataArray* audio = entry->FindArray("song");
        for (const char* key : kPathKeys)
            if (DataArray* path = pack.Null() ? nullptr : audio->FindArray(Symbol(key)))
                path->Node(1) = MakeString(kPackFolder, path->Str(1));
        mSongs[song] = {DataNode(entry, kDataArray), pack};
        if (!pack.Null()) {
            TellMistakes(entry, pack);
            AddMissingTracks(*entry, *audio);
            AddMissingDrums(*audio);
        }
        mOrder.push_back(song);
        Number(song, entry->FindInt("song_id"));
    }
    ResetSharedSongs();
}

// What would otherwise be missed in silence. The pack is still mounted.
void SongMgr::TellMistakes(const DataArray* entry, Symbol pack) const {
    const Symbol song = entry->LiteralSym(0);
    const auto tell = [&](const String& what) {
        TheDebug.Tell(MakeString("%s: the song \"%s\" %s", SourceName(pack), song, what));
    };
    const auto checkParts = [&](const DataArray* list) {
        for (int i = 0; list && i < list->Size(); ++i) {
            const DataArray* const part = list->Type(i) == kDataArray ? list->LiteralArray(i) : nullptr;
            if (part && part->Size() > 0 && part->Type(0) == kDataSymbol && !IsPart(part->LiteralSym(0)))
                tell(MakeString("names a part \"%s\"; parts are drum, bass, guitar and vocals",
                                part->LiteralSym(0)));
        }
    };
    const DataArray* const tracks = entry->FindArray("song")->FindArray("tracks");
    checkParts(entry->FindArray("rank"));
    checkParts(tracks && tracks->Size() > 1 && tracks->Type(1) == kDataArray ? tracks->LiteralArray(1)
                                                                             : nullptr);

    for (const char* key : {"name", "artist", "album"}) {
        const DataArray* const text = entry->FindArray(key);
        if (!text || text->Size() < 2 || (text->Type(1) != kDataSymbol && text->Type(1) != kDataString))
            continue;
        if (std::strncmp(text->LiteralStr(1), "\u201C", 3) == 0)
            tell(MakeString("has curly quotes around its %s, which takes straight ones: \"\"", key));
        else if (!IsUTF8(text->LiteralStr(1)))
            tell(MakeString("has letters in its %s that are no UTF-8: save the list as that", key));
    }

    for (const DataNode& node : *entry) {
        const DataArray* const inner = node.Type() == kDataArray ? node.LiteralArray() : nullptr;
        if (inner && inner->FindArray("song_id") && inner->FindArray("song"))
            tell(MakeString("lacks a closing bracket: \"%s\" in line %d lies inside it", inner->LiteralSym(0),
                            inner->Line()));
    }
    FileStream cover(SongFilePath(song, "_keep.png").c_str(), FileStream::kRead, kLittleEndian);
    if (!cover.Fail() && !IsBitmap(cover))
        tell("has a cover that is no Windows bitmap, which it has to be whatever its name says");
}

const char* SongMgr::FindFault(const DataArray* entry) const {
    const Symbol song = entry->LiteralSym(0);
    if (song.Null()) return "it has no short name";
    if (HasSong(song) || mSets.contains(song)) return "there is another song of that name";
    const DataArray* audio = entry->FindArray("song");
    if (!audio) return "it has no sound";
    for (const char* key : kPathKeys) {
        const DataArray* path = audio->FindArray(Symbol(key));
        if (path ? !IsInside(path->Str(1)) : key == kPathKeys[0]) return "its files are nowhere";
    }
    constexpr size_t kMostLetters = 1000; // which every picture of a title lays out anew
    for (const char* key : {"name", "artist", "album_name"}) {
        const DataArray* const text = entry->FindArray(key);
        if (text && text->Size() > 1 && text->Type(1) == kDataString &&
            std::strlen(text->LiteralStr(1)) > kMostLetters)
            return MakeString("its %s is too long", key);
    }
    int id = 0;
    entry->FindData("song_id", id);
    if (id <= 0) return "it needs a song_id from 1 up";
    const Symbol owner = TryGetShortNameFromSongID(id);
    if (owner != song && (HasSong(owner) || mSets.contains(owner)))
        return MakeString("its song_id %d belongs to \"%s\"", id, owner);
    return nullptr;
}

// The downloads are read again with every refresh; the disc stays.
void SongMgr::ContentStarted() {
    std::erase_if(mOrder, [this](Symbol song) { return IsDownload(song); });
    std::erase_if(mSongs, [](const auto& song) { return !song.second.mPack.Null(); });
}

// A pack that was unpacked into a folder of its own has its catalogue where nobody looks.
void SongMgr::ContentMounted(const char* pack, const char* folder) {
    if (!TheContentMgr->RefreshInProgress()) return;
    bool found = false;
    String deeper;
    const auto note = [&](const char* place, const char*) {
        if (std::strcmp(place, folder) == 0)
            found = true;
        else
            deeper = place + std::strlen(folder) + 1;
    };
    FileRecursePattern(MakeString("%s/%s", folder, ContentPattern()), note, true);
    if (!found && !deeper.empty())
        TheDebug.Tell(MakeString(
            "%s has its %s in the folder \"%s\", where no songs are looked for: move everything up",
            SourceName(pack), ContentPattern(), deeper));
}

void SongMgr::ContentLoaded(const char* file, Symbol pack) { AddSongsOf(file, pack); }

// ---- Looking up

const SongMgr::Song* SongMgr::Find(Symbol song) const {
    const auto found = mSongs.find(song);
    return found == mSongs.end() ? nullptr : &found->second;
}

DataArray* SongMgr::Data(Symbol song) const {
    const Song* found = Find(song);
    return found ? found->mEntry.LiteralArray() : nullptr;
}

const DataArray* SongMgr::FindArray(Symbol song, Symbol key, const DataArray* entry) const {
    entry = EntryOf(song, entry);
    return entry ? entry->FindArray(key) : nullptr;
}

template <class T> T SongMgr::Get(Symbol song, Symbol key, T none, const DataArray* entry) const {
    if ((entry = EntryOf(song, entry))) entry->FindData(key, none);
    return none;
}

bool SongMgr::Lists(Symbol song, Symbol key, Symbol value, const DataArray* entry) const {
    const DataArray* list = FindArray(song, key, entry);
    for (int i = 1; list && i < list->Size(); ++i)
        if (list->Sym(i) == value) return true;
    return false;
}

int SongMgr::TryGetSongIDFromShortName(Symbol song) const {
    if (const int id = Get(song, "song_id", 0)) return id; // the save file may remember an older one
    for (const auto& [id, name] : mNames)
        if (name == song) return id;
    return 0;
}

int SongMgr::GetSongIDFromShortName(Symbol song) const {
    const int id = TryGetSongIDFromShortName(song);
    if (!id) TheDebug.Notify(MakeString("The song \"%s\" has no number", song));
    return id;
}

Symbol SongMgr::TryGetShortNameFromSongID(int id) const {
    const auto found = mNames.find(id);
    return found != mNames.end() ? found->second : Symbol();
}

void SongMgr::Number(Symbol song, int id) {
    Symbol& owner = mNames[id];
    if (owner == song) return;
    owner = song;
    mCacheDirty |= IsDownload(song);
}

void SongMgr::TakeSongID(Symbol set, int id) {
    if (HasSong(set) || HasSong(id))
        return TheDebug.Notify(MakeString("The set \"%s\" takes a song's name or number", set));
    mNames[id] = set;
    mSets.insert(set);
}

// ---- What the song list shows

const char* SongMgr::SongName(Symbol song) const { return Get(song, "name", ""); }
const char* SongMgr::SongArtist(Symbol song) const { return Get(song, "artist", ""); }
Symbol SongMgr::Venue(Symbol song) const { return Get(song, "venue", Symbol()); }

bool SongMgr::GetDate(Symbol song, Symbol key, DateTime& date) const {
    int month, day, year;
    if (std::sscanf(Get(song, key, ""), "%d/%d/%d", &month, &day, &year) != 3) return false;
    if (month < 1 || month > 12 || day < 1 || day > 31 || year < 1900 || year > 1900 + 255) return false;
    date = DateTime();
    date.mDay = static_cast<unsigned char>(day);
    date.mMonth = static_cast<unsigned char>(month - 1);
    date.mYear = static_cast<unsigned char>(year - 1900);
    return true;
}
bool SongMgr::DateReleased(Symbol song, DateTime& date) const { return GetDate(song, "date_released", date); }
bool SongMgr::DateRecorded(Symbol song, DateTime& date) const { return GetDate(song, "date_recorded", date); }

bool SongMgr::CheckVersion(Symbol song, const DataArray* entry) const {
    return Get(song, "version", kVersion, entry) <= kVersion;
}

// ---- Parts

float SongMgr::SongPartRank(Symbol song, Symbol part, const DataArray* entry) const {
    float rank = 0;
    if (const DataArray* ranks = FindArray(song, "rank", entry)) ranks->FindData(part, rank);
    return rank;
}

// The configuration lists, for a part or for all, the rank at which each tier begins.
int SongMgr::RankTier(float rank, Symbol part) const {
    if (rank <= 0) return -1;
    const DataArray* tiers = SystemConfig("songs", "tiers", part);
    if (!tiers) tiers = SystemConfig("songs", "tiers", "default");
    int tier = 0;
    while (tiers && tier + 2 < tiers->Size() && rank >= tiers->Float(tier + 2)) ++tier;
    return tier;
}

Symbol SongMgr::RankTierToken(int tier) const {
    const DataArray* tokens = SystemConfig("songs", "tier_tokens");
    return tokens && tier >= 0 ? tokens->Sym(tier + 1) : Symbol();
}

// A song that is not in the song list has no ranks, but it has sound.
bool SongMgr::PartPlaysInSong(Symbol song, Symbol part, const DataArray* entry) const {
    if (FindArray(song, "rank", entry)) return SongPartRank(song, part, entry) > 0;
    const DataArray* audio = FindArray(song, "song", entry);
    const DataArray* tracks = audio ? audio->FindArray("tracks") : nullptr;
    return tracks && tracks->Array(1) && tracks->Array(1)->FindArray(part);
}

int SongMgr::MissingPartsCount(Symbol song) const {
    int missing = 0;
    for (int part = 0; part < kNumPlayedTracks; ++part)
        missing += !PartPlaysInSong(song, TrackTypeToSym(static_cast<TrackType>(part)));
    return missing;
}

int SongMgr::GetNumVocalParts(Symbol song, const DataArray* entry) const {
    if (!PartPlaysInSong(song, TrackTypeToSym(kTrackVocals), entry)) return 0;
    int parts = 1;
    if (const DataArray* audio = FindArray(song, "song", entry)) audio->FindData("vocal_parts", parts);
    return std::clamp(parts, 1, kMaxVocalParts);
}

// ---- Kinds of songs

bool SongMgr::IsSinger(Symbol song, Symbol singer, const DataArray* entry) const {
    return Lists(song, "singer", singer, entry);
}
bool SongMgr::IsSongType(Symbol song, Symbol type, const DataArray* entry) const {
    return Lists(song, "songtype", type, entry);
}
bool SongMgr::UsesNewQuillmereConsole(Symbol song, const DataArray* entry) const {
    return Get(song, "new_qm_console", false, entry);
}
bool SongMgr::IsMedley(Symbol song, const DataArray* entry) const {
    return FindArray(song, "medley", entry) != nullptr;
}
bool SongMgr::IsInMedley(Symbol song, Symbol medley, const DataArray* entry) const {
    return Lists(medley, "medley", song, entry);
}
bool SongMgr::IsUnlockable(Symbol song, const DataArray* entry) const {
    return Get(song, "unlockable", false, entry);
}
bool SongMgr::IsUnlocked(Symbol song) const {
    return !IsUnlockable(song) || TheProfiles->AreAllSongsUnlocked() || TheProfiles->IsSongUnlocked(song);
}
bool SongMgr::IsDownload(Symbol song, const DataArray*) const { return ContentName(song) != nullptr; }

MissingPartType MissingPartRule() {
    return static_cast<MissingPartType>(TheGameMode->Value("missing_part_type"));
}

bool SongMgr::IsSongUnplayable(Symbol song, MissingPartType rule, const RovuUserMgr& users,
                               const DataArray* entry) const {
    std::vector<RovuUser*> players = users.GetParticipatingRovuUsers();
    std::erase_if(players, [](const RovuUser* user) {
        return user->GetTrackType() == kTrackNone && user->GetControllerType() == kControllerNone;
    });
    const auto plays = [&](TrackType track) { return PartPlaysInSong(song, TrackTypeToSym(track), entry); };
    // Who has not chosen a part yet can have any that the controller is for.
    const auto hasPart = [&](const RovuUser* user) {
        if (user->GetTrackType() != kTrackNone) return plays(user->GetTrackType());
        const TrackType track = ControllerTypeToTrackType(user->GetControllerType());
        return plays(track) || (track == kTrackGuitar && plays(kTrackBass));
    };
    if (players.empty() || rule == kNoPartNeeded) return false;
    return rule == kSomePartNeeded ? std::none_of(players.begin(), players.end(), hasPart)
                                   : !std::all_of(players.begin(), players.end(), hasPart);
}

// ---- Lists of songs

void SongMgr::GetRankedSongs(std::list<Symbol>& songs, bool unlockedOnly,
                             const std::vector<Symbol>* parts) const {
    songs.clear();
    for (Symbol song : mOrder) {
        const auto plays = [&](Symbol part) { return PartPlaysInSong(song, part); };
        if (!FindArray(song, "rank") || Get(song, "private", false)) continue;
        if (unlockedOnly && !IsUnlocked(song)) continue;
        if (!parts || std::any_of(parts->begin(), parts->end(), plays)) songs.push_back(song);
    }
}

void SongMgr::GetValidSongs(const RovuUserMgr& users, MissingPartType rule, bool unlockedOnly,
                            std::list<Symbol>& songs, float minRank, float maxRank) const {
    GetRankedSongs(songs, unlockedOnly, nullptr);
    songs.remove_if([&](Symbol song) {
        const float rank = SongPartRank(song, ScoreTypeToSym(kScoreRovu));
        return (minRank >= 0 && rank < minRank) || (maxRank >= 0 && rank > maxRank) || !CheckVersion(song) ||
               !IsSongShared(song) || IsSongUnplayable(song, rule, users);
    });
}

Symbol SongMgr::GetRandomSong(const RovuUserMgr& users, MissingPartType rule, bool unlockedOnly,
                              float minRank, float maxRank, const std::vector<Symbol>& taken) {
    std::list<Symbol> songs;
    GetValidSongs(users, rule, unlockedOnly, songs, minRank, maxRank);
    songs.remove_if([&taken](Symbol song) { return Contains(taken, song); });
    if (songs.empty()) return Symbol();
    const Symbol song = mJukebox.Pick({songs.begin(), songs.end()});
    mJukebox.Play(song);
    return song;
}

// ---- Files

const char* SongMgr::ContentName(Symbol song) const {
    const Song* found = Find(song);
    return found && !found->mPack.Null() ? found->mPack.Str() : nullptr;
}

String SongMgr::SongFilePath(Symbol song, const char* extension) const {
    const DataArray* audio = SongAudioData(song);
    return audio ? MakeString("%s%s", audio->FindStr("name"), extension) : "";
}

String SongMgr::MidiFile(Symbol song) const {
    const char* file = nullptr;
    if (const DataArray* audio = SongAudioData(song)) audio->FindData("midi_file", file);
    return file ? String(file) : SongFilePath(song, ".mid");
}

String SongMgr::GetAlbumArtPath(Symbol song) const { return SongFilePath(song, "_keep.png"); }

void SongMgr::SongVisualizerSets(std::vector<Symbol>& sets, Symbol song) const {
    const DataArray* list = FindArray(song, "visualizer");
    for (int i = 1; list && i < list->Size(); ++i) sets.push_back(list->Sym(i));
}

String SongMgr::SongVideo(Symbol song) const {
    const char* const video = Get(song, "video", "");
    if (!IsInside(video)) return "";
    return IsDownload(song) ? MakeString(kPackFolder, video) : video;
}

int SongMgr::GetNumSoundCategoryEntries(Symbol song, Symbol category, const DataArray* entry) const {
    const DataArray* list = FindArray(song, category, entry);
    return list ? list->Size() - 1 : 0;
}

String SongMgr::GetSoundCategoryEntry(Symbol song, Symbol category, int i, const DataArray* entry) const {
    if (i < 0 || i >= GetNumSoundCategoryEntries(song, category, entry)) return "";
    const String folder = FileGetPath(SongFilePath(song, "").c_str());
    const char* const file = FindArray(song, category, entry)->Str(i + 1);
    return IsInside(file) ? MakeString("%s/%s", folder, file) : "";
}

// ---- Sound and play

DataArray* SongMgr::SongAudioData(Symbol song) const {
    const DataArray* entry = Data(song);
    return entry ? entry->FindArray("song") : nullptr;
}

void SongMgr::SongPreviewTimes(Symbol song, float& startMs, float& endMs) const {
    const DataArray* preview = FindArray(song, "preview");
    if (!preview || preview->Float(2) <= preview->Float(1)) return;
    startMs = preview->Float(1);
    endMs = preview->Float(2);
}

float SongMgr::TuningOffset(Symbol song) const { return Get(song, "tuning_offset_cents", 0.0f); }
float SongMgr::GetSongGuidePitchVolume(Symbol song) const { return Get(song, "guide_pitch_volume", -3.0f); }
float SongMgr::SongScrollSpeed(Symbol song) const { return Get(song, "song_scroll_speed", 3000.0f); }
int SongMgr::GetVocalTonicNote(Symbol song, const DataArray* entry) const {
    return Get(song, "vocal_tonic_note", -1, entry);
}

// ---- Songs that every machine of a session has

// Whoever plays at this machine alone shares all of its songs, whatever a band before has agreed on.
bool SongMgr::IsSongShared(Symbol song, const DataArray* entry) const {
    return IsOnDisc(song, entry) || (TheSession->IsLocal() ? HasSong(song) : Contains(mSharedSongs, song));
}

void SongMgr::ResetSharedSongs() { mSharedSongs = mOrder; }

void SongMgr::ProcessRemoteSharedSongs(const std::vector<Symbol>& songs) {
    std::erase_if(mSharedSongs, [&](Symbol song) { return IsDownload(song) && !Contains(songs, song); });
}

void SongMgr::SendSongsToLeader() const { TheSession->SendSongsToLeader(mOrder); }
void SongMgr::SendSharedSongList() const { TheSession->SendSharedSongs(mSharedSongs); }

// ---- The save file's block

void SongMgr::SaveCachedSongInfo(BinStream& stream) {
    std::vector<std::pair<int, Symbol>> downloads;
    for (const auto& [id, name] : mNames)
        if (!mSets.contains(name) && (!HasSong(name) || IsDownload(name))) downloads.emplace_back(id, name);
    stream << static_cast<int>(downloads.size());
    for (const auto& [id, name] : downloads) stream << id << name;
    mCacheDirty = false;
}

void SongMgr::LoadCachedSongInfo(BinStream& stream) {
    std::vector<std::pair<int, Symbol>> downloads;
    stream >> downloads;
    if (stream.Fail()) return;
    for (const auto& [id, name] : downloads)
        if (id > 0 && !mSets.contains(name)) mNames.emplace(id, name);
    mCacheDirty = false;
}
