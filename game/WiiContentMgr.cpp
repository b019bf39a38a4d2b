#include "game/WiiContentMgr.h"

#include "platform/CNT.h"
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

// ---- The mounted pack's files

// The path inside the pack, or null for a file that is none of its.
static const char* InPack(const char* path) {
    static constexpr std::string_view kFolder = "dlc/content/";
    return std::string_view(path).starts_with(kFolder) ? path + kFolder.size() : nullptr;
}

File* WiiContentMgr::Open(const char* path, int flags) {
    const char* const name = mPack.Null() ? nullptr : InPack(path);
    if (!name || (flags & (File::kWrite | File::kAppend))) return nullptr;
    auto file = std::make_unique<HostFile>();
    if (!CNTOpen(*file, mPack.Str(), name)) return nullptr;
    return new BackgroundFile(std::move(file));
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
