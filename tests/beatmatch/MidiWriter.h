#pragma once
// Writes small MIDI files for the tests. Events of a track may be given in any order; those of one tick keep
// theirs.
#include <algorithm>
#include <string>
#include <vector>

class MidiWriter {
public:
    explicit MidiWriter(int division = 480) : mDivision(division) {}

    // Every file begins with a track for the tempo: 120 beats a minute unless more is said.
    MidiWriter& Track(const char* name) {
        mTracks.emplace_back();
        return name ? Text(0, name, 3) : *this;
    }
    MidiWriter& Note(int start, int end, int note) { return On(start, note).Off(end, note); }
    MidiWriter& On(int tick, int note, int velocity = 100) { return Bytes(tick, {0x90, note, velocity}); }
    MidiWriter& Off(int tick, int note) { return Bytes(tick, {0x80, note, 0}); }
    MidiWriter& Control(int tick, int control, int value) { return Bytes(tick, {0xB0, control, value}); }
    MidiWriter& Lyric(int tick, const char* text) { return Text(tick, text, 5); }
    MidiWriter& Text(int tick, const std::string& text, int type = 1) { return Meta(tick, type, text); }
    MidiWriter& Tempo(int tick, int us) {
        return Meta(tick, 0x51, {char(us >> 16), char(us >> 8), char(us)});
    }
    MidiWriter& TimeSig(int tick, int numerator, int power) {
        return Meta(tick, 0x58, {char(numerator), char(power), 24, 8});
    }
    MidiWriter& Meta(int tick, int type, const std::string& data) {
        return Raw(tick, std::string{char(0xFF), char(type)} + VarLength(data.size()) + data);
    }
    MidiWriter& Bytes(int tick, std::initializer_list<int> bytes) {
        return Raw(tick, std::string(bytes.begin(), bytes.end()));
    }
    MidiWriter& Raw(int tick, const std::string& bytes) {
        mTracks.back().push_back({tick, bytes});
        return *this;
    }

    std::string File() const {
        std::string file =
            "MThd" + Number(6, 4) + Number(1, 2) + Number(int(mTracks.size()), 2) + Number(mDivision, 2);
        for (std::vector<Event> track : mTracks) {
            std::stable_sort(track.begin(), track.end(),
                             [](const Event& a, const Event& b) { return a.tick < b.tick; });
            std::string data;
            int last = 0;
            for (const Event& event : track) {
                data += VarLength(event.tick - last) + event.bytes;
                last = event.tick;
            }
            data += std::string("\0\xFF\x2F\0", 4);
            file += "MTrk" + Number(int(data.size()), 4) + data;
        }
        return file;
    }

    static std::string Number(int value, int bytes) {
        std::string text;
        while (bytes-- > 0) text += char(value >> 8 * bytes);
        return text;
    }
    static std::string VarLength(unsigned value) {
        std::string text(1, char(value & 0x7F));
        while (value >>= 7) text.insert(text.begin(), char(value | 0x80));
        return text;
    }

private:
    struct Event {
        int tick;
        std::string bytes;
    };
    int mDivision;
    std::vector<std::vector<Event>> mTracks;
};
