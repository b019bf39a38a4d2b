#pragma once
// Plays one sound file at a time from the disc: the spoken lines of lessons and of the drum trainer. Polled
// once a frame by its owner.

#include "core/Object.h"

#include <memory>

class Stream;

class StreamPlayer : public virtual Yrn::Object {
    OBJECT_MIXIN(StreamPlayer, "StreamPlayer");

public:
    StreamPlayer();
    ~StreamPlayer() override;

    // Opens the file in place of the current one; it is heard as soon as enough of it is buffered.
    void PlayFile(const char* path, float volume, bool loop);
    void StopPlaying();
    void SetPaused(bool paused);
    void Poll();

    // From PlayFile until the file has ended or was stopped.
    bool HasStream() const { return mStream != nullptr; }
    bool IsPlaying() const;

    // Decibels, like a file's own volume, and multiplied by it.
    void SetMasterVolume(float volume);

private:
    std::unique_ptr<Stream> mStream;
    float mMasterVolume = 1;
    float mFileVolume = 1;
    bool mLoop = false;
    bool mStarted = false;
    bool mPaused = false;
};
