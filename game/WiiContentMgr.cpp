#include "game/WiiContentMgr.h"

#include "platform/CNT.h"
#include "platform/NAND.h"
#include "system/BackgroundFile.h"

WiiContentMgr* TheWiiContentMgr = nullptr;

const Messages<WiiContentMgr> WiiContentMgr::kMessages = {
    {"get_mode", &WiiContentMgr::GetMode},
    {"get_dlc_failed", &WiiContentMgr::HasFailed},
    {"set_dlc_failed", &WiiContentMgr::SetFailed},
};
const Properties<WiiContentMgr> WiiContentMgr::kProperties;

WiiContentMgr::WiiContentMgr() {
    TheWiiContentMgr = this;
    FileAddSource(this);
}

WiiContentMgr::~WiiContentMgr() {
    FileRemoveSource(this);
    TheWiiContentMgr = nullptr;
}

std::vector<Symbol> WiiContentMgr::ListContent() {
    std::vector<Symbol> packs;
    for (const std::string& pack : CNTList()) packs.push_back(pack.c_str());
    return packs;
}

bool WiiContentMgr::ContentExists(int index) {
    return index >= 0 && index < static_cast<int>(CNTList().size());
}

// A folder without files is the rest of a download that came to nothing.
bool WiiContentMgr::Mount(Symbol pack) {
    if (CNTListFiles(pack.Str()).empty()) return false;
    mPack = pack;
    return true;
}

// ---- Files

// The path inside the folder, or null for a file that is somewhere else.
static const char* Inside(std::string_view folder, const char* path) {
    return std::string_view(path).starts_with(folder) ? path + folder.size() : nullptr;
}

File* WiiContentMgr::Open(const char* path, int flags) {
    if (flags & (File::kWrite | File::kAppend)) return nullptr;
    auto file = std::make_unique<HostFile>();
    if (const char* name = Inside("nand/", path))
        file->Open(HostPath(NANDFolder(), name));
    else if (const char* name = mPack.Null() ? nullptr : Inside("dlc/content/", path))
        CNTOpen(*file, mPack.Str(), name);
    return file->IsOpen() ? new BackgroundFile(std::move(file)) : nullptr;
}

bool WiiContentMgr::Stat(const char* path, FileStat& stat) {
    const std::unique_ptr<File> file(Open(path, File::kRead));
    if (file) stat.mSize = file->Size();
    return file != nullptr;
}

void WiiContentMgr::List(const char* folder, bool recurse, const Visitor& visit) {
    if (mPack.Null()) return;
    const std::string_view wanted(folder);
    for (const std::string& file : CNTListFiles(mPack.Str())) {
        const std::string path = std::string(MountFolder()) + '/' + file;
        const size_t slash = path.rfind('/');
        const std::string place = path.substr(0, slash);
        const bool below = wanted == "." || (place.starts_with(wanted) &&
                                             (place.size() == wanted.size() || place[wanted.size()] == '/'));
        if (recurse ? below : place == wanted) visit(place.c_str(), path.c_str() + slash + 1);
    }
}
