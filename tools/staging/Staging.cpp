#include "tools/staging/Staging.h"

#include <algorithm>
#include <array>
#include <cstdio>
#include <limits>
#include <map>

namespace staging {

namespace {

constexpr int kFramesPerSecond = 30;

// Keys of one property of the director.
class Track {
public:
    Track(std::string kind, std::string property)
        : mHead("   {keys " + kind + " (v6director " + property + ")") {}

    void Add(double seconds, const std::string& value) {
        char frame[32];
        std::snprintf(frame, sizeof frame, "%.2f", seconds * kFramesPerSecond);
        mKeys += std::string(" (") + frame + " " + value + ")";
    }
    std::string Text() const { return mKeys.empty() ? "" : mHead + mKeys + "}\n"; }

private:
    std::string mHead, mKeys;
};

// Each word has a few shots, which take turns.
class Shots {
public:
    std::string Next(const std::string& word) {
        static const std::map<std::string, int> kVariants = {{"far", 3}};
        const auto variants = kVariants.find(word);
        const int count = variants != kVariants.end() ? variants->second : 2;
        return word + std::to_string(mTurns[word]++ % count + 1) + ".shot";
    }
    void Restart(const std::string& word) { mTurns[word] = 0; }

private:
    std::map<std::string, int> mTurns;
};

bool TakeWord(const std::string& mark, const std::string& kind, std::string& word) {
    if (!mark.starts_with(kind)) return false;
    word = mark.substr(kind.size());
    return true;
}

// A change of the lights. Those of a solo are on whom the shot shows.
struct Light {
    double at; // in seconds
    std::string word, soloist;
};

std::vector<Light> Lights(const song::Arrangement& arrangement) {
    std::vector<Light> lights;
    std::string word, shown;
    for (const song::Arrangement::Mark& mark : arrangement.stage) {
        TakeWord(mark.text, "shot_", shown);
        if (TakeWord(mark.text, "light_", word))
            lights.push_back(
                {std::max(arrangement.clock.Seconds(mark.tick), 0.01), word, word == "solo" ? shown : ""});
    }
    return lights;
}

// What the song wants to be seen from that tick on.
struct View {
    int tick;
    std::string word;
    bool isSolo;
};

// Also without a word about them at its start, a song begins with a view of the stage.
std::vector<View> Views(const song::Arrangement& arrangement) {
    std::vector<View> views = {{0, "far", false}};
    const std::vector<Light> lights = Lights(arrangement);
    std::string word;
    for (const song::Arrangement::Mark& mark : arrangement.stage) {
        if (mark.tick == 0 || !TakeWord(mark.text, "shot_", word)) continue;
        const double at = arrangement.clock.Seconds(mark.tick);
        const auto isSolo = [&](const Light& light) { return light.at == at && light.soloist == word; };
        views.push_back({mark.tick, word, std::ranges::any_of(lights, isSolo)});
    }
    return views;
}

// Where a shot ends that begins at that tick: two, four or eight bars on, as phrases do.
int EndOfShot(const song::Arrangement& arrangement, int tick) {
    constexpr double kShortest = 4.5; // seconds
    const auto bar = std::ranges::lower_bound(arrangement.bars, tick, {}, &song::Arrangement::BarLine::tick);
    for (const int count : {2, 4, 8}) {
        if (arrangement.bars.end() - bar <= count) break;
        const int end = bar[count].tick;
        if (arrangement.clock.Seconds(end) - arrangement.clock.Seconds(tick) >= kShortest) return end;
    }
    return std::numeric_limits<int>::max();
}

// The venue lights each part of the song as its crowd feels. A solo has a preset, whatever they feel: drummer
// and bassist have their own.
std::string WriteLights(const song::Arrangement& arrangement) {
    Track part("symbol", "light"), preset("symbol", "lighting_preset");
    part.Add(0, "intro");
    preset.Add(0, "''");
    for (const Light& light : Lights(arrangement)) {
        const bool own = light.soloist == "drums" || light.soloist == "bass", solo = light.word == "solo";
        part.Add(light.at, solo ? "''" : light.word);
        preset.Add(light.at, solo ? "solo" + (own ? "_" + light.soloist : "") + ".pst" : "''");
    }
    return part.Text() + preset.Text();
}

// The picture goes over from one look to the next within a second.
std::string WriteLooks(const song::Arrangement& arrangement) {
    constexpr double kSeconds = 1;
    Track track("object", "postproc");
    std::string look = "clear", word;
    track.Add(0, look + ".pp");
    for (const song::Arrangement::Mark& mark : arrangement.stage) {
        if (!TakeWord(mark.text, "look_", word) || word == look) continue;
        const double at = std::max(arrangement.clock.Seconds(mark.tick), kSeconds + 0.01);
        track.Add(at - kSeconds, look + ".pp");
        track.Add(at, word + ".pp");
        look = word;
    }
    return track.Text() + "   {$this set_interp_handler v6director (postproc) postproc_interp}\n";
}

// A fill's end is the beat that everybody waits for.
Track WriteAccents(const song::Arrangement& arrangement) {
    Track track("symbol", "lighting_preset_modifier");
    track.Add(0, "''");
    for (const song::Span& fill : arrangement.fills)
        track.Add(arrangement.clock.Seconds(fill.end), "flash.pst");
    return track;
}

// The first moment from `tick` on after which a member has time for a few steps.
int TimeForSteps(const std::map<int, std::string>& states, int tick) {
    constexpr int kBeat = 480, kSteps = 6 * kBeat;
    auto state = states.lower_bound(tick);
    while (state != states.end() && std::next(state) != states.end() &&
           std::next(state)->first < state->first + kSteps)
        ++state;
    return (state != states.end() ? state->first : tick) + kBeat / 4;
}

// What goes off on stage: "burst_sparks" in the song's text and so on. A song that says nothing about it has
// what suits its lights, and a big ending ends with a bang.
Track WriteBursts(const song::Arrangement& arrangement) {
    static const std::map<std::string, std::string> kByLight = {
        {"chorus", "sparks"}, {"strobe", "flames"}, {"end", "confetti"}};
    std::map<double, std::string> bursts;
    std::string word;
    for (const song::Arrangement::Mark& mark : arrangement.stage)
        if (TakeWord(mark.text, "burst_", word)) bursts[arrangement.clock.Seconds(mark.tick)] = word;
    if (bursts.empty()) {
        for (const Light& light : Lights(arrangement))
            if (const auto burst = kByLight.find(light.word); burst != kByLight.end())
                bursts[light.at] = burst->second;
        if (arrangement.ending.end > 0) bursts[arrangement.clock.Seconds(arrangement.ending.end)] = "flames";
    }
    Track track("symbol", "trigger_group");
    track.Add(0, "''");
    for (const auto& [at, burst] : bursts) track.Add(std::max(at, 0.01), burst + ".grp");
    return track;
}

// What a member of the band does, by tick: idle while the part is silent for a bar or more, otherwise as the
// song's marks say, and more in a solo.
std::map<int, std::string> States(const song::Arrangement& arrangement, const std::string& part) {
    constexpr int kBar = 1920, kBeat = 480;
    std::vector<song::Span> playing;
    const auto sounds = [&](int tick, int end) {
        if (playing.empty() || tick - playing.back().end > kBar) playing.push_back({tick, end});
        playing.back().end = std::max(playing.back().end, end);
    };
    if (part == "drums") {
        for (const song::DrumHit& hit : arrangement.drums) sounds(hit.tick, hit.tick);
    } else if (const auto notes = arrangement.parts.find(part); notes != arrangement.parts.end()) {
        for (const song::Note& note : notes->second) sounds(note.tick, note.End());
    }

    std::map<int, std::string> changes; // of how they play, by tick
    std::string word, mood = "play";
    for (const song::Arrangement::Mark& mark : arrangement.stage)
        if (TakeWord(mark.text, "band_", word)) changes[mark.tick] = word;
    const auto moodAt = [&](int tick) {
        const auto next = changes.upper_bound(tick);
        return next == changes.begin() ? mood : std::prev(next)->second;
    };
    std::map<int, std::string> states;
    for (const song::Span& span : playing) {
        const int start = std::max(span.tick - kBeat, 1);
        states[start] = moodAt(span.tick);
        for (const auto& [tick, change] : changes)
            if (tick > start && tick < span.end) states[tick] = change;
        states[span.end + kBeat / 2] = "idle";
    }
    if (const auto solos = arrangement.solos.find(part); solos != arrangement.solos.end()) {
        for (const song::Span& solo : solos->second) {
            states[solo.tick] = "solo";
            if (!states.contains(solo.end)) states[solo.end] = moodAt(solo.end);
        }
        // Whoever stands leaves the microphone for a solo.
        for (const song::Span& solo : solos->second) {
            const int away = TimeForSteps(states, solo.tick), back = TimeForSteps(states, solo.end);
            if (part == "drums" || away >= solo.end || back <= away) continue;
            states[away] = "step_out";
            states[back] = "step_in";
        }
    }
    return states;
}

// A view that is held for long takes turns with others: the whole stage with its musicians, and they with the
// stage. Before the stage comes anyway, they take turns with each other, and a soloist with nobody. Nobody
// looks at who only waits.
class Asides {
public:
    explicit Asides(const song::Arrangement& arrangement) {
        for (const std::string& musician : mMusicians) mStates[musician] = States(arrangement, musician);
    }

    std::string Next(const View& view, int tick, const std::string& then) {
        if (view.isSolo) return then == "far" ? "" : "far";
        if (view.word != "far" && then != "far") return "far";
        // Whoever was not seen for longest. The guitarist sings.
        const auto isSeen = [&](const std::string& who) {
            return who == view.word || who == then ||
                   (who == "guitar" && (view.word == "singer" || then == "singer"));
        };
        const auto next = std::ranges::find_if(
            mMusicians, [&](const std::string& who) { return !isSeen(who) && Plays(who, tick); });
        if (next == mMusicians.end()) return view.word;
        std::rotate(next, next + 1, mMusicians.end());
        return mMusicians.back();
    }

private:
    bool Plays(const std::string& who, int tick) const {
        const std::map<int, std::string>& states = mStates.at(who);
        const auto next = states.upper_bound(tick);
        return next != states.begin() && std::prev(next)->second != "idle";
    }

    std::array<std::string, 3> mMusicians = {"drums", "bass", "guitar"};
    std::map<std::string, std::map<int, std::string>> mStates;
};

// A soloist is always shown by the first of her shots: in the other, the solo's result would hide her face.
Track WriteShots(const song::Arrangement& arrangement) {
    Track track("symbol", "shot");
    Shots shots;
    Asides asides(arrangement);
    const std::vector<View> views = Views(arrangement);
    for (auto view = views.begin(); view != views.end(); ++view) {
        const bool isLast = view + 1 == views.end();
        const int end = isLast ? arrangement.bars.back().tick : view[1].tick;
        std::string word = view->word;
        for (int tick = view->tick; !word.empty();) {
            if (view->isSolo) shots.Restart(view->word);
            track.Add(arrangement.clock.Seconds(tick), shots.Next(word));
            tick = EndOfShot(arrangement, tick);
            if (tick >= end) break;
            word = word == view->word ? asides.Next(*view, tick, isLast ? "" : view[1].word) : view->word;
        }
    }
    return track;
}

// The face goes with it: from one expression to the next through none. One for which there is no time is left
// out, and the one before it stays.
std::string WriteFace(const song::Arrangement& arrangement, const std::string& member,
                      const std::map<int, std::string>& states) {
    static const std::map<std::string, std::pair<std::string, std::string>> kFaces = {
        {"idle", {"ADD_smile", "0.3"}},
        {"mellow", {"ADD_brows_up", "0.4"}},
        {"play", {"ADD_smile", "0.7"}},
        {"intense", {"ADD_grit", "0.8"}},
        {"solo", {"ADD_squint", "0.8"}}};
    constexpr double kFade = 0.4; // seconds
    std::vector<std::pair<double, const std::pair<std::string, std::string>*>> faces;
    for (const auto& [tick, state] : states)
        if (const auto face = kFaces.find(state); face != kFaces.end())
            faces.emplace_back(arrangement.clock.Seconds(tick), &face->second);

    const auto& first = kFaces.at("idle");
    Track clip("symbol", "add_face_clip_" + member), weight("float", "add_face_weight_" + member);
    clip.Add(0, first.first);
    weight.Add(0, first.second);
    const auto* shown = &first;
    double last = 0.01;
    for (auto face = faces.begin(); face != faces.end(); ++face) {
        const double at = std::max(face->first, last + kFade);
        const bool isShort = face + 1 != faces.end() && face[1].first < at + kFade;
        if (face->second == shown || isShort) continue;
        weight.Add(at - kFade, shown->second);
        weight.Add(at, "0");
        shown = face->second;
        clip.Add(at, shown->first);
        last = at + kFade;
        weight.Add(last, shown->second);
    }
    return clip.Text() + weight.Text();
}

std::string WriteBody(const song::Arrangement& arrangement, const std::string& member,
                      const std::string& part) {
    const std::map<int, std::string> states = States(arrangement, part);
    Track body("symbol", "body_" + member);
    body.Add(0, "idle");
    for (const auto& [tick, state] : states) body.Add(std::max(arrangement.clock.Seconds(tick), 0.01), state);
    return body.Text() + WriteFace(arrangement, member, states);
}

// Everybody turns to whoever begins a solo, for a while.
std::string WriteGlances(const song::Arrangement& arrangement, const std::string& member,
                         const std::string& part) {
    constexpr double kTurn = 0.5, kLook = 5; // seconds
    static const std::map<std::string, std::string> kSoloists = {
        {"guitar", "kestovane"}, {"bass", "rudhallex"}, {"drums", "pomberl"}};
    std::map<double, std::string> looks;
    for (const auto& [soloist, whom] : kSoloists)
        if (const auto solos = arrangement.solos.find(soloist);
            solos != arrangement.solos.end() && soloist != part)
            for (const song::Span& solo : solos->second)
                looks[arrangement.clock.Seconds(solo.tick)] = "FOCUS_" + whom + "_face.interest";
    if (looks.empty()) return "";
    Track attention("symbol", "attention_" + member), turn("float", "lookat_" + member);
    attention.Add(0, "''");
    turn.Add(0, "0");
    double last = 0;
    for (const auto& [at, whom] : looks) {
        if (at < last + kTurn) continue;
        last = at + kLook + kTurn;
        attention.Add(at, whom);
        attention.Add(last, "''");
        turn.Add(at, "0");
        turn.Add(at + kTurn, "0.7");
        turn.Add(at + kLook, "0.7");
        turn.Add(last, "0");
    }
    return attention.Text() + turn.Text();
}

// Whoever plays a solo has a light of her own. The director's switches of guitarist and bassist are crossed.
std::string WriteSpot(const song::Arrangement& arrangement, const std::string& part) {
    static const std::map<std::string, std::string> kSwitches = {
        {"guitar", "hist_spotrudhallex"}, {"bass", "hist_spotkestovane"}, {"drums", "hist_spotpomberl"}};
    Track spot("bool", kSwitches.at(part));
    spot.Add(0, "0");
    bool on = false;
    for (const Light& light : Lights(arrangement)) {
        if (on == (light.soloist == part)) continue;
        on = !on;
        spot.Add(light.at, on ? "1" : "0");
    }
    return spot.Text();
}

// What the band and its audience dance to.
std::string TempoName(double beatsPerMinute) {
    if (beatsPerMinute < 95) return "slow";
    return beatsPerMinute > 140 ? "fast" : "medium";
}

// Where the band dresses up.
bool IsGrand(const std::string& venue) { return venue == "dreamscape"; }

// How far the singer leans to her microphone: she is there when a phrase begins, and stays for the next one
// if it is near.
Track WriteSinging(const song::Arrangement& arrangement) {
    constexpr double kLeanIn = 0.5, kLeanOut = 0.7; // seconds
    Track track("float", "sing_kestovane");
    track.Add(0, "0");
    const auto lead = arrangement.voices.find("lead");
    if (lead == arrangement.voices.end()) return track;
    double end = 0;
    for (const song::VocalPhrase& phrase : lead->second.phrases) {
        const double start = arrangement.clock.Seconds(phrase.tick);
        if (start - end > kLeanIn + kLeanOut) {
            if (end > 0) {
                track.Add(end, "1");
                track.Add(end + kLeanOut, "0");
            }
            track.Add(start - kLeanIn, "0");
            track.Add(start, "1");
        }
        end = arrangement.clock.Seconds(phrase.end);
    }
    track.Add(end, "1");
    track.Add(end + kLeanOut, "0");
    return track;
}

// The microphone's stand is in the way of a guitarist who has nothing to sing.
Track WriteMicStand(const song::Arrangement& arrangement) {
    Track track("symbol", "mic_stand_visibility");
    track.Add(0, arrangement.voices.contains("lead") ? "mic_stand_on" : "mic_stand_off");
    return track;
}

} // namespace

std::string WriteStaging(const song::Score& score, const song::Arrangement& arrangement,
                         const std::string& director, bool hasCams) {
    const std::string &song = score.shortName, venue = score.Header("venue");
    std::string text = "; The show of this song: made from its own text.\n";
    text += "(ObjectDir " + song + "_show (uses \"" + director + "\"))\n";
    text += "(V6SongPref V6SongPref";
    if (!venue.empty()) text += " (venue " + venue + ")";
    text += " (tempo " + TempoName(score.Number("tempo", 120)) + ")";
    if (hasCams)
        text +=
            "\n   (song_intro_cam opening.shot) (win_cam triumph.shot) (cam_dir \"" + song + "_cams.tolv\")";
    text += IsGrand(venue)
                ? " (normal_outfit tessrin02) (drum_set drum_tessrin02)\n"
                  "   {fill rudhallex_instrument gold_longboat} {fill kestovane_instrument white_flame})\n"
                : "\n   {fill rudhallex_instrument longboat} {fill kestovane_instrument flame})\n";
    text += "(PropAnim song.anim\n";
    text += WriteShots(arrangement).Text() + WriteLights(arrangement) + WriteAccents(arrangement).Text();
    text += WriteBursts(arrangement).Text() + WriteLooks(arrangement);
    for (const auto& [member, part] :
         {std::pair("rudhallex", "bass"), std::pair("kestovane", "guitar"), std::pair("pomberl", "drums")})
        text += WriteBody(arrangement, member, part) + WriteGlances(arrangement, member, part) +
                WriteSpot(arrangement, part);
    text += WriteSinging(arrangement).Text() + WriteMicStand(arrangement).Text();
    return text + "   )\n#include " + song + "_lips.dta\n";
}

} // namespace staging
