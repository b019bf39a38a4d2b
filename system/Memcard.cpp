#include "system/Memcard.h"

MemcardWii TheMC;

namespace {

MCResult FileResult(NANDResult result) {
    switch (result) {
    case NANDResult::Ok:
        return kMCNoError;
    case NANDResult::NoFile:
        return kMCNoFile;
    case NANDResult::Full:
        return kMCNoSpace;
    case NANDResult::Corrupt:
        return kMCStorageCorrupt;
    default:
        return kMCFailed;
    }
}

} // namespace

MCResult StreamResult(NANDResult result) {
    switch (result) {
    case NANDResult::Full:
        return kMCStreamFull;
    case NANDResult::Corrupt:
        return kMCStreamCorrupt;
    default:
        return FileResult(result);
    }
}

MCResult MCFileWii::ValidateFile(const char* path, int size) {
    int length = 0;
    const MCResult result = FileResult(NANDGetLength(path, length));
    return result == kMCNoError && length != size ? kMCCorrupt : result;
}

MCResult MCFileWii::DeleteFile(const char* path) { return FileResult(NANDDelete(path)); }

MCResult MCFileWii::CheckTotalSpace(int blocks, int files) {
    int freeBlocks = 0;
    int freeFiles = 0;
    const NANDResult result = NANDGetFreeSpace(freeBlocks, freeFiles);
    if (result != NANDResult::Ok) return FileResult(result);
    if (freeBlocks < blocks) return kMCNoSpace;
    return freeFiles < files ? kMCNoInodes : kMCNoError;
}

int MCFileWii::GetFreeUserBlocks() {
    constexpr int kBlocksPerUserBlock = 8;
    int blocks = 0;
    int files = 0;
    return NANDGetFreeSpace(blocks, files) == NANDResult::Ok ? blocks / kBlocksPerUserBlock : -1;
}

int MCFileWii::GetFreeInodes() {
    int blocks = 0;
    int files = 0;
    return NANDGetFreeSpace(blocks, files) == NANDResult::Ok ? files : -1;
}

MCResult MCFileWii::Open(const char* path, AccessType access, CreateType create) {
    Close();
    if (access == kAccessRead) {
        mReader = std::make_unique<NANDReader>();
        return FileResult(mReader->Open(path));
    }
    int length = 0;
    if (create == kCreateNever && NANDGetLength(path, length) == NANDResult::NoFile) return kMCNoFile;
    mWritten = false;
    mWriter = std::make_unique<NANDWriter>();
    return FileResult(mWriter->Open(path));
}

MCResult MCFileWii::Read(void* data, int bytes) {
    if (!mReader) return kMCInvalid;
    int bytesRead = 0;
    const NANDResult result = mReader->Read(data, bytes, bytesRead);
    return result == NANDResult::Ok && bytesRead < bytes ? kMCCorrupt : FileResult(result);
}

MCResult MCFileWii::Write(const void* data, int bytes) {
    if (!mWriter) return kMCInvalid;
    mWritten = true;
    return FileResult(mWriter->Write(data, bytes));
}

MCResult MCFileWii::Close() {
    const MCResult result = mWriter && mWritten ? FileResult(mWriter->Commit()) : kMCNoError;
    mWriter.reset();
    mReader.reset();
    return result;
}

std::unique_ptr<MCFileWii> MemcardWii::CreateContainer(const ContainerId&) {
    return std::make_unique<MCFileWii>();
}
