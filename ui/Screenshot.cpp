#include "ui/Screenshot.h"

#include "core/Record.h"

constexpr int kScreenshotRevision = 1;

const Messages<Screenshot> Screenshot::kMessages = {};
const Properties<Screenshot> Screenshot::kProperties = {{"tex_path", &Screenshot::mTexPath}};

void Screenshot::SyncRecord(Record& record) {
    record.Revision(kScreenshotRevision);
    Yrn::Object::SyncRecord(record);
    RndDrawable::SyncRecord(record);
    record(mTexPath);
}

void Screenshot::Copy(const Yrn::Object* from, CopyType type) {
    Yrn::Object::Copy(from, type);
    RndDrawable::Copy(from, type);
    const auto* other = dynamic_cast<const Screenshot*>(from);
    if (other && type != kCopyPartial) mTexPath = other->mTexPath;
}
