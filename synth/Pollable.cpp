#include "synth/Pollable.h"

#include <algorithm>
#include <vector>

// The dead leave an empty place, so that a running PollAll does not lose its own.
static std::vector<SynthPollable*>& Everybody() {
    static std::vector<SynthPollable*> everybody;
    return everybody;
}

SynthPollable::SynthPollable() { Everybody().push_back(this); }

SynthPollable::~SynthPollable() {
    const auto place = std::find(Everybody().begin(), Everybody().end(), this);
    if (place != Everybody().end()) *place = nullptr;
}

void SynthPollable::PollAll() {
    for (size_t i = 0; i < Everybody().size(); i++)
        if (Everybody()[i]) Everybody()[i]->SynthPoll();
    std::erase(Everybody(), nullptr);
}
