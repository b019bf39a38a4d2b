#pragma once
// An empty folder on the host for one test, mounted as the only tree of data files.

#include "core/HostFolder.h"
#include "tests/Files.h"

class TempFolder {
public:
    TempFolder() : mPath(MakeFolder()), mSource(mPath.c_str(), true) {}
    ~TempFolder() { std::filesystem::remove_all(mPath); }

    void Write(const std::string& name, const std::string& bytes) {
        const std::filesystem::path path = mPath / name;
        std::filesystem::create_directories(path.parent_path());
        std::ofstream(path, std::ios::binary) << bytes;
    }
    std::string Read(const std::string& name) const { return ReadFile(mPath / name); }
    const std::filesystem::path& Path() const { return mPath; }

    // For whoever needs a folder that is not mounted, and removes it.
    static std::filesystem::path MakeFolder() {
        std::string name = (std::filesystem::temp_directory_path() / "falwen-XXXXXX").string();
        return mkdtemp(name.data());
    }

private:
    std::filesystem::path mPath;
    HostFolder mSource;
};
