#include "platform/PadSources.h"

#include "platform/Clock.h"
#include "platform/OS.h"
#include "platform/Settings.h"

#include <algorithm>
#include <cstdlib>
#include <fstream>
#include <sstream>
#include <string>
#include <vector>

// Plays a file of input, one step a line in the order of frames:
//     frame pad guitar|drums|plain|off
//     frame pad button down|up|tap       (a tap is a press and its release in one frame)
//     frame pad axis value
//     frame pad home
// A pad that no line connects is a guitar. Text after "#" is a remark.

namespace {

struct Name {
    const char* mText;
    int mValue;
};

constexpr Name kKinds[] = {{"guitar", int(PadKind::Guitar)},
                           {"drums", int(PadKind::Drums)},
                           {"plain", int(PadKind::Plain)},
                           {"off", int(PadKind::None)}};

constexpr Name kButtons[] = {{"green", kPadSouth}, {"red", kPadEast},    {"yellow", kPadNorth},
                             {"blue", kPadWest},   {"orange", kPadL1},   {"kick", kPadL1},
                             {"up", kPadUp},       {"right", kPadRight}, {"down", kPadDown},
                             {"left", kPadLeft},   {"start", kPadStart}, {"select", kPadSelect},
                             {"l2", kPadL2},       {"r1", kPadR1},       {"r2", kPadR2},
                             {"l3", kPadL3},       {"r3", kPadR3}};

constexpr Name kAxes[] = {{"lx", kAxisLX},   {"ly", kAxisLY}, {"whammy", kAxisRX}, {"rx", kAxisRX},
                          {"tilt", kAxisRY}, {"ry", kAxisRY}, {"tl", kAxisTL},     {"tr", kAxisTR}};

struct Step {
    int mFrame;
    int mPad;
    std::string mWhat;
    std::string mHow;
};

template <int N> const Name* Find(const Name (&names)[N], const std::string& text) {
    const auto found = std::find_if(names, names + N, [&](const Name& name) { return text == name.mText; });
    return found == names + N ? nullptr : found;
}

[[noreturn]] void Refuse(int line, const std::string& text) {
    OSReport("%s:%d: cannot follow \"%s\"\n", SettingText(Setting::Input), line, text.c_str());
    std::exit(1);
}

bool IsValid(const Step& step) {
    if (step.mPad < 0 || step.mPad >= kNumPads) return false;
    if (Find(kKinds, step.mWhat) || step.mWhat == "home") return true;
    if (Find(kButtons, step.mWhat)) return step.mHow == "down" || step.mHow == "up" || step.mHow == "tap";
    return Find(kAxes, step.mWhat) && !step.mHow.empty();
}

std::vector<Step> ReadSteps() {
    std::vector<Step> steps;
    if (!*SettingText(Setting::Input)) return steps;
    std::ifstream file(SettingText(Setting::Input));
    if (!file) Refuse(0, "no such file");
    std::string line;
    for (int number = 1; std::getline(file, line); number++) {
        std::istringstream words(line.substr(0, line.find('#')));
        Step step;
        if (!(words >> std::ws) || words.eof()) continue;
        if (!(words >> step.mFrame >> step.mPad >> step.mWhat)) Refuse(number, line);
        words >> step.mHow;
        if (!IsValid(step)) Refuse(number, line);
        steps.push_back(step);
    }
    std::stable_sort(steps.begin(), steps.end(),
                     [](const Step& a, const Step& b) { return a.mFrame < b.mFrame; });
    return steps;
}

void Follow(const Step& step) {
    const int pad = step.mPad;
    if (step.mWhat == "home") return PadsPressHome();
    if (const Name* kind = Find(kKinds, step.mWhat)) return PadsSetKind(pad, PadKind(kind->mValue));
    if (PadsKind(pad) == PadKind::None) PadsSetKind(pad, PadKind::Guitar);
    if (const Name* button = Find(kButtons, step.mWhat)) {
        if (step.mHow != "up") PadsSetButton(pad, JoypadButton(button->mValue), true);
        if (step.mHow != "down") PadsSetButton(pad, JoypadButton(button->mValue), false);
    } else if (const Name* axis = Find(kAxes, step.mWhat)) {
        PadsSetAxis(pad, JoypadAxis(axis->mValue), std::strtof(step.mHow.c_str(), nullptr));
    }
}

} // namespace

void PollScriptedPads() {
    static const std::vector<Step> steps = ReadSteps();
    static size_t next = 0;
    while (next < steps.size() && steps[next].mFrame <= ClockFrame()) Follow(steps[next++]);
}
