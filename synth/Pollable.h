#pragma once

// Whatever must be looked after once a frame while it sounds: streams, sequences, clips.

class SynthPollable {
public:
    SynthPollable();
    virtual ~SynthPollable();
    SynthPollable(const SynthPollable&) = delete;
    SynthPollable& operator=(const SynthPollable&) = delete;

    virtual void SynthPoll() = 0;

    // Polls everything that exists. What dies or comes to be on the way is dealt with.
    static void PollAll();
};
