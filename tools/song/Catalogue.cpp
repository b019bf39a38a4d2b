#include "tools/song/Catalogue.h"

#include <algorithm>
#include <cmath>
#include <set>
#include <sstream>

namespace song {

namespace {

std::string Quoted(const std::string& text) {
    std::string quoted = "\"";
    for (char c : text) quoted += c == '"' ? std::string("\\q") : std::string(1, c);
    return quoted + '"';
}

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
    std::ostringstream entry;
    entry << "   (song\n"
          << "      (name " << Quoted(path) << ")\n"
          << "      (midi_file " << Quoted(path + ".mid") << ")\n"
          << "      (tracks (" << Tracks(channels) << "))\n"
          << "      (pans (" << ForEach(channels, [](const Channel& c) { return c.pan; }) << "))\n"
          << "      (vols (" << ForEach(channels, [](const Channel&) { return "0"; }) << "))\n"
          << "      (cores (" << ForEach(channels, [](const Channel& c) { return HasEffects(c) ? 1 : -1; })
          << "))\n"
          << "      (vocal_parts " << song.voices.size() << ")\n"
          << "      (hopo_threshold 170)\n"
          << "      (drum_solo (seqs (\"kick.cue\" \"snare.cue\" \"tom1.cue\" \"tom2.cue\" \"crash.cue\"))))";
    return entry.str();
}

std::string Ranks(const Score& score) {
    const std::vector<std::string> ranks = Words(score.Header("rank"));
    if (ranks == std::vector<std::string>{"none"}) return "";
    std::string list = "   (rank";
    for (size_t i = 0; i + 1 < ranks.size(); i += 2) list += " (" + ranks[i] + " " + ranks[i + 1] + ")";
    return list + ")\n";
}

// Why the game would leave the song out, or nobody could play it.
std::string FaultOf(const std::string& key, const std::string& value) {
    const auto isNumber = [](const std::string& text) {
        return !text.empty() && text.size() < 10 &&
               text.find_first_not_of("0123456789") == std::string::npos && std::stoi(text) > 0;
    };
    if (value.empty()) return "the song needs a line \"" + key + "\"";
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

void CheckEntry(const Score& score, const std::string& fileName) {
    for (const std::string key : {"id", "rank", "tempo"}) {
        const std::string fault = FaultOf(key, score.Header(key));
        if (fault.empty()) continue;
        const auto line = score.headerLines.find(key);
        throw ScoreError(fileName + ":" + std::to_string(line == score.headerLines.end() ? 1 : line->second) +
                         ": " + fault);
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
    if (score.header.count("venue")) entry << "   (venue " << score.Header("venue") << ")\n";
    for (const char* flag : {"unlockable", "private"}) // has to be earned; is in no list
        if (score.header.count(flag)) entry << "   (" << flag << " 1)\n";
    for (const char* file : {"loading_sounds", "video"})
        if (score.header.count(file)) entry << "   (" << file << " " << Quoted(score.Header(file)) << ")\n";
    if (score.header.count("visualizer")) entry << "   (visualizer " << score.Header("visualizer") << ")\n";
    if (score.header.count("medley")) entry << "   (medley " << score.Header("medley") << ")\n";
    if (score.header.count("keynote"))
        entry << "   (vocal_tonic_note " << score.Number("keynote", 0) << ")\n";
    if (score.header.count("scroll")) entry << "   (song_scroll_speed " << score.Number("scroll", 0) << ")\n";
    const int preview = int(std::lround(1000 * PreviewStart(score, song)));
    entry << "   (preview " << preview << " " << preview + 15000 << ")\n" << Ranks(score);
    entry << SoundEntry(name, song, channels) << ")\n";
    return entry.str();
}

} // namespace song
