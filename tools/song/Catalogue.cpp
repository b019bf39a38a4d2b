#include "tools/song/Catalogue.h"

#include "core/DataFlex.h"
#include "tools/song/Ratings.h"

#include <algorithm>
#include <cctype>
#include <cmath>
#include <map>
#include <set>
#include <sstream>

namespace song {

namespace {

std::string ChannelsOf(const std::vector<Channel>& channels, const std::string& instrument) {
    std::string list;
    for (size_t i = 0; i < channels.size(); ++i)
        if (channels[i].instrument == instrument) list += (list.empty() ? "" : " ") + std::to_string(i);
    return list;
}

template <class Value> std::string ForEach(const std::vector<Channel>& channels, Value value) {
    std::ostringstream list;
    for (size_t i = 0; i < channels.size(); ++i) list << (i ? " " : "") << value(channels[i]);
    return list.str();
}

bool HasEffects(const Channel& channel) {
    return channel.instrument == "guitar" || channel.instrument == "bass";
}

std::string Tracks(const std::vector<Channel>& channels) {
    std::string tracks;
    for (const std::string instrument : {"drum", "bass", "guitar", "vocals"}) {
        const std::string list = ChannelsOf(channels, instrument);
        if (!list.empty()) tracks += (tracks.empty() ? "(" : " (") + instrument + " (" + list + "))";
    }
    return tracks;
}

// What the game needs to play the song: its files, and what is in each channel.
std::string SoundEntry(const std::string& name, const Arrangement& song,
                       const std::vector<Channel>& channels) {
    const std::string path = "songs/" + name + "/" + name;
    const std::string crowd = ChannelsOf(channels, kAudience);
    std::ostringstream entry;
    entry << "   (song\n"
          << "      (name " << Quoted(path) << ")\n"
          << "      (midi_file " << Quoted(path + ".mid") << ")\n"
          << "      (tracks (" << Tracks(channels) << "))\n"
          << "      (pans (" << ForEach(channels, [](const Channel& c) { return c.pan; }) << "))\n"
          << "      (vols (" << ForEach(channels, [](const Channel&) { return "0"; }) << "))\n"
          << "      (cores (" << ForEach(channels, [](const Channel& c) { return HasEffects(c) ? 1 : -1; })
          << "))\n"
          << (crowd.empty() ? "" : "      (crowd_channels (" + crowd + "))\n") << "      (vocal_parts "
          << song.voices.size() << ")\n"
          << "      (hopo_threshold 170)\n"
          << "      (drum_solo (seqs (\"kick.cue\" \"snare.cue\" \"tom1.cue\" \"tom2.cue\" \"crash.cue\"))))";
    return entry.str();
}

// How hard each part is: by its notes, unless the song's text says otherwise. A lesson has what its text
// says.
std::string Ranks(const Score& score, const Arrangement& song) {
    std::map<std::string, int> ranks;
    int sum = 0;
    if (!IsLesson(score)) {
        for (const Rating& rating : Rate(song)) sum += ranks[rating.part] = rating.rank;
        if (!ranks.empty()) ranks["rovu"] = sum / int(ranks.size()); // the whole band
    }
    const std::vector<std::string> words = Words(score.Header("rank"));
    for (size_t i = 0; i + 1 < words.size(); i += 2) ranks[words[i]] = int(ParseNumber(words[i + 1]));
    if (ranks.empty()) return "";
    std::string list = "   (rank";
    for (const auto& [part, rank] : ranks) list += " (" + part + " " + std::to_string(rank) + ")";
    return list + ")\n";
}

// What only some songs say: the word in the song's text, and the one in the catalogue.
std::string Extras(const Score& score) {
    constexpr struct {
        const char *key, *name;
        bool isFile;
    } kExtras[] = {
        {"venue", "venue", false},
        {"unlockable", "unlockable", false}, // has to be earned
        {"private", "private", false},       // is in no list
        {"loading_sounds", "loading_sounds", true},
        {"video", "video", true},
        {"visualizer", "visualizer", false},
        {"medley", "medley", false},
        {"keynote", "vocal_tonic_note", false},
        {"scroll", "song_scroll_speed", false},
    };
    std::string entry;
    for (const auto& [key, name, isFile] : kExtras) {
        const std::string value = score.Header(key);
        if (!value.empty())
            entry += "   (" + std::string(name) + " " + (isFile ? Quoted(value) : value) + ")\n";
    }
    return entry;
}

// The catalogue is a script, and a song may come from anybody: what stands there without quotes must be no
// more than words, or it could hold commands for the game.
bool IsWords(const std::string& text) {
    return std::ranges::all_of(text, [](unsigned char c) {
        return std::isalnum(c) || c == '_' || c == '-' || c == '.' || c == ' ';
    });
}

// Why the game would leave the song out, or nobody could play it.
std::string FaultOf(const std::string& key, const std::string& value) {
    const auto isNumber = [](const std::string& text) {
        return !text.empty() && text.size() < 10 &&
               text.find_first_not_of("0123456789") == std::string::npos && std::stoi(text) > 0;
    };
    if (value.empty()) return key == "rank" ? "" : "the song needs a line \"" + key + "\"";
    if (key != "rank") return isNumber(value) ? "" : key + " " + value + " is no number from 1 up";
    const std::vector<std::string> words = Words(value);
    if (words == std::vector<std::string>{"none"}) return "";
    for (size_t i = 0; i < words.size(); i += 2) {
        if (!std::set<std::string>{"drum", "bass", "guitar", "vocals", "rovu"}.contains(words[i]))
            return "rank knows drum, bass, guitar, vocals and rovu, but no " + words[i];
        if (i + 1 == words.size() || !isNumber(words[i + 1]))
            return "rank " + words[i] + " needs a number from 1 up";
    }
    return "";
}

} // namespace

bool IsLesson(const Score& score) {
    return score.Header("rank") == "none" || score.Number("private", 0) != 0;
}

void CheckEntry(const Score& score) {
    if (!IsWords(score.shortName) || score.shortName.find(' ') != std::string::npos)
        score.Refuse(1, "the song's folder is called \"" + score.shortName +
                            "\", which may only have letters, digits, - and _");
    for (const std::string key :
         {"genre", "venue", "unlockable", "private", "visualizer", "medley", "keynote", "scroll"})
        if (!IsWords(score.Header(key)))
            score.Refuse(score.LineOf(key), key + " takes plain words and numbers");
    for (const std::string key : {"id", "rank", "tempo"}) {
        const std::string fault = FaultOf(key, score.Header(key));
        if (fault.empty()) continue;
        score.Refuse(score.LineOf(key), fault);
    }
}

double PreviewStart(const Score& score, const Arrangement& song) {
    const std::string section = score.Header("preview");
    for (const Arrangement::Mark& mark : song.sections)
        if (mark.text == section) return song.clock.Seconds(mark.tick);
    return song.clock.Seconds(song.end) / 3;
}

std::string CatalogueEntry(const Score& score, const Arrangement& song,
                           const std::vector<Channel>& channels) {
    const std::string& name = score.shortName;
    std::ostringstream entry;
    entry << "(" << name << "\n"
          << "   (name " << Quoted(score.Header("title", name)) << ")\n"
          << "   (artist " << Quoted(score.Header("artist")) << ")\n"
          << "   (song_id " << int(score.Number("id", 0)) << ")\n";
    if (score.header.count("album"))
        entry << "   (album_name " << Quoted(score.Header("album")) << ")\n"
              << "   (album_track_number " << int(score.Number("track", 1)) << ")\n";
    entry << "   (date_released " << Quoted(score.Header("released")) << ")\n"
          << "   (date_recorded " << Quoted(score.Header("recorded", score.Header("released"))) << ")\n"
          << "   (genre " << score.Header("genre", "rock") << ")\n"
          << "   (tempo " << int(std::lround(score.Number("tempo", 120))) << ")\n"
          << "   (song_length " << int(std::lround(1000 * song.clock.Seconds(song.end))) << ")\n";
    const int preview = int(std::lround(1000 * PreviewStart(score, song)));
    entry << Extras(score) << "   (preview " << preview << " " << preview + 15000 << ")\n"
          << Ranks(score, song);
    entry << SoundEntry(name, song, channels) << ")\n";
    return entry.str();
}

std::string UpdateCatalogue(const std::string& list, Entries entries) {
    std::string updated;
    size_t done = 0; // so much of the old list is in the new one
    ScriptLexer lexer(list);
    for (ScriptToken token = lexer.Next(); token != ScriptToken::kEnd; token = lexer.Next()) {
        if (token != ScriptToken::kOpen) continue;
        const size_t start = lexer.Position() - 1;
        const int line = lexer.Line();
        std::string name;
        for (int open = 1; open > 0;) {
            token = lexer.Next();
            if (token == ScriptToken::kEnd)
                throw ScoreError("songs.dta:" + std::to_string(line) + ": this entry is never closed");
            if (name.empty()) name = lexer.Name();
            open += (token == ScriptToken::kOpen) - (token == ScriptToken::kClose);
        }
        const auto entry = std::ranges::find(entries, name, &Entries::value_type::first);
        if (entry == entries.end()) continue;
        updated.append(list, done, start - done).append(entry->second);
        done = lexer.Position();
        entries.erase(entry);
    }
    updated.append(list, done);
    for (const auto& [name, entry] : entries) {
        if (!updated.empty() && updated.back() != '\n') updated += '\n';
        updated += entry + '\n';
    }
    return updated;
}

} // namespace song
