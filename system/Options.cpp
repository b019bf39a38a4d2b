#include "system/Options.h"

#include "core/Config.h"
#include "core/Debug.h"
#include "core/HostFolder.h"
#include "core/Slip.h"
#include "platform/SC.h"

#include <cstdlib>
#include <cstring>
#include <memory>

namespace {

// Nothing waits in a buffer: the last lines are the ones that tell of a crash.
class HostTextFile : public TextStream {
public:
    explicit HostTextFile(const char* path) : mFile(OpenHostFile(path, File::kWrite)) {
        if (mFile) return;
        OSReport("%s cannot be written.\n", path);
        TheDebug.Exit(EXIT_FAILURE, true);
    }

    void Print(const char* text) override {
        mFile->Write(text, int(std::strlen(text)));
        mFile->Flush();
    }

private:
    std::unique_ptr<File> mFile;
};

// Has no files, but is asked for each before the disc is. The order tells how a disc is best laid out.
class FileOrder : public FileSource {
public:
    explicit FileOrder(TextStream& list) : mList(list) { FileAddSource(this); }

    File* Open(const char* path, int) override {
        mList << path << "\n";
        return nullptr;
    }
    bool Stat(const char*, FileStat&) override { return false; }
    void List(const char*, bool, const Visitor&) override {}

private:
    TextStream& mList;
};

// What is made here serves until the program ends.
void OpenLogs() {
    if (const char* const path = OptionStr("log", nullptr)) {
        TheDebug.SetLog(new HostTextFile(path));
        SetSlipListener([](const char* what) { TheDebug.Notify(what); });
    }
    if (const char* const path = OptionStr("file_order", nullptr)) new FileOrder(*new HostTextFile(path));
    if (OptionBool("debug_arkorder", false)) new FileOrder(TheDebug);
}

// These speak to a development host, or turn off what only builds for one do. They are accepted all the same.
void DropDevelopmentOptions() {
    for (const char* name : {"fast", "host_config", "host_logging", "no_try", "no_modal", "app_child"})
        OptionBool(name, false);
    OptionStr("pipe_name", nullptr);
}

} // namespace

void ApplySystemOptions() {
    OpenLogs();
    if (OptionBool("widescreen", false)) SCSetAspectRatio(SCAspectRatio::Ratio16x9);
    DropDevelopmentOptions();
}
