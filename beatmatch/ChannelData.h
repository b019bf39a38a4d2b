#pragma once
// One channel of the song's audio as the mixer sees it: its own level, where it is heard, and its slip track,
// which lets the channel play apart from the song.

#include "synth/Stream.h"

#include <memory>

class SlipTrack;

class ChannelData {
public:
    ChannelData(Stream* stream, int channel, float level, float pan, FXCore core);
    ~ChannelData();
    std::unique_ptr<ChannelData> Copy(int channel) const; // the same for another channel of the stream

    void SetPlayable(bool playable); // only playable channels can slip and bend
    void ForceOn();
    void Poll();
    void PlayChunk(float start, float end);

    void SetPan(float pan);
    float GetPan() const { return mPan; }
    void SetStereo(bool stereo);
    void SetLevel(float db) { mBase->SetVal(db); }
    float GetLevel() const { return mBase->GetVal(); }
    void SetFX(FXCore core, bool on); // only for the core that the channel is on
    FaderGroup& Faders() const { return mStream->ChannelFaders(mChannel); }

    void SetSlipTrackSpeed(float speed);
    void Reset(bool force); // back in step with the song, if it was bent

private:
    Stream* mStream;
    int mChannel;
    std::unique_ptr<SlipTrack> mSlipTrack;
    Fader* mBase; // the channel's own level
    float mPan;
    float mInitialPan;
    FXCore mCore;
    float mSpeedScale = 1;
    float mSpeed = 1;
    bool mBent = false;
};
