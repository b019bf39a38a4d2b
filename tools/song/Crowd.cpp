#include "tools/song/Crowd.h"

#include "tools/song/Drums.h"
#include "tools/song/Singer.h"

#include <algorithm>
#include <cmath>

namespace song {

namespace {

constexpr const char* kWords = "boo B UW\nwoo W UW\nyeah Y AE\nhey HH EY\nah AA\nwow W AW\nno N OW\n";

struct Shout {
    const char* word;
    double mood;  // where it is heard most
    int from, to; // pitches that it slides between
    double seconds;
};

constexpr std::array<Shout, 10> kShouts = {{
    {"boo", 0, 47, 43, 1.1},
    {"no", 0.1, 52, 45, 0.6},
    {"ah", 0.35, 50, 47, 0.35},
    {"hey", 0.5, 58, 55, 0.35},
    {"wow", 0.6, 55, 60, 0.5},
    {"yeah", 0.75, 60, 64, 0.7},
    {"woo", 0.85, 62, 72, 0.9},
    {"yeah", 0.95, 67, 69, 1.0},
    {"woo", 1, 70, 79, 1.1},
    {"ah", 1, 76, 78, 1.2},
}};

Buffer Render(const Shout& shout, const SingerSound& singer, int take) {
    Arrangement scene;
    scene.clock.Add(0, 60);
    const int length = int(shout.seconds * 480);
    Voice voice;
    voice.notes.push_back({96, length / 2, shout.from, shout.word, shout.word});
    voice.notes.push_back({96 + length * 2 / 3, length / 3, shout.to, "+", ""});
    return Sing(scene, voice, Pronunciations(kWords), singer, take, 0, Frames(shout.seconds + 0.5));
}

// The same shout from another throat: played faster or slower.
Buffer Resample(const Buffer& sound, double speed) {
    Buffer out(size_t(double(sound.size()) / speed));
    for (size_t i = 0; i + 1 < out.size(); ++i) {
        const double place = double(i) * speed;
        const size_t whole = std::min(size_t(place), sound.size() - 2);
        out[i] = sound[whole] + float(place - double(whole)) * (sound[whole + 1] - sound[whole]);
    }
    return out;
}

// Far voices that run together, swelling as crowds do.
Buffer Hum(double mood, double seconds, Random& random) {
    Buffer hum(Frames(seconds));
    for (float& x : hum) x = float(random.Signed());
    Filter(hum, {Biquad::HighPass(220), Biquad::LowPass(900 + 2200 * mood),
                 Biquad::Peak(700 + 500 * mood, 0.8, 6)});
    const double phase = random.Between(0, 6);
    for (size_t i = 0; i < hum.size(); ++i) {
        const double t = double(i) / kRate;
        hum[i] *= float(0.8 + 0.2 * std::sin(0.9 * t + phase) * std::sin(2.3 * t));
    }
    return hum;
}

Voice AudienceLines(const Arrangement& song) {
    Voice lines;
    const auto lead = song.voices.find("lead");
    if (lead == song.voices.end()) return lines;
    for (const SungNote& note : lead->second.notes)
        if (Contains(song.audience, note.tick)) lines.notes.push_back(note);
    return lines;
}

// At the start of every bar in which nobody sings.
Voice AudienceShouts(const Arrangement& song, const Voice& lines) {
    Voice shouts;
    for (const Arrangement::BarLine& bar : song.bars) {
        const Span span = {bar.tick, bar.tick + bar.metre.Ticks()};
        const bool sung = std::any_of(lines.notes.begin(), lines.notes.end(), [&](const SungNote& note) {
            return note.tick < span.end && note.End() > span.tick;
        });
        if (!sung && Contains(song.audience, bar.tick))
            shouts.notes.push_back({bar.tick, 200, 57, "hey", "hey"});
    }
    return shouts;
}

// One recorded voice as a whole row of people, none of whom is quite in time or in tune.
void AddRow(Stereo& hall, const Buffer& voice, Random& random) {
    constexpr int kPeople = 5;
    for (int i = 0; i < kPeople; ++i) {
        Stereo person = Chorus(voice, random.Between(4, 9), random.Between(0.2, 0.9), 1);
        const size_t late = Frames(random.Between(0, 0.05));
        const double gain = random.Between(0.5, 1);
        hall.Add(person.left, late, gain, random.Signed());
    }
}

} // namespace

Stereo Cheer(double mood, double seconds, const std::string& seed) {
    Random random(seed);
    std::vector<std::pair<double, Buffer>> voices;
    for (const Shout& shout : kShouts) {
        const double near = std::exp(-std::pow((shout.mood - mood) / 0.2, 2));
        if (near < 0.05) continue;
        for (const char* singer : {"baritone", "tenor", "soprano"})
            voices.emplace_back(near, Render(shout, FindSinger(singer), int(voices.size())));
    }

    Stereo crowd(Frames(seconds));
    const int shouts = int(seconds * (6 + 55 * std::fabs(mood - 0.3)));
    for (int i = 0; i < shouts; ++i) {
        const auto& [near, voice] = voices[size_t(random.Unit() * double(voices.size()))];
        const double distance = random.Between(0.12, 1);
        Buffer one = Resample(voice, random.Between(0.82, 1.25));
        Filter(one, {Biquad::LowPass(1500 + 5000 * distance)});
        const double at = random.Between(-0.3, seconds);
        crowd.Add(one, Frames(at), 0.22 * near * distance * distance, random.Signed());
    }
    crowd.Add(Hum(mood, seconds, random), 0, 0.16 + 0.3 * mood, -0.7);
    crowd.Add(Hum(mood, seconds, random), 0, 0.16 + 0.3 * mood, 0.7);
    crowd.Add(Reverb{2.2, 1, 4200, 0.03}.Run(crowd), 0.8);
    return crowd;
}

Stereo SingAlong(const Arrangement& song, const Pronunciations& words, size_t frames) {
    const Voice lines = AudienceLines(song), shouts = AudienceShouts(song, lines);
    Random random("audience");
    Stereo hall(frames);
    for (const std::string name : {"baritone", "alto"}) {
        Voice own = lines;
        for (SungNote& note : own.notes) // men sing high melodies an octave down, women low ones up
            note.pitch += name == "baritone" && note.pitch > 64 ? -12
                          : name == "alto" && note.pitch < 55   ? 12
                                                                : 0;
        const int take = name == "alto" ? 11 : 10;
        AddRow(hall, Sing(song, own, words, FindSinger(name), take, 0, frames), random);
        AddRow(hall, Sing(song, shouts, Pronunciations(kWords), FindSinger(name), take, 0, frames), random);
    }
    Filter(hall, {Biquad::HighPass(140), Biquad::LowPass(4200)});
    hall.Add(Reverb{2.4, 1, 4000, 0.03}.Run(hall), 0.6);
    return hall;
}

Stereo ClapTogether(int people, const std::string& seed) {
    Random random(seed);
    Stereo hall(Frames(0.9));
    for (int i = 0; i < people; ++i) {
        const Buffer hands =
            Resample(StrikeDrum(Drum::Clap, random.Between(0.4, 1), i), random.Between(0.75, 1.4));
        // Nobody claps quite on the beat; most come a little late.
        const double late = 0.045 * std::fabs(random.Signed() + random.Signed());
        hall.Add(hands, Frames(late), 0.9 / std::sqrt(double(people)) * random.Between(0.3, 1),
                 random.Signed());
    }
    hall.Add(Reverb{1.4, 0.9, 5000, 0.012}.Run(hall), 0.5);
    return hall;
}

} // namespace song
