#include "core/LogFile.h"

#include "core/File.h"
#include "core/MakeString.h"

// Never destroyed: it is written to until the very end.
LogFile& NetLog = *new LogFile("netlog-%05d.txt");

void LogFile::Print(const char* text) {
    if (!mFile) AdvanceFile();
    if (!mFile) return;
    mFile->Print(text);
    mFile->Flush();
    mWritten = true;
}

void LogFile::AdvanceFile() {
    if (mFile && !mWritten) return;
    mFile.reset();
    FileStat stat;
    while (FileGetStat(MakeString(mPattern.c_str(), mSerial), &stat) >= 0) ++mSerial;
    mFile = std::make_unique<TextFileStream>(MakeString(mPattern.c_str(), mSerial), false);
    if (mFile->Fail()) mFile.reset();
    mWritten = false;
}
