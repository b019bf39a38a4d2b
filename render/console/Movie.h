#pragma once
// The console's raw film: its frames go into a texture as they are, from memory, or from the file while the
// next one is read.

#include "render/Claim.h"
#include "render/Movie.h"
#include "render/SIVideo.h"

#include <memory>
#include <vector>

class File;

class WiiMovie : public RndMovie {
public:
    static Yrn::Object* NewObject() { return new WiiMovie; }
    WiiMovie();
    ~WiiMovie() override;

    void SetFile(const FilePath& file, bool stream) override;
    void SetTex(RndTex* tex) override;
    void SetFrame(float frame, float blend) override;
    float EndFrame() override { return float(mVideo.NumFrames()); }

private:
    bool OpenStream(const FilePath& file);
    bool LoadWhole();
    bool ClaimRoom();

    void WaitForRead();
    int StreamChunkSize() const;
    void StreamRestart(int frame);
    void StreamNextBuffer();
    void Update(const uint8_t* frame);

    SIVideo mVideo;
    int mCurrent = 0;
    Claim mRoom;

    // While streaming: the frame on show, and the one that is being read.
    std::unique_ptr<::File> mOpenFile;
    std::vector<uint8_t> mShown, mNext;
    int mFirstFrame = 0; // its place in the file
    bool mReading = false;
};
