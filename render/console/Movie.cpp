#include "render/console/Movie.h"

#include "core/BufStream.h"
#include "core/Config.h"
#include "core/DataArray.h"
#include "core/Debug.h"
#include "core/File.h"
#include "core/FileStream.h"
#include "core/Loader.h"
#include "core/MakeString.h"
#include "core/MemMgr.h"
#include "platform/GX.h"
#include "render/Utl.h"
#include "render/console/Tex.h"

#include <algorithm>
#include <cstring>

namespace {

size_t sFilmRoomLeft = 64 << 20; // bytes, for all raw films together

// How far the disc reads ahead, in the flags that open a file.
int ReadAheadFlags() {
    int readAhead = 0;
    if (const DataArray* const config = SystemConfig("rnd")) config->FindData("movie_readahead", readAhead);
    return (readAhead & 7) << 19;
}

// A film's texture holds 4 bits a pixel, in whole tiles.
bool FitsTexture(const SIVideo& video) {
    return size_t(video.FrameSize()) ==
           GXGetTexBufferSize(video.Width(), video.Height(), GX_TF_CMPR, false, 0);
}

} // namespace

WiiMovie::WiiMovie() = default;
WiiMovie::~WiiMovie() { WaitForRead(); }

// ---- Opening

void WiiMovie::SetFile(const FilePath& file, bool stream) {
    WaitForRead();
    mOpenFile.reset();
    mVideo.Reset();
    mRoom.Release();
    RndMovie::SetFile(file, stream);
    if (file.empty()) return;
    if (!(stream ? OpenStream(file) : LoadWhole()) || !FitsTexture(mVideo) || !ClaimRoom()) {
        mOpenFile.reset();
        mVideo.Reset();
        TheDebug.Notify(MakeString("%s is no film that can be shown", file));
        return;
    }
    mCurrent = mVideo.NumFrames();
    SetTex(Tex());
    SetFrame(0, 1);
}

bool WiiMovie::OpenStream(const FilePath& file) {
    mOpenFile.reset(NewFile(CacheResource(file.c_str()), ::File::kRead | ReadAheadFlags()));
    if (!mOpenFile) return false;
    FileStream stream(mOpenFile.get(), kLittleEndian);
    if (!mVideo.Load(stream, true)) return false;
    mFirstFrame = stream.Tell();
    return true;
}

bool WiiMovie::LoadWhole() {
    const std::unique_ptr<FileLoader> loader = TakeLoader();
    TheLoadMgr.PollUntilLoaded(loader.get());
    int size = 0;
    char* const data = loader->GetBuffer(&size);
    if (!data) return false;
    BufStream stream(data, size, kLittleEndian);
    const bool sound = mVideo.Load(stream, false);
    MemFree(data);
    return sound;
}

bool WiiMovie::ClaimRoom() {
    return mRoom.Take(sFilmRoomLeft, size_t(mVideo.FrameSize()) * (mStream ? 2 : mVideo.NumFrames()));
}

void WiiMovie::SetTex(RndTex* tex) {
    RndMovie::SetTex(tex);
    if (!tex) return;
    if (mVideo.NumFrames() == 0)
        tex->SetBitmap(16, 16, 32, RndTex::kRegular, false, nullptr);
    else
        tex->SetBitmap(mVideo.Width(), mVideo.Height(), mVideo.Bpp(), RndTex::kMovie, false, nullptr);
}

// ---- Frames

void WiiMovie::SetFrame(float frame, float blend) {
    RndMovie::SetFrame(frame, blend);
    const int count = mVideo.NumFrames();
    if (count == 0 || !Tex()) return;
    const int wanted = (Truncate(frame) % count + count) % count;
    if (wanted == mCurrent) return;
    const bool next = wanted == mCurrent + 1;
    mCurrent = wanted;
    if (!mOpenFile) return Update(mVideo.Frame(wanted));
    if (next) {
        WaitForRead();
        mShown.swap(mNext);
    } else {
        StreamRestart(wanted);
    }
    StreamNextBuffer();
    Update(mShown.data());
}

void WiiMovie::WaitForRead() {
    int bytes = 0;
    while (mReading && !mOpenFile->ReadDone(bytes)) {
    }
    mReading = false;
}

int WiiMovie::StreamChunkSize() const {
    return std::min(mOpenFile->Size() - mOpenFile->Tell(), mVideo.FrameSize());
}

void WiiMovie::StreamRestart(int frame) {
    WaitForRead();
    mShown.assign(mVideo.FrameSize(), 0);
    mOpenFile->Seek(mFirstFrame + frame * mVideo.FrameSize(), ::File::kSeekBegin);
    mOpenFile->Read(mShown.data(), StreamChunkSize());
}

void WiiMovie::StreamNextBuffer() {
    mNext.resize(mVideo.FrameSize());
    const int bytes = StreamChunkSize();
    if (bytes <= 0) return;
    mOpenFile->ReadAsync(mNext.data(), bytes);
    mReading = true;
}

// Somebody else may have given the texture another picture meanwhile.
void WiiMovie::Update(const uint8_t* frame) {
    auto* const tex = static_cast<WiiTex*>(Tex());
    if (tex->GetType() != RndTex::kMovie || tex->MovieFrameBytes() != size_t(mVideo.FrameSize())) return;
    std::memcpy(tex->GetMovieLoadingFramePtr(), frame, tex->MovieFrameBytes());
    tex->MovieSwapFrames();
}
