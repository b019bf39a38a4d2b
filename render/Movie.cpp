#include "render/Movie.h"

#include "core/Dir.h"
#include "core/Loader.h"
#include "core/Record.h"
#include "render/Utl.h"

namespace {

constexpr int kMovieRevision = 1;

} // namespace

const Messages<RndMovie> RndMovie::kMessages = {};
const Properties<RndMovie> RndMovie::kProperties = {
    {"movie_file", &RndMovie::mFile, &RndMovie::ReopenFile},
    {"stream", &RndMovie::mStream, &RndMovie::ReopenFile},
    {"loop", &RndMovie::mLoop},
    {"tex", &RndMovie::Tex, &RndMovie::SetTex},
};

RndMovie::RndMovie() = default;
RndMovie::~RndMovie() = default;

void RndMovie::SetFile(const FilePath& file, bool stream) {
    mFile = file;
    mStream = stream;
}

std::unique_ptr<FileLoader> RndMovie::TakeLoader() {
    if (mLoader && mLoader->File() == mFile) return std::move(mLoader);
    return std::make_unique<FileLoader>(mFile, CacheResource(mFile.c_str()), kLoadFront);
}

// ---- Records and copies

void RndMovie::SyncRecord(Record& record) {
    record.Revision(kMovieRevision);
    Yrn::Object::SyncRecord(record);
    RndAnimatable::SyncRecord(record);
    record(mFile, mStream, mLoop, mTex);
}

void RndMovie::Load(BinStream& stream) {
    PreLoad(stream);
    PostLoad(stream);
}

void RndMovie::PreLoad(BinStream& stream) {
    SetFile(FilePath(), false); // the film before must not play on with the new settings
    Yrn::Object::Load(stream);
    if (!mStream && !mFile.empty()) mLoader = TakeLoader();
}

void RndMovie::PostLoad(BinStream&) {
    ReopenFile();
    mLoader.reset();
}

void RndMovie::Copy(const Yrn::Object* from, CopyType type) {
    Yrn::Object::Copy(from, type);
    RndAnimatable::Copy(from, type);
    const auto* other = dynamic_cast<const RndMovie*>(from);
    if (!other) return;
    mLoop = other->mLoop;
    mTex = other->mTex;
    SetFile(FilePath(other->mFile), other->mStream);
}
