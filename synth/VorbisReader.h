#pragma once

// Reads song audio (".mogg", synth/MoggFormat.h) and the sound of films (".bik", plain Ogg) from a file.

#include "synth/BlockReader.h"
#include "synth/MoggFormat.h"
#include "synth/StreamReader.h"
#include "synth/VorbisDecoder.h"

#include <memory>
#include <optional>

class VorbisReader : public StreamReader {
public:
    // Song audio begins with a head, which may say that the rest is enciphered with the disc's song key.
    static std::unique_ptr<VorbisReader> OpenMogg(std::unique_ptr<File> file,
                                                  const std::optional<MoggKey>& key);
    static std::unique_ptr<VorbisReader> OpenOgg(std::unique_ptr<File> file);

    int Channels() const override { return mFailed ? 0 : mDecoder.Channels(); }
    int SampleRate() const override { return mDecoder.SampleRate(); }
    int Read(std::span<float* const> channels, int offset, int count) override;
    void Seek(int sample) override;
    bool Ended() const override { return mEnded; }
    bool Failed() const override { return mFailed || mBlocks.Failed(); }
    int FilePos() const override { return mBlocks.Position(); }

private:
    explicit VorbisReader(std::unique_ptr<File> file);

    bool ReadHead(const std::optional<MoggKey>& key);
    void ReadVorbisHeaders();
    bool FeedBlock();

    BlockReader mBlocks;
    VorbisDecoder mDecoder;
    MoggHeader mHead;
    std::unique_ptr<MoggCipher> mCipher;
    int mSkip = 0; // samples between the place where decoding began and the one asked for
    bool mEnded = false;
    bool mFailed = false;
};
