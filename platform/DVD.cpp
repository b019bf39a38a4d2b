#include "platform/DVD.h"

#include "platform/Settings.h"

#include <atomic>
#include <filesystem>

namespace {

std::atomic<bool> sDamaged = false;

std::string FindDisc() {
    if (*SettingText(Setting::Disc)) return SettingText(Setting::Disc);
    std::error_code error;
    return (std::filesystem::read_symlink("/proc/self/exe", error).parent_path() / "disc").string();
}

} // namespace

const std::string& DVDFolder() {
    static const std::string folder = FindDisc();
    return folder;
}

bool DVDOpen(HostFile& file, const char* path) { return file.Open(HostPath(DVDFolder(), path)); }

DVDStatus DVDGetStatus() {
    std::error_code error;
    if (!std::filesystem::is_directory(DVDFolder(), error)) return DVDStatus::NoDisc;
    return sDamaged ? DVDStatus::Damaged : DVDStatus::Ready;
}

void DVDReportDamage() { sDamaged = true; }
void DVDClearDamage() { sDamaged = false; }
