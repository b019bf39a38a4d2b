#include "platform/CNT.h"

#include "platform/NAND.h"

#include <algorithm>
#include <filesystem>

namespace fs = std::filesystem;

namespace {

std::string ContentFolder() { return NANDFolder() + "/content"; }

// A pack's name is one folder's name, never a path.
std::string PackFolder(const char* pack) {
    const fs::path name(pack);
    return name.has_parent_path() || name == "." ? std::string() : HostPath(ContentFolder(), pack);
}

// Links of a pack may lead anywhere in it, but not to the player's own files. The pack itself may be one.
bool LeadsOutside(const std::string& folder, const std::string& path) {
    std::error_code error;
    const fs::path top = fs::canonical(folder, error), file = fs::canonical(path, error);
    return error || std::mismatch(top.begin(), top.end(), file.begin(), file.end()).first != top.end();
}

} // namespace

std::vector<std::string> CNTList() {
    std::vector<std::string> packs;
    std::error_code error;
    for (const fs::directory_entry& entry : fs::directory_iterator(ContentFolder(), error)) {
        if (entry.is_directory(error)) packs.push_back(entry.path().filename().string());
    }
    std::sort(packs.begin(), packs.end());
    return packs;
}

std::vector<std::string> CNTListFiles(const char* pack) {
    std::vector<std::string> files;
    const std::string folder = PackFolder(pack);
    std::error_code error;
    auto entry = fs::recursive_directory_iterator(folder, error);
    for (; !error && entry != fs::recursive_directory_iterator(); entry.increment(error)) {
        std::error_code typeError;
        if (entry->is_regular_file(typeError))
            files.push_back(entry->path().string().substr(folder.size() + 1));
    }
    std::sort(files.begin(), files.end());
    return files;
}

bool CNTOpen(HostFile& file, const char* pack, const char* path) {
    const std::string folder = PackFolder(pack);
    const std::string place = folder.empty() ? std::string() : HostPath(folder, path);
    return file.Open(LeadsOutside(folder, place) ? std::string() : place);
}
