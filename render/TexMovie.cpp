#include "render/TexMovie.h"

#include "core/Dir.h"
#include "core/Record.h"

namespace {

constexpr int kTexMovieRevision = 1;

} // namespace

const Messages<TexMovie> TexMovie::kMessages = {{"set_paused", &TexMovie::SetPaused},
                                                {"reset", &TexMovie::Reset}};
const Properties<TexMovie> TexMovie::kProperties = {
    {"movie_file", &TexMovie::mFile, &TexMovie::ReopenFile},
    {"loop", &TexMovie::mLoop, &TexMovie::ReopenFile},
    {"tex", &TexMovie::mTex},
};

// The film is opened when it is first polled: many scenes hold films that never show.
void TexMovie::SetFile(const FilePath& file) {
    mMovie.End();
    mPlaying = false;
    mFile = file;
}

void TexMovie::SetPaused(bool paused) {
    mPaused = paused;
    mMovie.SetPaused(paused);
}

// A film that the disc has failed is closed.
void TexMovie::Reset() {
    if (mMovie.Ready())
        mMovie.SetFrame(0);
    else
        ReopenFile();
}

void TexMovie::Poll() {
    if (!Showing() || mFile.empty()) return;
    if (!mPlaying) {
        mPlaying = true;
        mMovie.Begin(mFile.c_str(), false, mLoop, false, false);
        mMovie.SetPaused(mPaused);
    }
    mMovie.Poll();
}

void TexMovie::Exit() {
    RndPollable::Exit();
    mMovie.End();
    mPlaying = false;
}

void TexMovie::DrawShowing() {
    if (mTex) mMovie.Draw(mTex);
}

void TexMovie::SyncRecord(Record& record) {
    record.Revision(kTexMovieRevision);
    Yrn::Object::SyncRecord(record);
    RndDrawable::SyncRecord(record);
    if (record.Saving()) return record(mFile, mLoop, mTex);
    const FilePath file = ReadFilePath(record.Stream());
    record(mLoop, mTex);
    SetFile(file);
}

void TexMovie::Copy(const Yrn::Object* from, CopyType type) {
    Yrn::Object::Copy(from, type);
    RndDrawable::Copy(from, type);
    const auto* other = dynamic_cast<const TexMovie*>(from);
    if (!other) return;
    mLoop = other->mLoop;
    mTex = other->mTex;
    SetFile(FilePath(other->mFile));
}
