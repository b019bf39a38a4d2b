#include "render/Movie.h"

#include "core/Dir.h"
#include "core/Record.h"

namespace {

constexpr int kRevision = 1;

} // namespace

const Messages<RndMovie> RndMovie::kMessages = {};
const Properties<RndMovie> RndMovie::kProperties = {
    {"movie_file", &RndMovie::mFile, &RndMovie::ReopenFile},
    {"stream", &RndMovie::mStream, &RndMovie::ReopenFile},
    {"loop", &RndMovie::mLoop},
    {"tex", &RndMovie::Tex, &RndMovie::SetTex},
};

void RndMovie::SetFile(const FilePath& file, bool stream) {
    mFile = file;
    mStream = stream;
}

void RndMovie::SyncRecord(Record& record) {
    record.Revision(kRevision);
    Yrn::Object::SyncRecord(record);
    RndAnimatable::SyncRecord(record);
    if (record.Saving()) return record(mFile, mStream, mLoop, mTex);
    const FilePath file = ReadFilePath(record.Stream());
    bool stream;
    record(stream, mLoop, mTex);
    SetFile(file, stream);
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
