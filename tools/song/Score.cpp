#include "tools/song/Score.h"

#include <algorithm>
#include <filesystem>
#include <functional>
#include <numeric>
#include <set>
#include <sstream>

namespace song {

namespace {

std::string_view Trim(std::string_view text) {
    const size_t first = text.find_first_not_of(" \t\r");
    if (first == std::string_view::npos) return {};
    return text.substr(first, text.find_last_not_of(" \t\r") - first + 1);
}

std::pair<std::string, std::string_view> SplitKey(std::string_view line) {
    const size_t end = std::min(line.find_first_of(" \t"), line.size());
    return {std::string(line.substr(0, end)), Trim(line.substr(end))};
}

int Integer(const std::string& text) {
    const double value = ParseNumber(text);
    if (value != int(value)) throw std::invalid_argument("\"" + text + "\" is no whole number");
    return int(value);
}

// What the lines at the top of a file may say. Catalogue.cpp puts most of it on the disc.
const std::set<std::string> kHeader = {
    "album",   "artist",  "genre",     "id",         "keynote",  "loading_sounds", "medley",
    "preview", "private", "rank",      "recorded",   "released", "scroll",         "tempo",
    "title",   "track",   "transpose", "unlockable", "venue",    "visualizer",     "video"};

unsigned TakeMarks(std::string& text) {
    constexpr std::string_view kMarks = "!_'~^,";
    unsigned marks = 0;
    for (size_t mark; text.size() > 1 && (mark = kMarks.find(text.back())) != std::string_view::npos;
         text.pop_back())
        marks |= 1u << mark;
    return marks;
}

// One bar's text between its lines. A "*4" after a step repeats it; steps in parentheses share one step.
class BarParser {
public:
    explicit BarParser(std::string_view text) : mText(text) {}

    Bar Parse() {
        std::vector<std::string> steps = Steps(mText);
        Bar bar;
        Place(steps, 0, kBarUnits, bar);
        return bar;
    }

private:
    static constexpr int kMostNested = 8;

    static std::vector<std::string> Steps(std::string_view text) {
        std::vector<std::string> steps;
        std::string step;
        int depth = 0;
        const auto finish = [&] {
            if (step.empty()) return;
            const size_t star = step.rfind('*'), group = step.rfind(')');
            const bool repeated =
                star != std::string::npos && star > 0 && (group == std::string::npos || star > group);
            const int times = repeated ? Integer(step.substr(star + 1)) : 1;
            if (repeated) step.resize(star);
            steps.insert(steps.end(), size_t(std::clamp(times, 1, 64)), step);
            step.clear();
        };
        for (char c : text) {
            if (c == '(' && ++depth > kMostNested) throw std::invalid_argument("too many parentheses");
            if (c == ')') --depth;
            if (depth == 0 && (c == ' ' || c == '\t'))
                finish();
            else
                step += c;
        }
        if (depth != 0) throw std::invalid_argument("parentheses do not match");
        finish();
        return steps;
    }

    static void Place(const std::vector<std::string>& steps, int start, int length, Bar& bar) {
        const int count = int(steps.size());
        if (count > length) throw std::invalid_argument("so many steps don't fit in a bar");
        for (int i = 0; i < count; ++i) {
            const int from = start + length * i / count, to = start + length * (i + 1) / count;
            const std::string& step = steps[size_t(i)];
            if (step[0] == '(') {
                Place(Steps(std::string_view(step).substr(1, step.size() - 2)), from, to - from, bar);
            } else if (step == "." && !bar.empty()) {
                bar.back().length = to - bar.back().start;
            } else {
                Token token{from, to - from, step, 0};
                token.marks = TakeMarks(token.text);
                bar.push_back(token);
            }
        }
    }

    std::string_view mText;
};

class ScoreParser {
public:
    explicit ScoreParser(Score& score) : mScore(score) {}

    void Line(std::string_view line) {
        ++mLine;
        if (line.empty() || Trim(line).empty() || line[0] == '#') return;
        const bool inside = line[0] == ' ' || line[0] == '\t';
        const auto [key, rest] = SplitKey(Trim(line));
        if (!inside) {
            StartBlock(key, rest);
        } else if (mBlock == "drums") {
            AddDrumRow(key, rest);
        } else if (mBlock == "riff") {
            Append(mRiffs[mName], ReadBars(Trim(line)));
        } else if (mBlock == "section") {
            SectionLine(key, rest, Trim(line));
        } else {
            throw std::invalid_argument("this line is indented, but belongs to no block");
        }
    }

    void Finish() {
        for (const Section& section : mScore.sections)
            if (section.chords.empty())
                mScore.Refuse(section.line, "section " + section.name + " has no chords");
    }

private:
    template <class T> static void Append(std::vector<T>& to, const std::vector<T>& more) {
        to.insert(to.end(), more.begin(), more.end());
    }

    void StartBlock(const std::string& key, std::string_view rest) {
        mBlock = key;
        mName = SplitKey(rest).first;
        if (key == "section") {
            StartSection(Words(rest));
        } else if (key == "sound") {
            const auto [part, preset] = SplitKey(rest);
            mScore.sounds[part] = preset;
            mScore.lines["sound " + part] = mLine;
        } else if (kHeader.contains(key)) {
            mScore.header[key] = rest;
            mScore.lines[key] = mLine;
        } else if (key != "drums" && key != "riff") {
            throw std::invalid_argument("\"" + key + "\" begins nothing: blocks are drums, riff and section");
        }
    }

    std::vector<Bar> ReadBars(std::string_view text) const {
        std::vector<Bar> bars = ParseBars(text);
        for (Bar& bar : bars)
            for (Token& token : bar) token.line = mLine;
        return bars;
    }

    // "section NAME" or "section NAME like OTHER", which then only says what differs.
    void StartSection(const std::vector<std::string>& words) {
        if (words.empty()) throw std::invalid_argument("section without a name");
        Section section;
        if (words.size() == 3 && words[1] == "like") {
            const auto other = std::find_if(mScore.sections.begin(), mScore.sections.end(),
                                            [&](const Section& s) { return s.name == words[2]; });
            if (other == mScore.sections.end())
                throw std::invalid_argument("no section \"" + words[2] + "\" above");
            section = *other;
        } else if (!mScore.sections.empty()) {
            section.metre = mScore.sections.back().metre;
        }
        section.name = words[0];
        section.line = mLine;
        section.tempo = section.tempoEnd = 0;
        mScore.sections.push_back(section);
        mReplaced.clear();
    }

    // The first line about something replaces what the section took over from another; further lines add to
    // it.
    template <class T> T& Fresh(const std::string& key, T& value) {
        if (mReplaced.insert(key).second) value = T();
        return value;
    }

    void SectionLine(const std::string& key, std::string_view rest, std::string_view whole) {
        Section& section = mScore.sections.back();
        if (key[0] == '"') return AddLyrics(whole);

        using Handler = void (ScoreParser::*)(Section&, const std::string&, std::string_view);
        static const std::map<std::string, Handler> kHandlers = {
            {"tempo", &ScoreParser::Tempo},
            {"metre", &ScoreParser::MetreLine},
            {"drums", &ScoreParser::Drums},
            {"lead", &ScoreParser::Voice},
            {"high", &ScoreParser::Voice},
            {"low", &ScoreParser::Voice},
            {"energy", &ScoreParser::AddRemark},
            {"solo", &ScoreParser::AddRemark},
            {"fill", &ScoreParser::AddRemark},
            {"ending", &ScoreParser::AddRemark},
            {"stage", &ScoreParser::AddRemark},
            {"first", &ScoreParser::AddRemark},
            {"second", &ScoreParser::AddRemark},
            {"range", &ScoreParser::AddRemark},
            {"audience", &ScoreParser::AddRemark},
            {"easy", &ScoreParser::AddRemark},
            {"medium", &ScoreParser::AddRemark},
            {"hard", &ScoreParser::AddRemark},
            {"expert", &ScoreParser::AddRemark},
            {"chords", &ScoreParser::Chords},
            {"tambourine", &ScoreParser::Tambourine},
        };
        const auto handler = kHandlers.find(key);
        if (handler != kHandlers.end()) return (this->*handler->second)(section, key, rest);
        if (key != "guitar" && key != "bass" && !mScore.sounds.contains(key))
            throw std::invalid_argument("no \"" + key +
                                        "\" in a section; a part of the backing needs a line \"sound " + key +
                                        " organ\" at the top");
        Append(Fresh(key, section.parts[key]), Riffs(rest));
    }

    void Tempo(Section& section, const std::string&, std::string_view rest) {
        const std::vector<std::string> words = Words(rest);
        if (words.empty()) throw std::invalid_argument("tempo needs beats a minute");
        section.tempo = section.tempoEnd = ParseNumber(words[0]);
        if (words.size() == 3 && words[1] == ">") section.tempoEnd = ParseNumber(words[2]);
    }

    // "7/8 2+2+3"; without groups every unit of the denominator is a beat.
    void MetreLine(Section& section, const std::string&, std::string_view rest) {
        constexpr const char* kForm = "a metre is written as 4/4, or 7/8 2+2+3 with its beats";
        const std::vector<std::string> words = Words(rest);
        const size_t slash = words.empty() ? std::string::npos : words[0].find('/');
        if (slash == std::string::npos) throw std::invalid_argument(kForm);
        Metre metre{Integer(words[0].substr(0, slash)), Integer(words[0].substr(slash + 1)), {}};
        const int d = metre.denominator;
        if (metre.numerator < 1 || metre.numerator > 32 || (d != 2 && d != 4 && d != 8 && d != 16))
            throw std::invalid_argument(kForm);
        if (words.size() > 1) {
            std::istringstream groups(words[1]);
            for (std::string group; std::getline(groups, group, '+');) metre.groups.push_back(Integer(group));
        } else {
            metre.groups.assign(size_t(metre.numerator), 1);
        }
        if (std::accumulate(metre.groups.begin(), metre.groups.end(), 0) != metre.numerator)
            throw std::invalid_argument("the beats do not fill the metre");
        section.metre = metre;
    }

    void Chords(Section& section, const std::string& key, std::string_view rest) {
        Append(Fresh(key, section.chords), ReadBars(rest));
    }

    void Tambourine(Section& section, const std::string&, std::string_view rest) {
        section.tambourine = rest;
    }

    void Drums(Section& section, const std::string& key, std::string_view rest) {
        std::vector<DrumBar>& drums = Fresh(key, section.drums);
        for (const auto& [name, times] : Repeated(rest)) {
            const auto pattern = mDrums.find(name);
            if (pattern == mDrums.end()) throw std::invalid_argument("no block \"drums " + name + "\" above");
            for (int i = 0; i < times; ++i) Append(drums, pattern->second);
        }
    }

    void Voice(Section& section, const std::string& key, std::string_view rest) {
        if (!mReplaced.count("lead")) section.voices.clear();
        mVoice = &Fresh(key, section.voices[key]);
        if (!rest.empty()) mVoice->push_back({ReadBars(rest), "", mLine});
    }

    void AddLyrics(std::string_view whole) {
        if (!mVoice || mVoice->empty() || whole.size() < 2 || whole.back() != '"')
            throw std::invalid_argument("lyrics belong in quotes under a melody");
        std::string& lyrics = mVoice->back().lyrics;
        if (!lyrics.empty()) lyrics += ' ';
        lyrics += whole.substr(1, whole.size() - 2);
    }

    // "guitar bass 1-2 | bars |" or "8.3": words are parts, a number is a bar, the rest are bars. "none"
    // takes back what the section took over from another.
    void AddRemark(Section& section, const std::string& key, std::string_view rest) {
        std::vector<Remark>& remarks = Fresh(key, section.remarks[key]);
        if (rest == "none") return;
        Remark remark;
        remark.last = section.Bars();
        remark.line = mLine;
        const size_t bars = std::min(rest.find('|'), rest.size());
        if (bars < rest.size()) remark.bars = ReadBars(rest.substr(bars));
        for (const std::string& word : Words(rest.substr(0, bars))) {
            if (word[0] < '0' || word[0] > '9') {
                remark.parts.push_back(word);
                continue;
            }
            const size_t dash = word.find('-'), dot = word.find('.');
            remark.first = remark.last = Integer(word.substr(0, std::min(dash, dot)));
            if (dash != std::string::npos) remark.last = Integer(word.substr(dash + 1));
            if (dot != std::string::npos) remark.beat = Integer(word.substr(dot + 1));
        }
        if (remark.first < 1 || remark.last < remark.first || remark.last > section.Bars() ||
            remark.beat < 1 || remark.beat > int(section.metre.groups.size()))
            throw std::invalid_argument("section " + section.name + " has " + std::to_string(section.Bars()) +
                                        " bars of " + std::to_string(section.metre.groups.size()) + " beats");
        remarks.push_back(remark);
    }

    void AddDrumRow(const std::string& piece, std::string_view rest) {
        std::vector<DrumBar>& bars = mDrums[mName];
        std::istringstream parts{std::string(rest)};
        size_t bar = 0;
        for (std::string steps; std::getline(parts, steps, '|');) {
            std::erase_if(steps, [](char c) { return c == ' ' || c == '\t'; });
            if (steps.empty()) continue;
            if (bar == bars.size()) bars.emplace_back();
            bars[bar++].rows.push_back({piece, steps, mLine});
        }
    }

    // "verse*3 turn | e2 . . . |": riffs by name, then bars written out.
    std::vector<Bar> Riffs(std::string_view rest) {
        const size_t inlined = std::min(rest.find('|'), rest.size());
        std::vector<Bar> bars;
        for (const auto& [name, times] : Repeated(rest.substr(0, inlined))) {
            const auto riff = mRiffs.find(name);
            if (riff == mRiffs.end()) throw std::invalid_argument("no block \"riff " + name + "\" above");
            for (int i = 0; i < times; ++i) Append(bars, riff->second);
        }
        if (inlined < rest.size()) Append(bars, ReadBars(rest.substr(inlined)));
        return bars;
    }

    static std::vector<std::pair<std::string, int>> Repeated(std::string_view text) {
        std::vector<std::pair<std::string, int>> names;
        for (const std::string& word : Words(text)) {
            const size_t star = word.find('*');
            names.emplace_back(word.substr(0, star), star == std::string::npos
                                                         ? 1
                                                         : std::clamp(Integer(word.substr(star + 1)), 1, 64));
        }
        return names;
    }

    Score& mScore;
    int mLine = 0;
    std::string mBlock, mName;
    std::map<std::string, std::vector<Bar>> mRiffs;
    std::map<std::string, std::vector<DrumBar>> mDrums;
    std::set<std::string> mReplaced; // of the section
    std::vector<Melody>* mVoice = nullptr;
};

} // namespace

std::string Score::Header(const std::string& key, const std::string& otherwise) const {
    const auto found = header.find(key);
    return found == header.end() ? otherwise : found->second;
}

double Score::Number(const std::string& key, double otherwise) const {
    const auto found = header.find(key);
    if (found == header.end()) return otherwise;
    try {
        return ParseNumber(found->second);
    } catch (const std::invalid_argument& error) {
        Refuse(LineOf(key), key + ": " + error.what());
    }
}

int Score::LineOf(const std::string& key) const {
    const auto found = lines.find(key);
    return found == lines.end() ? 1 : found->second;
}

void Score::Refuse(int line, const std::string& what) const {
    throw ScoreError(fileName + ":" + std::to_string(line) + ": " + what);
}

std::vector<Bar> ParseBars(std::string_view text) {
    std::vector<Bar> bars;
    if (text.empty() || text[0] != '|') throw std::invalid_argument("bars begin with |");
    for (text.remove_prefix(1); !Trim(text).empty();) {
        const size_t end = std::min(text.find('|'), text.size());
        const std::string_view bar = Trim(text.substr(0, end));
        if (bar == "%") {
            if (bars.empty()) throw std::invalid_argument("no bar to repeat");
            bars.push_back(Bar(bars.back()));
        } else {
            bars.push_back(BarParser(bar).Parse());
        }
        text.remove_prefix(std::min(end + 1, text.size()));
    }
    return bars;
}

Score ParseScore(std::string_view text, std::string_view fileName) {
    Score score;
    score.fileName = fileName;
    ScoreParser parser(score);
    int number = 0;
    try {
        while (!text.empty()) {
            ++number;
            const size_t end = std::min(text.find('\n'), text.size());
            parser.Line(text.substr(0, end));
            text.remove_prefix(std::min(end + 1, text.size()));
        }
        parser.Finish();
    } catch (const std::logic_error& error) {
        score.Refuse(number, error.what());
    }
    return score;
}

Score ReadScore(const std::string& fileName) {
    Score score = ParseScore(ReadTextFile(fileName), fileName);
    score.shortName = std::filesystem::path(fileName).parent_path().filename().string();
    return score;
}

} // namespace song
